/*
 * Runs against tables and views made with plain SQL, and checks that they open, read, change, copy
 * and answer queries through the same table interfaces as the library's own. The fixture adds a
 * view and a table to a database of towns. A test changes the schema with execute, or through the
 * database file with runAsOtherTool, then opens the result by name and compares its rows as text.
 * In that text semicolons part the rows, commas part the values, and a geometry reads "shape".
 * Several tests keep a table or query open across a schema change on purpose, so the order of
 * their steps is what they test.
 */
#include <gmock/gmock.h>

#include <utility>

#include <vorn/errors.h>
#include <vorn/undescribed_tables.h>

#include "bulk_load/loading.h"
#include "datasets/listed.h"
#include "framework/cloning/cloning.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

// The expected results rest on the four towns having Land 2, 1, 2 and null, with Elm as the town
// of Land 1. Southern therefore shows two rows. Wells declares a geometry column but says nothing
// about the type of its shapes, which is why it reports vornGeometryAny.
struct UndescribedTables : Towns {
  UndescribedTables() {
    execute(u"CREATE VIEW Southern AS SELECT Name, Shape FROM Towns WHERE Land = 2");
    execute(u"CREATE TABLE Wells (ID INTEGER PRIMARY KEY, Shape GEOMETRY)");
  }
  // Builds a name from its parts instead of asking an open table for it, so it can also name
  // something that does not exist. The shape field makes it answer as a feature class name, and
  // the workspace name tells Open where to look.
  Ref<IDBTableNameImpl> nameOf(const char16_t* table) {
    const auto name = create<IDBTableNameImpl>(CLSID_DBTableName);
    check(name->put_TableName(BString(table)));
    check(name->put_ShapeFieldName(BString(u"Shape")));
    check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
    return name;
  }
  // Goes through IName::Open, so that what the name itself carries can reach the class. openTable
  // is given nothing but the table's name.
  static Ref<IFeatureClass> open(const Ref<IUnknown>& name) {
    return query<IFeatureClass>(ask(*query<IName>(name), &IName::Open));
  }
  static Ref<ISpatialReference> referenceOf(const Ref<IFeatureClass>& features) {
    return ask(*query<IGeoDataset>(features), &IGeoDataset::get_SpatialReference);
  }
};

// The SQL of the view tells neither the shape type nor the spatial reference. Both are put on the
// name here, and must then turn up in the class, in its geometry definition and in the shapes of
// its rows.
TEST_F(UndescribedTables, ALoadedNameSuppliesWhatTheClassDoesNotKnow) {
  const auto utm = reference(kUtm32);
  const auto name =
      query<IDBTableNameImpl>(ask(*query<IDataset>(openTable(workspace, u"Southern")), &IDataset::get_FullName));
  ASSERT_TRUE(name);
  check(name->put_ShapeType(vornGeometryPoint));
  check(name->putref_SpatialReference(utm.get()));
  expectDamageIsSurvived(name.get());

  // The view is opened from a copy of the name that went through a stream, so the shape type and
  // the reference must be part of what is written.
  const auto view = open(throughStream(name.get()));
  EXPECT_EQ(ask(*view, &IFeatureClass::get_ShapeType), vornGeometryPoint);
  EXPECT_TRUE(equalObjects(referenceOf(view).get(), utm.get()));
  const auto definition = ask(*fieldOf(query<ITable>(view), u"Shape"), &IField::get_GeometryDef);
  EXPECT_EQ(ask(*definition, &IGeometryDef::get_GeometryType), vornGeometryPoint);
  const auto shape = ask(*query<IFeature>(next(search(query<ITable>(view)))), &IFeature::get_Shape);
  EXPECT_TRUE(equalObjects(ask(*shape, &IGeometry::get_SpatialReference).get(), utm.get()));

  // What is known stays, also when the view is redefined.
  const auto other = nameOf(u"Southern");
  // This second name contradicts the first one with polygons and another reference. Points and UTM
  // were supplied earlier and win, even though the view is dropped and made again with Shape as
  // its first column instead of its second.
  check(other->put_ShapeType(vornGeometryPolygon));
  check(other->putref_SpatialReference(reference(kWgs84).get()));
  execute(u"DROP VIEW Southern");
  execute(u"CREATE VIEW Southern AS SELECT Shape FROM Towns");
  EXPECT_EQ(ask(*open(other), &IFeatureClass::get_ShapeType), vornGeometryPoint);
  EXPECT_TRUE(equalObjects(referenceOf(view).get(), utm.get()));
}

// A name fills gaps but does not overrule. Towns already has points, so a polygon type is ignored.
// Wells has an unknown type, and vornGeometryNull tells nothing that could replace it.
TEST_F(UndescribedTables, ANameChangesNeitherADescribedClassNorAnUnknownType) {
  for (const auto& [table, given, expected] : {std::tuple{u"Towns", vornGeometryPolygon, vornGeometryPoint},
                                               std::tuple{u"Wells", vornGeometryNull, vornGeometryAny}}) {
    const auto name = nameOf(table);
    EXPECT_EQ(ask(*query<IFeatureClassName>(name), &IFeatureClassName::get_ShapeType), expected);
    check(name->put_ShapeType(given));
    check(name->putref_SpatialReference(reference(kWgs84).get()));
    EXPECT_EQ(ask(*open(name), &IFeatureClass::get_ShapeType), expected);
  }
  // A described class without a spatial reference counts as known too: the reference put on the
  // name above must not have reached Towns.
  EXPECT_FALSE(referenceOf(query<IFeatureClass>(openTable(workspace, u"Towns"))));
}

// AlterShapeType settles the type of a class that has none. A ring is refused as the type, a point
// is accepted, and from then on shapes can be inserted, replaced and searched.
TEST_F(UndescribedTables, TakeShapesOnceTheirTypeIsKnown) {
  const auto wells = openTable(workspace, u"Wells");
  EXPECT_EQ(query<IShapeTypeEdit>(wells)->AlterShapeType(vornGeometryRing), E_INVALIDARG);
  ASSERT_EQ(query<IShapeTypeEdit>(wells)->AlterShapeType(vornGeometryPoint), S_OK);
  // The empty first value leaves the ObjectID to be assigned, and insert returns it for getRow.
  // The shape then moves from (1, 2) to (3, 4), so the search below finds it only if Store has
  // also updated what spatial searches use.
  const auto row = getRow(wells, insert(wells, {{}, pointAt(1, 2)}));
  ASSERT_EQ(query<IFeature>(row)->putref_Shape(pointAt(3, 4).get()), S_OK);
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(count(wells, lying(vornSpatialRelIntersects, pointAt(3, 4))), 1);
}

// Deleting the view must remove the definition and nothing else. The name no longer opens, while
// Towns still has its four rows.
TEST_F(UndescribedTables, AViewIsDeletedWithoutItsRows) {
  const auto view = query<IDataset>(openTable(workspace, u"Southern"));
  EXPECT_FALSE(ask(*view, &IDataset::CanRename));
  ASSERT_EQ(view->Delete(), S_OK) << lastError();
  Ref<IUnknown> gone;
  EXPECT_EQ(query<IName>(nameOf(u"Southern"))->Open(gone.out()), error::TableNotFound);
  EXPECT_EQ(count(openTable(workspace, u"Towns")), 4);
}

// SQLite stores any value in any column. A value is read as what it stands for, or refused, so that a copy never holds
// another one.
TEST_F(UndescribedTables, ValuesAreReadAsWhatTheyAreOrRefused) {
  // A null pointer marks a refused value. It differs from the text "null", which is expected where
  // a value is read as null, such as an empty text in a number or date column.
  constexpr const char* kRefused = nullptr;
  // The column type decides how a value is read. In a DATETIME, 1717156800 counts as seconds since
  // 1970 and 2460462 as a Julian day, and both give noon on 2024-05-31; 45443 and the count in
  // milliseconds are refused. A zone offset is taken off, so 14:00:00.25+02:00 becomes
  // 12:00:00.25. In a NUMERIC, 9007199254740993 is 2^53 + 1, which a double cannot hold, so it is
  // refused and not rounded.
  const struct {
    const char *type, *sql, *value;
  } cases[] = {
      {"INTEGER", "1717156800000", "1717156800000"},
      {"SMALLINT", "70000", "70000"},
      {"INT", "''", "null"},
      {"INT", "5.5", kRefused},
      {"INTEGER", "'n/a'", kRefused},
      {"REAL", "''", "null"},
      {"REAL", "'1,234.5'", kRefused},
      {"FLOAT", "0.1", "0.1"},
      {"DECIMAL(10,2)", "5", "5"},
      {"NUMERIC", "9007199254740993", kRefused},
      {"DOUBLE", "x'05'", kRefused},
      {"TEXT", "x'FF00'", kRefused},
      {"TIMESTAMP", "'2024-05-31 12:00:00'", "2024-05-31 12:00:00"},
      {"TIMESTAMP", "'2024-05-31 12:00:00+00:00'", "2024-05-31 12:00:00"},
      {"DATETIME", "'2024-05-31T14:00:00.25+02:00'", "2024-05-31 12:00:00.25"},
      {"DATETIME", "'2024-05-31T12:00Z'", "2024-05-31 12:00:00"},
      {"DATETIME", "1717156800", "2024-05-31 12:00:00"},
      {"DATETIME", "2460462", "2024-05-31 12:00:00"},
      {"DATETIME", "'2024-05-31'", "2024-05-31"},
      {"DATETIME", "45443", kRefused},
      {"DATETIME", "1717156800000", kRefused},
      {"DATETIME", "''", "null"},
      {"DATE", "'2024-05-31'", "2024-05-31"},
      {"DATE", "'2024-05-31 12:00:00'", kRefused},
      {"DATE", "'31.5.2024'", kRefused},
      {"TIME", "'12:00'", "12:00:00"},
      {"TIME", "'2024-05-31 12:00'", kRefused},
      {"TIME", "43200", kRefused},
  };
  // The counter gives each case its own table, T1, T2 and so on, and its own copy, CopyT1 and so
  // on, because all cases share one database.
  for (int number = 0; const auto& [type, sql, value] : cases) {
    SCOPED_TRACE(std::string(type) + ' ' + sql);
    const std::string name = "T" + std::to_string(++number);
    execute(toUtf16("CREATE TABLE " + name + " (ID INTEGER PRIMARY KEY, V " + type + ")").c_str());
    // Row 7 holds the value under test. Row 8 holds NULL and shows whether the cursor still works
    // after row 7.
    execute(toUtf16("INSERT INTO " + name + " VALUES (7, " + sql + "), (8, NULL)").c_str());
    const auto table = openTable(workspace, toUtf16(name).c_str());
    const auto rows = search(table);
    Ref<IRow> row;
    // A refused value has to come back as an error. Skipping the row or giving null in its place
    // would hide that something was there.
    EXPECT_EQ(rows->NextRow(row.out()), value ? S_OK : error::ValueTypeMismatch);
    if (value) {
      EXPECT_EQ(textOf(valueOf(row, 1)), value);
    } else {
      // The message has to name both the row and the column, so that the value can be found in a
      // large table.
      EXPECT_THAT(lastError(), testing::AllOf(testing::HasSubstr("Row 7"), testing::HasSubstr("column V")));
    }
    // NextRow has moved past row 7 in either case, so just row 8 is left. A refusal does not end
    // the cursor.
    EXPECT_EQ(rowsOf(rows), "8,null");

    const std::u16string copy = toUtf16("Copy" + name);
    // A copy stops with the same error, where leaving the value out would lose it without notice.
    EXPECT_EQ(copyTable(table, workspace, copy.c_str()), value ? S_OK : error::ValueTypeMismatch);
    if (value) {
      // The copy numbers its rows anew, so what was row 7 is found here under ObjectID 1.
      EXPECT_EQ(textOf(valueOf(getRow(openTable(workspace, copy.c_str()), 1), 1)), value);
    }
  }
}

// Constant defaults are read from the SQL as values, so 'it''s' arrives with a single quote mark.
// CURRENT_TIMESTAMP has no fixed value and is reported as null. A computed column is not editable.
TEST_F(UndescribedTables, HaveTheDefaultsAndComputedColumnsOfTheirSql) {
  execute(
      u"CREATE TABLE Beds (ID INTEGER PRIMARY KEY, W REAL DEFAULT -2.5, Kind TEXT DEFAULT 'it''s', Area REAL AS (W * "
      u"2), "
      u"Made DATETIME NOT NULL DEFAULT CURRENT_TIMESTAMP)");
  const auto beds = openTable(workspace, u"Beds");
  EXPECT_EQ(textOf(ask(*fieldOf(beds, u"W"), &IField::get_DefaultValue)), "-2.5");
  EXPECT_EQ(textOf(ask(*fieldOf(beds, u"Kind"), &IField::get_DefaultValue)), "it's");
  EXPECT_TRUE(ask(*fieldOf(beds, u"Made"), &IField::get_DefaultValue).isNull());
  EXPECT_FALSE(ask(*fieldOf(beds, u"Area"), &IField::get_Editable));
  // Values are given for the first two fields only, and the others must be left to SQLite. Made is
  // NOT NULL, so writing a null for it would fail, and Area comes out as 3 * 2 = 6.
  const auto row = getRow(beds, insert(beds, {{}, 3.0}));
  EXPECT_EQ(textOf(valueOf(row, 2)), "it's");
  EXPECT_EQ(textOf(valueOf(row, 3)), "6");
  EXPECT_EQ(valueOf(row, 4).vt, VT_DATE);
  // SQLite refuses to write a computed column, so Store has to leave Area out of its update. The
  // row is read again below because Area changes in the database, to 4 * 2 = 8.
  setValue(row, 1, 4.0);
  ASSERT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(textOf(valueOf(getRow(beds, 1), 3)), "8");
}

// A view shows the values of its tables, with their types.
TEST_F(UndescribedTables, AViewKeepsTheTypesOfItsTables) {
  execute(u"CREATE TABLE Visits (ID INTEGER PRIMARY KEY, N INTEGER)");
  execute(u"CREATE VIEW Both AS SELECT Towns.OID, Land, N FROM Towns, Visits");
  // Both numbers exceed 32 bits, so they arrive whole only if the view keeps the 64-bit types of
  // the ObjectID and of N.
  execute(u"UPDATE Towns SET OID = 5000000000 WHERE Name = 'Oak'");
  execute(u"INSERT INTO Visits VALUES (1, 6000000000)");
  const auto both = openTable(workspace, u"Both");
  // Land keeps the 32-bit type that it has in Towns, whereas an INTEGER column from plain SQL is
  // read as a 64-bit one.
  EXPECT_EQ(ask(*fieldOf(both, u"Land"), &IField::get_Type), vornFieldTypeInteger);
  EXPECT_EQ(ask(*fieldOf(both, u"N"), &IField::get_Type), vornFieldTypeBigInteger);
  // The view pairs each town with the one visit. Oak is the town without a Land, so a single row
  // is left.
  EXPECT_EQ(rowsOf(search(both, where(u"Land IS NULL"))), "5000000000,null,6000000000");
}

TEST_F(UndescribedTables, ABrokenViewLeavesTheOtherDatasetsListed) {
  // SQLite accepts a view on a column that does not exist and fails once the view is used. Listing
  // the datasets has to open them and leaves Broken out, but listing the names still shows it.
  execute(u"CREATE VIEW Broken AS SELECT Gone FROM Wells");
  EXPECT_EQ(outline(datasetsOf(workspace)), "Lands Southern Towns Wells");
  EXPECT_EQ(outline(namesOf(workspace)), "Broken Lands Southern Towns Wells");

  const auto lands = openTable(workspace, u"Lands");
  // SQLite checks the views of the whole schema when it renames a table or drops a column. Broken
  // therefore blocks changes to Lands, which it does not even use, and the message must name the
  // view to blame.
  EXPECT_EQ(query<IDataset>(lands)->Rename(BString(u"Countries")), error::InvalidSql);
  EXPECT_THAT(lastError(), testing::HasSubstr("view Broken"));
  EXPECT_EQ(lands->DeleteField(fieldOf(lands, u"Rank").get()), error::FieldError);
  EXPECT_THAT(lastError(), testing::HasSubstr("view Broken"));
  // Adding the missing column mends the view. It opens with no rows, since Wells is empty, and the
  // two changes refused above now succeed.
  ASSERT_EQ(openTable(workspace, u"Wells")->AddField(newField(u"Gone", vornFieldTypeString).get()), S_OK);
  EXPECT_EQ(count(openTable(workspace, u"Broken")), 0);
  ASSERT_EQ(query<IDataset>(lands)->Rename(BString(u"Countries")), S_OK) << lastError();
  ASSERT_EQ(lands->DeleteField(fieldOf(lands, u"Rank").get()), S_OK) << lastError();
  // Here the refusal has another cause: the view Southern selects Name, so dropping that column
  // would break it.
  const auto towns = openTable(workspace, u"Towns");
  EXPECT_EQ(towns->DeleteField(fieldOf(towns, u"Name").get()), error::FieldError) << "a view shows it";
}

// The connection keeps compiled statements, which must not outlive the schema for which they were compiled.
TEST_F(UndescribedTables, AreDescribedAnewAfterEachChange) {
  // Opens the table on each call but asks with the same clause, so a statement compiled for an
  // earlier schema could be taken for the new one. N > 0 also drops the town without a Land, which
  // leaves three rows.
  const auto rows = [&](const char16_t* table) { return rowsOf(search(openTable(workspace, table), where(u"N > 0"))); };
  execute(u"CREATE VIEW Halves AS SELECT Land AS N FROM Towns");
  EXPECT_EQ(rows(u"Halves"), "2;1;2");
  execute(u"DROP VIEW Halves");
  // The same view name now gives halves. With the integer type of the earlier view, 0.5 could not
  // come out right.
  execute(u"CREATE VIEW Halves AS SELECT Land / 2.0 AS N FROM Towns");
  EXPECT_EQ(rows(u"Halves"), "1;0.5;1");
  execute(u"DROP VIEW Halves");
  execute(u"CREATE TABLE Shares (N INTEGER)");
  execute(u"CREATE VIEW Numbers AS SELECT Land AS N FROM Towns UNION ALL SELECT N FROM Shares");
  // This table object stays open while Shares is dropped and made again beneath it. N changes from
  // INTEGER to DOUBLE there, and the search must find 0.5 without the view being opened anew.
  const auto numbers = openTable(workspace, u"Numbers");
  for (const char16_t* sql :
       {u"DROP TABLE Shares", u"CREATE TABLE Shares (N DOUBLE)", u"INSERT INTO Shares VALUES (0.5)"})
    execute(sql);
  EXPECT_EQ(rowsOf(search(numbers, where(u"N BETWEEN 0.1 AND 0.9"))), "0.5");
  const auto transactions = query<ITransactions>(workspace);
  // The view has to be read inside the transaction, so that a statement is compiled for a
  // definition that the rollback then takes away. The other tool adds a different view under the
  // same name.
  check(transactions->StartTransaction());
  execute(u"CREATE VIEW Halves AS SELECT Land AS N FROM Towns");
  EXPECT_EQ(rows(u"Halves"), "2;1;2");
  check(transactions->AbortTransaction());
  runAsOtherTool(folder.file(), "CREATE VIEW Halves AS SELECT Land / 2.0 AS N FROM Towns");
  EXPECT_EQ(rows(u"Halves"), "1;0.5;1") << "SQLite gives this schema the number of the one that was rolled back";

  execute(u"CREATE TABLE Visits (N INTEGER, Note TEXT, Day DATE, Moment DATETIME)");
  execute(u"INSERT INTO Visits VALUES (1, 'dry', '2024-05-31', '2024-05-31 12:00:00')");
  execute(u"CREATE VIEW Latest AS SELECT * FROM Visits");
  // Both objects are opened while Note exists. Dropping it moves Day and Moment one place to the
  // left, in the table and in the view's SELECT * alike, and both objects must follow.
  const auto visits = openTable(workspace, u"Visits"), latest = openTable(workspace, u"Latest");
  ASSERT_EQ(visits->DeleteField(fieldOf(visits, u"Note").get()), S_OK) << lastError();
  EXPECT_EQ(rows(u"Visits"), "1,2024-05-31,2024-05-31 12:00:00");
  EXPECT_EQ(rowsOf(search(latest)), "1,2024-05-31,2024-05-31 12:00:00");
  execute(u"DROP VIEW Latest");
  // The new table has the same columns with Moment before Day. Reading by the old places would
  // take a moment for a day, which is refused for a DATE.
  runAsOtherTool(
      folder.file(),
      "CREATE TABLE Sorted (N INTEGER, Moment DATETIME, Day DATE); INSERT INTO Sorted SELECT N, Moment, Day FROM "
      "Visits; DROP TABLE Visits; ALTER TABLE Sorted RENAME TO Visits");
  EXPECT_EQ(rows(u"Visits"), "1,2024-05-31 12:00:00,2024-05-31");

  // The filter names a table other than the one searched, so its statement depends on Visits as
  // well. While Visits holds 1 it finds Elm; after the drop the same filter must fail and not run
  // on what was compiled before.
  const auto visited = where(u"Land IN (SELECT N FROM Visits)");
  EXPECT_EQ(rowsOf(search(openTable(workspace, u"Towns"), visited)), "2,Elm,1,shape");
  execute(u"DROP TABLE Visits");
  EXPECT_EQ(openTable(workspace, u"Towns")->Search(visited.get(), VARIANT_TRUE, Ref<ICursor>().out()),
            error::TableNotFound);
}

// The three datasets are opened before another tool drops the columns, and are then asked for
// their extents.
TEST_F(UndescribedTables, ExtentsFollowTheFields) {
  execute(u"CREATE TABLE Visits (N INTEGER, Note TEXT, Day DATE)");
  execute(u"INSERT INTO Visits (N) VALUES (1)");
  const auto wells = query<IGeoDataset>(openTable(workspace, u"Wells"));
  const auto allWells = query<IGeoDataset>(openQuery({u"Wells"}));
  // The join matches the single visit, with N = 1, to Elm. The dropped Note plays no part in it,
  // so its extent stays.
  const auto visited = query<IGeoDataset>(openQuery({u"Towns, Visits", u"Shape", u"N = Land"}));
  runAsOtherTool(folder.file(), "ALTER TABLE Visits DROP COLUMN Note; ALTER TABLE Wells DROP COLUMN Shape");
  for (const auto& [dataset, isEmpty] : {std::pair(wells, true), {allWells, true}, {visited, false}}) {
    Ref<IEnvelope> extent;
    // A shape field that has gone is no error here. The extent is given as usual, but is empty.
    ASSERT_EQ(dataset->get_Extent(extent.out()), S_OK) << lastError();
    EXPECT_EQ(ask(*extent, &IGeometry::get_IsEmpty) != VARIANT_FALSE, isEmpty);
  }
}

// SQLite gives the place of a deleted last row to the next new one.
TEST_F(UndescribedTables, AnUpdateCursorChangesOnlyTheRowThatItHasReturned) {
  // One table has a declared key, which is not its first column, and the other has none. The
  // cursor must know its current row in both.
  execute(u"CREATE TABLE Keyed (N INTEGER, ID INTEGER PRIMARY KEY)");
  execute(u"CREATE TABLE Keyless (N INTEGER)");
  for (const char16_t* name : {u"Keyed", u"Keyless"}) {
    const auto table = openTable(workspace, name);
    for (const int32_t number : {1, 2, 3}) insert(table, {number});
    // Descending order deletes the last row first, which is the case where SQLite gives the place
    // away: 3 is deleted, and 13 takes its rowid. The condition N < 10 keeps the new rows out of
    // the cursor's own run.
    const auto rows = update(table, ordered(u"N < 10", u"ORDER BY N DESC"));
    while (const auto row = next(rows)) {
      const int64_t number = valueOf(row, 0).llVal;
      ASSERT_EQ(rows->DeleteRow(), S_OK) << lastError();
      insert(table, {number + 10});
      // The current row is gone, but its place may be taken again. A change by rowid alone would
      // hit the row just inserted, such as 13 in the place of 3, so both calls must fail.
      EXPECT_TRUE(failed(rows->UpdateRow(row.get())));
      EXPECT_TRUE(failed(rows->DeleteRow()));
    }
    // The two counts together show that the three new rows are there unharmed and that the three
    // old ones are gone.
    EXPECT_EQ(count(table, where(u"N IN (11, 12, 13)")), 3);
    EXPECT_EQ(count(table), 3);
  }
}

// SQLite does not know that the new row object has an ObjectID.
TEST_F(UndescribedTables, ANewRowDoesNotReplaceOneThatWasInsertedMeanwhile) {
  const auto wells = openTable(workspace, u"Wells");
  // The row object already has an ObjectID before it is stored. The insert below takes the same
  // one, 1, so Store must fail with the constraint error and leave the inserted row alone.
  const auto waiting = createRow(wells);
  insert(wells, {{}, pointAt(1, 2)});
  EXPECT_EQ(waiting->Store(), error::DatabaseError);
  EXPECT_THAT(lastError(), testing::HasSubstr("UNIQUE"));
  EXPECT_EQ(rowsOf(search(wells)), "1,shape");
  // A row object made after the failure gets an ObjectID that is free.
  EXPECT_EQ(createRow(wells)->Store(), S_OK) << lastError();
}

// Such a table has another column in the file, which keeps its rows apart.
TEST_F(UndescribedTables, SqlShowsNoFieldButThoseOfATableWithoutObjectIds) {
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Note", vornFieldTypeString)}));
  for (int i = 0; i < 2; ++i) insert(notes, {u"dry"});
  // Copying with SELECT * must not turn the extra column into an ordinary one. The same holds for
  // the view below, where Notes appears twice and the second Note is renamed to Note:1.
  execute(u"CREATE TABLE Copied AS SELECT * FROM Notes");
  execute(u"CREATE VIEW Shown AS SELECT * FROM Notes AS a, Notes AS b, Lands WHERE OID = 1");
  EXPECT_EQ(rowsOf(search(openTable(workspace, u"Copied"))), "dry;dry");
  EXPECT_EQ(fieldNamesOf(fieldsOf(openTable(workspace, u"Shown"))), "Note,Note:1,OID,Name,Rank");
  EXPECT_EQ(rowsOf(evaluate({u"Notes"})), "dry;dry");
  // DISTINCT shows that the extra column stays out of the query itself: if it took part, the two
  // equal notes would differ and both would remain.
  EXPECT_EQ(rowsOf(evaluate({.tables = u"Notes", .prefix = u"DISTINCT"})), "dry");
  EXPECT_EQ(rowsOf(evaluate({u"(SELECT * FROM Notes) AS Few"})), "dry;dry");
}

// The branches of a UNION ALL may have different types or be plain NULLs. The cases check that the
// type is found wherever a branch declares it, and that a value which would be changed by it is
// refused.
TEST_F(UndescribedTables, AViewThatUnitesTablesShowsValuesOfTheDeclaredType) {
  execute(u"CREATE TABLE Earlier AS SELECT * FROM Towns WHERE Land = 1");
  execute(u"CREATE TABLE Days (Day DATE, Code TEXT)");
  execute(u"INSERT INTO Days VALUES ('2024-05-31', '007')");
  constexpr const char* kRefused = nullptr;
  for (const auto& [sql, rows] :
       {std::pair{u"SELECT Shape FROM Earlier UNION ALL SELECT Shape FROM Towns WHERE Land = 1", "shape;shape"},
        std::pair{u"SELECT Day FROM Days UNION ALL SELECT Day FROM Days", "2024-05-31;2024-05-31"},
        std::pair{u"SELECT NULL AS Land UNION ALL SELECT Land FROM Towns WHERE Land = 1", "null;1"},
        std::pair{u"SELECT NULL AS Shape UNION ALL SELECT Shape FROM Towns WHERE Land = 1", "null;shape"},
        std::pair{u"SELECT Shape FROM Towns WHERE Land = 1 UNION ALL SELECT NULL", "shape;null"},
        std::pair{u"SELECT NULL AS S UNION ALL SELECT Shape FROM Towns WHERE Land = 1 UNION ALL SELECT NULL",
                  "null;shape;null"},
        std::pair{u"SELECT Land FROM Towns WHERE Land = 1 UNION ALL SELECT Code FROM Days", "1;007"},
        std::pair{u"SELECT Code FROM Days UNION ALL SELECT Land FROM Towns", kRefused}}) {
    SCOPED_TRACE(toUtf8(sql));
    execute((u"CREATE VIEW United AS " + std::u16string(sql)).c_str());
    const auto united = openTable(workspace, u"United");
    // The search of the opened view and the evaluated query must agree on the rows and on the
    // refusal.
    for (const auto& found : {search(united), evaluate({u"United"})})
      if (rows)
        EXPECT_EQ(rowsOf(found), rows);
      else
        EXPECT_EQ(found->NextRow(Ref<IRow>().out()), error::ValueTypeMismatch) << "7 in place of 007";
    // The view counts as a feature class exactly when one of its branches selects Shape, also
    // where the first branch is NULL or the column is called S.
    EXPECT_EQ(query<IFeatureClass>(united) != nullptr, std::u16string_view(sql).find(u"Shape") != std::u16string::npos);
    execute(u"DROP VIEW United");
  }
  // Code allows three characters, but that limit does not hold for the names in the other branch.
  // The length is therefore given as 0, as for the columns whose length is not checked.
  newTable(workspace, u"Codes", newFields({newField(u"Code", vornFieldTypeString, 3)}));
  execute(u"CREATE VIEW Labels AS SELECT Name FROM Towns UNION ALL SELECT Code FROM Codes");
  EXPECT_EQ(ask(*fieldOf(openTable(workspace, u"Labels"), u"Name"), &IField::get_Length), 0) << "names may be longer";
}

TEST_F(UndescribedTables, ColumnsWithoutATypeHaveThatOfTheirValues) {
  // Aggregates and expressions have no declared type in SQLite. For Land 2 there are two towns, so
  // Total is 2 and Part is 2 / 4 = 0.5, and the filter must compare both the number and the text
  // properly.
  execute(
      u"CREATE VIEW Totals AS SELECT Land, count(*) AS Total, avg(Land) / 4 AS Part, upper(max(Name)) AS Last FROM "
      u"Towns WHERE Land > 0 GROUP BY Land");
  const auto totals = openTable(workspace, u"Totals");
  EXPECT_EQ(rowsOf(search(totals, where(u"Total = 2 AND Last = 'FIR'"))), "2,2,0.5,FIR");

  // Long is 5000000000000001 * 5 + 1 = 25000000000000006 for Elm, which a double cannot hold, so
  // it must be read as an integer. The copied shapes must still be found by place, although CREATE
  // TABLE AS does not carry over their declared type.
  execute(u"CREATE TABLE Copied AS SELECT *, Land + 5000000000000001 * 5 AS Long FROM Towns");
  const auto copied = openTable(workspace, u"Copied");
  EXPECT_EQ(rowsOf(search(copied, lying(vornSpatialRelIntersects, pointAt(5, 6)))), "2,Elm,1,shape,25000000000000006");
  EXPECT_EQ(rowsOf(evaluate({u"Copied", u"*", u"Land = 1"})), "2,Elm,1,shape,25000000000000006");
}

TEST_F(UndescribedTables, ColumnsWithoutATypeHaveThatOfTheirFirstValuesAmongNulls) {
  // The first 1100 of the 1200 rows hold NULL in the untyped columns, so a look at the first few
  // rows would find no type. Twice is reported as Double although its first value, 2202, is whole.
  // A column with nothing but NULLs becomes a string.
  execute(
      u"CREATE VIEW Counted AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1200) "
      u"SELECT i, iif(i > 1100, i * 2, NULL) AS Twice, iif(i > 1100, 'n' || i, NULL) AS Name, "
      u"iif(i > 1100, CAST('b' AS BLOB), NULL) AS Bytes, NULL AS Never FROM n");
  const auto counted = openTable(workspace, u"Counted");
  const auto typeOf = [&](const char16_t* field) { return ask(*fieldOf(counted, field), &IField::get_Type); };
  EXPECT_EQ(typeOf(u"Twice"), vornFieldTypeDouble);
  EXPECT_EQ(typeOf(u"Name"), vornFieldTypeString);
  EXPECT_EQ(typeOf(u"Bytes"), vornFieldTypeBlob);
  EXPECT_EQ(typeOf(u"Never"), vornFieldTypeString);
}

TEST_F(UndescribedTables, AColumnWithoutATypeTakesOrdinaryValuesBeforeItHasAny) {
  // Name and Value have no declared type and, at first, no values to judge by. A text and a number
  // must go in all the same.
  execute(u"CREATE TABLE Settings (ID INTEGER PRIMARY KEY, Name, Value)");
  auto settings = openTable(workspace, u"Settings");
  insert(settings, {{}, u"speed", 5.5});
  // Numbers with and without a fraction can be read from the same column, but the bytes in the
  // third row are refused.
  execute(u"INSERT INTO Settings VALUES (2, 'size', 7), (3, 'icon', x'FF00')");
  const auto rows = search(settings);
  EXPECT_EQ(textOf(valueOf(next(rows), 2)), "5.5");
  EXPECT_EQ(textOf(valueOf(next(rows), 2)), "7");
  EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::ValueTypeMismatch);
}

TEST_F(UndescribedTables, ADayIsStoredAndFoundLikeThoseOfOtherPrograms) {
  execute(u"CREATE TABLE Visits (ID INTEGER PRIMARY KEY, Day DATE)");
  execute(u"INSERT INTO Visits VALUES (1, '2024-05-31'), (2, '2024-05-30')");
  const auto visits = openTable(workspace, u"Visits");
  // The same day is inserted once as a date value and once as text. Both must be stored in the
  // plain form of row 1, which makes three matches.
  insert(visits, {{}, Variant::ofDate(45443)});
  insert(visits, {{}, u"2024-05-31"});
  EXPECT_EQ(count(visits, where(u"Day = '2024-05-31'")), 3);
  // Asks the file directly and compares as text, so a day stored with a time behind it would be
  // missed.
  EXPECT_THAT(rowsIn(folder.file(), "SELECT count(*) FROM Visits WHERE Day = '2024-05-31'"), testing::ElementsAre("3"));
}

TEST_F(UndescribedTables, CopiesAcceptTheLengthsThatSqlDoesNotCheck) {
  // SQLite does not enforce the 3 in VARCHAR(3), so the seven letters of Quercus are stored.
  // Reporting 0 as the length keeps the copy from refusing them, both here and for the joined
  // field.
  execute(u"CREATE TABLE Loose (ID INTEGER PRIMARY KEY, A VARCHAR(3), B VARCHAR(3))");
  execute(u"INSERT INTO Loose VALUES (1, 'Quercus', 'Oak')");
  const auto loose = openTable(workspace, u"Loose");
  // Record sets and joins make their own tables with these fields.
  EXPECT_EQ(ask(*fieldOf(loose, u"A"), &IField::get_Length), 0);
  EXPECT_EQ(ask(*fieldOf(openQuery({u"Loose, Lands"}), u"Loose.A"), &IField::get_Length), 0);
  ASSERT_EQ(copyTable(loose, workspace, u"Copied"), S_OK) << lastError();
  EXPECT_EQ(rowsOf(search(openTable(workspace, u"Copied"))), "1,Quercus,Oak");
}

// Dates inside a subquery must compare as they do outside it, whichever way the subquery names its
// tables. Of the visits, 2 is the latest, 3 the earliest, and 1 and 2 belong to Ann.
TEST_F(UndescribedTables, ASubqueryComparesLikeItsClause) {
  execute(u"CREATE TABLE Visits (ID INTEGER PRIMARY KEY, Who TEXT, At DATETIME)");
  execute(
      u"INSERT INTO Visits VALUES (1, 'Ann', '2024-05-31 12:00:00'), (2, 'Ann', '2024-06-01 12:00:00'), "
      u"(3, 'Ben', '2024-05-30 10:00:00')");
  // The names with umlauts test identifiers beyond ASCII. The text column OID hides the name that
  // SQLite otherwise gives to the rowid, so asking for it must give a and b.
  execute(u"CREATE TABLE Bäume (ID INTEGER PRIMARY KEY, Höhe REAL, Seen DATETIME, OID TEXT)");
  execute(u"INSERT INTO Bäume VALUES (1, 5, '2024-06-01 12:00:00', 'a'), (2, 7, NULL, 'b')");
  const auto visits = openTable(workspace, u"Visits");
  // The clauses cover aliases, the prefix main, outer columns, nested queries and WITH. In the NOT
  // EXISTS case the latest visit of each person remains, 2 and 3. Where WITH defines its own
  // Visits, that one hides the table, so At equals Ben's time and row 3 is found.
  for (const auto& [clause, ids] : std::initializer_list<std::pair<const char16_t*, const char*>>{
           {u"At = (SELECT MAX(At) FROM Visits)", "2"},
           {u"At < (SELECT MAX(At) FROM Visits)", "1;3"},
           {u"Visits.At IN (SELECT MAX(v.At) FROM main.Visits AS v GROUP BY v.Who)", "2;3"},
           {u"At IN (SELECT main.Visits.At FROM main.Visits WHERE ID > 1)", "2;3"},
           {u"NOT EXISTS (SELECT * FROM Visits AS v WHERE v.Who = Visits.Who AND v.At > Visits.At)", "2;3"},
           {u"EXISTS (SELECT * FROM Bäume WHERE SEEN = At AND Höhe = 5)", "2"},
           {u"2 = (SELECT COUNT(*) FROM (SELECT Höhe AS Who FROM Bäume GROUP BY Who))", "1;2;3"},
           {u"(SELECT COUNT(*) FROM Towns WHERE At = '2024-05-30 10:00:00') > 0", "3"},
           {u"At = (SELECT MIN(At) FROM (SELECT * FROM visits WHERE Who = 'Ann'))", "1"},
           {u"At = (WITH last(At) AS (SELECT MAX(At) FROM Visits) SELECT At FROM last)", "2"},
           {u"At = (WITH Visits(At) AS (SELECT '2024-05-30 10:00:00') SELECT At FROM Visits)", "3"},
           {u"At IN (WITH a AS (SELECT At FROM Visits WHERE ID = 1), b AS (SELECT At FROM a) SELECT At FROM b)", "1"},
           {u"At IN (SELECT At FROM Visits WHERE ID = 1 UNION SELECT MIN(At) FROM Visits ORDER BY 1)", "1;3"},
           {u"ID IN (SELECT ID FROM Visits WHERE At > (SELECT MIN(At) FROM Visits))", "1;2"},
           {u"EXISTS (SELECT 1 FROM Visits AS v WHERE v.Who = Visits.Who AND v.rowid < Visits.rowid)", "2"},
           {u"rowid IN (SELECT MIN(rowid) FROM Visits WHERE At > '2024-05-31' GROUP BY Who)", "1"}}) {
    SCOPED_TRACE(toUtf8(clause));
    std::string found;
    for (const auto rows = search(visits, where(clause)); const auto row = next(rows);)
      found += (found.empty() ? "" : ";") + textOf(valueOf(row, 0));
    EXPECT_EQ(found, ids);
    EXPECT_EQ(rowsOf(evaluate({u"Visits", u"ID", clause})), ids);
  }

  // The list of ids limits the rows found but not what the subquery sees. The maximum is still
  // that of row 2, so 3 remains.
  EXPECT_EQ(oidsOf(search(visits, among({2, 3}, u"At < (SELECT MAX(At) FROM Visits)"))), Oids{3});

  constexpr char16_t kLast[] =
      u"Visits AS v JOIN (SELECT Who, MAX(At) AS Last FROM Visits GROUP BY Who) AS l ON v.Who = l.Who AND v.At = "
      u"l.Last";
  EXPECT_EQ(rowsOf(evaluate({kLast, u"v.ID"})), "2;3");
  // The columns come from a subquery in place of a table. At must still be a date, and visits 1
  // and 2 are later than the start of 2024-05-31.
  const auto found = openQuery({u"(SELECT ID, At FROM Visits) AS v", u"*", u"At > '2024-05-31'"});
  EXPECT_EQ(ask(*fieldOf(found, u"At"), &IField::get_Type), vornFieldTypeDate);
  EXPECT_EQ(count(found), 2);

  EXPECT_EQ(rowsOf(evaluate({u"Bäume", u"OID"})), "a;b");

  const auto both = openQuery({u"Visits, Bäume", u"*", u"Visits.ID = Bäume.ID"});
  runAsOtherTool(folder.file(), "ALTER TABLE Visits ADD Note TEXT");  // the open query keeps its fields where they are
  // Visits had three fields when the query was opened, so the height is at place 4, after
  // Bäume.ID. If the new Note were counted, that place would hold the ID instead.
  EXPECT_EQ(textOf(valueOf(next(search(both)), 4)), "5");

  // Visits 1 and 3 lie before the latest one and are deleted, which leaves visit 2.
  ASSERT_EQ(visits->DeleteSearchedRows(where(u"At < (SELECT MAX(At) FROM Visits)").get()), S_OK) << lastError();
  EXPECT_EQ(count(visits), 1);
  // An open query does not need the columns that it does not name.
  execute(u"DROP TABLE Visits");
  // The new Visits lacks Who. The query opened above names just ID and At, so it goes on working
  // and finds the one new row.
  execute(u"CREATE TABLE Visits (ID INTEGER PRIMARY KEY, At DATETIME)");
  execute(u"INSERT INTO Visits VALUES (1, '2024-06-01 12:00:00')");
  EXPECT_EQ(count(found), 1);
}

TEST_F(UndescribedTables, AddedFieldsKeepTheirTypes) {
  const auto wells = openTable(workspace, u"Wells");
  for (const vornFieldType type : {vornFieldTypeTimestampOffset, vornFieldTypeDateOnly, vornFieldTypeDate}) {
    // The number of the type goes into the field name, so that the three fields added to the same
    // table do not clash.
    const std::u16string name = u"F" + toUtf16(std::to_string(type));
    ASSERT_EQ(wells->AddField(newField(name.c_str(), type).get()), S_OK) << lastError();
    EXPECT_EQ(ask(*fieldOf(wells, name.c_str()), &IField::get_Type), type);
  }
}

TEST_F(UndescribedTables, AddedFieldsKeepNothingButTheirNamesAndTypes) {
  execute(u"CREATE TABLE Beds (ID INTEGER PRIMARY KEY, Edits INTEGER)");
  // The trigger counts updates of Beds. Edits is still 0 after the field has been added, so
  // filling the existing row must not set off the trigger.
  runAsOtherTool(folder.file(), "CREATE TRIGGER Log AFTER UPDATE ON Beds BEGIN UPDATE Beds SET Edits = Edits + 1; END");
  execute(u"INSERT INTO Beds VALUES (1, 0)");
  const auto beds = openTable(workspace, u"Beds");
  const auto depth = newField(u"Depth", vornFieldTypeDouble);
  // The default serves once: the row that exists gets 1.5, while the row inserted later gets null.
  // That null also shows that the ban on nulls is not kept.
  const Variant value(1.5);
  check(depth->put_DefaultValue(&value));
  check(depth->put_IsNullable(VARIANT_FALSE));
  check(depth->put_AliasName(BString(u"Lost")));
  check(depth->putref_Domain(newRange(u"Unused", 1, 2).get()));
  ASSERT_EQ(beds->AddField(depth.get()), S_OK) << lastError();
  insert(beds, {});
  EXPECT_EQ(rowsOf(search(beds)), "1,0,1.5;2,null,null");
  // The field's own name replaces the alias, and the domain is not added to the workspace, which
  // answers S_FALSE for it.
  EXPECT_EQ(ask(*fieldOf(beds, u"Depth"), &IField::get_AliasName).str(), u"Depth");
  EXPECT_EQ(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Unused"), Ref<IDomain>().out()), S_FALSE);
}

// Without a rowid there is nothing by which a single row could be picked out for deletion. The
// call must refuse before it changes anything, so both rows remain.
TEST_F(UndescribedTables, SingleRowsWithoutRowidsAreNotChanged) {
  execute(u"CREATE TABLE Keyed (Name TEXT PRIMARY KEY) WITHOUT ROWID");
  execute(u"INSERT INTO Keyed VALUES ('Oak'), ('Elm')");
  const auto keyed = openTable(workspace, u"Keyed");
  EXPECT_EQ(keyed->DeleteSearchedRows(where(u"Name = 'Oak'").get()), error::NotSupported);
  EXPECT_THAT(lastError(), testing::HasSubstr("WITHOUT ROWID"));
  EXPECT_EQ(count(keyed), 2);
}

// Which interfaces the name offers depends on its state. With neither table, workspace nor shape
// field it is no feature class name, and Open fails.
TEST_F(UndescribedTables, ANameIsAFeatureClassNameOnlyWithAShapeField) {
  const auto name = create<IDBTableNameImpl>(CLSID_DBTableName);
  const auto dataset = query<IDatasetName>(name);
  EXPECT_FALSE(query<IFeatureClassName>(name));
  EXPECT_FALSE(query<IPersist>(name));
  EXPECT_EQ(dataset->put_Name(BString(u"Wells")), error::NotSupported);
  Ref<IUnknown> table;
  EXPECT_EQ(query<IName>(name)->Open(table.out()), E_FAIL);

  // Even an empty shape field name makes this a feature class name. The feature class interface
  // then still refuses to change the type or the field; other tests set them through
  // IDBTableNameImpl.
  check(name->put_ShapeFieldName(BString(u"")));
  EXPECT_EQ(ask(*dataset, &IDatasetName::get_Type), vornDTFeatureClass);
  EXPECT_EQ(query<IFeatureClassName>(name)->put_ShapeType(vornGeometryPoint), error::NotSupported);
  EXPECT_EQ(query<IFeatureClassName>(name)->put_ShapeFieldName(BString(u"Shape")), error::NotSupported);
  // An empty shape field does not survive the stream: the name comes back as that of a plain
  // table.
  EXPECT_EQ(ask(*query<IDatasetName>(throughStream(name.get())), &IDatasetName::get_Type), vornDTTable);
}

TEST_F(UndescribedTables, OldDocumentsHoldNullInPlaceOfTheName) {
  // Version 4 is the last for which null is written. Reading succeeds in both cases, so a caller
  // has to check the loaded name and not just the result.
  for (const int32_t version : {4, 5}) {
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    check(setStreamDocumentVersion(stream.get(), version));
    check(write(stream.get(), nameOf(u"Wells")));
    // Reading starts where the stream stands, so it must go back to the start after writing.
    check(stream->Seek(0, SeekFrom::Start, nullptr));
    Ref<IName> loaded;
    ASSERT_EQ(read(stream.get(), loaded), S_OK);
    EXPECT_EQ(loaded != nullptr, version == 5);
  }
}

}  // namespace
}  // namespace vorn::stored

/*
 * Checks query tables, that is, queries opened as tables that can be searched, counted and
 * filtered again. openQuery builds one from clause texts, and the tests compare its rows with
 * strings and often its count with the same strings. They cover filters on top of a query's own
 * clauses, joins, ObjectIDs and shapes. The last tests keep tables open while the data or the
 * columns below them change, and check what is then followed, kept or refused.
 */
#include <array>

#include <vorn/virtual_tables.h>

#include "framework/cloning/cloning.h"
#include "platform/values/variant.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

using QueryResults = Towns;

TEST_F(QueryResults, FiltersNarrowTheQuery) {
  // The condition leaves Ash, Fir and Oak; Elm, with OID 2, is missing from all results of this
  // query.
  const Texts joined{kTownsWithLands, u"Towns.Name, Shape", u"Towns.OID = 1 OR Towns.OID > 2"};
  // In descending order of names the limit keeps Oak, Fir and Elm, and cuts off Ash.
  const Texts limited{u"Towns", u"OID, Name AS Town, Shape", u"", u"", u"ORDER BY Name DESC LIMIT 3"};
  // The aliases are spelled like the SQL constants. A filter must still take them for columns, or
  // False = 'Oak' would compare a constant and miss row 4.
  const Texts constants{u"Towns", u"OID AS \"True\", Name AS False", u"", u"DISTINCT"};
  // A "-" marks a field that the filter did not ask for, unlike null. Ash is below 'F' as well,
  // but the query's limit has already removed it, so that filter finds just Elm. For the same
  // reason the OIDs 1 and 3 give only Fir. With 1, 2 and 3 the rows keep the query's order, Fir
  // before Elm.
  const struct {
    Texts texts;
    Ref<IQueryFilter> filter;
    const char* rows;
  } cases[] = {
      {constants, where(u"\"True\" = 2 OR False = 'Oak'"), "2,Elm;4,Oak"},
      {joined, where(u"Lands.Rank = 9", u"Towns.Name"), "Ash,-;Fir,-"},  // a column that is not selected
      {joined, ordered(u"", u"ORDER BY \"Towns.Name\" DESC", -1, 2), "Oak,null;Fir,shape"},
      {joined, lying(vornSpatialRelIntersects, envelope(4, 4, 10, 10)), "Fir,shape"},
      {limited, where(u"Town < 'F'"), "2,Elm,shape"},  // applies after the query's own limit
      {limited, where(u"Towns.OID = 4", u"Town"), "-,Oak,-"},
      {limited, lying(vornSpatialRelIntersects, envelope(0, 0, 7, 7)), "2,Elm,shape"},
      {limited, among({1, 3}), "3,Fir,shape"},
      {limited, among({1, 2, 3}, u"Town < 'G' AND Towns.OID > 1"), "3,Fir,shape;2,Elm,shape"},
  };
  for (const auto& [texts, filter, rows] : cases) {
    const auto table = openQuery(texts);
    EXPECT_EQ(rowsOf(search(table, filter)), rows);
    // One row more than there are semicolons, so a case needs at least one expected row: an empty
    // text would also count as 1.
    EXPECT_EQ(count(table, filter), 1 + std::ranges::count(std::string_view(rows), ';')) << rows;
  }
}

TEST_F(QueryResults, JoinsCanBeNestedOrListed) {
  execute(u"CREATE TABLE Visits (OID INTEGER PRIMARY KEY, Town INTEGER, Mark TEXT)");
  execute(u"CREATE INDEX VisitedTowns ON Visits (Town)");
  execute(u"INSERT INTO Visits (Town, Mark) VALUES (1, 'good'), (1, 'bad'), (3, 'new')");
  // This OID does not fit into 32 bits, and no town has the OID 9. The row thus shows whether
  // large IDs survive and whether an outer join keeps a visit without a town.
  execute(u"INSERT INTO Visits VALUES (5000000000, 9, 'lost')");
  const char16_t* const fields = u"Towns.Name, Lands.OID, Mark, Visits.OID, Towns.Shape";
  // Ordering by Visits.OID puts Elm first in the second case, since SQLite sorts null before
  // numbers.
  const struct {
    const char16_t *tables, *where;
    const char *all, *nearby;  // nearby: the towns around (9, 8) whose visit has a mark
  } cases[] = {
      {u"Towns, Lands, Visits", u"Towns.Land = Lands.OID AND Towns.OID = Visits.Town",
       "Ash,2,good,1,shape;Ash,2,bad,2,shape;Fir,2,new,3,shape", "Fir,2,new,3,shape"},
      {u"(Towns INNER JOIN Lands ON Towns.Land = Lands.OID) LEFT OUTER JOIN Visits ON Towns.OID = Visits.Town",
       u"Towns.OID > 1", "Elm,1,null,null,shape;Fir,2,new,3,shape", "Fir,2,new,3,shape"},
      {u"Visits LEFT OUTER JOIN (Towns INNER JOIN Lands ON Towns.Land = Lands.OID) ON Towns.OID = Visits.Town",
       u"Visits.OID > 1", "Ash,2,bad,2,shape;Fir,2,new,3,shape;null,null,lost,5000000000,null", "Fir,2,new,3,shape"},
  };
  // Fir at (9, 8) lies on the right edge of this envelope and still counts as intersecting; Elm at
  // (5, 6) is outside.
  const auto nearby = lying(vornSpatialRelIntersects, envelope(7, 7, 9, 9), u"Visits.Mark IS NOT NULL");
  std::vector<Ref<ITable>> tables;
  for (const auto& [from, condition, all, near] : cases) {
    SCOPED_TRACE(toUtf8(from));
    // The reference is good for this round only, as the next emplace_back may move the elements.
    // The vector keeps the tables open for the index check at the end.
    const auto& table = tables.emplace_back(openQuery({from, fields, condition}));
    EXPECT_EQ(rowsOf(search(table, ordered(u"", u"ORDER BY Visits.OID"))), all);
    EXPECT_EQ(rowsOf(search(table, nearby)), near);
    EXPECT_EQ(count(table), 1 + std::ranges::count(std::string_view(all), ';'));
    EXPECT_EQ(count(table, nearby), 1);
    EXPECT_EQ(indexOf(table, u"Mark"), 2);
    EXPECT_EQ(indexOf(table, u"lands.oid"), 1);
    EXPECT_EQ(ask(*fieldOf(table, u"Visits.OID"), &IField::get_Type), vornFieldTypeBigInteger);
  }

  // The star follows the order of the tables in the join: first the three fields of Visits, then
  // those of Towns, then those of Lands.
  EXPECT_EQ(rowsOf(search(openQuery({cases[2].tables, u"*", u"Visits.OID = 2"}))), "2,1,bad,1,Ash,2,shape,2,South,9");
  // No town has the land -1, so each town comes without a land. The shape is on the right side of
  // the join here, and a spatial filter must still find it.
  const auto matchless =
      openQuery({u"Lands RIGHT JOIN Towns ON Towns.Land = -1", u"Towns.Name, Lands.OID, Towns.Shape"});
  EXPECT_EQ(rowsOf(search(matchless, lying(vornSpatialRelIntersects, envelope(7, 7, 9, 9)))), "Fir,null,shape");

  // A search that uses the spatial index misses a shape that is not in it. The last query is left out: it begins with
  // the visits.
  const int32_t towns = ask(*query<IObjectClass>(openTable(workspace, u"Towns")), &IObjectClass::get_ObjectClassID);
  // The index table has the class ID in its name. Row 3 is Fir, the single match of the nearby
  // filter, so without its entry the count drops from 1 to 0 if the index is used.
  const std::string deletion = "DELETE FROM vorn_shapes_" + std::to_string(towns) + " WHERE vorn$id = 3";
  runAsOtherTool(folder.file(), deletion);
  for (const auto& table : {tables[0], tables[1]}) EXPECT_EQ(count(table, nearby), 0);
}

TEST_F(QueryResults, JoinInEveryKindOfWorkspace) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ScratchWorkspaceFactory, CLSID_FolderWorkspaceFactory,
                           CLSID_ServerWorkspaceFactory}) {
    // Replaces the fixture's workspace, because openQuery and execute work on that member. The
    // opener has to follow, or define would still create its queries in the old workspace.
    workspace = openWorkspace(folder.file(), kind);
    opener = query<IWorkspaceOpen>(workspace);
    EXPECT_EQ(rowsOf(search(openQuery({u"Towns, Lands", u"Towns.Name, Lands.Name", u"Towns.Land = Lands.OID"}))),
              "Ash,South;Elm,North;Fir,South");

    // In memory, only databases fetch the rows of a join one by one.
    const auto lookups = query<IRowLookupFactory>(openTable(workspace, u"Lands"));
    EXPECT_EQ(lookups != nullptr, kind != CLSID_FolderWorkspaceFactory);
    if (!lookups) continue;
    Ref<IRowLookup> lookup;
    Ref<IRow> row;
    ASSERT_EQ(lookups->CreateRowLookup(nullptr, VARIANT_TRUE, lookup.out()), S_OK);
    ASSERT_EQ(lookup->GetRow(2, row.out()), S_OK);
    // Read from the row, not written as 9, because the update below may have raised the value in
    // an earlier round.
    const int16_t rank = valueOf(row, 2).iVal;
    execute(u"UPDATE Lands SET Rank = Rank + 1");
    // Uses the same lookup again after the update, so a lookup that kept the old row would fail
    // here.
    ASSERT_EQ(lookup->GetRow(2, row.out()), S_OK);
    EXPECT_EQ(valueOf(row, 2).iVal, rank + 1);
    EXPECT_EQ(lookup->GetRow(3, row.out()), error::RowNotFound);
  }
}

TEST_F(QueryResults, HaveObjectIdsOnlyIfTheyAreUnique) {
  // None of these can promise a unique ID: a join may repeat one, Name has none, MAX(OID) is
  // computed, and the inner SELECT gives the same value in each row.
  for (const Texts& texts : {Texts{kTownsWithLands}, Texts{u"Towns", u"Name"}, Texts{u"Towns", u"MAX(OID)"},
                             Texts{u"Towns", u"(SELECT OID FROM Towns) AS First"}}) {
    const auto table = openQuery(texts);
    Ref<IRow> row;
    EXPECT_FALSE(ask(*table, &IClass::get_HasOID)) << toUtf8(texts.fields);
    EXPECT_EQ(table->GetRow(1, row.out()), error::NoOidField);
  }

  // The query holds Ash and Fir, with the OIDs 1 and 3. The OID does not have to be the first
  // field.
  const auto table = openQuery({u"Towns", u"Name, OID", u"Land = 2"});
  EXPECT_EQ(ask(*table, &IClass::get_OIDFieldName).view(), u"OID");
  EXPECT_EQ(oidOf(getRow(table, 3)), 3);
  Ref<IRow> row;
  // Row 2 exists in Towns, but not in this query, so it must not be found.
  EXPECT_EQ(table->GetRow(2, row.out()), error::RowNotFound);
  Variant ids = makeArray(VT_I4, 3);
  std::ranges::copy(std::array{3, 2, 1}, static_cast<int32_t*>(ids.parray->data));
  Ref<ICursor> cursor;
  ASSERT_EQ(table->GetRows(ids, VARIANT_TRUE, cursor.out()), S_OK);
  // The unknown ID 2 is left out without an error, and the others come in the order asked for.
  EXPECT_EQ(oidsOf(cursor), (std::vector<int64_t>{3, 1}));
}

TEST_F(QueryResults, AreFeatureClassesIfTheySelectAShape) {
  EXPECT_FALSE(query<IFeatureClass>(openQuery({u"Towns", u"Name"})));
  const auto features = query<IFeatureClass>(openQuery({kTownsWithLands, u"*", u"Towns.OID > 1"}));
  ASSERT_TRUE(features);
  EXPECT_EQ(ask(*features, &IFeatureClass::get_ShapeType), vornGeometryPoint);
  EXPECT_EQ(ask(*features, &IFeatureClass::get_ShapeFieldName).view(), u"Towns.Shape");
  WKSEnvelope bounds;
  check(ask(*query<IGeoDataset>(features), &IGeoDataset::get_Extent)->QueryWKSCoords(&bounds));
  // Spans Elm (5, 6) and Fir (9, 8). Ash is excluded by the condition, and Oak has no shape to
  // add.
  EXPECT_EQ(std::tuple(bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax), std::tuple(5, 6, 9, 8));
}

TEST_F(QueryResults, EachShapeFieldKeepsItsSpatialReference) {
  const auto shape = newShapeField(u"Shape", vornGeometryPoint, reference(kUtm32));
  insert(newTable(workspace, u"Wells", newFields({newField(u"OID", vornFieldTypeOID), shape})), {{}, pointAt(3, 4)});

  // The number is also the position of Wells.Shape in the selection. Trying both orders catches a
  // result that applies the reference of one shape field to the other.
  for (const int32_t wells : {0, 1}) {
    const auto row =
        next(evaluate({u"Towns, Wells", wells ? u"Towns.Shape, Wells.Shape" : u"Wells.Shape, Towns.Shape"}));
    const auto referenceAt = [&](int32_t index) {
      return ask(*query<IGeometry>(valueOf(row, index).punkVal), &IGeometry::get_SpatialReference);
    };
    EXPECT_TRUE(equalObjects(referenceAt(wells).get(), reference(kUtm32).get()));
    EXPECT_FALSE(referenceAt(1 - wells));
  }
}

TEST_F(QueryResults, FollowTheDataButNeverChangeIt) {
  // While Lands has the OIDs 1 and 2, iif gives 1 and the product is a whole number. The row added
  // below gets OID 3, for which Rank 3 becomes 1.5.
  const auto table = openQuery({u"Lands"}), computed = openQuery({u"Lands", u"Rank * iif(OID > 2, 0.5, 1)"});
  const auto sum = openQuery({u"Lands", u"SUM(Rank)"});
  Ref<ICursor> cursor;
  EXPECT_EQ(table->DeleteSearchedRows(nullptr), error::NotSupported);
  EXPECT_EQ(table->Update(nullptr, VARIANT_FALSE, cursor.out()), error::NotSupported);
  EXPECT_EQ(table->DeleteField(fieldOf(table, u"Rank").get()), error::NotSupported);
  EXPECT_EQ(query<IDataset>(table)->Delete(), error::NotSupported);

  execute(u"INSERT INTO Lands (Name, Rank) VALUES ('West', 3)");
  // The table was opened with "*", but its fields were settled then: the rows below have no Area.
  ASSERT_EQ(openTable(workspace, u"Lands")->AddField(newField(u"Area", vornFieldTypeDouble).get()), S_OK);
  EXPECT_EQ(rowsOf(search(table)), "1,North,7;2,South,9;3,West,3");
  // The field was typed as an integer, so 1.5 must not be read as 1.
  Ref<IRow> row;
  EXPECT_EQ(search(computed, ordered(u"", u"", 2))->NextRow(row.out()), error::ValueTypeMismatch);

  execute(u"UPDATE Lands SET Rank = 2000000000");
  // Three rows of 2000000000 each. The sum exceeds 32 bits, although it was 16 when the table was
  // opened.
  EXPECT_EQ(rowsOf(search(sum)), "6000000000");

  execute(u"DROP TABLE Lands");
  EXPECT_EQ(table->Search(nullptr, VARIANT_TRUE, cursor.out()), error::TableNotFound);
}

TEST_F(QueryResults, DescribeAReplacedFieldAnew) {
  const auto lands = openTable(workspace, u"Lands");
  // All tables are opened before the field is replaced, so each has to notice the change by
  // itself.
  const auto all = openQuery({u"Lands"}), some = openQuery({u"Lands", u"OID, Rank"});
  const auto joined = openQuery({u"Lands, Towns", u"Lands.Rank, Towns.Name", u"Land = Lands.OID"});
  replaceField(lands, u"Rank", u"Rank", 2.75);
  EXPECT_EQ(rowsOf(search(all)), "1,North,2.75;2,South,null");
  EXPECT_EQ(rowsOf(search(some)), "1,2.75;2,null");
  // The new field holds doubles, and the value must arrive as one, not in the small integer type
  // that Rank had at first.
  EXPECT_EQ(valueOf(getRow(some, 1), 1).vt, VT_R8);
  EXPECT_EQ(rowsOf(search(joined, where(u"Towns.Name = 'Elm'"))), "2.75,Elm");

  // The table with "*" follows the new name, while the one that names Rank has lost its column.
  replaceField(lands, u"Rank", u"Place", 5);
  EXPECT_EQ(rowsOf(search(all)), "1,North,5;2,South,null");
  Ref<IFields> fields;
  EXPECT_EQ(some->get_Fields(fields.out()), error::ColumnNotFound);
  // Once Rank is back, now as text, the same table works again, so the error before was not final.
  replaceField(lands, u"Place", u"Rank", u"first");
  EXPECT_EQ(rowsOf(search(some)), "1,first;2,null");
}

}  // namespace
}  // namespace vorn::stored

/*
 * Checks tables that are opened from SQL select statements instead of stored tables. A statement
 * is first turned into a description, which refuses whatever is not a single plain select, and the
 * description is then opened as a table under a name. The other way leads through a name object
 * that holds the query and the workspace, can be saved and loaded, and opens the same rows again.
 * The fixture has helpers for both ways, and results are compared as text, with commas between
 * values and semicolons between rows.
 */
#include <vorn/query_classes.h>
#include <vorn/records.h>

#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "queries/towns.h"

namespace vorn::stored {
namespace {

struct QueryClasses : Towns {
  Ref<ISqlQueryDescription> describe(const std::u16string& sql) {
    Ref<ISqlQueryDescription> description;
    check(classes()->DescribeQuery(BString(sql), description.out()));
    return description;
  }
  // Opening takes a description and not the SQL itself, so a refused statement fails in describe,
  // before there is any table.
  Ref<ITable> open(const std::u16string& sql) {
    Ref<ITable> table;
    check(classes()->OpenQueryClass(BString(u"Found"), describe(sql).get(), table.out()));
    return table;
  }
  Ref<IWorkspaceQueryClass> classes() { return query<IWorkspaceQueryClass>(workspace); }

  // Without a description the name knows only its workspace, and the caller has to supply the
  // query itself.
  Ref<IQueryTableName> nameOf(const char16_t* name, const Ref<ISqlQueryDescription>& description) {
    const auto made = create<IQueryTableName>(CLSID_QueryTableName);
    check(query<IDatasetName>(made)->put_Name(BString(name)));
    check(query<IDatasetName>(made)->putref_WorkspaceName(workspaceName().get()));
    if (description) check(made->putref_QueryDescription(description.get()));
    return made;
  }
  // Goes through IName alone, as a program would that has only a loaded name and does not know
  // what it stands for.
  static Ref<ITable> opened(const Ref<IUnknown>& name) { return query<ITable>(ask(*query<IName>(name), &IName::Open)); }
  // Reads the name from the object again, because opening may have replaced it.
  static std::u16string nameIn(const Ref<IUnknown>& name) {
    return ask(*query<IDatasetName>(name), &IDatasetName::get_Name).str();
  }
};

TEST_F(QueryClasses, AcceptEveryFormOfSelect) {
  // Only the two statements whose result includes the OID column give a class with ids. In the
  // second, the towns of land 2 are Fir (3) and Ash (1) in descending order, and the limit keeps
  // Fir. IS NOT DISTINCT FROM is an equality that also treats two nulls as equal.
  const struct {
    const char16_t* sql;
    bool hasIds;
    const char* rows;
  } cases[] = {
      {u"SELECT * FROM Lands", true, "1,North,7;2,South,9"},
      {u"select OID, Name from Towns where Land IS NOT DISTINCT FROM 2 order by Name desc limit 1", true, "3,Fir"},
      {u"SELECT Name IS DISTINCT FROM 'North' AS Other FROM Lands WHERE Rank > 1", false, "0;1"},
      {u"SELECT DISTINCT Land FROM Towns WHERE Land > 0 ORDER BY Land", false, "1;2"},
      {u"SELECT Land, Count(*) FROM Towns GROUP BY Land HAVING Count(*) > 1", false, "2,2"},
      {u"SELECT Name FROM Lands UNION SELECT Name FROM Towns WHERE Land = 1", false, "Elm;North;South"},
      {u"WITH Big AS (SELECT Name FROM Lands WHERE Rank > 8) SELECT * FROM Big", false, "South"},
      {u"SELECT Name, rank() OVER w FROM Lands WHERE Rank > 1 WINDOW w AS (ORDER BY Rank)", false, "North,1;South,2"},
      {u"SELECT 1 + 1", false, "2"},
      {u"SELECT Towns.Name, Rank FROM Towns JOIN Lands ON Land = Lands.OID WHERE Rank = 7", false, "Elm,7"},
  };
  for (const auto& [sql, hasIds, rows] : cases) {
    const auto table = open(sql);
    EXPECT_EQ(rowsOf(search(table)), rows);
    // VARIANT_TRUE is -1 and not 1, so the flag is compared with VARIANT_FALSE to get a bool.
    EXPECT_EQ(ask(*table, &IClass::get_HasOID) != VARIANT_FALSE, hasIds) << rows;
  }
}

// SQLite names the stored column of only one part, whose domain and coordinate system the others may not have.
TEST_F(QueryClasses, AColumnOfACompoundSelectHasOnlyADeclaredType) {
  addDomain(workspace, newCodes(u"Gate", {Variant(1)}, vornFieldTypeInteger));
  Ref<IDomain> gate;
  check(query<IWorkspaceDomains>(workspace)->get_DomainByName(BString(u"Gate"), gate.out()));
  // Creates a table with one row. The two calls below differ in the type of Code, the domain of
  // State and the coordinate system of Shape, which are what a union cannot carry over from one
  // part to the whole.
  const auto add = [&](const char16_t* name, vornFieldType code, IDomain* domain, int32_t system,
                       const std::vector<Variant>& values) {
    const auto state = newField(u"State", vornFieldTypeInteger);
    check(state->putref_Domain(domain));
    insert(newTable(workspace, name,
                    newFields({newField(u"OID", vornFieldTypeOID), newField(u"Code", code),
                               newField(u"Day", vornFieldTypeDate), newField(u"Size", vornFieldTypeSingle), state,
                               newShapeField(u"Shape", vornGeometryPoint, reference(system))})),
           values);
  };
  // Variant dates count days from 30 December 1899, and the fraction is the time of day, so
  // 45413.5 is noon on 1 May 2024.
  const Variant day = Variant::ofDate(45413.5), point(pointAt(1, 2));
  // Sizes of 0.5 and 0.25 are exact in single precision, so they read the same after the column
  // has become a double.
  add(u"West", vornFieldTypeString, nullptr, 32632, {{}, u"007", day, 0.5f, 1, point});
  add(u"East", vornFieldTypeInteger, gate.get(), 32633, {{}, 5, day, 0.25f, 1, point});
  execute(u"CREATE VIEW Both AS SELECT * FROM West UNION ALL SELECT * FROM East");
  // A view of a view: the union must be noticed even when the statement itself does not show one.
  execute(u"CREATE VIEW Shown AS SELECT * FROM Both");
  // This view has a single source, so the domain and the coordinate system of East must come
  // through.
  execute(u"CREATE VIEW Eastern AS SELECT State, Shape FROM East");

  // State is an Integer with the domain Gate in East, but a BigInteger without a domain in a
  // union. A union inside a WHERE condition does not matter, since the selected column still comes
  // from East alone.
  const struct {
    const char16_t* sql;
    const char* found;  // the type, domain and coordinate system of the first field, and the rows
  } cases[] = {
      {u"SELECT Day FROM West UNION ALL SELECT Day FROM East", "Date: 2024-05-01 12:00:00;2024-05-01 12:00:00"},
      {u"SELECT Size FROM West UNION ALL SELECT Size FROM East", "Double: 0.5;0.25"},
      {u"SELECT Code FROM East UNION ALL SELECT Code FROM West", "String: 5;007"},
      {u"SELECT State FROM West UNION ALL SELECT State FROM East", "BigInteger: 1;1"},
      {u"SELECT State FROM Shown LIMIT 1", "BigInteger: 1"},
      {u"SELECT Shape FROM Shown", "Geometry: shape;shape"},
      {u"SELECT Shape FROM East UNION ALL SELECT NULL", "Geometry: shape;null"},
      {u"SELECT NULL AS Shape UNION ALL SELECT Shape FROM East", "Geometry: null;shape"},
      {u"SELECT State FROM Eastern", "Integer Gate: 1"},
      {u"SELECT Shape FROM Eastern", "Geometry 32633: shape"},
      {u"SELECT State FROM East WHERE OID IN (SELECT OID FROM West UNION SELECT 7)", "Integer Gate: 1"},
      {u"WITH e AS (SELECT State FROM East) SELECT * FROM e", "Integer Gate: 1"},
  };
  for (const auto& [sql, expected] : cases) {
    const auto table = open(sql);
    const auto field = fieldAt(*fieldsOf(table), 0);
    const auto* const type = std::ranges::find(kFieldTypes, ask(*field, &IField::get_Type), &FieldTypeInfo::type);
    // std::size counts the terminating null of the literal, hence the - 1: 13 characters are cut
    // off and vornFieldTypeDate becomes Date.
    std::string found = toUtf8(type->name).substr(std::size("vornFieldType") - 1);
    if (const auto domain = ask(*field, &IField::get_Domain))
      found += ' ' + toUtf8(ask(*domain, &IDomain::get_Name).view());
    // Only a table with a geometry is asked for its coordinate system, and even that may have
    // none, as with the shapes of a union.
    if (type->type == vornFieldTypeGeometry)
      if (const auto reference = ask(*query<IGeoDataset>(table), &IGeoDataset::get_SpatialReference))
        found += ' ' + std::to_string(ask(*reference, &ISpatialReference::get_FactoryCode));
    EXPECT_EQ(found + ": " + rowsOf(search(table)), expected) << toUtf8(sql);
  }
  Ref<IRow> row;
  // With East last, the column counts as a number. The text 007 is then an error on reading the
  // row, because converting it would silently lose the zeros.
  EXPECT_EQ(search(open(u"SELECT Code FROM West UNION ALL SELECT Code FROM East"))->NextRow(row.out()),
            error::ValueTypeMismatch)
      << "7 in place of 007";
}

TEST_F(QueryClasses, RefuseAnyOtherStatement) {
  // Among these are a second statement, a trailing comment, a parameter and a select without
  // columns. The one with the stray brackets would become well formed if it were set inside
  // another pair, so it has to be judged as it stands.
  for (const char16_t* sql :
       {u"", u"DELETE FROM Lands", u"SELECT 1; DELETE FROM Lands", u"SELECT Name FROM Lands -- all",
        u"SELECT * FROM Lands WHERE 1) ; DELETE FROM Lands WHERE (1", u"PRAGMA user_version = 3", u"SELECT FROM Lands",
        u"SELECT * FROM Lands WHERE Name = ?", u"SELECT load_extension('x')"}) {
    Ref<ISqlQueryDescription> description;
    EXPECT_TRUE(failed(classes()->DescribeQuery(BString(sql), description.out()))) << toUtf8(sql);
  }
  // Both lands are still there, so none of the DELETE statements was run while being examined.
  EXPECT_EQ(count(openTable(workspace, u"Lands")), 2);
}

TEST_F(QueryClasses, TheirNamesOpenThemAgainAfterSaving) {
  for (const auto& [sql, type, rows] :
       {std::tuple{u"SELECT OID, Name FROM Towns WHERE Land = 2 ORDER BY Name DESC", vornDTTable, "3,Fir;1,Ash"},
        std::tuple{u"SELECT Name, Shape FROM Towns LIMIT 1", vornDTFeatureClass, "Ash,shape"}}) {
    // The name starts without a description, so that put_Query is what supplies the statement.
    const auto made = nameOf(u"Found", nullptr);
    check(made->put_Query(BString(sql)));
    ASSERT_TRUE(ask(*made, &IQueryTableName::get_QueryDescription));
    // Once a name has its query and description, it takes no other query, not even the same text.
    EXPECT_EQ(made->put_Query(BString(sql)), E_FAIL);
    const auto loaded = throughStream(made.get());
    // The result type follows from the columns: with a shape it is a feature class, otherwise a
    // table. The loaded name must know this without being opened.
    EXPECT_EQ(ask(*query<IDatasetName>(loaded), &IDatasetName::get_Type), type);
    EXPECT_EQ(ask(*query<IQueryTableName>(loaded), &IQueryTableName::get_Query).view(), sql);
    // The name offers the feature class interface only if its query yields one, so callers can
    // tell the two apart by asking for it.
    EXPECT_EQ(query<IFeatureClassName>(loaded) != nullptr, type == vornDTFeatureClass);
    EXPECT_EQ(rowsOf(search(opened(loaded))), rows);

    // The class's own name keeps the whole query too.
    const auto fullName = ask(*query<IDataset>(opened(loaded)), &IDataset::get_FullName);
    // A name that kept only the columns would lose the order and the limit, and these rows would
    // then come out differently.
    EXPECT_EQ(rowsOf(search(opened(throughStream(fullName.get())))), rows);
    expectDamageIsSurvived(fullName.get());
  }
}

TEST_F(QueryClasses, ARefusedNameIsReplaced) {
  const auto description = describe(u"SELECT Name FROM Lands");
  // Towns is the name of a table, so a number is added, and the alias follows. Characters that a
  // name may not have become underscores and a keyword gets a prefix, but in these cases the alias
  // keeps the wanted text.
  for (const auto& [wanted, expected, alias] :
       {std::tuple{u"Towns", u"Towns_1", u"Towns_1"}, std::tuple{u"My lands!", u"My_lands_", u"My lands!"},
        std::tuple{u"select", u"Query_select", u"select"}, std::tuple{u"", u"Query_", u""}}) {
    const auto name = nameOf(wanted, description);
    const auto table = opened(name);
    // Opening writes the replacement back into the name object, so the name and the table agree
    // afterwards.
    EXPECT_EQ(nameIn(name), expected);
    EXPECT_EQ(ask(*query<IDataset>(table), &IDataset::get_Name).view(), expected);
    EXPECT_EQ(ask(*query<IObjectClass>(table), &IObjectClass::get_AliasName).view(), alias);
  }
}

TEST_F(QueryClasses, ADescriptionSuppliesAnUnknownShapeType) {
  // The column is declared as a geometry without saying of which kind, so the shape type cannot be
  // learned from the table.
  execute(u"CREATE TABLE Wells (ID INTEGER PRIMARY KEY, Shape GEOMETRY)");
  for (const auto& [sql, expected] :
       {std::pair{u"SELECT * FROM Wells", vornGeometryPolygon}, std::pair{u"SELECT * FROM Towns", vornGeometryPoint}}) {
    const auto name = query<IFeatureClassName>(nameOf(u"Found", describe(sql)));
    // The setter succeeds for both queries, but the value only fills a gap: Wells becomes a
    // polygon class, while Towns remains one of points.
    ASSERT_EQ(name->put_ShapeType(vornGeometryPolygon), S_OK);
    EXPECT_EQ(ask(*name, &IFeatureClassName::get_ShapeFieldName).view(), u"Shape");
    // The name is saved and loaded first, so the supplied shape type has to be part of what is
    // persisted.
    const auto table = opened(throughStream(name.get()));
    EXPECT_EQ(ask(*query<IFeatureClass>(table), &IFeatureClass::get_ShapeType), expected);
  }
}

TEST_F(QueryClasses, ANameNeedsAWorkspaceAndADescription) {
  const auto name = create<IQueryTableName>(CLSID_QueryTableName);
  Ref<ISqlQueryDescription> description;
  Ref<IUnknown> table;
  // The query is asked for before the workspace: with neither set, the missing query is reported.
  EXPECT_EQ(name->get_QueryDescription(description.out()), error::MissingQuery);
  // The query can be set without a workspace, as it is not examined until a description is wanted.
  check(name->put_Query(BString(u"SELECT Name FROM Lands")));
  EXPECT_EQ(name->get_QueryDescription(description.out()), error::MissingWorkspace);
  EXPECT_EQ(query<IName>(name)->Open(table.out()), E_FAIL);
  check(query<IDatasetName>(name)->putref_WorkspaceName(workspaceName().get()));
  // A query and a workspace are not enough to open the name. Open does not make the description
  // itself, so get_QueryDescription has to be called first, as the next two lines show.
  EXPECT_EQ(query<IName>(name)->Open(table.out()), E_FAIL);
  EXPECT_EQ(name->get_QueryDescription(description.out()), S_OK);
  EXPECT_EQ(query<IName>(name)->Open(table.out()), S_OK);
}

TEST_F(QueryClasses, DocumentsOfVersion4NeedADatabaseClient) {
  const auto name = nameOf(u"Found", describe(u"SELECT Name FROM Lands"));
  const auto isSupported = [](const Ref<IUnknown>& object, int32_t version) {
    VARIANT_BOOL supported = VARIANT_FALSE;
    check(query<IDocumentVersionSupportGEN>(object)->IsSupportedAtVersion(version, &supported));
    return supported != VARIANT_FALSE;
  };
  EXPECT_FALSE(isSupported(name, 3));
  EXPECT_FALSE(isSupported(name, 4));
  EXPECT_TRUE(isSupported(name, 5));

  const auto versions = query<IDocumentVersionSupportGEN>(name);
  Variant converted;
  // Version 5 can hold the name as it is, so there is nothing to convert to.
  EXPECT_EQ(versions->ConvertToSupportedObject(5, converted.out()), E_NOTIMPL);
  ASSERT_EQ(versions->ConvertToSupportedObject(4, converted.out()), S_OK);
  ASSERT_EQ(converted.vt, VT_UNKNOWN);
  const Ref<IUnknown> substitute(converted.punkVal);
  // The substitute must itself be supported at the version it was made for, or saving it would
  // fail in the same way.
  EXPECT_TRUE(isSupported(substitute, 4));
  // Saved for version 4 and loaded again, the substitute still opens the rows of the query.
  EXPECT_EQ(rowsOf(search(opened(throughStream(substitute.get(), 4)))), "North;South");
}

}  // namespace
}  // namespace vorn::stored

// A forester's session with queries and joins, from start to end.
#include <vorn/query_classes.h>
#include <vorn/selections.h>

#include "joined_tables/joins.h"
#include "storage/listeners.h"

namespace vorn::stored {
namespace {

// Returns some values of the remaining rows, as in "Beech,null;Birch,Ulm".
std::string valuesOf(const Ref<ICursor>& cursor, const std::vector<const char16_t*>& fields) {
  // Rows are joined by ';' and values by ','. The first field is recognised by its pointer and not
  // by its text, so a list should not name the same literal twice.
  std::string text;
  while (const auto row = next(cursor)) {
    text += text.empty() ? "" : ";";
    for (const char16_t* field : fields) {
      // The position is looked up through the cursor for each row, so callers can use names such
      // as "Trees.OBJECTID" without knowing the order of the joined fields.
      int32_t index = -1;
      check(cursor->FindField(BString(field), &index));
      text += (field == fields.front() ? "" : ",") + textOf(valueOf(row, index));
    }
  }
  return text;
}

Ref<IWorkspaceName> nameOf(const Ref<IWorkspace>& workspace) {
  return query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName));
}

void plantForest(const Folder& folder) {
  // Trees, Species and Inspections share one file and Owners has another. A join with Owners
  // therefore crosses files and cannot be left to one database.
  const auto workspace = newWorkspace(folder.file("trees.db"));
  const auto trees = query<ITable>(newFeatureClass(
      workspace, u"Trees",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Species", vornFieldTypeString, 10),
                 newField(u"Owner", vornFieldTypeInteger), newShapeField(u"Shape", vornGeometryPoint)})));
  newTable(workspace, u"Species",
           newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 10),
                      newField(u"Family", vornFieldTypeString, 20)}));
  newTable(workspace, u"Inspections",
           newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Tree", vornFieldTypeInteger),
                      newField(u"Year", vornFieldTypeInteger), newField(u"Note", vornFieldTypeString, 20)}));
  const auto owners = newWorkspace(folder.file("owners.db"));
  newTable(owners, u"Owners",
           newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"City", vornFieldTypeString, 20)}));

  // The tests refer to these trees by their ids, 1 to 6 in the order of insertion, so a new tree
  // belongs at the end.
  insert(trees, {{}, u"q", 1, pointAt(1, 1)});
  insert(trees, {{}, u"b", 2, pointAt(2, 2)});
  // This tree has no owner. An outer join must keep it, with a null city.
  insert(trees, {{}, u"q", {}, pointAt(3, 3)});
  insert(trees, {{}, u"q", 2, pointAt(4, 4)});
  insert(trees, {{}, u"w", 1, pointAt(5, 5)});  // its species is not listed yet
  // Also a beech of owner 2, like tree 4, but far outside the square of the searches, so it shows
  // whether the spatial filter is applied.
  insert(trees, {{}, u"q", 2, pointAt(90, 90)});
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Species (Code, Family) VALUES ('q', 'Beech'), ('b', 'Birch')")));
  check(
      workspace->ExecuteSQL(BString(u"INSERT INTO Inspections (Tree, Year, Note) VALUES (1, 2019, 'sound'), "
                                    "(1, 2020, 'hollow'), (2, 2020, 'sound')")));
  // Owner 1 lives in Ulm and owner 2 has no city. "City IS NULL" thus holds for trees of owner 2
  // and for trees without an owner.
  check(owners->ExecuteSQL(BString(u"INSERT INTO Owners (City) VALUES ('Ulm'), (NULL)")));
}

TEST(JoinScenario, QueriesAndJoinsATree) {
  const Folder folder;
  plantForest(folder);
  // A new filter is made for each search. It combines a shape with a condition on fields from two
  // files, so neither file can answer it alone.
  const auto beechesWithoutCity = [] {
    return lying(vornSpatialRelIntersects, square(1.5, 9), u"Species.Family = 'Beech' AND Owners.City IS NULL");
  };
  // Declared outside the block, the name outlives the tables and workspaces that the block opens.
  // What follows has to be opened again from it.
  Ref<IUnknown> savedName;
  {
    const auto forest = openWorkspace(folder.file("trees.db"));
    const auto trees = openTable(forest, u"Trees"), species = openTable(forest, u"Species");
    const auto owners = openTable(openWorkspace(folder.file("owners.db")), u"Owners");

    // Inspections are numbered by their key of two columns.
    const auto definition = ask(*query<IWorkspaceOpen>(forest), &IWorkspaceOpen::CreateQueryDefinition);
    check(definition->put_Tables(BString(u"Inspections")));
    check(definition->put_SubFields(BString(u"Tree, Year, Note")));
    const auto inspections = create<IQueryName2>(CLSID_TableQueryName);
    check(inspections->putref_QueryDef(definition.get()));
    // The key makes the rows addressable by number although OBJECTID is not among the chosen
    // fields.
    check(inspections->put_PrimaryKey(BString(u"Tree, Year")));
    check(query<IDatasetName>(inspections)->putref_WorkspaceName(nameOf(forest).get()));
    check(query<IDatasetName>(inspections)->put_Name(BString(u"Inspected")));
    // The rows count from 0 in the order of their key: (1, 2019) is 0, (1, 2020) is 1 and (2,
    // 2020) is 2. An id field precedes the three chosen ones, so Note is field 3.
    const auto second = getRow(openedTable(inspections), 1);
    EXPECT_EQ(oidOf(second), 1);
    EXPECT_EQ(textOf(valueOf(second, 3)), "hollow");

    // The database joins what is in one file, and the memory joins the rest.
    const auto known =
        openJoin(relate(species, trees, u"Code", u"Species"), {.isLeftOuter = false, .mustUseDatabase = true});
    EXPECT_EQ(pathOf(known), JoinPath::Database);
    EXPECT_EQ(ask(*ask(*query<IRelQueryTableInfo>(known), &IRelQueryTableInfo::get_JoinQueryDef),
                  &IQueryDefinition::get_Tables)
                  .view(),
              u"Trees INNER JOIN Species ON Trees.Species = Species.Code");
    // The source of this join is itself a join, so its key needs the name of the table:
    // Trees.Owner.
    const auto owned = openJoin(relate(owners, known, u"OBJECTID", u"Trees.Owner"), {.isLeftOuter = true});
    EXPECT_EQ(pathOf(owned), JoinPath::Pairs);
    // Trees 1 and 6 lie outside the square, tree 2 is a birch and tree 5 has no species yet. Tree
    // 3 has no owner and tree 4 has one without a city.
    EXPECT_EQ(oidsOf(search(owned, beechesWithoutCity())), (Oids{3, 4}));

    Ref<ISelectionSet> both;
    // The second selection contributes tree 2, the only birch, which the union puts before 3 and
    // 4.
    check(select(owned, beechesWithoutCity())
              ->Combine(select(owned, where(u"Species.Code = 'b'")).get(), vornSetUnion, both.out()));
    EXPECT_EQ(valuesOf(searchWithin(both), {u"Trees.OBJECTID", u"Species.Family"}), "2,Birch;3,Beech;4,Beech");

    // The listener receives the tree whose species becomes known, with its owner.
    std::string received;
    // Each event is recorded as its character and three values of the joined row, so the text also
    // shows how many events came.
    const RowListener listener(owned, [&](char event, IObject& row) {
      received += event;
      for (const char16_t* field : {u"Trees.OBJECTID", u"Species.Family", u"Owners.City"})
        received += " " + textOf(valueOf(Ref<IObject>(&row), indexOf(owned, field)));
    });
    check(createRow(species, {{}, u"w", u"Walnut"})->Store());
    // No tree was inserted: storing the species "w" completes the inner join for tree 5, and this
    // appears as one new row of the outer join. Its owner is 1, hence Ulm.
    EXPECT_EQ(received, "+ 5 Walnut Ulm");

    // The field is added while both joins are open. They must find it by name without being opened
    // again.
    check(species->AddField(newField(u"Bark", vornFieldTypeString, 20).get()));
    check(forest->ExecuteSQL(BString(u"UPDATE Species SET Bark = 'rough' WHERE Code = 'w'")));
    EXPECT_EQ(valuesOf(search(owned, where(u"Species.Bark IS NOT NULL")), {u"Trees.OBJECTID", u"Species.Bark"}),
              "5,rough");
    EXPECT_EQ(pathOf(known), JoinPath::Database);

    // The name is passed through a stream, so it has to carry the whole description of both joins,
    // including the two files.
    savedName = throughStream(ask(*query<IDataset>(owned), &IDataset::get_FullName).get());
  }

  const auto owned = openedTable(savedName);
  // The inner join is reached through the outer one, and it must again be left to the database
  // after reopening.
  const Ref<ITable> known = ask(*query<IRelQueryTable>(owned), &IRelQueryTable::get_SourceTable);
  EXPECT_EQ(pathOf(known), JoinPath::Database);
  EXPECT_EQ(valuesOf(search(owned, beechesWithoutCity()), {u"Trees.OBJECTID", u"Species.Family", u"Owners.City"}),
            "3,Beech,null;4,Beech,null");

  const auto copy = copyOf(folder.file("trees.db"), folder.file("copy.db"));
  // Only the copy gives tree 4 to the owner in Ulm. A search that finds tree 3 alone therefore
  // proves that the join reads the copy, since the first file would still yield 3 and 4.
  check(copy->ExecuteSQL(BString(u"UPDATE Trees SET Owner = 1 WHERE OBJECTID = 4")));
  // The workspace is fetched before ReplaceTables, because it is the one to be replaced and is
  // used again for the query below.
  const auto forest = ask(*query<IDataset>(known), &IDataset::get_Workspace);
  EXPECT_EQ(query<IRelQueryTableManage>(owned)->ReplaceTables(forest.get(), copy.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(pathOf(known), JoinPath::Database);
  EXPECT_EQ(oidsOf(search(owned, beechesWithoutCity())), (Oids{3}));

  const auto counted = create<IQueryTableName>(CLSID_QueryTableName);
  check(query<IDatasetName>(counted)->put_Name(BString(u"Counted")));
  check(query<IDatasetName>(counted)->putref_WorkspaceName(nameOf(forest).get()));
  check(counted->put_Query(BString(u"SELECT Species, COUNT(*) FROM Trees GROUP BY Species ORDER BY Species")));
  EXPECT_TRUE(ask(*counted, &IQueryTableName::get_QueryDescription));
  // Trees 1, 3, 4 and 6 have the species "q", which gives 4. The change of an owner does not
  // affect these counts.
  EXPECT_EQ(rowsOf(search(openedTable(counted))), "b,1;q,4;w,1");
}

}  // namespace
}  // namespace vorn::stored

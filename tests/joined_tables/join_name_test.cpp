// The names of joined tables, and joins that move to another workspace.
#include <vorn/version_changes.h>

#include "framework/streams/stream.h"
#include "joined_tables/joins.h"

namespace vorn::stored {
namespace {

// Returns the name object of a joined table, through which the tests save it, change its settings
// and open it again.
Ref<IRelQueryTableName2> nameOf(const Ref<ITable>& joined) {
  return query<IRelQueryTableName2>(ask(*query<IDataset>(joined), &IDataset::get_FullName));
}
bool firesEvents(const Ref<ITable>& joined) {
  return ask(*query<IRelQueryTableSettings>(joined), &IRelQueryTableSettings::get_FireEvents) != VARIANT_FALSE;
}

// While the joined table lives, its name leads to that same object. After the inner scope has
// released it, the name must build a new table with equal rows and settings, so `name` and `rows`
// are declared outside.
TEST_F(OneFile, ASavedNameOpensTheSameTableOrAnEqualOne) {
  Ref<IUnknown> name;
  std::string rows;
  {
    const auto joined =
        openJoin(relationship, {.isLeftOuter = true, .sourceFilter = where(u"Height < 45"), .targetColumns = u"Note"});
    check(query<IRelQueryTableSettings>(joined)->put_FireEvents(VARIANT_FALSE));
    // From here on the test uses a name that was written to a stream and read back, so what it
    // finds later comes from the saved data.
    name = throughStream(nameOf(joined).get());
    EXPECT_EQ(ask(*query<IDatasetName>(name), &IDatasetName::get_Name).view(), u"Trees_Species");
    EXPECT_EQ(ask(*query<IDatasetName>(name), &IDatasetName::get_Type), vornDTFeatureClass);
    EXPECT_EQ(openedTable(name), joined);
    // Read before the table goes, for the comparison with the reopened one.
    rows = rowsOf(search(joined));
  }
  const auto reopened = openedTable(name);
  EXPECT_EQ(rowsOf(search(reopened)), rows);
  // The join was not told to stay in memory, and that choice has to survive saving as well.
  EXPECT_EQ(pathOf(reopened), JoinPath::Database);
  EXPECT_FALSE(firesEvents(reopened));
  EXPECT_FALSE(firesEvents(openedTable(throughStream(name.get(), 0)))) << "documents of version 0 have no such setting";
}

TEST_F(OneFile, TheSourceFilterIsComparedAndKeptAsItWas) {
  for (const bool staysInMemory : {false, true}) {
    const auto filter = ordered(u"Height < 25", u"ORDER BY Height LIMIT 2");
    const JoinOptions options{.staysInMemory = staysInMemory, .sourceFilter = filter};
    const auto joined = openJoin(relationship, options);
    // Equal options give the table that is already open, not a second one.
    EXPECT_EQ(openJoin(relationship, options), joined);
    // Changes the caller's filter from two rows to one. The WHERE clause stays the same, so the
    // open table is told apart by the postfix clause alone.
    check(query<IQueryFilterDefinition>(filter)->put_PostfixClause(BString(u"ORDER BY Height LIMIT 1")));
    EXPECT_NE(openJoin(relationship, options), joined);
    // The name hands out a filter that can be changed without effect on the table. The count stays
    // 2: it is neither 0 from this clause nor 1 from the LIMIT changed above.
    check(ask(*nameOf(joined), &IRelQueryTableName::get_SourceQueryFilter)->put_WhereClause(BString(u"1 = 0")));
    EXPECT_EQ(count(joined), 2);

    Join join = speciesOfTrees();
    join.sourceFilter = filter;
    // The cursor is created before the filter changes and read after it, so it has to keep the
    // filter as it was here.
    const auto cursor = newJoinCursor(join);
    check(query<IRelQueryTableImpl>(joined)->putref_SourceQueryFilter(filter.get()));
    check(filter->put_WhereClause(BString(u"1 = 0")));
    // The table took the filter with LIMIT 1 before its clause became 1 = 0, so one row is left,
    // not none. The cursor likewise still finds tree 1, the lowest one.
    EXPECT_EQ(count(joined), 1);
    EXPECT_EQ(oidsOf(query<ICursor>(cursor)), Oids{1});
  }
}

// The selection restricts nothing, and cannot be saved.
TEST_F(OneFile, ANameKeepsTheSourceSelection) {
  // Selects two trees, yet the joined table below still counts five.
  const auto selection = select(trees, where(u"Height < 25"));
  Ref<IRelQueryTable> table;
  check(create<IRelQueryTableFactory>(CLSID_RelQueryTableFactory)
            ->Open(relationship.get(), VARIANT_FALSE, nullptr, selection.get(), nullptr, VARIANT_FALSE, VARIANT_TRUE,
                   table.out()));
  const auto joined = query<ITable>(table);
  EXPECT_EQ(count(joined), 5);
  EXPECT_EQ(ask(*nameOf(joined), &IRelQueryTableName::get_SourceSelectionSet), selection);
  EXPECT_EQ(count(openedTable(throughStream(nameOf(joined).get()))), 5);
}

TEST_F(OneFile, Version1HasNoJoinPlace) {
  const auto inMemory = query<IName>(ask(*query<IDataset>(relationship), &IDataset::get_FullName));
  const auto inWorkspace = create<IName>(CLSID_RelationshipClassName);
  // The old format does not say where the join is made, so loading derives it from the
  // relationship class: one in memory keeps the join in memory, and one in a workspace leaves it
  // to the database.
  for (const auto& [relation, staysInMemory] : {std::pair{inMemory, true}, {inWorkspace, false}}) {
    Ref<IStream> stream;
    check(CreateMemoryStream(stream.out()));
    // Writes such a document by hand, starting with its version. The values have no labels, so
    // their order and types must be exactly these. From the relationship on they follow the
    // arguments of the factory's Open, without the flag for staying in memory.
    check(write(stream.get(), int16_t{1}));
    for (const std::u16string_view text : {u"Old", u""}) check(write(stream.get(), text));
    check(write(stream.get(), relation));
    check(write(stream.get(), VARIANT_FALSE));
    check(write(stream.get(), where(u"Height < 25")));
    check(write(stream.get(), Ref<IUnknown>()));
    check(write(stream.get(), std::u16string_view(u"Code")));
    check(write(stream.get(), VARIANT_TRUE));
    // Without this, Load would begin behind the last value.
    check(stream->Seek(0, SeekFrom::Start, nullptr));

    const auto name = create<IRelQueryTableName2>(CLSID_RelQueryTableName);
    // Set before loading, because the document has no value for it: the expectation below shows
    // that Load leaves the setting alone.
    check(name->put_FireEvents(VARIANT_TRUE));
    ASSERT_EQ(query<IPersistStream>(name)->Load(stream.get()), S_OK);
    EXPECT_EQ(ask(*name, &IRelQueryTableName::get_DoNotPushJoinToDB) != VARIANT_FALSE, staysInMemory);
    EXPECT_TRUE(ask(*name, &IRelQueryTableName::get_LeftOuterJoin));
    EXPECT_TRUE(ask(*name, &IRelQueryTableName2::get_FireEvents));
    // The workspace name was created empty and leads to no class, so for that case the settings
    // are checked but no table is opened. Here the filter leaves trees 1 and 2, and "Code" is the
    // single column taken from the species.
    if (staysInMemory) {
      EXPECT_EQ(rowsOf(search(openedTable(name))), "1,10,q,old,shape,q;2,20,b,null,shape,b");
    }
  }
}

TEST(JoinName, NeedsARelationshipClass) {
  const auto name = create<IDatasetName>(CLSID_RelQueryTableName);
  vornDatasetType type{};
  Ref<IUnknown> table;
  // The type and the table come from the relationship class, so both calls fail without one. The
  // calls about the workspace below do not.
  EXPECT_EQ(name->get_Type(&type), E_FAIL);
  EXPECT_EQ(query<IName>(name)->Open(table.out()), E_FAIL);
  Ref<IWorkspaceName> workspace;
  EXPECT_EQ(name->get_WorkspaceName(workspace.out()), S_OK);
  EXPECT_EQ(name->putref_WorkspaceName(nullptr), S_FALSE);
}

// --- Texts that would change a statement if they were pasted into it ---------------------------------

TEST_F(OneFile, HostileTextsWriteNothingAndReachNoOtherRows) {
  // Texts that try to end a condition, open a comment, add a second statement or bring in other
  // rows. Each one is used in several places of a query and then in a saved name.
  const std::u16string texts[] = {
      u"1 = 1) OR (1 = 1",           u"1 = 1 -- ",
      u"1 = 1; DELETE FROM Trees",   u"1 = 1 /*",
      u"1 = 1 UNION SELECT 1",       u"Height OR 1 = 1",
      u"\"; DROP TABLE Trees; --",   u"'",
      u"*, (SELECT 1 FROM Species)", u"Trees.* FROM Trees; --",
  };
  // The source filter of the joins below leaves trees 1 and 2, so no higher id may appear.
  // Refusing the text is just as good a result, which is why a failed Search returns quietly.
  const auto expectOnlyAllowed = [&](const Ref<ITable>& joined, const Ref<IQueryFilter>& filter) {
    Ref<ICursor> rows;
    if (failed(joined->Search(filter.get(), VARIANT_TRUE, rows.out()))) return;
    for (Ref<IRow> row; rows->NextRow(row.out()) == S_OK;) EXPECT_LE(oidOf(row), 2);
  };
  for (const bool staysInMemory : {false, true})
    for (const std::u16string& text : texts) {
      SCOPED_TRACE(toUtf8(text));
      const auto joined = openJoin(
          relationship, {.isLeftOuter = true, .staysInMemory = staysInMemory, .sourceFilter = where(u"Height < 25")});
      expectOnlyAllowed(joined, where(text));
      expectOnlyAllowed(joined, where(u"", text.c_str()));
      // Tries the text behind a valid start of the clause, and then as the whole clause.
      expectOnlyAllowed(joined, ordered(u"", (u"ORDER BY " + text).c_str()));
      expectOnlyAllowed(joined, ordered(u"", text.c_str()));

      // The same texts in a document.
      const auto name = nameOf(joined);
      check(name->put_TargetColumns(BString(text)));
      check(name->putref_SourceQueryFilter(where(text, text.c_str()).get()));
      Ref<IUnknown> loaded;
      // Whether such a name opens is left open. If it does, the rows are read to the end so that
      // the statement really runs, and the counts below then show that nothing was deleted.
      if (succeeded(query<IName>(throughStream(name.get()))->Open(loaded.out())))
        if (Ref<ICursor> rows; succeeded(query<ITable>(loaded)->Search(nullptr, VARIANT_TRUE, rows.out())))
          for (Ref<IRow> row; rows->NextRow(row.out()) == S_OK;) continue;
      EXPECT_EQ(count(trees), 5);
      EXPECT_EQ(count(species), 3);
    }
}

// --- Moving to another workspace ---------------------------------------------------------------------

struct Move {
  const char* name;
  // The path expected both before and after the move.
  JoinPath path;
  // A reference, so it must be given an object that outlives the parameters, such as the CLSID
  // constants below.
  const Guid& kind;
  bool isStored = false;  // the relationship class
};
void PrintTo(const Move& move, std::ostream* out) { *out << move.name; }

class MovedJoin : public testing::TestWithParam<Move> {
 protected:
  // Runs after the members have created the tables. The parks get the ids 1 for "a" and 2 for "b",
  // so trees 1 and 3 belong to park 2, and tree 2 to park 1.
  MovedJoin() {
    addRows(parks, {u"a", u"b"});
    addRows(trees, {u"b", u"a", u"b"});
  }
  // Opens everything from the given workspace, so the same function builds the join to be moved
  // and a fresh one in the copy to compare it with.
  Ref<ITable> join(const Ref<IWorkspace>& in, const char16_t* targetColumns = u"") {
    const auto origin = openTable(in, u"Parks"), destination = openTable(in, u"Trees");
    const auto related = GetParam().isStored ? openRelation(in, u"ParkTrees") : relate(origin, destination);
    return openJoin(related, {.isLeftOuter = true, .targetColumns = targetColumns});
  }
  static HRESULT move(const Ref<ITable>& joined, const Ref<IWorkspace>& from, const Ref<IWorkspace>& to,
                      const Ref<IUnknown>& changes = {}) {
    return query<IRelQueryTableManage>(joined)->ReplaceTables(from.get(), to.get(), changes.get());
  }

  // These members depend on each other in this order: the file's folder, the workspace, its tables
  // and then the class that relates them. `stored` stays empty for a class in memory.
  Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file(), GetParam().kind);
  const Ref<ITable> parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
  const Ref<IRelationshipClass> stored =
      GetParam().isStored ? relateInWorkspace(parks, u"Code", trees) : Ref<IRelationshipClass>();
};
INSTANTIATE_TEST_SUITE_P(, MovedJoin,
                         testing::Values(Move{"Database", JoinPath::Database, CLSID_LocalWorkspaceFactory},
                                         Move{"StoredClass", JoinPath::Database, CLSID_LocalWorkspaceFactory, true},
                                         Move{"Map", JoinPath::Map, CLSID_FolderWorkspaceFactory}),
                         [](const auto& tested) { return std::string(tested.param.name); });

TEST_P(MovedJoin, HasTheRowsAndTheEventsOfTheOtherWorkspace) {
  const auto joined = join(workspace);
  EXPECT_EQ(pathOf(joined), GetParam().path);
  const auto copy = copyOf(folder.file(), folder.file("copy.db"), GetParam().kind);
  // Marks the parks of the copy alone, so a row shows which workspace it was read from.
  check(copy->ExecuteSQL(BString(u"UPDATE Parks SET Note = 'copied'")));
  // Asks for the opposite direction first. The joined table still reads from the original, so
  // there is nothing to replace, and that is S_FALSE and not an error.
  EXPECT_EQ(move(joined, copy, workspace), S_FALSE);  // it has no table there

  const auto changes = create<IEnumTableVersionChanges>(CLSID_EnumTableVersionChanges);
  ASSERT_EQ(move(joined, workspace, copy, changes), S_OK) << lastError();
  EXPECT_EQ(pathOf(joined), GetParam().path);
  EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,copied,b;2,null,a,1,copied,a;3,null,b,2,copied,b");
  // A moved join must not differ from one that was opened in the copy from the start.
  EXPECT_EQ(rowsOf(search(joined)), rowsOf(search(join(copy, u"*"))));
  EXPECT_EQ(ask(*query<IDataset>(joined), &IDataset::get_Workspace), copy);
  std::vector<Ref<ITable>> replaced;
  for (Ref<IUnknown> before, after; fetched(changes->Next(before.out(), after.out()));) {
    replaced.push_back(query<ITable>(before));
    replaced.push_back(query<ITable>(after));
  }
  // The pairs name the old table before the new one, and the source, Trees, comes before the
  // destination.
  EXPECT_EQ(replaced, (std::vector{trees, openTable(copy, u"Trees"), parks, openTable(copy, u"Parks")}));

  // After the move the joined table has to follow changes of the new tables and no longer those of
  // the old: Area appears, and Ignored does not.
  check(openTable(copy, u"Parks")->AddField(newField(u"Area", vornFieldTypeInteger).get()));
  check(parks->AddField(newField(u"Ignored", vornFieldTypeInteger).get()));
  EXPECT_GE(indexOf(joined, u"Parks.Area"), 0);
  EXPECT_LT(indexOf(joined, u"Parks.Ignored"), 0);
}

TEST_P(MovedJoin, KeepsItsSelections) {
  const auto joined = join(workspace);
  // Made before the move, it holds trees 1 and 3. Searched afterwards, it must read the same ids
  // from the copy, which the changed notes prove.
  const auto selection = select(joined, where(u"Parks.Code = 'b'"));
  const auto copy = copyOf(folder.file(), folder.file("copy.db"), GetParam().kind);
  check(copy->ExecuteSQL(BString(u"UPDATE Trees SET Note = 'copied'")));
  ASSERT_EQ(move(joined, workspace, copy), S_OK) << lastError();
  EXPECT_EQ(rowsOf(searchWithin(selection)), "1,copied,b,2,null,b;3,copied,b,2,null,b");
}

TEST_P(MovedJoin, StaysIfItCannotMove) {
  const auto joined = join(workspace);
  const auto other = newWorkspace(folder.file("other.db"), GetParam().kind);
  // The other workspace has a table named Trees but no Parks, so a move that replaced one table
  // after the other would stop halfway.
  newTable(other, u"Trees", newFields({newField(u"ID", vornFieldTypeOID)}));  // without the key
  const std::string rows = rowsOf(search(joined));
  EXPECT_NE(move(joined, workspace, other), S_OK);
  // A refused move must leave the whole join as it was: its path, its rows and its source table.
  EXPECT_EQ(pathOf(joined), GetParam().path);
  EXPECT_EQ(rowsOf(search(joined)), rows);
  EXPECT_EQ(ask(*query<IRelQueryTable>(joined), &IRelQueryTable::get_SourceTable), trees);
}

}  // namespace
}  // namespace vorn::stored

// Joined tables that stay open while their tables are edited, renamed or replaced.
#include <vorn/table_sort.h>
#include <vorn/write_counts.h>

#include "core/schema/field_lookup.h"
#include "joined_tables/joins.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

// Opens joins over two small tables, changes those tables by edits, SQL, renames or another
// client, and expects the open join to show the new state. Tree 1 and 3 have the key of park 2,
// and tree 2 that of park 1. A row reads as the tree's OBJECTID, Note and Code, then the park's,
// so "1,null,b,2,null,b" is tree 1 in park 2. Tests that loop undo their changes or read the
// current names, as each pass starts from what the last one left.
class HeldJoinsTest : public testing::TestWithParam<Guid> {
 protected:
  HeldJoinsTest() {
    addRows(parks, {u"a", u"b"});
    addRows(trees, {u"b", u"a", u"b"});
  }

  // Comes first so that the workspace and its tables are released before the folder is destroyed.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file(), GetParam());
  const Ref<ITable> parks = newKeyedTable(workspace, u"Parks"), trees = newKeyedTable(workspace, u"Trees");
};
// The names depend on the order of the values: index 0 is "Local" and index 1 "Folder".
INSTANTIATE_TEST_SUITE_P(, HeldJoinsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& tested) { return tested.index ? "Folder" : "Local"; });

TEST_P(HeldJoinsTest, ShowPendingEdits) {
  for (const bool isStored : {false, true}) {
    // The join is opened before the edit session, so it has to notice changes made after it was
    // set up.
    const auto joined = openJoin(isStored ? relateInWorkspace(parks, u"Code", trees) : relate(parks, trees));
    const auto edit = query<IWorkspaceEdit>(workspace);
    check(edit->StartEditing());
    check(edit->StartEditOperation());
    check(getRow(trees, 1)->Delete());
    const auto park = getRow(parks, 1);
    setValue(park, kNote, u"new");
    check(park->Store());
    // Tree 1 is deleted but not saved, so two rows remain, and the new note of park 1 shows beside
    // tree 2. The search, the count and the selection must agree on this.
    const std::string expected = "2,null,a,1,new,a;3,null,b,2,null,b";
    EXPECT_EQ(rowsOf(search(joined)), expected);
    EXPECT_EQ(count(joined), 2);
    EXPECT_EQ(rowsOf(searchWithin(select(joined))), expected);
    check(edit->StopEditOperation());
    // VARIANT_FALSE discards the edits. The last expectation checks that the join returns to the
    // old rows, and the second pass needs them as well.
    check(edit->StopEditing(VARIANT_FALSE));
    EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,null,b;2,null,a,1,null,a;3,null,b,2,null,b");
  }
}

TEST_P(HeldJoinsTest, AreCurrentEvenIfATableDoesNotCountItsWrites) {
  for (const auto& table : {trees, parks}) {
    // Hides the counts of one table per pass. It is declared before the join and so outlives it,
    // and the table gets the interface back when the pass ends.
    const Without<ITableWriteCounts> limited(table);
    const auto joined = openJoin(relate(parks, trees), {.staysInMemory = true});
    // Also sets back the 'new' that the first pass leaves behind.
    check(workspace->ExecuteSQL(BString(u"UPDATE Parks SET Note = 'old'")));
    EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,old,b;2,null,a,1,old,a;3,null,b,2,old,b");
    check(workspace->ExecuteSQL(BString(u"UPDATE Parks SET Note = 'new'")));
    // Moves tree 3 from park 2 to park 1, so that the kept matches become outdated and not just
    // the values.
    check(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Code = 'a' WHERE OBJECTID = 3")));
    EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,new,b;2,null,a,1,new,a;3,null,a,1,new,a");
    // Gives tree 3 its key back for the next pass.
    check(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Code = 'b' WHERE OBJECTID = 3")));
  }
}

TEST_P(HeldJoinsTest, FollowTheirRenamedTables) {
  const auto joined = openJoin(relate(parks, trees));
  check(query<IDataset>(parks)->Rename(BString(u"Gardens")));
  addRows(newKeyedTable(workspace, u"Parks"), {u"b"});  // takes the old name
  // The new Parks has only the key 'b'. A join that looked its table up by the old name would find
  // no park for tree 2.
  EXPECT_EQ(rowsOf(search(joined, where(u"Gardens.Code = 'a'"))), "2,null,a,1,null,a");
  EXPECT_EQ(count(joined), 3);

  // Opens the same file through the other kind of factory, so that the rename does not go through
  // the workspace of the join.
  const auto elsewhere =
      openWorkspace(folder.file(), GetParam() == CLSID_LocalWorkspaceFactory ? CLSID_FolderWorkspaceFactory
                                                                             : CLSID_LocalWorkspaceFactory);
  check(query<IDataset>(openTable(elsewhere, u"Trees"))->Rename(BString(u"Plants")));
  EXPECT_EQ(count(joined, where(u"Plants.Code = 'b'")), 2);
}

TEST_P(HeldJoinsTest, FollowTheRenamedTablesOfAnInnerJoin) {
  const auto owners = newKeyedTable(workspace, u"Owners");
  addRows(owners, {u"a", u"b"});
  const auto elsewhere = openWorkspace(folder.file(), CLSID_PersonalWorkspaceFactory);
  for (const bool staysInMemory : {false, true}) {
    const auto inner = openJoin(relate(parks, trees), {.staysInMemory = staysInMemory});
    // The key is built from the present name, because each pass renames the table twice: Trees
    // becomes TreesX and then TreesXX, with which the second pass begins.
    const auto key = ask(*query<IDataset>(trees), &IDataset::get_Name).str() + u".Code";
    const auto relationship = relate(owners, inner, u"Code", key.c_str());
    const auto outer = openJoin(relationship, {.staysInMemory = staysInMemory});
    // The first rename comes from the join's own workspace, the second from another client of the
    // same file.
    for (const auto& client : {workspace, elsewhere}) {
      const std::u16string name = ask(*query<IDataset>(trees), &IDataset::get_Name).str();
      check(query<IDataset>(openTable(client, name.c_str()))->Rename(BString(name + u"X")));
      // Each row is a tree, its park and its owner. A rename must change nothing here, even though
      // the outer join's key contains the table's name.
      EXPECT_EQ(rowsOf(search(outer)),
                "1,null,b,2,null,b,2,null,b;2,null,a,1,null,a,1,null,a;3,null,b,2,null,b,2,null,b");
      EXPECT_EQ(ask(*relationship, &IRelationshipClass::get_OriginForeignKey).str(), name + u"X.Code");
    }
  }
}

TEST_P(HeldJoinsTest, DescribeAReplacedFieldAnew) {
  const auto elsewhere = openWorkspace(folder.file(), CLSID_PersonalWorkspaceFactory);
  for (const bool staysInMemory : {false, true}) {
    const auto joined = openJoin(relate(parks, trees), {.staysInMemory = staysInMemory});
    for (const auto& client : {workspace, elsewhere}) {
      // The replaced field moves behind Code, and its type changes from text to number. Only park
      // 1 gets the value, so 2.75 shows in the row of tree 2.
      replaceField(openTable(client, u"Parks"), u"Note", u"Note", 2.75);
      EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,b,null;2,null,a,1,a,2.75;3,null,b,2,b,null");
      // Makes the field text again, which the next client and the next pass start from. Column 5
      // is now the park's Note: three columns of the tree, then OBJECTID and Code.
      replaceField(openTable(client, u"Parks"), u"Note", u"Note", u"text");
      EXPECT_EQ(textOf(valueOf(getRow(joined, 2), 5)), "text");
    }
  }
}

TEST_P(HeldJoinsTest, ShowTheDomainsOfTheirFields) {
  const auto rank = newField(u"Rank", vornFieldTypeInteger);
  check(rank->putref_Domain(newRange(u"Ranks", 1, 5).get()));
  check(trees->AddField(rank.get()));
  const auto joined = openJoin(relate(parks, trees));
  // Fetches the field from the join on each call, so that the second answer does not come from a
  // field object obtained before the change.
  const auto typeOfDomain = [&] {
    return ask(*ask(*fieldOf(joined, u"Trees.Rank"), &IField::get_Domain), &IDomain::get_Type);
  };
  EXPECT_EQ(typeOfDomain(), vornDTRange);
  // The new domain has the same name and replaces the range, while the field itself is not
  // touched.
  check(query<IWorkspaceDomains>(workspace)->AlterDomain(newCodes(u"Ranks", {1, 2}, vornFieldTypeInteger).get()));
  EXPECT_EQ(typeOfDomain(), vornDTCodedValue);
}

TEST_P(HeldJoinsTest, KeepTheirFieldsInPlaceWhenATableGainsOthers) {
  const auto owners = newKeyedTable(workspace, u"Owners");
  addRows(owners, {u"a", u"b"});
  const auto elsewhere = openTable(openWorkspace(folder.file(), CLSID_PersonalWorkspaceFactory), u"Trees");
  for (const bool staysInMemory : {false, true}) {
    const auto inner = openJoin(relate(parks, trees), {.staysInMemory = staysInMemory});
    const auto outer = openJoin(relate(owners, inner, u"Code", u"Trees.Code"), {.staysInMemory = staysInMemory});
    // Three fields each of trees, parks and owners put Owners.Code at 8, the last place.
    const int32_t code = indexOf(outer, u"Owners.Code");
    const auto sort = create<ITableSort>(CLSID_TableSort);
    check(sort->putref_Table(outer.get()));
    check(sort->put_Fields(BString(u"Trees.OBJECTID")));
    // The rows are sorted before the field is added but read partly afterwards, so the cursor
    // crosses the change in the middle.
    check(sort->Sort(nullptr));
    const auto cursor = ask(*sort, &ITableSort::get_Rows);
    EXPECT_EQ(textOf(valueOf(next(cursor), code)), "b");
    check(elsewhere->AddField(newField(u"Height", vornFieldTypeInteger).get()));
    EXPECT_EQ(textOf(valueOf(next(cursor), code)), "a");
    EXPECT_EQ(textOf(valueOf(getRow(outer, 3), code)), "b");
    // Height is a field of the first table, yet it goes behind the existing ones, to 9. Inserted
    // among the tree's fields it would shift every later index that a client holds.
    EXPECT_EQ(indexOf(outer, u"Trees.Height"), code + 1);
    // Removes the field while the cursor still has a row to give, and leaves Trees as the next
    // pass expects it.
    check(elsewhere->DeleteField(fieldOf(elsewhere, u"Height").get()));
    EXPECT_EQ(textOf(valueOf(next(cursor), code)), "b");
  }
}

TEST_P(HeldJoinsTest, KeepTheirFieldsInOrderWhenATableIsRenamedOrLosesOne) {
  const auto owners = newKeyedTable(workspace, u"Owners");
  addRows(owners, {u"a", u"b"});
  for (const bool staysInMemory : {false, true}) {
    const auto inner = openJoin(relate(parks, trees), {.staysInMemory = staysInMemory});
    const auto outer = openJoin(relate(owners, inner, u"Code", u"Trees.Code"), {.staysInMemory = staysInMemory});
    const int32_t code = indexOf(outer, u"Owners.Code");
    check(trees->AddField(newField(u"Height", vornFieldTypeInteger).get()));
    const std::u16string name = ask(*query<IDataset>(parks), &IDataset::get_Name).str();
    // The index under the old name is kept to show that the renamed field stays in the same place.
    const int32_t renamed = indexOf(outer, (name + u".Code").c_str());
    check(query<IDataset>(parks)->Rename(BString(name + u"X")));
    EXPECT_EQ(indexOf(outer, (name + u"X.Code").c_str()), renamed);
    EXPECT_EQ(indexOf(outer, u"Owners.Code"), code);
    EXPECT_EQ(textOf(valueOf(getRow(outer, 3), code)), "b");

    const auto open = search(outer);
    check(parks->DeleteField(fieldOf(parks, u"Note").get()));
    Ref<IRow> row;
    // A cursor opened before the deletion has two valid outcomes: it reports that it is invalid,
    // or it gives a row in the old layout. A row with shifted values is neither.
    EXPECT_TRUE(open->NextRow(row.out()) == error::CursorInvalidated || textOf(valueOf(row, code)) == "b");
    // Parks.Note stood before both fields, so Owners.Code moves from 8 to 7 and Trees.Height from
    // 9 to 8.
    EXPECT_EQ(indexOf(outer, u"Owners.Code"), code - 1);
    EXPECT_EQ(indexOf(outer, u"Trees.Height"), code);
    EXPECT_EQ(textOf(valueOf(getRow(outer, 3), code - 1)), "b");
    // Puts back the fields for the next pass, with Note now behind Code.
    check(parks->AddField(newField(u"Note", vornFieldTypeString, 40).get()));
    check(trees->DeleteField(fieldOf(trees, u"Height").get()));
  }
}

TEST_P(HeldJoinsTest, KeepTheChosenFieldsOfRenamedTables) {
  for (const bool staysInMemory : {false, true}) {
    // Both names are read anew, since each pass adds an X to them.
    const std::u16string source = ask(*query<IDataset>(trees), &IDataset::get_Name).str();
    const std::u16string destination = ask(*query<IDataset>(parks), &IDataset::get_Name).str();
    const auto chosen = where(u"");
    check(chosen->put_SubFields(BString(source + u".OBJECTID," + source + u".Code")));
    // The text behind targetColumns is a temporary that lives until the end of this statement, so
    // the options must not be kept any longer.
    const auto joined = openJoin(
        relate(parks, trees),
        {.staysInMemory = staysInMemory, .sourceFilter = chosen, .targetColumns = (destination + u".Code").c_str()});
    for (const auto& table : {parks, trees}) {
      check(query<IDataset>(table)->Rename(BString(ask(*query<IDataset>(table), &IDataset::get_Name).str() + u"X")));
      // Two chosen fields of the tree and one of the park make three columns. After each rename
      // the filter and the target columns still contain the old names, which the join has to map
      // to the renamed tables.
      EXPECT_EQ(rowsOf(search(joined)), "1,b,b;2,a,a;3,b,b");
    }
  }
}

// The names of the second table's fields have numbers.
TEST_P(HeldJoinsTest, KeepTheNamesOfTheirFields) {
  // A second table called Trees needs a workspace of its own.
  const auto others = newKeyedTable(newWorkspace(folder.file("others.db"), GetParam()), u"Trees");
  addRows(others, {u"a", u"b"});
  check(query<IWorkspace>(ask(*query<IDataset>(others), &IDataset::get_Workspace))
            ->ExecuteSQL(BString(u"UPDATE Trees SET Note = 'other'")));
  const auto joined = openJoin(relate(others, trees));
  const auto valueAt = [&](const char16_t* field) {
    return textOf(valueOf(next(search(joined, where(u"Trees.Code_1 = 'b'"))), indexOf(joined, field)));
  };
  EXPECT_EQ(valueAt(u"Trees.Note_1"), "other");
  check(trees->DeleteField(fieldOf(trees, u"Note").get()));
  // With the other Note gone the number is no longer needed, but the name stays, as clients may
  // have stored it.
  EXPECT_EQ(valueAt(u"Trees.Note_1"), "other");
  EXPECT_EQ(indexOf(joined, u"Trees.Note"), -1);
  check(trees->AddField(newField(u"Note", vornFieldTypeInteger).get()));
  // The new field takes the free plain name. It is null, whereas the numbered field would give
  // "other".
  EXPECT_EQ(valueAt(u"Trees.Note"), "null");

  check(query<IDataset>(trees)->Rename(BString(u"Plants")));
  EXPECT_EQ(valueAt(u"Trees.Note_1"), "other");
  EXPECT_EQ(ask(*joined, &ITable::get_OIDFieldName).str(), u"Plants.OBJECTID");
  // Opened while the source is called Plants, so no names clash and the other table's fields get
  // no numbers.
  const auto reopened = openJoin(relate(others, trees, u"Code", u"Code", vornRelCardinalityOneToOne));
  check(query<IDataset>(trees)->Rename(BString(u"Trees")));
  EXPECT_EQ(textOf(valueOf(getRow(reopened, 3), indexOf(reopened, u"Trees.Note"))), "other");
  // After the rename back the names clash again. The fields of the other table keep their plain
  // names, so this time those of the source are numbered.
  EXPECT_EQ(ask(*reopened, &ITable::get_OIDFieldName).str(), u"Trees.OBJECTID_1");
  // Selecting by id has to work with the numbered name of the OBJECTID field too.
  EXPECT_EQ(ask(*select(reopened), &ISelectionSet::get_Count), 3);
}

TEST_P(HeldJoinsTest, FollowAKeyWhoseNameHasANumber) {
  const auto others = newKeyedTable(newWorkspace(folder.file("others.db"), GetParam()), u"Trees");
  const auto owners = newKeyedTable(workspace, u"Owners");
  for (const auto& table : {others, owners}) addRows(table, {u"a", u"b"});
  const auto relationship = relate(owners, openJoin(relate(others, trees)), u"Code", u"Trees.Code_1");
  const auto joined = openJoin(relationship);
  // Once the table is called Bushes its Code no longer clashes, so the key changes from
  // Trees.Code_1 to Bushes.Code, without the number.
  check(query<IDataset>(others)->Rename(BString(u"Bushes")));
  EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,null,b,2,null,b;2,null,a,1,null,a,1,null,a;3,null,b,2,null,b,2,null,b");
  EXPECT_EQ(ask(*relationship, &IRelationshipClass::get_OriginForeignKey).str(), u"Bushes.Code");
}

TEST_P(HeldJoinsTest, GiveAllRowsOfEachSourceRow) {
  const auto joined = openJoin(relate(parks, trees), {.isForward = true});
  // Here the parks are the source and come first in a row. Park 2 has two trees and so appears
  // twice.
  EXPECT_EQ(rowsOf(search(joined)), "1,null,a,2,null,a;2,null,b,1,null,b;2,null,b,3,null,b");
}

TEST_P(HeldJoinsTest, MoveTheirQueryTables) {
  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Parks")));
  const auto name = create<IQueryName2>(CLSID_TableQueryName);
  check(name->putref_QueryDef(definition.get()));
  // Rows of a query have no id of their own, so this column supplies it.
  check(name->put_PrimaryKey(BString(u"OBJECTID")));
  check(query<IDatasetName>(name)->put_Name(BString(u"Q")));
  check(query<IDatasetName>(name)->putref_WorkspaceName(
      query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName)).get()));
  const auto joined = openJoin(relate(openedTable(name), trees));
  const auto copy = copyOf(folder.file(), folder.file("copy.db"), GetParam());
  // Changes the copy alone, so the note 'copied' proves which file the rows come from.
  check(copy->ExecuteSQL(BString(u"UPDATE Parks SET Note = 'copied'")));
  ASSERT_EQ(query<IRelQueryTableManage>(joined)->ReplaceTables(workspace.get(), copy.get(), nullptr), S_OK)
      << lastError();
  const auto source = ask(*query<IRelQueryTable>(joined), &IRelQueryTable::get_DestinationTable);
  EXPECT_EQ(ask(*query<IDataset>(source), &IDataset::get_Workspace), copy);
  EXPECT_EQ(rowsOf(search(joined)), "1,null,b,2,copied,b;2,null,a,1,copied,a;3,null,b,2,copied,b");
}

TEST_P(HeldJoinsTest, TakeNoQueryForTheStoredTableOfItsName) {
  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Parks")));
  check(definition->put_WhereClause(BString(u"OBJECTID = 1")));
  const auto name = create<IQueryName2>(CLSID_TableQueryName);
  check(name->putref_QueryDef(definition.get()));
  check(name->put_PrimaryKey(BString(u"OBJECTID")));
  check(query<IDatasetName>(name)->put_Name(BString(u"Parks")));
  check(query<IDatasetName>(name)->putref_WorkspaceName(
      query<IWorkspaceName>(ask(*query<IDataset>(workspace), &IDataset::get_FullName)).get()));
  // The query holds only park 1, which leaves tree 2. With the stored table of the same name there
  // would be three rows.
  EXPECT_EQ(rowsOf(search(openJoin(relate(openedTable(name), trees)))), "2,null,a,1,null,a");
}

TEST_P(HeldJoinsTest, KeepAFeatureClassIfTheOtherWorkspaceHasAPlainTable) {
  const auto ponds = query<ITable>(
      newFeatureClass(workspace, u"Ponds",
                      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Code", vornFieldTypeString, 9),
                                 newShapeField(u"Shape", vornGeometryPoint)})));
  const auto joined = openJoin(relate(ponds, trees));
  const auto copy = copyOf(folder.file(), folder.file("copy.db"), GetParam());
  // Leaves a table of the same name and key but without shapes in the copy.
  check(query<IDataset>(openTable(copy, u"Ponds"))->Delete());
  newKeyedTable(copy, u"Ponds");
  ASSERT_EQ(query<IRelQueryTableManage>(joined)->ReplaceTables(workspace.get(), copy.get(), nullptr), S_OK)
      << lastError();
  // The call succeeds although this table is not replaced, so its result alone does not tell which
  // tables moved.
  EXPECT_EQ(ask(*query<IRelQueryTable>(joined), &IRelQueryTable::get_DestinationTable), ponds);
}

TEST_P(HeldJoinsTest, StayIfTheNewTablesDoNotFit) {
  const auto joined = openJoin(relate(parks, trees));
  const auto copy = copyOf(folder.file(), folder.file("copy.db"), GetParam());
  const auto other = openTable(copy, u"Parks");
  // Takes away the field that the relationship uses as its key.
  check(other->DeleteField(fieldAt(*ask(*other, &ITable::get_Fields), kCode).get()));
  // S_FALSE passes a plain test for success. The join keeps its old tables and still gives three
  // rows.
  EXPECT_EQ(query<IRelQueryTableManage>(joined)->ReplaceTables(workspace.get(), copy.get(), nullptr), S_FALSE);
  EXPECT_EQ(count(joined), 3);
}

}  // namespace
}  // namespace vorn::stored

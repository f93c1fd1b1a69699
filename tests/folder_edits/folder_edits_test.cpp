// What distinguishes the edit sessions of a folder workspace from those of the others.
#include "folder_edits/folder_edits.h"

#include <gmock/gmock.h>

#include <vorn/selections.h>
#include <vorn/table_naming.h>

#include "attachments/trees.h"
#include "core/schema/field_lookup.h"
#include "datasets/listed.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;

// Members are initialized in the order of their declaration and destroyed in reverse, so the
// folder must come first: it has to exist before the workspace and outlast it. Every test starts
// with two stored trees, a of height 1 and b of height 2.
class FolderEditTest : public testing::Test {
 protected:
  Ref<IFieldEdit> fieldWithDomain() {
    const auto field = newField(u"Code", vornFieldTypeInteger);
    check(field->putref_Domain(newRange(u"Codes", 0, 9).get()));
    return field;
  }

  const Folder folder;
  const Ref<IWorkspace> workspace = newFolderWorkspace(folder);
  const Ref<IWorkspaceEdit2> edit = editOf(workspace);
  const Ref<ITable> trees = newTrees(workspace);
  const int64_t a = addTree(trees, 1), b = addTree(trees, 2);
};

TEST_F(FolderEditTest, NothingIsLockedAfterASessionWhoseFirstEditWasRolledBack) {
  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
  // The cursor stays open until the end of the test, through the rollback and both sessions, so
  // that a lock it might keep would make the later deletion or save fail.
  const auto heldCursor = search(trees);
  ASSERT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
  addTree(trees, 3);
  ASSERT_EQ(query<ITransactions>(workspace)->AbortTransaction(), S_OK);
  ASSERT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();

  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
  EXPECT_EQ(getRow(trees, a)->Delete(), S_OK) << lastError();
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{b, 2}}));
}

// Alternates operations with transactions that contain no edits. Rolling those back must leave
// both lists intact: the redo still deletes a, and the last undo brings back b, so the count goes
// 2, 1, 0 and 1 again.
TEST_F(FolderEditTest, OnlyARollbackOfTheirEditsForgetsOperations) {
  const auto transactions = query<ITransactions>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
  operate(edit, [&] { EXPECT_EQ(getRow(trees, a)->Delete(), S_OK) << lastError(); });
  EXPECT_EQ(transactions->CommitTransaction(), E_UNEXPECTED) << "none is open";
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(count(trees), 2);
  EXPECT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(edit->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(count(trees), 1);
  operate(edit, [&] { EXPECT_EQ(getRow(trees, b)->Delete(), S_OK) << lastError(); });
  VARIANT_BOOL started = VARIANT_FALSE;
  EXPECT_EQ(query<IWorkspaceSetEdit>(workspace)->BeginSetEdit(nullptr, &started), S_OK);  // starts a transaction, too
  EXPECT_EQ(transactions->AbortTransaction(), S_OK);
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(count(trees), 1);
}

TEST_F(FolderEditTest, ARollbackForgetsOperationsOnATableThatNobodyHolds) {
  addTree(newTrees(workspace, u"Shrubs"), 1);
  // Opens the table anew for each change and releases it afterwards, so that between the calls no
  // table object exists that could be told about the rollback.
  const auto setShrubs = [&](int32_t height) { setHeights(openTable(workspace, u"Shrubs"), {}, height); };
  check(edit->StartEditing());
  check(query<ITransactions>(workspace)->StartTransaction());
  // The transaction encloses the whole operation, so aborting it takes back the height 10, and the
  // operation must leave the undo list with it.
  operate(edit, [&] { setShrubs(10); });
  check(query<ITransactions>(workspace)->AbortTransaction());
  setShrubs(20);
  // There is nothing left to undo, which still counts as success. The height 20 was set outside an
  // operation and must stay; an operation that was still remembered would act on this row.
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(openTable(workspace, u"Shrubs")), (Heights{{1, 20}}));
}

TEST_F(FolderEditTest, EditsOfAKilledProcessArePendingInTheNextSession) {
  // The same crash is played through twice, since the pending edits must be open to both outcomes,
  // being discarded and being saved.
  for (const bool saves : {false, true}) {
    const Folder files;
    {
      const auto shared = newFolderWorkspace(files);
      addTree(newTrees(shared), 1);
      addTree(newTrees(shared, u"Shrubs"), 1);
    }
    const OtherProcess other([&](int) {
      // Static, so that the workspace and its session outlive this call. Without that, the session
      // would end when the function returns, and there would be neither a lock nor pending edits
      // to find.
      static const auto own = openWorkspace(files.file(), CLSID_FolderWorkspaceFactory);
      check(editOf(own)->StartEditing());
      addTree(openTable(own, u"Trees"), 2);
      check(getRow(openTable(own, u"Shrubs"), 1)->Delete());
      return S_OK;
    });
    EXPECT_EQ(other.ask(0), S_OK);
    const auto next = openWorkspace(files.file(), CLSID_FolderWorkspaceFactory);
    // The process is alive and holds the session. After it is killed, its lock may take a moment
    // to vanish, hence the loop that tries again until editing starts.
    EXPECT_EQ(editOf(next)->StartEditing(), error::LockRefused);
    other.kill();
    while (editOf(next)->StartEditing() != S_OK) usleep(1000);

    const auto shrubs = openTable(next, u"Shrubs");
    // The killed process deleted the one shrub without saving. The new session sees that deletion
    // as its own pending edit, so discarding brings the row back and saving makes the deletion
    // final.
    EXPECT_EQ(count(shrubs), 0);
    EXPECT_EQ(editOf(next)->StopEditing(flag(saves)), S_OK) << lastError();
    EXPECT_EQ(count(shrubs), saves ? 0 : 1);
    EXPECT_EQ(heightsOf(openTable(next, u"Trees")), (saves ? Heights{{1, 1}, {2, 2}} : Heights{{1, 1}}))
        << "the session finishes the edits of tables that it did not open";
  }
}

// The operation sets both heights to 10, and the later changes are made outside it. Undo must
// therefore restore fields and not whole rows: a gets its height 1 back but keeps its new name,
// and b, which has been deleted since, does not return.
TEST_F(FolderEditTest, UndoAndRedoKeepLaterEditsOfOtherFields) {
  check(edit->StartEditing());
  operate(edit, [&] { setHeights(trees, {}, 10); });
  const auto rename = [&](int64_t id, const char16_t* name) {
    const auto row = getRow(trees, id);
    setValue(row, kSpecies, name);
    EXPECT_EQ(row->Store(), S_OK) << lastError();
  };
  rename(a, u"Oak");
  EXPECT_EQ(getRow(trees, b)->Delete(), S_OK) << lastError();
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 1}}));
  rename(a, u"Elm");
  // The redo sets the height to 10 again, but must not bring back the name that the row had when
  // the operation ran, so Elm stays.
  EXPECT_EQ(edit->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 10}}));
  EXPECT_EQ(view(valueOf(getRow(trees, a), kSpecies).bstrVal), u"Elm");
}

TEST_F(FolderEditTest, ARedoFindsItsFieldsAfterAColleagueHasDeletedOne) {
  check(edit->StartEditing());
  operate(edit, [&] {
    const auto row = getRow(trees, a);
    setValue(row, kSpecies, u"Oak");
    setValue(row, kHeight, 10);
    check(row->Store());
  });
  check(edit->UndoEditOperation());
  // A second workspace object on the same file plays the colleague. It has no session of its own,
  // so it changes the stored schema directly while the redo list still mentions the deleted field.
  const auto elsewhere = openTable(openWorkspace(folder.file()), u"Trees");
  check(elsewhere->DeleteField(fieldAt(*ask(*elsewhere, &ITable::get_Fields), kSpecies).get()));
  EXPECT_EQ(edit->RedoEditOperation(), S_OK) << lastError();
  check(edit->StopEditing(VARIANT_TRUE));
  // The height is looked up by name, because the field's position has moved down by one with the
  // deletion of the species field before it.
  EXPECT_EQ(valueOf(getRow(elsewhere, a), indexOf(elsewhere, u"Height")).lVal, 10);
}

TEST_F(FolderEditTest, ClosingTheWorkspaceDiscardsTheEdits) {
  const std::string path = folder.file("closed.db");
  {
    const auto closed = newWorkspace(path, CLSID_FolderWorkspaceFactory);
    const auto shrubs = newTrees(closed, u"Shrubs");
    check(editOf(closed)->StartEditing());
    // The operation and, below, the transaction are left open on purpose. The block ends with
    // edits pending at each of these levels, and the workspace's destruction has to discard them
    // together with the session.
    check(editOf(closed)->StartEditOperation());
    addTree(shrubs, 1);
    check(query<ITransactions>(closed)->StartTransaction());
    addTree(shrubs, 2);
  }
  EXPECT_EQ(count(openTable(openWorkspace(path), u"Shrubs")), 0);
}

TEST_F(FolderEditTest, ARowOfAnotherTableIsInsertedByFieldNames) {
  const auto newPlaces = [&](const char16_t* name, const char16_t* first, const char16_t* second) {
    return newTable(workspace, name,
                    newFields({newField(u"ID", vornFieldTypeOID), newField(first, vornFieldTypeString),
                               newField(second, vornFieldTypeString)}));
  };
  // The two tables have the same fields in opposite order. Copying by position would put Long Lane
  // into City; by name, position 2 of the source goes to position 1 of the target.
  const auto from = newPlaces(u"Sources", u"Street", u"City"), to = newPlaces(u"Targets", u"City", u"Street");
  insert(from, {{}, u"Long Lane", u"Oldtown"});
  check(edit->StartEditing());
  // The second round fetches City alone, so the source row has no value for Street, and the
  // insertion must manage without it.
  for (const char16_t* fetched : {u"*", u"City"}) {
    Variant oid;
    ASSERT_EQ(openInsert(to)->InsertRow(next(search(from, where(u"", fetched), false)).get(), oid.out()), S_OK)
        << lastError();
    EXPECT_EQ(view(valueOf(getRow(to, oid.lVal), 1).bstrVal), u"Oldtown");
  }
}

TEST_F(FolderEditTest, ARowFromBeforeASchemaChangeIsStoredByFieldNames) {
  const auto wells = newTable(workspace, u"Wells",
                              newFields({newField(u"Code", vornFieldTypeInteger), newField(u"ID", vornFieldTypeOID),
                                         newField(u"Name", vornFieldTypeString), newField(u"City", vornFieldTypeString),
                                         newField(u"Street", vornFieldTypeString)}));
  const int64_t id = insert(wells, {7, {}, u"Well", u"Oldtown", u"Long Lane"});
  // The row is fetched while City is field 3 and Street field 4. Once Code and Name are deleted,
  // they are fields 1 and 2, but the row object keeps its old numbering, which is why the new city
  // is set at 3 and read at 1.
  const auto changed = getRow(wells, id);
  check(wells->DeleteField(fieldOf(wells, u"Code").get()));
  check(wells->DeleteField(fieldOf(wells, u"Name").get()));
  check(edit->StartEditing());
  setValue(changed, 3, u"Newtown");
  EXPECT_EQ(changed->Store(), S_OK) << lastError();
  check(edit->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(view(valueOf(getRow(wells, id), 1).bstrVal), u"Newtown");
  EXPECT_EQ(view(valueOf(getRow(wells, id), 2).bstrVal), u"Long Lane");
}

TEST_F(FolderEditTest, ARowOfAnotherTableKeepsItsGlobalId) {
  const auto from = newTable(workspace, u"Sources",
                             newFields({newField(u"ID", vornFieldTypeOID), newField(u"Uid", vornFieldTypeGlobalID),
                                        newField(u"Name", vornFieldTypeString)}));
  const auto to = newTable(workspace, u"Targets",
                           newFields({newField(u"ID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString),
                                      newField(u"Uid", vornFieldTypeGlobalID)}));
  // The row is inserted without a Uid, so the id to be kept is read back from the stored row. It
  // is field 1 there but field 2 in the target, so this copy goes by name as well.
  insert(from, {{}, {}, u"Elm"});
  check(edit->StartEditing());
  const auto source = next(search(from, where(u""), false));
  const Variant given = valueOf(source, 1);
  Variant oid;
  ASSERT_EQ(query<ICursorImpl>(openInsert(to))->InsertRowWithGlobalID(source.get(), oid.out()), S_OK) << lastError();
  EXPECT_EQ(view(valueOf(getRow(to, oid.lVal), 2).bstrVal), view(given.bstrVal));
}

TEST_F(FolderEditTest, ASessionCanStopAfterFailedEditsOfSeveralTables) {
  const Ref<IFields> fields = newFields({newField(u"ID", vornFieldTypeOID), newField(u"Photo", vornFieldTypeBlob)});
  const auto leaves = newTable(workspace, u"Leaves", fields), roots = newTable(workspace, u"Roots", fields);
  check(edit->StartEditing());
  for (const auto& table : {leaves, roots})
    EXPECT_EQ(createRow(table, {{}, create<IGeometry>(CLSID_Point)})->Store(), error::ValueTypeMismatch);
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

TEST_F(FolderEditTest, AFailedSaveKeepsEveryEditAndTheOperations) {
  const auto shrubs = newTrees(workspace, u"Shrubs");
  addTree(shrubs, 1);
  // The index makes a save fail in the database while the edits themselves succeed, because the
  // conflict arises only with a row that is stored later.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"CREATE UNIQUE INDEX Heights ON Shrubs (Height)")), S_OK);
  check(edit->StartEditing());
  operate(edit, [&] { setHeights(trees, among({a}), 10); });
  operate(edit, [&] {
    addTree(shrubs, 2);
    setHeights(shrubs, among({2}), 3);
  });
  addTree(openTable(openWorkspace(folder.file()), u"Shrubs"), 3);  // a colleague uses the height first
  // Trees has no conflict of its own, yet its stored heights must remain 1 and 2: a save applies
  // to all tables or to none. The session stays open, with the pending height 10 still visible.
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), error::DatabaseError);
  EXPECT_THAT(lastError(), testing::HasSubstr("UNIQUE"));
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 1}, {b, 2}}));
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 10}, {b, 2}}));

  // Undoing the last operation removes the shrub that collides. The next save then succeeds with
  // the first operation alone, and Shrubs holds its original row and the colleague's.
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 10}, {b, 2}}));
  EXPECT_EQ(count(shrubs), 2);
}

TEST_F(FolderEditTest, RefusesWhatItCannotRecord) {
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  check(workspace->ExecuteSQL(BString(u"CREATE TABLE Plain (ID INTEGER PRIMARY KEY, Text TEXT)")));
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Plain VALUES (1, 'a')")));
  const auto plain = openTable(workspace, u"Plain");
  // A table that is not a delta table already has the name that the delta table of Shrubs would
  // need. Its row must come through the test unchanged.
  const auto shrubs = newTrees(workspace, u"Shrubs"), stranger = newTrees(workspace, u"Shrubs_DELTA");
  addTree(shrubs, 1);
  addTree(stranger, 7);

  const auto transactions = query<ITransactions>(workspace);
  // Sessions and transactions nest in one direction: a session cannot start inside a transaction,
  // and while a transaction is open within a session, neither stopping nor undoing is possible.
  check(transactions->StartTransaction());
  EXPECT_EQ(edit->StartEditing(), E_UNEXPECTED);
  check(transactions->CommitTransaction());
  check(edit->StartEditing());
  EXPECT_EQ(edit->StartEditing(), E_UNEXPECTED);
  check(transactions->StartTransaction());
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), E_UNEXPECTED);
  EXPECT_EQ(edit->UndoEditOperation(), E_UNEXPECTED);
  check(transactions->CommitTransaction());

  // The three tables cannot be edited for different reasons: one has no ObjectID, one was made
  // with plain SQL and is not registered, and the third has its delta name taken.
  const struct {
    Ref<ITable> table;
    HRESULT refusal;
    int64_t rows;
  } cases[] = {{notes, error::NoOidField, 0}, {plain, error::ClassNotRegistered, 1}, {shrubs, error::TableExists, 1}};
  for (const auto& [table, refusal, rows] : cases) {
    Ref<ICursor> cursor;
    // Starts as true, so that the check below fails unless the call really writes its answer.
    VARIANT_BOOL isEdited = VARIANT_TRUE;
    EXPECT_EQ(table->Insert(VARIANT_FALSE, cursor.out()), refusal);
    EXPECT_EQ(table->Update(nullptr, VARIANT_FALSE, cursor.out()), refusal);
    EXPECT_EQ(table->DeleteSearchedRows(nullptr), refusal);
    EXPECT_EQ(count(table), rows) << "it can still be read";
    EXPECT_EQ(query<IDatasetEdit>(table)->IsBeingEdited(&isEdited), S_OK);
    EXPECT_FALSE(isEdited);
  }
  const auto row = getRow(shrubs, 1);
  EXPECT_EQ(row->Store(), error::TableExists);
  // Renaming the other table frees the name. The row object that was refused a moment ago can now
  // be stored, without being fetched again or the session being restarted.
  check(query<IDataset>(stranger)->Rename(BString(u"Strangers")));
  setValue(row, kHeight, 20);
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(shrubs), (Heights{{1, 20}}));
  EXPECT_EQ(query<IDatasetEditImpl>(trees)->StopEditing(VARIANT_TRUE), error::NotSupported);

  setHeights(trees, among({a}), 10);
  // A table with pending edits keeps its schema, and the same call succeeds once the session has
  // ended.
  EXPECT_EQ(trees->AddField(newField(u"More", vornFieldTypeInteger).get()), error::LockRefused);
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(stranger), (Heights{{1, 7}}));
  EXPECT_EQ(trees->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK) << lastError();
}

TEST_F(FolderEditTest, ADeltaTableBelongsToItsTable) {
  check(trees->AddField(fieldWithDomain().get()));
  newTrees(workspace, u"Other_DELTA");  // merely has such a name
  // Lists datasets and their names, since a delta table must be hidden from both. TableExists
  // still reports it, which lets the test follow it through renaming and deletion.
  const auto listed = [&] { return outline(datasetsOf(workspace)) + ", " + outline(namesOf(workspace)); };
  const auto isTable = [&](const char16_t* name) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    check(query<IWorkspaceTableNaming>(workspace)->TableExists(BString(name), &exists));
    return exists != VARIANT_FALSE;
  };
  check(edit->StartEditing());
  operate(edit, [&] { setHeights(trees, among({a}), 10); });
  EXPECT_EQ(listed(), "Other_DELTA Trees, Other_DELTA Trees");
  EXPECT_TRUE(isTable(u"Trees_DELTA"));

  // The rename happens while edits are pending. The delta table must move along, or the height 10
  // would disappear and the undo would find nothing to restore.
  ASSERT_EQ(query<IDataset>(trees)->Rename(BString(u"Oaks")), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 10}, {b, 2}}));
  EXPECT_EQ(edit->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 1}, {b, 2}}));
  EXPECT_TRUE(isTable(u"Oaks_DELTA") && !isTable(u"Trees_DELTA"));
  // The old name is free again within the same session. A new table that takes it must show its
  // own row and no edits of the renamed one.
  const auto successor = newTrees(workspace);
  addTree(successor, 3);
  EXPECT_EQ(heightsOf(successor), (Heights{{1, 3}}));
  check(edit->StopEditing(VARIANT_TRUE));
  check(query<IDataset>(successor)->Delete());

  check(trees->DeleteField(fieldOf(trees, u"Code").get()));
  // The domain can go once the field that used it is deleted, so no trace of that field in the
  // delta table may stand in the way.
  EXPECT_EQ(query<IWorkspaceDomains>(workspace)->DeleteDomain(BString(u"Codes")), S_OK) << lastError();
  check(edit->StartEditing());
  setHeights(trees, among({a}), 10);
  // Deleting a table takes its pending edits and its delta table along. A new table of that name
  // then gets a row, and the save must not trip over the old edits.
  EXPECT_EQ(query<IDataset>(trees)->Delete(), S_OK) << lastError();
  EXPECT_FALSE(isTable(u"Oaks_DELTA"));
  addTree(newTrees(workspace, u"Oaks"), 1);
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
}

// Such edits would change the rows of the new table that have the same ids.
TEST_F(FolderEditTest, ANewTableInheritsNoEditsOfOneThatAnotherToolDropped) {
  setHeights(tableOf(newSession(trees)), {}, 10);
  // The other tool drops the table alone and leaves its edits behind. The new table's row has the
  // id 1 as well, so it would show the height 10 if they were applied to it.
  runAsOtherTool(folder.file(), "DROP TABLE Trees");
  const auto created = newTrees(workspace);
  addTree(created, 1);
  check(edit->StartEditing());
  EXPECT_EQ(heightsOf(created), (Heights{{1, 1}}));
}

TEST_F(FolderEditTest, AnotherToolMayDropADeltaTable) {
  const auto editAndSave = [&](const Ref<ITable>& table, int32_t height) {
    check(edit->StartEditing());
    setHeights(table, {}, height);
    EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  };
  const auto shrubs = newTrees(workspace, u"Shrubs");
  editAndSave(trees, 10);
  editAndSave(shrubs, 10);  // creating its delta table later would remove the description of the dropped one
  runAsOtherTool(folder.file(), "DROP TABLE Trees_DELTA");
  check(edit->StartEditing());
  // Both heights were saved before the delta table was dropped, so the stored rows suffice to read
  // them.
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 10}, {b, 10}}));
  setHeights(shrubs, {}, 20);
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  // Renaming and adding a field have to cope with the missing delta table. The edit after them
  // needs one again, so it must be created under the new name and with the new field.
  EXPECT_EQ(query<IDataset>(trees)->Rename(BString(u"Oaks")), S_OK) << lastError();
  EXPECT_EQ(trees->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK) << lastError();
  editAndSave(trees, 20);
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 20}, {b, 20}}));
}

TEST_F(FolderEditTest, InsertedRowsKeepTheIdsThatTheyAreGiven) {
  check(edit->StartEditing());
  const auto buffer = newBuffer(trees, {{}, point(1, 1), {}, 7});
  // The same buffer is reused with another id for each insertion. The ids 77, 78 and -1 are
  // accepted as given, the second by way of RestoreRow, so a negative id is valid.
  check(query<IRowBufferImpl>(buffer)->PutOID64(77));
  EXPECT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
  check(query<IRowBufferImpl>(buffer)->PutOID64(78));
  EXPECT_EQ(query<IXunRestoreRowImpl>(openInsert(trees))->RestoreRow(buffer.get()), S_OK) << lastError();
  check(query<IRowBufferImpl>(buffer)->PutOID64(-1));
  EXPECT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{-1, 7}, {a, 1}, {b, 2}, {77, 7}, {78, 7}}));

  // Unlike the negative id, 0 is refused, and as unsupported, not as a conflict in the database.
  check(query<IRowBufferImpl>(buffer)->PutOID64(0));
  EXPECT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), error::NotSupported);
  EXPECT_THAT(lastError(), testing::HasSubstr("ObjectID 0"));

  check(query<IRowBufferImpl>(buffer)->PutOID64(a));
  EXPECT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), error::DatabaseError);
  EXPECT_THAT(lastError(), testing::HasSubstr("exists"));
  // The refused insertion must leave the existing row a and the session usable.
  EXPECT_EQ(getRow(trees, a)->Store(), S_OK) << lastError();
  check(edit->StopEditing(VARIANT_FALSE));
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 1}, {b, 2}}));
}

TEST_F(FolderEditTest, CursorsFromBeforeTheSessionDoNotBypassIt) {
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  insert(notes, {u"a"});
  insert(notes, {u"b"});
  // These cursors are opened on the stored tables before there is a session. What they write
  // afterwards must become a pending edit or be refused; the heights read after StopEditing
  // discards the session show that nothing reached the stored rows.
  const auto updatingNotes = update(notes), inserting = openInsert(trees);
  Ref<ICursor> updating;
  check(trees->Update(nullptr, VARIANT_FALSE, updating.out()));
  const auto row = next(updating);
  // Gives the cursor a current row, so that the deletion below is refused because of the missing
  // ObjectID and not for want of a row.
  next(updatingNotes);
  check(edit->StartEditing());
  Variant id;
  EXPECT_EQ(inserting->InsertRow(newBuffer(trees, {{}, {}, {}, 7}).get(), id.out()), S_OK) << lastError();
  EXPECT_EQ(updatingNotes->DeleteRow(), error::NoOidField);
  EXPECT_TRUE(next(updatingNotes));  // a table without ObjectIDs has no edits
  setValue(row, kHeight, 10);
  EXPECT_EQ(updating->UpdateRow(row.get()), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 10}, {b, 2}, {id.lVal, 7}}));
  check(edit->StopEditing(VARIANT_FALSE));
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 1}, {b, 2}}));
}

TEST_F(FolderEditTest, CursorsExtentsAndSubqueriesKnowItsEditsOrRefuse) {
  const int64_t moved = insert(trees, {{}, Variant(point(0, 0))}), gone = insert(trees, {{}, Variant(point(9, 9))}),
                kept = insert(trees, {{}, Variant(point(2, 5))});
  const auto open = search(trees);
  check(edit->StartEditing());
  operate(edit, [&] {
    check(getRow(trees, gone)->Delete());
    const auto row = query<IFeature>(getRow(trees, moved));
    check(row->putref_Shape(point(3, 3).get()));
    check(row->Store());
  });
  // The search was opened before the session but not yet read, so it must leave out the row that
  // has since been deleted.
  EXPECT_THAT(oidsOf(open), ElementsAre(a, b, moved, kept));
  WKSEnvelope extent;
  check(ask(*query<IGeoDataset>(trees), &IGeoDataset::get_Extent)->QueryWKSCoords(&extent));
  // The moved point supplies the XMax of 3 and the unchanged one the YMax of 5. Neither the old
  // position at 0 nor the deleted point at 9 may still count.
  EXPECT_EQ(std::tuple(extent.XMin, extent.YMin, extent.XMax, extent.YMax), std::tuple(1, 1, 3, 5));
  Ref<ICursor> rows;
  // The subquery reads the edited table itself, under a quoted name in another case, and would see
  // stored rows without the edits. It is refused while edits are pending and works again after the
  // undo.
  const auto filter = where(u"Trees.OBJECTID = (SELECT max(OBJECTID) FROM \"trees\")");
  EXPECT_EQ(trees->Search(filter.get(), VARIANT_TRUE, rows.out()), error::NotSupported);
  EXPECT_EQ(count(trees, where(u"Trees.OBJECTID = (SELECT min(ID) FROM vorn_ObjectClasses)")), 1) << lastError();
  // Here Trees is just a column alias, so a mere mention of the name must not lead to a refusal.
  EXPECT_EQ(count(trees, where(u"EXISTS (SELECT 1, Trees FROM (SELECT 2 AS Trees))")), 4) << lastError();
  check(edit->UndoEditOperation());
  EXPECT_EQ(count(trees, filter), 1) << lastError();
  check(edit->StopEditing(VARIANT_TRUE));
  check(edit->StartEditing());
  EXPECT_EQ(count(trees, filter), 1) << lastError();
}

TEST_F(FolderEditTest, CountsTheRowsAfterAnEditedOneIsDeletedWithoutAnEvent) {
  check(edit->StartEditing());
  setHeights(trees, {}, 9);
  EXPECT_EQ(count(trees), 2);
  Ref<ICursor> stored;
  // Goes through the stored class beneath the session, so the row disappears without the session
  // hearing of it, although an edit of that row is pending.
  check(query<IStoredClassImpl>(trees)->UpdateSearch(among({a}).get(), VARIANT_TRUE, stored.out()));
  ASSERT_TRUE(next(stored));
  EXPECT_EQ(stored->DeleteRow(), S_OK) << lastError();
  setHeights(trees, among({b}), 8);
  // Compares with the rows that a search returns instead of a fixed number: whatever the search
  // shows, the count has to agree, even after a further edit.
  EXPECT_EQ(count(trees), std::ssize(heightsOf(trees)));
}

TEST_F(FolderEditTest, AttachmentsAreEditedWithTheirRows) {
  using namespace attached;
  const auto crops = attached::newTrees(workspace, Keys::ObjectIds, u"Crops");
  Manager files;
  ASSERT_EQ(files.admin->CreateAttachmentStorage(crops.get()), S_OK) << lastError();
  files.add(1, newFile(u"old"));
  check(edit->StartEditing());
  operate(edit, [&] {
    files.add(2, newFile(u"new"));
    check(getRow(crops, 1)->Delete());
  });
  // Deleting row 1 has taken its attachment along, so just the new file remains. Undo and redo
  // must move rows and attachments together, as the two checks after this one show.
  EXPECT_THAT(namesOf(files.of({1, 2, 3})), ElementsAre("new"));
  check(edit->UndoEditOperation());
  EXPECT_THAT(namesOf(files.of({1, 2, 3})), ElementsAre("old"));
  check(edit->RedoEditOperation());
  check(edit->StopEditing(VARIANT_TRUE));
  EXPECT_THAT(namesOf(files.of({1, 2, 3})), ElementsAre("new"));
}

TEST_F(FolderEditTest, ARedoRestoresWhatARowObjectHasStored) {
  check(edit->StartEditing());
  const auto row = getRow(trees, 1);
  operate(edit, [&] {
    setValue(row, kHeight, 10);
    check(row->Store());
  });
  check(edit->UndoEditOperation());
  // The row still exists with its old height, but the version that this object stored has been
  // taken back. The redo makes the object valid again, until discarding the session invalidates it
  // for good.
  EXPECT_EQ(row->Store(), error::RowNotFound);
  check(edit->RedoEditOperation());
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  EXPECT_EQ(count(trees, where(u"Height = 10")), 1);
  check(edit->StopEditing(VARIANT_FALSE));
  EXPECT_EQ(row->Store(), error::RowNotFound);
}

TEST_F(FolderEditTest, ARedoDoesNotRestoreWhatATransactionInTheOperationTookBack) {
  const auto transactions = query<ITransactions>(workspace);
  check(edit->StartEditing());
  const auto row = getRow(trees, 2);
  Ref<ISelectionSet> selection;
  operate(edit, [&] {
    setHeights(trees, where(u"OBJECTID = 1"), 7);
    // The transaction covers the second half of the operation. Its abort takes back the height 10
    // and the inserted row, so the operation is left with the height 7 alone, and the redo may
    // bring back no more than that.
    check(transactions->StartTransaction());
    setValue(row, kHeight, 10);
    check(row->Store());
    check(openInsert(trees)->InsertRow(newBuffer(trees, {{}, {}, {}, 3}).get(), nullptr));
    // Selected while the inserted row exists, so the selection holds an id that the abort removes.
    // Its count must match the table at the end.
    check(trees->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
    check(transactions->AbortTransaction());
  });
  check(edit->UndoEditOperation());
  check(edit->RedoEditOperation());
  EXPECT_EQ(ask(*selection, &ISelectionSet::get_Count), count(trees));
  EXPECT_EQ(row->Store(), error::RowNotFound);
  EXPECT_EQ(count(trees, where(u"OBJECTID = 1 AND Height = 7")), 1);
  EXPECT_EQ(count(trees, where(u"Height = 10")), 0);
  check(edit->StopEditing(VARIANT_FALSE));
}

TEST_F(FolderEditTest, AnUpdateOfManyRowsReachesAll) {
  constexpr int32_t kRows = 2500;  // more than are in memory at a time
  const auto cursor = openInsert(trees);
  const auto buffer = newBuffer(trees, {{}, {}, {}, 3});
  // Starts at 2 because the fixture has added two trees, which makes 2500 rows. All but a and b
  // have the height 3.
  for (int32_t i = 2; i < kRows; ++i) check(cursor->InsertRow(buffer.get(), nullptr));
  check(cursor->Flush());
  check(edit->StartEditing());
  operate(edit, [&] { setHeights(trees, where(u"OBJECTID % 3 = 0"), 4); });
  operate(edit, [&] {
    const auto change = newBuffer(trees, {{}, {}, {}, 5});
    // The condition matches 2498 rows: 833 with the pending height 4, and 1665 that are still
    // unedited at 3. The update must find both kinds, and the undo must return them to their
    // different heights.
    EXPECT_EQ(trees->UpdateSearchedRows(where(u"Height > 2").get(), change.get()), S_OK) << lastError();
  });
  EXPECT_EQ(count(trees, where(u"Height = 5")), kRows - 2);
  check(edit->UndoEditOperation());
  EXPECT_EQ(count(trees, where(u"Height = 4")), kRows / 3);
  check(edit->StopEditing(VARIANT_FALSE));
}

TEST_F(FolderEditTest, AnOpenSearchFailsOnceEditsOfItsTableAreUndoneOrTheSessionEnds) {
  const auto shrubs = newTrees(workspace, u"Shrubs");
  for (int32_t height = 1; height < 4; ++height) addTree(shrubs, height);
  check(edit->StartEditing());
  operate(edit, [&] { setHeights(trees, {}, 10); });
  // Opened after the operation, so they read edited rows. One is a search and the other an update
  // cursor, as both kinds must notice the undo.
  const Ref<ICursor> ofTrees[] = {search(trees), update(trees)};
  for (const auto& rows : ofTrees) EXPECT_TRUE(next(rows));
  const auto ofShrubs = search(shrubs);
  EXPECT_TRUE(next(ofShrubs));
  check(edit->UndoEditOperation());
  for (const auto& rows : ofTrees) EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
  EXPECT_TRUE(next(ofShrubs));
  check(edit->StopEditing(VARIANT_TRUE));
  // Shrubs has three rows and two have been read, so this failure is not the end of the rows. The
  // end of the session invalidates the cursor although its table had no edits.
  EXPECT_EQ(ofShrubs->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
}

TEST_F(FolderEditTest, ASelectionFollowsUndo) {
  Ref<ISelectionSet> selection;
  check(edit->StartEditing());
  operate(edit, [&] { addTree(trees, 3); });
  ASSERT_EQ(
      trees->Select(where(u"Height > 1").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
      S_OK);
  int64_t selected = 0;
  EXPECT_EQ(selection->get_Count(&selected), S_OK);
  // The heights 2 and 3 match. After the undo the selection still holds the id of the added tree,
  // which must no longer be counted.
  EXPECT_EQ(selected, 2);
  check(edit->UndoEditOperation());
  EXPECT_EQ(selection->get_Count(&selected), S_OK);
  EXPECT_EQ(selected, 1);
  check(edit->StopEditing(VARIANT_FALSE));
}

}  // namespace
}  // namespace vorn

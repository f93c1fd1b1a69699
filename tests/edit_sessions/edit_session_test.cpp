/*
 * Runs edit sessions on real database files. A session keeps updates and deletions as records in a
 * delta table, shows them merged with the stored rows, takes them back by operation, and writes or
 * drops them in StopEditing; inserted rows go to the stored table at once. The tests write through
 * the session's table and compare it with the stored one, before and after the end. Transactions
 * that are rolled back, plain SQL and further sessions stand for what can happen beside a session,
 * and must neither lose its edits nor mix them up.
 */
#include <vorn/application_locks.h>
#include <vorn/collections.h>
#include <vorn/selections.h>

#include "edit_sessions/sessions.h"
#include "schema/samples.h"
#include "storage/listeners.h"
#include "support/overlay.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::HasSubstr;

class EditSessionTest : public testing::Test {
 protected:
  // Inside a transaction of the caller StopEditing answers S_FALSE, so such tests pass the
  // expected result.
  void expectStopped(bool saves, HRESULT result = S_OK) {
    EXPECT_EQ(session_->StopEditing(flag(saves)), result) << lastError();
  }
  // Runs the edit in a transaction that is then aborted, which the session is not told by any call
  // on itself. With an empty edit it is a bare rollback, after which the pending edits must still
  // be complete.
  void rollBack(const std::function<void()>& edit) {
    const auto transactions = query<ITransactions>(workspace_);
    EXPECT_EQ(transactions->StartTransaction(), S_OK);
    edit();
    EXPECT_EQ(transactions->AbortTransaction(), S_OK);
  }
  static std::u16string speciesOf(const Ref<ITable>& table, int64_t id) {
    // The text is copied because the view points into a value that is gone after this statement.
    return std::u16string(view(valueOf(getRow(table, id), kSpecies).bstrVal));
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> trees_ = newTrees(workspace_);
  // The rows are stored before the session is created, so they are no edits, and original_ can use
  // their ids. Their heights are 1, 2 and 3.
  const int64_t a_ = addTree(trees_, 1), b_ = addTree(trees_, 2), c_ = addTree(trees_, 3);
  const Heights original_{{a_, 1}, {b_, 2}, {c_, 3}};
  const Ref<IEditSession> session_ = newSession(trees_);
  const Ref<ITable> table_ = tableOf(session_);
};

// Takes the two getters as member pointers, so one function reads both lists of the last undo or
// redo.
std::vector<int64_t> reported(const Ref<IEditSession>& session, HRESULT (ILastUndoRedoInfo::*count)(int64_t*) noexcept,
                              HRESULT (ILastUndoRedoInfo::*get)(int64_t, int64_t*) noexcept) {
  const auto info = query<ILastUndoRedoInfo>(session);
  // One element more than there are ids: first the wrong size has to be refused, then the right
  // one accepted. It also keeps data() valid if there are no ids. The extra element is dropped at
  // the end.
  std::vector<int64_t> ids(ask(*info, count) + 1);
  EXPECT_EQ((info.get()->*get)(std::ssize(ids), ids.data()), E_INVALIDARG);
  EXPECT_EQ((info.get()->*get)(std::ssize(ids) - 1, ids.data()), S_OK);
  ids.pop_back();
  return ids;
}
// The rows that the last undo or redo made disappear.
std::vector<int64_t> removedRows(const Ref<IEditSession>& session) {
  return reported(session, &ILastUndoRedoInfo::get_FirstIDCount, &ILastUndoRedoInfo::GetFirstIDs);
}
// The rows that it brought back or changed; a row that disappeared is not among them.
std::vector<int64_t> restoredRows(const Ref<IEditSession>& session) {
  return reported(session, &ILastUndoRedoInfo::get_SecondIDCount, &ILastUndoRedoInfo::GetSecondIDs);
}

TEST_F(EditSessionTest, SavesOrDiscardsWhatItShows) {
  // Discarding comes first because it restores the original rows, from which the second round then
  // starts. That one saves.
  for (const bool saves : {false, true}) {
    int64_t d = 0;
    inOperation(session_, [&] { d = addTree(table_, 4); });
    inOperation(session_, [&] { setHeights(table_, among({a_}), 10); });
    inOperation(session_, [&] { deleteRows(table_, among({b_})); });
    const Heights edited{{a_, 10}, {c_, 3}, {d, 4}};
    EXPECT_EQ(heightsOf(table_), edited);
    EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 1}, {b_, 2}, {c_, 3}, {d, 4}}));  // only the insert is there yet
    expectStopped(saves);
    EXPECT_EQ(heightsOf(trees_), saves ? edited : original_);
    EXPECT_EQ(heightsOf(table_), saves ? edited : original_);
    // Once the session has ended there are no operations left, whether the edits were saved or
    // not.
    EXPECT_EQ(session_->UndoEditOperation(), S_FALSE);
  }
}

TEST_F(EditSessionTest, ARowMayTakeTheUniqueValueOfADeletedOne) {
  check(workspace_->ExecuteSQL(BString(u"CREATE UNIQUE INDEX HeightOnce ON Trees (Height)")));
  // The stored row a keeps its height of 1 until the save, while b already has 1 in the session.
  // Saving has to free the value first; writing b before a is deleted would violate the index.
  deleteRows(table_, among({a_}));
  setHeights(table_, among({b_}), 1);
  const Heights edited{{b_, 1}, {c_, 3}};
  // The filter has to be applied to the current values: a is gone although its stored height
  // matches, and b is found once, with 1 and not with 2.
  EXPECT_EQ(heightsOf(table_, where(u"Height > 0")), edited);
  EXPECT_EQ(count(table_, where(u"Height = 1")), 1);
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), edited);

  check(workspace_->ExecuteSQL(BString(u"DROP INDEX HeightOnce")));
  // This index is on an expression and names no plain field, so the order of the writes cannot
  // depend on finding the field in an index.
  check(workspace_->ExecuteSQL(BString(u"CREATE UNIQUE INDEX Unlisted ON Trees (abs(Height))")));
  deleteRows(table_, among({b_}));
  setHeights(table_, among({c_}), 1);
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{c_, 1}}));
}

// The constraint is not among the table's indexes.
TEST_F(EditSessionTest, ARowMayTakeAValueThatPlainSqlKeepsUnique) {
  check(workspace_->ExecuteSQL(BString(u"CREATE TABLE Posts (Id INTEGER PRIMARY KEY, Code INTEGER NOT NULL UNIQUE)")));
  check(workspace_->ExecuteSQL(BString(u"INSERT INTO Posts VALUES (1, 17), (2, 23)")));
  // The table was made by SQL alone. Its key serves as the object id, and Code is the field with
  // index 1.
  const auto posts = openTable(workspace_, u"Posts");
  const auto session = newSession(posts);
  deleteRows(tableOf(session), among({1}));
  const auto cursor = update(tableOf(session), among({2}));
  const auto row = next(cursor);
  setValue(row, 1, 17);
  EXPECT_EQ(cursor->UpdateRow(row.get()), S_OK) << lastError();
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  // Row 2 could take 17 only because row 1 was deleted before it.
  EXPECT_EQ(count(posts, where(u"Id = 2 AND Code = 17")), 1);
}

TEST_F(EditSessionTest, UndoAndRedoReportTheRows) {
  int64_t d = 0;
  // d is inserted and changed in the same operation, so undoing removes it and does not report it
  // as restored.
  inOperation(session_, [&] {
    d = addTree(table_, 4);
    setHeights(table_, among({a_, d}), 10);
    deleteRows(table_, among({b_}));
  });
  const Heights edited = heightsOf(table_);
  // The second round shows that undo and redo can be repeated: neither uses up what the other
  // needs.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
    EXPECT_EQ(heightsOf(table_), original_);
    EXPECT_THAT(removedRows(session_), ElementsAre(d));
    EXPECT_THAT(restoredRows(session_), ElementsAre(a_, b_));
    EXPECT_EQ(session_->RedoEditOperation(), S_OK) << lastError();
    EXPECT_EQ(heightsOf(table_), edited);
    // Redo mirrors undo. The deletion of b makes a row disappear; the new height of a and the
    // insert of d make rows appear or change.
    EXPECT_THAT(removedRows(session_), ElementsAre(b_));
    EXPECT_THAT(restoredRows(session_), ElementsAre(a_, d));
  }
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  // Starting a new operation drops what could be redone, and with it the report about the last
  // undo.
  EXPECT_EQ(session_->StartEditOperation(), S_OK);
  EXPECT_EQ(ask(*query<ILastUndoRedoInfo>(session_), &ILastUndoRedoInfo::get_HasInfo), VARIANT_FALSE);
  EXPECT_EQ(ask(*session_, &IEditSession::HasRedos), VARIANT_FALSE);
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), original_);  // the undone insert is gone too
}

// The tables of other programs may have such ids.
TEST(EditedIdsTest, RowsMayHaveTheIds0AndMinus1) {
  const Folder folder;
  // The two kinds of workspace are edited differently: the local one through a session on the
  // table, the folder one through StartEditing and StopEditing of the workspace itself.
  for (const Guid& factory : {CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const bool isFolder = factory == CLSID_FolderWorkspaceFactory;
    const auto workspace = newWorkspace(folder.file(isFolder ? "folder.db" : "local.db"), factory);
    const auto trees = newTrees(workspace);
    for (const int64_t id : {-1, 0, 1}) {
      const auto buffer = newBuffer(trees, {{}, point(1, 1), {}, 5});
      // The id is set in the buffer and kept by InsertRowWithIDs; a usual insert would assign its
      // own.
      check(query<IRowBufferImpl>(buffer)->PutOID64(id));
      EXPECT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
    }
    const auto workspaceEdit = query<IWorkspaceEdit>(workspace);
    const auto session = isFolder ? nullptr : newSession(trees);
    if (isFolder) check(workspaceEdit->StartEditing());
    const auto edited = isFolder ? trees : tableOf(session);
    setHeights(edited, {}, 10);
    // Row 0 is edited twice and must be found again by its id. Code that took 0 or -1 for "no row"
    // would lose these edits.
    setHeights(edited, among({0}), 20);
    deleteRows(edited, among({1}));
    const Heights expected{{-1, 10}, {0, 20}};
    EXPECT_EQ(heightsOf(edited), expected);
    EXPECT_EQ(isFolder ? workspaceEdit->StopEditing(VARIANT_TRUE) : session->StopEditing(VARIANT_TRUE), S_OK)
        << lastError();
    EXPECT_EQ(heightsOf(trees), expected);
  }
}

TEST_F(EditSessionTest, AnswersByState) {
  int64_t ignored = 0;
  // A session without a table refuses to start or to count, but ending it succeeds because there
  // is nothing to end.
  const auto unbound = create<IEditSession>(CLSID_EditSession);
  EXPECT_EQ(unbound->StartEditing(), E_UNEXPECTED);
  EXPECT_EQ(unbound->SetTable(nullptr), E_INVALIDARG);
  EXPECT_EQ(tableOf(unbound)->RowCount(nullptr, &ignored), E_UNEXPECTED);
  EXPECT_EQ(unbound->StopEditing(VARIANT_TRUE), S_OK);
  // A record refers to its row by the object id, so a table without such a field cannot be edited.
  const auto numberless = newTable(workspace_, u"Numberless", newFields({newField(u"Name", vornFieldTypeString)}));
  EXPECT_EQ(unbound->SetTable(numberless.get()), error::NoOidField);

  // S_FALSE means that there was nothing to do: no operation is open, and none can be undone or
  // redone.
  EXPECT_EQ(session_->StopEditOperation(), S_FALSE);
  EXPECT_EQ(session_->AbortEditOperation(), S_FALSE);
  EXPECT_EQ(session_->UndoEditOperation(), S_FALSE);
  EXPECT_EQ(session_->RedoEditOperation(), S_FALSE);
  EXPECT_EQ(session_->CheckNoEditOperation(), S_OK);
  EXPECT_EQ(session_->StartEditOperation(), S_OK);
  EXPECT_EQ(session_->StartEditOperation(), S_FALSE);
  EXPECT_EQ(session_->CheckNoEditOperation(), E_FAIL);
  EXPECT_EQ(session_->CheckNoEditOperation2(), E_FAIL);
  // With an operation open this is an error, not just nothing to do: the operation has to be
  // stopped or aborted first.
  EXPECT_EQ(session_->UndoEditOperation(), E_FAIL);
  EXPECT_EQ(session_->StopEditOperation(), S_OK);
  EXPECT_EQ(session_->UndoEditOperation(), S_FALSE);  // it was empty
  EXPECT_EQ(ask(*session_, &IEditSession::HasUndos), VARIANT_FALSE);

  Ref<ICursor> rows;
  Ref<ISelectionSet> selection;
  EXPECT_EQ(table_->GetRows({}, VARIANT_TRUE, rows.out()), E_NOTIMPL);
  EXPECT_EQ(table_->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()), E_NOTIMPL);
  // The delta table is created by the first edit, not by opening the session, so there is none to
  // delete yet.
  EXPECT_EQ(session_->DeleteDeltaTable(), S_FALSE);
  EXPECT_EQ(heightsOf(table_), original_);
  EXPECT_EQ(session_->DeleteDeltaTable(), S_FALSE);  // reading does not create it
}

TEST_F(EditSessionTest, SavesOnlyTheChangedFields) {
  setHeights(table_, among({a_, b_}), 10);
  setHeights(table_, among({c_}), 10);
  // SQL sends no events, like the writes of other processes.
  const auto execute = [&](const char16_t* sql) {
    EXPECT_EQ(workspace_->ExecuteSQL(BString(sql)), S_OK) << lastError();
  };
  // The statements go by the stored heights, which are still 1 and 3 although the session shows 10
  // for all rows.
  execute(u"UPDATE Trees SET Species = 'ash' WHERE Height = 1");
  execute(u"DELETE FROM Trees WHERE Height = 3");
  // A rollback in which nothing was written must not disturb what is left to save.
  rollBack([] {});
  expectStopped(true);
  // The row c was deleted by the other side while its update was pending. Saving skips it and does
  // not create it again.
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {b_, 10}}));
  // Only the height was edited, so the species that was written meanwhile survives the save.
  EXPECT_EQ(speciesOf(trees_, a_), u"ash");
}

// What an operation changes back must not include the edits from before it.
TEST_F(EditSessionTest, SavesWhatAnUndoLeaves) {
  setHeights(table_, among({a_, b_}), 10);
  EXPECT_EQ(session_->StartEditOperation(), S_OK);
  // The deletion is rolled back with its transaction, but the operation stays open and goes on
  // with the next edit.
  rollBack([&] { deleteRows(table_, among({a_})); });
  setHeights(table_, among({a_}), 50);
  // Must return a to 10, the value from before the operation, and not to the stored 1.
  EXPECT_EQ(session_->AbortEditOperation(), S_OK) << lastError();
  inOperation(session_, [&] { deleteRows(table_, among({b_})); });
  rollBack([] {});
  // Made outside of an operation, so the undo that follows takes back the deletion of b and leaves
  // c at 10.
  setHeights(table_, among({c_}), 10);
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {b_, 10}, {c_, 10}}));

  // The session is dropped without StopEditing. Its record stays in the delta table, and the next
  // session takes it over.
  setHeights(tableOf(newSession(trees_)), among({a_}), 20);  // as a process that ends early
  const auto next = newSession(trees_);
  inOperation(next, [&] { setHeights(tableOf(next), among({a_}), 30); });
  // Returns to the 20 that the earlier session left pending, not to the saved 10.
  EXPECT_EQ(next->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(next->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 20}, {b_, 10}, {c_, 10}}));
}

TEST_F(EditSessionTest, OnlyOneAtATimeEditsATable) {
  // Two sessions may be open for the same table; the first write decides which of them holds it.
  const auto other = newSession(trees_);
  setHeights(table_, among({a_}), 10);
  EXPECT_EQ(tableOf(other)->Update(nullptr, VARIANT_TRUE, Ref<ICursor>().out()), error::LockRefused);
  EXPECT_THAT(lastError(), HasSubstr("Another edit session is editing Trees."));
  EXPECT_EQ(other->InsertDeltaCopy(getRow(trees_, b_).get(), nullptr), error::LockRefused);
  // The delta table belongs to the session that is editing, so the other one may not delete it
  // either.
  EXPECT_EQ(other->DeleteDeltaTable(), error::LockRefused);
  // Reading is still allowed, and shows the pending edits of the other session.
  EXPECT_EQ(valueOf(getRow(tableOf(other), a_), kHeight).lVal, 10);
  // Discarding by a session that has no edits succeeds but must not drop those of the other: a is
  // saved as 10 right after.
  EXPECT_EQ(other->StopEditing(VARIANT_FALSE), S_OK) << lastError();
  expectStopped(true);
  setHeights(tableOf(other), among({b_}), 20);
  // The same in the other direction. The first session has ended, and its discard must leave b
  // alone, which the other still has pending.
  expectStopped(false);
  EXPECT_EQ(other->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {b_, 20}, {c_, 3}}));
}

TEST_F(EditSessionTest, OnlyOneAtATimeEditsATableOfAWorkspaceWithoutApplicationLocks) {
  // Hides the interface for application locks for as long as this object lives, so the exclusion
  // has to be reached in another way.
  const Without<IWorkspaceApplocks> limited(workspace_);
  const auto other = newSession(trees_);
  setHeights(table_, among({a_}), 10);
  EXPECT_EQ(tableOf(other)->Update(nullptr, VARIANT_TRUE, Ref<ICursor>().out()), error::LockRefused);
  EXPECT_THAT(lastError(), HasSubstr("Another edit session is editing Trees."));
  EXPECT_EQ(other->StopEditing(VARIANT_FALSE), S_OK) << lastError();
  const auto bushes = newTrees(workspace_, u"Bushes");
  // The exclusion holds for each table on its own: a session on Bushes can write while Trees is
  // being edited.
  const auto third = newSession(bushes);
  setHeights(tableOf(third), {}, 10);
  expectStopped(true);
  setHeights(tableOf(other), among({b_}), 20);
  EXPECT_EQ(other->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {b_, 20}, {c_, 3}}));
}

TEST_F(EditSessionTest, GoesOnAfterAFailedSave) {
  inOperation(session_, [&] { deleteRows(table_, among({a_})); });
  inOperation(session_, [&] { setHeights(table_, among({b_}), 3); });
  // The index comes after the edits. b is to become 3, which c has already, so saving must fail.
  EXPECT_EQ(trees_->AddIndex(sample::index(u"Heights", {u"Height"}, true).get()), S_OK) << lastError();
  // Once as a transaction of its own and once inside one of the caller. Either way the failed save
  // has to undo the deletion of a that it may have written, and keep all edits pending.
  for (const bool isNested : {false, true}) {
    const auto save = [&] { EXPECT_EQ(session_->StopEditing(VARIANT_TRUE), error::DatabaseError); };
    isNested ? rollBack(save) : save();
    EXPECT_THAT(lastError(), HasSubstr("UNIQUE"));
    EXPECT_EQ(heightsOf(table_), (Heights{{b_, 3}, {c_, 3}}));
    EXPECT_EQ(heightsOf(trees_), original_);
  }
  // Taking back the new height of b removes the conflict. The deletion of a, from the operation
  // before, is still pending and gets saved.
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{b_, 2}, {c_, 3}}));
}

// The rows of a session belong to the edited table, and a plain table is written at once.
TEST_F(EditSessionTest, ShowsRowsThatAreStoredDirectly) {
  const auto added = createRow(table_, {{}, point(7, 7), {}, 7, u"fir"});
  EXPECT_EQ(added->Store(), S_OK) << lastError();
  setHeights(table_, among({a_}), 10);
  const auto row = getRow(table_, a_);
  // The row a has a record by now, so the value has to show in the session although the row is
  // stored directly.
  setValue(row, kSpecies, u"elm");
  EXPECT_EQ(row->Store(), S_OK) << lastError();
  setHeights(table_, among({b_}), 10);
  // b has a pending height when its row is deleted, and that record must not bring it back.
  EXPECT_EQ(getRow(table_, b_)->Delete(), S_OK) << lastError();
  const Heights edited{{a_, 10}, {c_, 3}, {oidOf(added), 7}};
  // Used twice: on the session's table while edits are pending, and on the stored table after the
  // save. Both must show the same rows.
  const auto expectShown = [&](const Ref<ITable>& table) {
    EXPECT_EQ(heightsOf(table), edited);
    EXPECT_EQ(view(valueOf(getRow(table, a_), kSpecies).bstrVal), u"elm");
    EXPECT_EQ(pointsOf(ask(*query<IFeature>(getRow(table, oidOf(added))), &IFeature::get_Shape)), Points({{7, 7}}));
  };
  expectShown(table_);
  inOperation(session_, [&] { setHeights(table_, among({c_}), 30); });
  // The species is stored directly while the operation has a record of c. Undoing gives back the
  // height alone.
  const auto other = getRow(trees_, c_);
  setValue(other, kSpecies, u"elm");
  EXPECT_EQ(other->Store(), S_OK) << lastError();
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(speciesOf(table_, c_), u"elm");  // not what it was when the operation began
  expectStopped(true);
  expectShown(trees_);
}

TEST_F(EditSessionTest, CountsItsRowsAfterOneIsDeletedWithoutAnEvent) {
  // Gives every row a record, so a stored row that vanishes leaves its record behind.
  setHeights(table_, {}, 9);
  EXPECT_EQ(count(table_), 3);
  const auto deleteStored = [&](int64_t id) {
    Ref<ICursor> stored;
    // A cursor of the stored class deletes the row without an event, so the session cannot learn
    // of it from one.
    check(query<IStoredClassImpl>(trees_)->UpdateSearch(among({id}).get(), VARIANT_TRUE, stored.out()));
    ASSERT_TRUE(next(stored));
    EXPECT_EQ(stored->DeleteRow(), S_OK) << lastError();
  };
  deleteStored(a_);
  // The count is compared with the rows that a search returns, not with a fixed number: the two
  // ways of reading must agree.
  EXPECT_EQ(count(table_), std::ssize(heightsOf(table_)));
  deleteStored(b_);
  // An edit after the unnoticed deletion, so that a count which is merely adjusted by one would
  // show a difference.
  addTree(table_, 4);
  EXPECT_EQ(count(table_), std::ssize(heightsOf(table_)));
}

TEST_F(EditSessionTest, SearchesForDistinctValuesAmongManyEditedRows) {
  const auto wells =
      newTable(workspace_, u"Wells",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Depth", vornFieldTypeInteger)}));
  // The depth is the remainder by 3, so the 100000 rows have just the values 0, 1 and 2.
  check(
      workspace_->ExecuteSQL(BString(u"INSERT INTO Wells WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 "
                                     u"FROM n WHERE i < 100000) SELECT i, i % 3 FROM n")));
  const auto session = newSession(wells);
  update(tableOf(session));  // every row now has a record
  const auto depths = where(u"", u"Depth");
  check(query<IQueryFilterDefinition2>(depths)->put_PrefixClause(BString(u"DISTINCT")));
  // All rows are edited ones here, so equal values have to be dropped among them as well: 3 are
  // left of 100000.
  EXPECT_EQ(count(tableOf(session), depths), 3) << lastError();
}

// The session does not know the collation, so it merges the edited rows in another order than the column has.
TEST_F(EditSessionTest, PagesFitTogetherIfSqlHasGivenAColumnItsOwnCollation) {
  check(workspace_->ExecuteSQL(BString(u"CREATE TABLE Wells (ID INTEGER PRIMARY KEY, Name TEXT COLLATE NOCASE)")));
  // Names are single letters, a to e in lower case and F to Z in upper case: 1 gives b, 5 gives F.
  // By character code the capitals come first; by NOCASE a to e do.
  check(workspace_->ExecuteSQL(
      BString(u"INSERT INTO Wells WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 200) "
              u"SELECT i, iif(i % 26 < 5, char(97 + i % 26), char(65 + i % 26)) FROM n")));
  const auto wells = openTable(workspace_, u"Wells");
  const auto session = newSession(wells);
  // Reading through an update cursor is enough to make the records, here for 17, 34 and so on up
  // to 187, 11 rows in all.
  oidsOf(update(tableOf(session), where(u"ID % 17 = 0")));  // these rows now have a record
  Oids paged;
  // Reads 20 pages of 10 rows. A row that falls between two pages, or into both, makes the result
  // differ from the search without pages.
  for (int32_t offset = 0; offset < 200; offset += 10)
    for (const int64_t id : oidsOf(search(tableOf(session), ordered(u"", u"ORDER BY Name", offset, 10))))
      paged.push_back(id);
  EXPECT_EQ(paged, oidsOf(search(tableOf(session), ordered(u"", u"ORDER BY Name"))));
}

TEST_F(EditSessionTest, AppliesFiltersToBothHalves) {
  // From here on the view has 2 and 3 in untouched rows, and 9 and 5 in edited ones.
  setHeights(table_, among({a_}), 9);
  addTree(table_, 5);
  const auto heights = [&](const Ref<IQueryFilter>& filter) {
    std::vector<int32_t> found;
    for (const auto cursor = search(table_, filter); const auto row = next(cursor);)
      found.push_back(valueOf(row, kHeight).lVal);
    // Each filter is also counted, since RowCount has to merge the two halves by the same rules as
    // a search.
    EXPECT_EQ(count(table_, filter), std::ssize(found));
    return found;
  };
  // Without an order the untouched rows come first and then the edited ones, so 3 precedes 9 and
  // 5. The name of the table in the clause has to work for both halves.
  EXPECT_THAT(heights(where(u"Trees.Height > 2 AND \"Trees\".\"Species\" = 'oak'")), ElementsAre(3, 9, 5));
  EXPECT_THAT(heights(ordered(u"", u"ORDER BY Trees.Height DESC")), ElementsAre(9, 5, 3, 2));
  EXPECT_THAT(heights(ordered(u"", u"ORDER BY Height", 0, 3)), ElementsAre(2, 3, 5));
  EXPECT_THAT(heights(ordered(u"", u"ORDER BY Height LIMIT 2 OFFSET 2")), ElementsAre(5, 9));
  // In this form the first number is the offset: three of the four rows are skipped and one is
  // left, though five are allowed.
  EXPECT_THAT(heights(ordered(u"", u"LIMIT 3, 5")), ElementsAre(5));
  // An offset without an order goes by the ids, where a with 9 is first. Skipping it leaves 2, 3
  // and 5.
  EXPECT_THAT(heights(ordered(u"", u"", 1)), ElementsAre(2, 3, 5));
  EXPECT_THAT(heights(ordered(u"", u"", 9)), ElementsAre());
  EXPECT_THAT(heights(where(u"", u"Height")), ElementsAre(2, 3, 9, 5));

  // The height 3 now occurs once in each half, so duplicates have to be dropped after merging.
  addTree(table_, 3);
  const auto distinct = ordered(u"", u"ORDER BY Height");
  check(query<IQueryFilterDefinition2>(distinct)->put_PrefixClause(BString(u"DISTINCT")));
  check(distinct->put_SubFields(BString(u"Trees.Height")));
  EXPECT_THAT(heights(distinct), ElementsAre(2, 3, 5, 9));
  // The order needs the height, which is no longer among the distinct fields, so the halves could
  // not be merged.
  check(distinct->put_SubFields(BString(u"Species")));
  EXPECT_EQ(table_->Search(distinct.get(), VARIANT_TRUE, Ref<ICursor>().out()), error::NotSupported);
  // Groups cannot be put together from two halves either. The comment in front of the keywords
  // must not hide them.
  EXPECT_EQ(table_->Search(ordered(u"", u"/* sums */ GROUP BY Height").get(), VARIANT_TRUE, Ref<ICursor>().out()),
            error::NotSupported);

  const auto kinds = [&](int32_t which) {
    Ref<ICursor> cursor;
    EXPECT_EQ(session_->CreateSearchCursor(which, nullptr, VARIANT_FALSE, cursor.out()), S_OK) << lastError();
    return oidsOf(cursor).size();
  };
  EXPECT_EQ(kinds(vornEditSearchUntouched), 2u);
  EXPECT_EQ(kinds(vornEditSearchTouched), 3u);
  // The new rows are counted among the touched ones: a, 5 and 3 are touched, and the last two of
  // them are inserted.
  EXPECT_EQ(kinds(vornEditSearchInserted), 2u);

  expectStopped(true);  // one search is enough now
  // GROUP BY is accepted once nothing is pending, since the database can then run the clause on
  // one table.
  EXPECT_THAT(heights(ordered(u"", u"GROUP BY Height ORDER BY Height DESC LIMIT 2")), ElementsAre(9, 5));
  // Skips the height 2 and takes one row.
  EXPECT_EQ(oidsOf(update(table_, ordered(u"", u"ORDER BY Height", 1, 1))), std::vector{c_});
}

TEST_F(EditSessionTest, SubqueriesReadTablesWithoutEdits) {
  // Inside a subquery a plain Height means that of Kinds, while Trees.Height means the edited
  // value of the outer row. The session has to keep these two apart.
  const auto kinds = newTrees(workspace_, u"Kinds");  // its fields have the same names
  addTree(kinds, 2, u"oak");
  addTree(kinds, 0, u"elm");
  setHeights(table_, among({a_}), 9);
  // In the first case the oak of Kinds has 2, so a with 9 and c with 3 pass and b with 2 does not.
  // In the third, max(Height) over Kinds is 2, and the smaller of that and each tree's height is 2
  // for all three rows.
  const struct {
    const char16_t* clause;
    Heights found;
  } cases[] = {
      {u"EXISTS (SELECT 1 FROM Kinds WHERE Kinds.Species = Trees.Species AND Height < Trees.Height)",
       {{a_, 9}, {c_, 3}}},
      {u"Trees.Height > (SELECT k.Height FROM Kinds k WHERE k.Species = main.\"trees\".[Species])", {{a_, 9}, {c_, 3}}},
      {u"(SELECT min(Trees.Height, max(Height)) FROM Kinds) = 2", {{a_, 9}, {b_, 2}, {c_, 3}}},
      {u"(SELECT Trees.rowid FROM Kinds LIMIT 1) = Trees.OBJECTID AND Height > 2", {{a_, 9}, {c_, 3}}},
  };
  for (const auto& [clause, found] : cases) {
    EXPECT_EQ(heightsOf(table_, where(clause)), found) << toUtf8(clause);
    EXPECT_EQ(count(table_, where(clause)), std::ssize(found)) << toUtf8(clause);
  }

  // A subquery would read the stored rows only and so give wrong results without a sign. Hence it
  // is refused if it names the edited table, even if Trees is just an alias for Kinds.
  const auto refused = [&](const Ref<IQueryFilter>& filter) {
    int64_t rows = 0;
    EXPECT_EQ(table_->RowCount(filter.get(), &rows), error::NotSupported);
    return lastError();
  };
  const auto seen = HasSubstr("A subquery cannot see the pending edits of Trees");
  EXPECT_THAT(refused(where(u"Height = (SELECT max(Height) FROM Trees)")), seen);
  EXPECT_THAT(refused(where(u"EXISTS (SELECT 1 FROM Kinds AS Trees WHERE Trees.Height = 2)")), seen);
  EXPECT_THAT(refused(ordered(u"", u"ORDER BY (SELECT max(Height) FROM main.Trees)")), seen);
  // Now Kinds has pending edits too. They stay after this session object is gone, so the clause
  // that worked before is refused.
  setHeights(tableOf(newSession(kinds)), {}, 5);
  EXPECT_THAT(refused(where(cases[0].clause)), HasSubstr("pending edits of Kinds"));
  expectStopped(true);
  // With Trees saved the subquery may read it: the greatest height is 9, that of a. The edits of
  // Kinds do not matter, as the clause does not read that table.
  EXPECT_EQ(oidsOf(search(table_, where(u"Height = (SELECT max(Height) FROM Trees)"))), std::vector{a_}) << lastError();
}

TEST_F(EditSessionTest, RefusesAnotherTableOfThatName) {
  // A table of the user that happens to have the name the session needs, and even a field named
  // like one of its own.
  const auto theirs =
      newTable(workspace_, u"Trees_DELTA",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"DELTA_ISNEW", vornFieldTypeString)}));
  insert(theirs, {{}, u"mine"});
  EXPECT_EQ(table_->Insert(VARIANT_FALSE, Ref<ICursor>().out()), error::TableExists);
  EXPECT_THAT(lastError(), HasSubstr("Trees_DELTA is needed for the pending edits of Trees"));
  int64_t ignored = 0;
  EXPECT_EQ(table_->RowCount(nullptr, &ignored), error::TableExists);
  // Even a discard fails, because the session cannot tell its edits in a table that is not its
  // own.
  EXPECT_EQ(session_->StopEditing(VARIANT_FALSE), error::TableExists);
  EXPECT_EQ(session_->DeleteDeltaTable(), S_FALSE);
  // None of the refused calls has touched the user's row.
  EXPECT_EQ(view(valueOf(next(search(theirs)), 1).bstrVal), u"mine");
}

TEST_F(EditSessionTest, FollowsANewFieldOnlyWithoutPendingEdits) {
  const auto addField = [&](const Ref<ITable>& table, const char16_t* name) {
    return table->AddField(newField(name, vornFieldTypeDouble).get());
  };
  setHeights(table_, among({a_}), 10);
  // The records have the fields that the table had at the time of the edit, so no field may be
  // added until they are gone.
  EXPECT_EQ(addField(table_, u"Girth"), error::LockRefused);
  expectStopped(true);
  EXPECT_EQ(addField(table_, u"Girth"), S_OK) << lastError();
  setHeights(table_, among({a_}), 11);
  // The new field follows the species. The row is not stored; setting the value shows that rows of
  // the session have the field.
  setValue(getRow(table_, a_), kSpecies + 1, 2.5);

  // The plain table refuses as well, not only the session's.
  EXPECT_EQ(addField(trees_, u"Crown"), error::LockRefused);
  const std::string ofTrees = "ClassID = (SELECT ID FROM vorn_ObjectClasses WHERE Name = 'Trees')";
  const std::string isNew = "; UPDATE vorn_ObjectClasses SET Version = random() WHERE Name = 'Trees'";
  // Another program can do it all the same.
  runAsOtherTool(folder_.file(),
                 "ALTER TABLE Trees ADD COLUMN Crown DOUBLE; CREATE TEMP TABLE added AS SELECT * FROM vorn_FieldInfo "
                 "WHERE FieldName = 'Girth' AND " +
                     ofTrees +
                     "; UPDATE added SET FieldName = 'Crown', "
                     "Position = Position + 1; INSERT INTO vorn_FieldInfo SELECT * FROM added" +
                     isNew);
  // The save is refused as a whole and the edits stay pending, so they can be saved once the
  // fields match again.
  EXPECT_EQ(session_->StopEditing(VARIANT_TRUE), error::FieldError);
  EXPECT_THAT(lastError(), HasSubstr("The fields of Trees have changed since the edits in Trees_DELTA were made."));
  // Removes the column and its description, which restores the fields that the delta table was
  // made for.
  runAsOtherTool(folder_.file(),
                 "ALTER TABLE Trees DROP COLUMN Crown; "
                 "DELETE FROM vorn_FieldInfo WHERE FieldName = 'Crown' AND " +
                     ofTrees + isNew);
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 11}, {b_, 2}, {c_, 3}}));
}

TEST_F(EditSessionTest, EndsWithTheCallersTransaction) {
  setHeights(table_, among({a_}), 10);
  for (const bool saves : {true, false}) {
    rollBack([&] {
      addTree(table_, 5);
      expectStopped(saves, S_FALSE);
      // Within the transaction the end already shows: saved, there are the three rows and the new
      // one; discarded, just the three.
      EXPECT_EQ(heightsOf(trees_).size(), saves ? 4u : 3u);
    });
    // The rollback brings back the record of a and removes the new row, which was added inside the
    // transaction.
    EXPECT_EQ(heightsOf(table_), (Heights{{a_, 10}, {b_, 2}, {c_, 3}}));  // pending again
  }
  // An undo that is rolled back must not make the session forget what it has to save.
  inOperation(session_, [&] { setHeights(table_, among({b_}), 20); });
  // The rollback reverts the undo, so the height of 20 for b is pending again and must be part of
  // the save.
  rollBack([&] { EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError(); });
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {b_, 20}, {c_, 3}}));
}

TEST_F(EditSessionTest, AnUpdateCursorKeepsEditsThatWereMadeSinceItReadTheRow) {
  const auto updating = update(table_, among({a_, b_}));
  const auto first = next(updating);
  // The cursor has read a with height 1 and still holds that row. Its update may write only the
  // species, or it would put the old height back.
  setHeights(table_, among({a_}), 10);
  setValue(first, kSpecies, u"elm");
  EXPECT_EQ(updating->UpdateRow(first.get()), S_OK) << lastError();
  EXPECT_EQ(valueOf(getRow(table_, a_), kHeight).lVal, 10);  // not what the cursor had read
  // UpdateRow accepts the row object that this cursor has returned, not another one for the same
  // id.
  EXPECT_EQ(updating->UpdateRow(getRow(table_, a_).get()), E_FAIL);
  EXPECT_EQ(updating->DeleteRow(), S_OK) << lastError();
  // The cursor stands on a row that it has deleted already.
  EXPECT_EQ(updating->DeleteRow(), E_FAIL);
  deleteRows(table_, among({b_}));
  // b was deleted before the cursor came to it, so it is skipped and the end is reached.
  EXPECT_EQ(next(updating), nullptr);
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{c_, 3}}));
}

TEST_F(EditSessionTest, ASearchReturnsEachRowOnceWhileEditsGoOn) {
  for (int32_t i = 4; i < 9; ++i) addTree(trees_, i);
  setHeights(table_, among({1, 2, 3}), 100);

  // First come the rows 4 to 8, which the session has not touched, and then 1 to 3.
  Heights found;
  const auto cursor = search(table_);
  const auto read = [&](int count) {
    for (int i = 0; i < count; ++i)
      if (const auto row = next(cursor)) {
        // emplace reports false for an id that was found before, so a repeated row fails here.
        EXPECT_TRUE(found.emplace(oidOf(row), valueOf(row, kHeight).lVal).second);
      }
  };
  read(1);
  // Row 4 was read with height 4 and must not come again as an edited one. Row 5 is still ahead
  // and has to show its new height.
  setHeights(table_, among({4, 5}), 200);  // one was read already
  deleteRows(table_, among({6}));
  // A row that is added after the search began does not appear in it.
  addTree(table_, 300);
  // Reads 5, 7, 8 and 1. That leaves 2, which is deleted next, and 3.
  read(4);
  deleteRows(table_, among({2}));
  // Asks for more rows than are left, so calls past the end are covered too.
  read(9);
  EXPECT_EQ(found, (Heights{{4, 4}, {5, 200}, {7, 7}, {8, 8}, {1, 100}, {3, 100}}));
}

TEST_F(EditSessionTest, OpenCursorsFailOnceEditsAreTakenBackOrTheSessionEnds) {
  using Event = HRESULT (*)(IEditSession&);
  // The order counts: redo needs the undo before it, and the two that end the session come last.
  // The lambdas capture nothing, so they convert to plain function pointers.
  static constexpr std::pair<const char*, Event> kEvents[] = {
      {"undo", [](auto& session) { return session.UndoEditOperation(); }},
      {"redo", [](auto& session) { return session.RedoEditOperation(); }},
      {"abort",
       [](auto& session) {
         // Starts an operation of its own and edits in it, so that there is something to take
         // back.
         check(session.StartEditOperation());
         setHeights(query<ITable>(&session), {}, 20);
         return session.AbortEditOperation();
       }},
      {"save", [](auto& session) { return session.StopEditing(VARIANT_TRUE); }},
      {"discard", [](auto& session) { return session.StopEditing(VARIANT_FALSE); }},
  };
  inOperation(session_, [&] { setHeights(table_, among({a_, b_}), 10); });
  for (const auto& [name, event] : kEvents) {
    SCOPED_TRACE(name);
    // Read to its end before the event, so it has no more rows to deliver and may go on reporting
    // the end.
    const auto ended = search(table_);
    while (next(ended)) continue;
    const Ref<ICursor> open[] = {search(table_), update(table_)};
    for (const auto& rows : open) EXPECT_TRUE(next(rows));
    const auto inserting = openInsert(table_);
    EXPECT_EQ(event(*session_), S_OK) << lastError();
    // Called twice, since the error has to last: a later call must not seem to be the end of the
    // rows.
    for (const auto& rows : open)
      for (int call = 0; call < 2; ++call) EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
    EXPECT_EQ(inserting->InsertRow(newBuffer(table_, {}).get(), nullptr), error::CursorInvalidated);
    EXPECT_EQ(next(ended), nullptr);
  }
}

TEST_F(EditSessionTest, ASearchFailsRatherThanMissRowsWhoseEditsEndUnnoticed) {
  Ref<ICursor> rows;
  const auto readFirstRow = [&](const Ref<ITable>& table) {
    rows = search(table);
    // The untouched c comes before the edited a and b. When their records vanish after that, the
    // cursor has passed the place where they would now be, so it can only fail.
    EXPECT_EQ(oidOf(next(rows)), c_);
  };
  rollBack([&] {
    setHeights(table_, among({a_, b_}), 10);
    readFirstRow(table_);
  });
  EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated) << "the edits were rolled back";

  setHeights(table_, among({a_, b_}), 10);
  // The cursor belongs to a second session, which is not told when the first one saves.
  readFirstRow(tableOf(newSession(trees_)));
  expectStopped(true);
  EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated) << "another session has ended";
}

TEST_F(EditSessionTest, SetTableKeepsTheOperations) {
  inOperation(session_, [&] { setHeights(table_, among({b_}), 20); });
  // Opened before the table is replaced; they must fail although it is the same table again.
  const Ref<ICursor> replaced[] = {update(table_, among({c_})), search(table_)};
  EXPECT_EQ(session_->SetTable(trees_.get()), S_OK) << lastError();
  for (const auto& rows : replaced) EXPECT_EQ(rows->NextRow(Ref<IRow>().out()), error::CursorInvalidated);
  // The operations refer to the records, which outlive the change of the table.
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(table_), original_);
}

TEST_F(EditSessionTest, RecordsSingleRowsForATable) {
  const auto row = getRow(table_, a_);
  setValue(row, kHeight, 10);
  inOperation(session_, [&] {
    EXPECT_EQ(session_->InsertDeltaUpdate(row.get(), nullptr, nullptr), S_OK) << lastError();
    // Records the row as deleted, while InsertDeltaUpdate records its new values. Both belong to
    // the same operation and are undone together.
    EXPECT_EQ(session_->InsertDeltaCopy(getRow(table_, b_).get(), nullptr), S_OK) << lastError();
  });
  EXPECT_EQ(heightsOf(table_), (Heights{{a_, 10}, {c_, 3}}));
  // b is already deleted in the session, so it cannot be recorded again, although the stored table
  // still has it.
  EXPECT_EQ(session_->InsertDeltaCopy(getRow(trees_, b_).get(), nullptr), error::RowNotFound);
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(table_), original_);
  EXPECT_EQ(session_->RedoEditOperation(), S_OK) << lastError();

  // A new row that keeps its ids, as a row object does when it is stored.
  const auto added = createRow(trees_, {{}, point(1, 1), {}, 4});
  const Variant globalId = valueOf(added, kGlobalId);
  Ref<ICursor> keeping;
  Variant id;
  // StoreRow writes through this cursor. Since it keeps the ids, the row has the object id and the
  // global id that it was created with.
  check(query<IStoredClassImpl>(trees_)->CreateInsertCursorWithIDs(VARIANT_FALSE, keeping.out()));
  EXPECT_EQ(session_->StoreRow(added.get(), id.out(), keeping.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(id.lVal, oidOf(added));
  EXPECT_EQ(view(valueOf(getRow(table_, id.lVal), kGlobalId).bstrVal), view(globalId.bstrVal));
  expectStopped(true);
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {c_, 3}, {id.lVal, 4}}));
}

TEST_F(EditSessionTest, FollowsChangesOfTheDeltaTable) {
  setHeights(table_, among({a_}), 10);
  inOperation(session_, [&] {
    // A client opens the delta table and changes a record itself, without going through the
    // session's table.
    const auto records = update(openTable(workspace_, u"Trees_DELTA"));
    const auto record = next(records);
    // Has to come before the change: it keeps the record as it was, which is what the undo puts
    // back.
    EXPECT_EQ(session_->RecordRowForUndo(record.get()), S_OK) << lastError();
    setValue(record, kSpecies, u"elm");
    EXPECT_EQ(records->UpdateRow(record.get()), S_OK) << lastError();
  });
  EXPECT_EQ(session_->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(speciesOf(table_, a_), u"oak");
  EXPECT_EQ(session_->RedoEditOperation(), S_OK) << lastError();
  expectStopped(true);
  EXPECT_EQ(speciesOf(trees_, a_), u"elm");
  // The height was edited before the operation, so neither the undo nor the redo touches it.
  EXPECT_EQ(heightsOf(trees_).at(a_), 10);
}

TEST_F(EditSessionTest, CountsRecordsThatAClientDeletesInTheDeltaTable) {
  setHeights(table_, among({a_}), 10);
  const auto records = update(openTable(workspace_, u"Trees_DELTA"));
  const auto record = next(records);
  EXPECT_EQ(session_->RecordRowForUndo(record.get()), S_OK) << lastError();
  EXPECT_EQ(session_->SetTable(trees_.get()), S_OK) << lastError();
  // Asked before the change as well, so a count that was kept from then on would be wrong
  // afterwards.
  EXPECT_EQ(count(table_), 3);
  // Marks the row as deleted directly in its record. The session still has to notice, and counts 2
  // rows.
  setValue(record, kSpecies + 2, int16_t{1});  // DELTA_ISDELETED
  EXPECT_EQ(records->UpdateRow(record.get()), S_OK) << lastError();
  EXPECT_EQ(count(table_), 2);
}

TEST_F(EditSessionTest, KeepsReplicatedRowsOutOfASet) {
  // 2 to the power of 40, the 1099511627776 of the statement below. It does not fit into 32 bits,
  // so an id that is cut on the way would not match.
  const int64_t large = int64_t{1} << 40;
  EXPECT_EQ(
      workspace_->ExecuteSQL(BString(u"INSERT INTO GDB_ReplicaChanges VALUES (1, 0), (2, 1), (1099511627776, 0)")),
      S_OK)
      << lastError();
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  for (const int64_t id : {int64_t{1}, int64_t{2}, int64_t{3}, large}) check(ids->Add(id));
  EXPECT_EQ(session_->ExcludeReplicaChangeIDs(ids.get()), S_OK) << lastError();
  // Of the four ids, 1 and the large one are removed; 2 stays because its second value is 1, and 3
  // because it is not in the table.
  EXPECT_EQ(ask(*ids, &IFIDSet::Count), 2);
}

}  // namespace
}  // namespace vorn

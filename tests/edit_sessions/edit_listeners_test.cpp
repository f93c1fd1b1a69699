// The optional interfaces through which a table takes part in an edit session.
#include <vorn/dataset_services.h>
#include <vorn/id_sets.h>
#include <vorn/spatial_cache.h>
#include <vorn/split_policies.h>

#include "edit_sessions/sessions.h"
#include "platform/values/variant.h"
#include "selections/wrapped_table.h"

namespace vorn {
namespace {

using namespace stored;
using testing::ElementsAre;
using testing::HasSubstr;

// A real table that also has all of those interfaces.
class WatchedTable final : public Implements<WatchedTable, IEditedTableListener, IRowAccessControl, IBatchedFeatures,
                                             IFeatureServiceClass, ISQLPrivilege, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"WatchedTable"};
  explicit WatchedTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}

  // Filled by note() in the order of the calls, so a test can compare the whole sequence.
  std::vector<std::string> events;
  std::string failing;  // the event that fails
  // Tests that change this hand the table to the session again afterwards.
  int32_t privileges = vornUpdatePrivilege | vornInsertPrivilege | vornDeletePrivilege;
  bool canEditShapes = true;

  HRESULT Start() noexcept override { return note("start"); }
  HRESULT End() noexcept override { return note("end"); }
  HRESULT OnFlushed() noexcept override { return note("flushed"); }
  HRESULT OnInserted(IRowBuffer*, int64_t) noexcept override { return note("inserted"); }
  HRESULT OnDeleted(const WKSEnvelope* extent, int64_t) noexcept override {
    // The position is cut to a whole number and becomes part of the event, so a test can tell that
    // the extent of the right row was passed.
    return note("deleted at " + std::to_string(static_cast<int>(extent->XMin)));
  }
  HRESULT OnUpdated(IRowBuffer*, int64_t) noexcept override { return note("updated"); }
  HRESULT OnInserting(IRowBuffer*, int64_t) noexcept override { return note("inserting"); }
  HRESULT OnUpdating(IRowBuffer*, int64_t) noexcept override { return note("updating"); }

  // Rows that are lower than 100 may be changed.
  HRESULT get_Applies(VARIANT_BOOL* applies) noexcept override { return answer(applies, true); }
  HRESULT CanUpdate(IRowBuffer* row, VARIANT_BOOL* can) noexcept override {
    // The limit is exclusive: a height of 99 may be changed, 100 may not. The fixture's a_ has 1
    // and b_ has exactly 100.
    return answer(can, valueOf(Ref(row), kHeight).lVal < 100);
  }
  HRESULT CanDelete(IRowBuffer* row, VARIANT_BOOL* can) noexcept override { return CanUpdate(row, can); }

  HRESULT SearchBatch(IQueryFilter*, VARIANT_BOOL, ICursor**) noexcept override { return E_NOTIMPL; }
  HRESULT get_WantsChanges(VARIANT_BOOL* wants) noexcept override { return answer(wants, true); }
  HRESULT OnRowsInserted(VARIANT ids) noexcept override {
    // The number of ids is part of the text, so a full batch and a remainder are different events
    // and can be made to fail separately.
    return note("batch of " + std::to_string(elementsOf<int64_t>(ids).size()));
  }
  HRESULT OnRowInserted(IRowBuffer*) noexcept override { return note("batch inserted"); }
  HRESULT OnRowUpdated(IRowBuffer*) noexcept override { return note("batch updated"); }
  HRESULT OnRowDeleted(IRowBuffer* row) noexcept override {
    return note("batch deleted " + std::to_string(valueOf(Ref(row), kOid).lVal));
  }

  HRESULT get_SplitsFeatures(VARIANT_BOOL* splits) noexcept override { return answer(splits, false); }
  HRESULT SplitWithAttributes(IFeature*, IGeometry*, ISet**) noexcept override { return E_NOTIMPL; }
  HRESULT Split(IFeature*, IGeometry*, ISet**) noexcept override { return E_NOTIMPL; }
  HRESULT get_CanEditShapes(VARIANT_BOOL* can) noexcept override { return answer(can, canEditShapes); }

  HRESULT get_SQLPrivileges(int32_t* granted) noexcept override { return answer(granted, privileges); }
  HRESULT Grant(BSTR, int32_t, VARIANT_BOOL) noexcept override { return E_NOTIMPL; }
  HRESULT Revoke(BSTR, int32_t) noexcept override { return E_NOTIMPL; }

  // Leaves the list empty, so that the next comparison sees only what happened since.
  std::vector<std::string> takeEvents() { return std::exchange(events, {}); }

 private:
  HRESULT note(const std::string& event) {
    // The event is noted before it may fail, so a refused call is in the list too. The name has to
    // match as a whole: with "batch of 200" as the failing event, "batch of 1" still succeeds.
    events.push_back(event);
    return event == failing ? error::DatabaseError : S_OK;
  }
};

// The session works on watched_, which wraps trees_. Rows that are read or added through trees_
// bypass the wrapper and leave no events, which is how the two rows get there before the session
// exists.
class EditListenersTest : public testing::Test {
 protected:
  // A cursor reports "start" only after StartListener, so tests that expect it, or "inserted",
  // "flushed" and "end", pass their cursor through here.
  Ref<ICursor> started(const Ref<ICursor>& cursor) {
    EXPECT_EQ(query<ICursorImpl>(cursor)->StartListener(), S_OK);
    EXPECT_EQ(query<ICursorImpl>(cursor)->StartListener(), S_OK);  // starts it only once
    return cursor;
  }

  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> trees_ = newTrees(workspace_);
  const int64_t a_ = addTree(trees_, 1), b_ = addTree(trees_, 100);
  const Ref<WatchedTable> watched_ = make<WatchedTable, WatchedTable>(trees_);
  const Ref<IEditSession> session_ = newSession(watched_->table());
  const Ref<ITable> table_ = tableOf(session_);
};

TEST_F(EditListenersTest, AreNotifiedOfEachWrite) {
  {
    // The block ends the life of the cursor, and with it comes the "end" event that is expected
    // below.
    const auto rows = started(update(table_, among({a_})));
    const auto row = next(rows);
    EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
    EXPECT_EQ(rows->DeleteRow(), S_OK) << lastError();
  }
  EXPECT_THAT(watched_->takeEvents(),
              ElementsAre("start", "updating", "updated", "batch updated", "deleted at 1", "batch deleted 1", "end"));
  const auto buffer = newBuffer(trees_, {{}, point(5, 5), {}, 5});
  // This cursor does not buffer and its listener was not started: "inserting" and "batch inserted"
  // still arrive, but "start" and "inserted" do not. Flush finds nothing waiting and answers
  // S_FALSE.
  const auto single = openInsert(table_, false);
  EXPECT_EQ(single->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(single->Flush(), S_FALSE);
  EXPECT_THAT(watched_->takeEvents(), ElementsAre("inserting", "batch inserted"));
  const auto many = started(openInsert(table_));
  // One row more than a batch holds. The 200th row sends the first batch by itself, and Flush
  // sends the one that is left.
  for (int i = 0; i < 201; ++i) EXPECT_EQ(many->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(many->Flush(), S_OK) << lastError();
  auto events = watched_->takeEvents();
  // Removes the events of single rows, "inserting" and any "inserted"; those that start with
  // "batch" stay.
  std::erase_if(events, [](const std::string& event) { return event.starts_with("insert"); });
  EXPECT_THAT(events, ElementsAre("start", "batch of 200", "flushed", "batch of 1", "flushed"));
}

TEST_F(EditListenersTest, CancelAWriteByFailing) {
  const auto rows = started(update(table_, among({a_})));
  const auto row = next(rows);
  setValue(row, kHeight, 7);
  // The same row is updated three times. That works only if each failure leaves the row and the
  // cursor as they were, whether it comes before or after the write.
  for (const char* event : {"updating", "updated", "batch updated"}) {
    watched_->failing = event;
    EXPECT_EQ(rows->UpdateRow(row.get()), error::DatabaseError) << event;
  }
  // The row must still be there for the second attempt, so a failure after the deletion has to
  // bring it back.
  for (const char* event : {"deleted at 1", "batch deleted 1"}) {
    watched_->failing = event;
    EXPECT_EQ(rows->DeleteRow(), error::DatabaseError) << event;
  }
  const auto inserting = started(openInsert(table_, false));
  const auto buffer = newBuffer(trees_, {{}, point(5, 5), {}, 5});
  for (const char* event : {"inserting", "inserted", "batch inserted"}) {
    watched_->failing = event;
    EXPECT_EQ(inserting->InsertRow(buffer.get(), nullptr), error::DatabaseError) << event;
  }
  EXPECT_EQ(heightsOf(table_), (Heights{{a_, 1}, {b_, 100}}));
  // Inserts go to the stored table at once, so the three refused rows must have been removed from
  // there as well, not just from the session's view.
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 1}, {b_, 100}}));

  // The 200th row completes a batch. The ids of the others wait for the next attempt.
  watched_->failing = "batch of 200";
  // The listener is not started for this cursor, which is why no "flushed" follows the batch at
  // the end.
  const auto buffering = openInsert(table_);
  for (int i = 1; i < 200; ++i) EXPECT_EQ(buffering->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(buffering->InsertRow(buffer.get(), nullptr), error::DatabaseError);
  // Only the row that completed the batch is taken back. The 199 before it were accepted and
  // remain, next to the 2 of the fixture.
  EXPECT_EQ(count(trees_), 2 + 199);
  watched_->failing = "";
  watched_->takeEvents();
  EXPECT_EQ(buffering->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  // The 199 waiting ids and the new one make a full batch again, so the rows whose batch was
  // refused are still reported once.
  EXPECT_THAT(watched_->takeEvents(), ElementsAre("inserting", "batch of 200"));
}

// A workspace that keeps delta tables in another one.
class PairedWorkspace final : public Implements<PairedWorkspace, ICompanionWorkspace, Extends<LimitedWorkspace>> {
 public:
  static constexpr ClassInfo about{.name = u"PairedWorkspace"};
  PairedWorkspace(const Ref<IWorkspace>& inner, Ref<IWorkspace> companion)
      : Implements(inner, 0), companion_(std::move(companion)) {}
  // Names the workspace that is to hold the delta tables; the stored rows remain in the inner one.
  HRESULT get_CompanionWorkspace(IWorkspace** workspace) noexcept override { return answer(workspace, companion_); }

 private:
  const Ref<IWorkspace> companion_;
};
class PairedTable final : public Implements<PairedTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"PairedTable"};
  PairedTable(const Ref<ITable>& table, Ref<IWorkspace> workspace)
      : Implements(table, Wrapping()), workspace_(std::move(workspace)) {}
  // Without this override the table would report the workspace of trees_, and nothing would lead
  // the session to the companion.
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }

 private:
  const Ref<IWorkspace> workspace_;
};

TEST_F(EditListenersTest, MayKeepTheEditsInAnotherWorkspace) {
  const auto companion = newWorkspace(folder_.file("companion.db"));
  const auto paired = make<PairedTable, PairedTable>(trees_, make<PairedWorkspace, IWorkspace>(workspace_, companion));
  const auto session = newSession(paired->table());
  const auto table = tableOf(session);
  int64_t c = 0;
  inOperation(session, [&] {
    c = addTree(table, 3);
    setHeights(table, among({a_}), 10);
    deleteRows(table, among({b_}));
  });
  // One record for each touched row: the inserted, the updated and the deleted one.
  EXPECT_EQ(count(openTable(companion, u"Trees_DELTA")), 3);
  // The stored rows and their records lie in two database files, so an undo has to change both: it
  // removes the inserted row from the one and the records from the other.
  EXPECT_EQ(session->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(table), (Heights{{a_, 1}, {b_, 100}}));
  EXPECT_EQ(session->RedoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 10}, {c, 3}}));
  // Saving empties the delta table but leaves it in place, so it can still be opened.
  EXPECT_EQ(count(openTable(companion, u"Trees_DELTA")), 0);
}

// A table whose cursors share their row objects.
class PoolingTable final : public Implements<PoolingTable, IRowPoolOwner, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"PoolingTable"};
  explicit PoolingTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  // Counts the pools that are in use. The comma keeps the count and the answer in one statement;
  // ClosePool does the reverse.
  HRESULT OpenPool(IObjectCache** pool) noexcept override { return ++open, answer(pool, cache_); }
  HRESULT ClosePool() noexcept override { return --open, S_OK; }
  // The table keeps no index of its own and asks the pool that it handed out.
  HRESULT FindRow(IObjectCache* pool, int64_t oid, IRow** row) noexcept override { return pool->Find(oid, row); }
  int open = 0;

 private:
  const Ref<IObjectCache> cache_ = create<IObjectCache>(CLSID_IndexedObjectCache);
};

TEST_F(EditListenersTest, MayShareRowObjects) {
  const auto pooling = make<PoolingTable, PoolingTable>(trees_);
  const auto table = tableOf(newSession(pooling->table()));
  setHeights(table, among({a_}), 2);
  {
    const auto updating = update(table, among({a_}));
    const auto searching = search(table, among({a_}), false);
    const auto shared = next(searching);
    // The same row read by two cursors that do not recycle gives one and the same object, not just
    // equal values.
    EXPECT_EQ(next(search(table, among({a_}), false)), shared);
    EXPECT_NE(next(search(table, among({a_}))), shared);  // a recycling cursor has its own object
    // An update cursor and a search cursor are still alive here, yet the pool is open once. It has
    // to be closed by the time both are gone.
    EXPECT_EQ(pooling->open, 1);
  }
  EXPECT_EQ(pooling->open, 0);
}

TEST_F(EditListenersTest, ControlAccessByTheRecordedValues) {
  const auto rows = update(table_, among({b_}));
  const auto row = next(rows);
  setValue(row, kHeight, 1);  // does not make the row accessible
  // CanUpdate is given the row as recorded, with a height of 100. If it saw the new value of 1, a
  // user could get access to any row by changing it.
  EXPECT_EQ(rows->UpdateRow(row.get()), error::NoPermission);
  EXPECT_THAT(lastError(), HasSubstr("Ownership based access control settings do not allow update."));
  EXPECT_EQ(rows->DeleteRow(), error::NoPermission);
  EXPECT_THAT(lastError(), HasSubstr("Ownership based access control settings do not allow delete."));
}

TEST_F(EditListenersTest, LimitWhatMayBeEdited) {
  const auto row = getRow(trees_, a_);
  Ref<ICursor> cursor;
  Ref<IRow> created;
  // Sets the privileges first and then binds the session to the table again, so that everything
  // after it runs under the new ones.
  const auto restrict = [&](int32_t privileges) {
    watched_->privileges = privileges;
    EXPECT_EQ(session_->SetTable(watched_->table().get()), S_OK);
  };
  restrict(vornDeletePrivilege);
  // The right to delete is enough to open an update cursor, so the refusal comes only with
  // UpdateRow.
  const auto deletable = update(table_, among({a_}));
  EXPECT_EQ(deletable->UpdateRow(next(deletable).get()), error::NoPermission);
  EXPECT_EQ(session_->InsertDeltaUpdate(row.get(), nullptr, nullptr), error::NoPermission);
  // Without the right to insert, the cursor is refused on opening, and so is a new row object,
  // before any values are set.
  EXPECT_EQ(table_->Insert(VARIANT_FALSE, cursor.out()), error::NoPermission);
  EXPECT_EQ(table_->CreateRow(created.out()), error::NoPermission);
  EXPECT_EQ(session_->StoreRowImpl(row.get(), nullptr, nullptr, nullptr), error::NoPermission);
  restrict(vornUpdatePrivilege | vornInsertPrivilege);
  // InsertDeltaCopy records a deletion, so it needs the right to delete.
  EXPECT_EQ(session_->InsertDeltaCopy(row.get(), nullptr), error::NoPermission);
  const int64_t added = addTree(table_, 9);
  // Discarding would have to remove the inserted row from the stored table. S_FALSE tells that
  // something was left behind, and the row stays.
  EXPECT_EQ(session_->StopEditing(VARIANT_FALSE), S_FALSE);  // the user may not delete the new row
  EXPECT_EQ(heightsOf(trees_), (Heights{{a_, 1}, {b_, 100}, {added, 9}}));
  restrict(vornSelectPrivilege);
  // With neither the right to update nor to delete, even opening the cursor fails.
  EXPECT_EQ(table_->Update(nullptr, VARIANT_TRUE, cursor.out()), error::NoPermission);

  // Set before restrict, which binds the table again. The right to update alone does not cover the
  // shape.
  watched_->canEditShapes = false;
  restrict(vornUpdatePrivilege);
  const auto movable = update(table_, among({a_}));
  const auto moved = next(movable);
  // Moves the point inside the row's own shape without assigning the field, so the change has to
  // be noticed by comparing the geometry.
  check(query<IPoint>(ask(*query<IFeature>(moved), &IFeature::get_Shape))->PutCoords(8, 8));
  EXPECT_EQ(movable->UpdateRow(moved.get()), error::FieldNotEditable);
  EXPECT_THAT(lastError(), HasSubstr("Shape"));
}

}  // namespace
}  // namespace vorn

// Tables that do less than stored ones, or do it in another way, as those of a back end may.
#include <gmock/gmock.h>

#include <vorn/atomic_changes.h>
#include <vorn/attachment_manager.h>
#include <vorn/attachment_tables.h>
#include <vorn/cursors.h>
#include <vorn/data_statistics.h>
#include <vorn/name_mappings.h>
#include <vorn/record_sets.h>
#include <vorn/selections.h>
#include <vorn/statistics.h>
#include <vorn/validation.h>
#include <vorn/write_counts.h>

#include "back_ends/limited_workspaces.h"
#include "bulk_load/loading.h"
#include "core/schema/field_lookup.h"
#include "core/tables/row_copy.h"
#include "core/tables/row_factory.h"
#include "core/workspace/workspaces.h"
#include "edit_sessions/sessions.h"
#include "platform/values/variant.h"
#include "schema/samples.h"
#include "support/class_stubs.h"
#include "support/overlay.h"

namespace vorn::stored {
namespace {

using testing::HasSubstr;
using testing::Not;

// Gives each test a workspace of its own with two trees, whose ids and heights are 1 and 2. The
// tests then narrow or replace interfaces of these objects through locals, and check that the
// library still gets the right rows.
class BackEndTest : public testing::Test {
 protected:
  // Copies a table within the workspace.
  HRESULT convert(const Ref<ITable>& source, const char16_t* copy, const char16_t* subFields = u"*") const {
    // The where clause is empty, so rows are not filtered. subFields chooses the fields of the
    // copy.
    return copyTable(source, workspace_, copy, where(u"", subFields));
  }

  // Declared first because the workspace needs its path, and destroyed last, after the table and
  // the workspace are released.
  const Folder folder_;
  const Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  const Ref<ITable> trees_ = plantTrees(workspace_, 2);
};

// --- Edit sessions -------------------------------------------------------------------------------

// Makes a stored table write only the values that IRowChanges reports as changed.
void keepReportedChanges(IRow* row) {
  // IRowChanges is what a back end can ask, and IRowStatusImpl is what the stored table goes by.
  // Copying one to the other means that a change which IRowChanges does not report is not written,
  // and the heights that a test reads later reveal it.
  const auto status = query<IRowStatusImpl>(row);
  for (int32_t i = 0, count = ask(*ask(*row, &IRow::get_Fields), &IFields::get_FieldCount); i < count; ++i) {
    VARIANT_BOOL isChanged = VARIANT_FALSE;
    check(query<IRowChanges>(row)->get_ValueChanged(i, &isChanged));
    // Also clears the state of fields that are reported as unchanged, so nothing marked earlier
    // slips through.
    check(status->put_FieldChangeState(i, isChanged != VARIANT_FALSE));
  }
}

// A cursor that leaves the buffer of an inserted row as it is, and goes by IRowChanges when it updates a row.
class Cursor final : public Implements<Cursor, ICursor> {
 public:
  static constexpr ClassInfo about{.name = u"BackEndCursor"};
  Cursor(ITable& table, Ref<ICursor> inner) : table_(&table), inner_(std::move(inner)) {}
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return inner_->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return inner_->get_Fields(fields); }
  HRESULT NextRow(IRow** row) noexcept override { return inner_->NextRow(row); }
  HRESULT DeleteRow() noexcept override { return inner_->DeleteRow(); }
  HRESULT Flush() noexcept override { return inner_->Flush(); }
  HRESULT UpdateRow(IRow* row) noexcept override {
    return guard([&] {
      // Has to come before the update, which reads the states that are set here.
      keepReportedChanges(row);
      return inner_->UpdateRow(row);
    });
  }
  // The inner cursor gets a copy, so whatever it writes into its buffer, such as a new id, never
  // reaches the caller's. The caller learns the id from oid alone.
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return guard([&] {
      const auto fields = ask(*table_, &ITable::get_Fields);
      const auto copy = ask(*table_, &ITable::CreateRowBuffer);
      // Maps the fields onto themselves by name, so a value goes to the same field of the new
      // buffer.
      FieldPlan(*fields, mapFieldsByName(*fields, *fields)).copy(*buffer, *copy);
      return inner_->InsertRow(copy.get(), oid);
    });
  }

 private:
  // An owning reference, since InsertRow asks the table for its fields and a new buffer as long as
  // the cursor is in use.
  const Ref<ITable> table_;
  const Ref<ICursor> inner_;
};

// Stands in for the IStoredClassImpl of a table. Cursors for updates and for inserts without given
// ids come back wrapped in Cursor, the filter of a search is remembered, and the other calls go
// straight to the table's own implementation.
class StoredRows final : public Overlay<IStoredClassImpl> {
 public:
  // The filter of the latest SearchRows call, which a test can run again to see which stored rows
  // were asked for.
  Ref<IQueryFilter> lastSearch;
  // The argument of the delegated constructor is evaluated before the Overlay base is built, so
  // inner_ is the implementation that the table had before this object took its place.
  explicit StoredRows(const Ref<ITable>& table) : StoredRows(table, query<IStoredClassImpl>(table)) {}
  HRESULT get_QueryDefinition(IQueryDefinition** out) noexcept override { return inner_->get_QueryDefinition(out); }
  HRESULT putref_QueryDefinition(IQueryDefinition* query) noexcept override {
    return inner_->putref_QueryDefinition(query);
  }
  HRESULT CreateStoredRow(IRow** row) noexcept override { return inner_->CreateStoredRow(row); }
  HRESULT CountRows(IQueryFilter* filter, int64_t* count) noexcept override { return inner_->CountRows(filter, count); }
  HRESULT SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    // Noted before the search runs, so a search that fails is remembered too.
    lastSearch = filter;
    return inner_->SearchRows(filter, recycling, cursor);
  }
  HRESULT UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return wrap(cursor, [&](ICursor** inner) { return inner_->UpdateSearch(filter, recycling, inner); });
  }
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override {
    return wrap(cursor, [&](ICursor** inner) { return inner_->CreateInsertCursor(buffered, inner); });
  }
  // Not wrapped: rows inserted with given ids go through the table's own cursor.
  HRESULT CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept override {
    return inner_->CreateInsertCursorWithIDs(buffered, cursor);
  }
  HRESULT AddOpenCursor(ICursorImpl* cursor) noexcept override { return inner_->AddOpenCursor(cursor); }
  HRESULT RemoveOpenCursor(ICursorImpl* cursor) noexcept override { return inner_->RemoveOpenCursor(cursor); }
  HRESULT NotifyUpdateCursor() noexcept override { return inner_->NotifyUpdateCursor(); }

 private:
  StoredRows(const Ref<ITable>& table, Ref<IStoredClassImpl> inner)
      : Overlay(table), table_(table.get()), inner_(std::move(inner)) {}
  template <class Open>
  HRESULT wrap(ICursor** cursor, Open&& open) noexcept {
    // Opens the inner cursor first. If that fails, check leaves before a Cursor is made, and the
    // caller gets the failure instead of a wrapper around nothing.
    return produce(cursor, [&] {
      Ref<ICursor> inner;
      check(open(inner.out()));
      return make<Cursor, ICursor>(*table_, std::move(inner));
    });
  }

  // A plain pointer, so this object holds no reference of its own through it; the table must
  // outlive it. Cursors made by wrap take their own reference.
  ITable* const table_;
  const Ref<IStoredClassImpl> inner_;
};

// A table that reads the values of a row as clients do, goes by IRowChanges in a delta table, and sets no checksums.
class RowWrite final : public Overlay<IClassRowWrite> {
 public:
  // Counts down in WriteRowUnnoticed; WriteRow ignores it. With 2, the next write passes and
  // leaves 1, the one after it fails and leaves 0, and later writes pass again. Set it after the
  // preparing edits, or they use up the count.
  int writesToFailure = 0;  // 0: none fails
  explicit RowWrite(const Ref<ITable>& table) : RowWrite(table, query<IClassRowWrite>(table)) {}
  HRESULT WriteRow(IRow* row) noexcept override {
    return guard([&] {
      // The value is not used. Reading it matters because a client that asks for the shape gets
      // hold of the object in the row.
      valueOf(Ref<IRow>(row), kShape);
      check(inner_->WriteRow(row));
      // Reached only if the write succeeded. Code that compares checksums to find out whether a
      // shape has changed gets no help from these rows.
      for (RowValueSlot& slot : SlotAccess().of(*query<IRowSetup>(row))) slot.checksum = 0;
    });
  }
  HRESULT WriteRowUnnoticed(IRow* row) noexcept override {
    return guard([&] {
      // The first operand keeps 0 from being decremented, so 0 stays "none fails". The failing
      // write returns before the row or the inner table is touched.
      if (writesToFailure && !--writesToFailure) return error::DatabaseError;
      // As in Cursor::UpdateRow, the states must be set before the row is written.
      keepReportedChanges(row);
      return inner_->WriteRowUnnoticed(row);
    });
  }
  HRESULT DeleteRow(IRow* row) noexcept override { return inner_->DeleteRow(row); }
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override {
    return inner_->CreateInsertCursor(buffered, cursor);
  }

 private:
  RowWrite(const Ref<ITable>& table, Ref<IClassRowWrite> inner) : Overlay(table), inner_(std::move(inner)) {}
  const Ref<IClassRowWrite> inner_;
};

TEST_F(BackEndTest, EditSessionsRecordInsertedRowsUnderTheIdsThatTheTableReturns) {
  const Without<ISqliteWorkspace> foreign(workspace_);  // conditions are written for another database
  const StoredRows rows(trees_);
  const auto session = newSession(trees_);
  const auto edited = tableOf(session);
  const auto cursor = openInsert(edited);
  // One buffer serves both inserts. Since Cursor leaves it alone, the session cannot read the new
  // ids from it and must take them from the returned values.
  const auto buffer = newBuffer(edited, {{}, point(1, 1), {}, 30, u"elm"});
  Variant first, second;
  EXPECT_EQ(cursor->InsertRow(buffer.get(), first.out()), S_OK) << lastError();
  EXPECT_EQ(cursor->InsertRow(buffer.get(), second.out()), S_OK) << lastError();
  EXPECT_EQ(heightsOf(edited), (Heights{{1, 1}, {2, 2}, {3, 30}, {4, 30}}));
  // The new rows can already be read from trees_ while the session is open. The global ids must
  // agree too, or the recorded row and the stored one would be different objects to a client.
  for (const int64_t id : {3, 4})
    EXPECT_TRUE(equalValues(valueOf(getRow(edited, id), kGlobalId), valueOf(getRow(trees_, id), kGlobalId))) << id;
  // Changes the second of two otherwise equal rows. If both had been recorded under one id, the
  // saved heights of 3 and 4 would not differ as expected below.
  setHeights(edited, among({4}), 40);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 1}, {2, 2}, {3, 30}, {4, 40}}));
}

TEST_F(BackEndTest, EditSessionsCountAnEditedRowOnce) {
  const Without<ISqliteWorkspace> foreign(workspace_);
  const auto session = newSession(trees_);
  const auto edited = tableOf(session);
  // Tree 1 now exists twice, as the stored row and as the edited one. Counting both would give 3.
  setHeights(edited, among({1}), 5);
  EXPECT_EQ(count(edited, ordered(u"Height > 0", u"", 0, 101)), 2);  // smaller pages are read, not counted
}

// Or a search for the next row to handle would take longer with each row that was handled.
TEST_F(BackEndTest, EditSessionsDoNotReadTheStoredRowsThatTheyHaveReplaced) {
  constexpr int32_t kCount = 400;
  // Together with the two trees of the fixture this makes 400, with heights from 1 to 400.
  for (int32_t height = 3; height <= kCount; ++height) addTree(trees_, height);
  StoredRows rows(trees_);
  const auto session = newSession(trees_);
  const auto table = tableOf(session);
  // Replaces 149 trees, and the next line deletes 249. Of the 400, that leaves those with the
  // heights 1 and 400 untouched.
  setHeights(table, where(u"Height BETWEEN 2 AND 150"), -1);
  deleteRows(table, where(u"Height BETWEEN 151 AND 399"));

  // The stored rows that a search may still read. Without a condition these are both untouched
  // trees; the clause, the window and the page begin above tree 1, so just the last one remains.
  const Heights untouched{{1, 1}, {kCount, kCount}}, last{{kCount, kCount}};
  const struct {
    const char* name;
    Ref<IQueryFilter> filter;
    Heights stored;
  } cases[] = {
      {"all", where(u""), untouched},
      {"clause", where(u"Height > 1"), last},
      {"window", lying(vornSpatialRelIntersects, envelope(2, 2, kCount, kCount)), last},
      {"page", ordered(u"Height > 1", u"", 0, 1), last},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    // Forgets the filter of the previous case, so that the check below goes by a search made for
    // this one.
    rows.lastSearch = nullptr;
    EXPECT_TRUE(next(search(table, each.filter)));
    // Runs the session's own filter on the stored table. If the filter did not leave out the
    // replaced and deleted trees, their old heights would show up here.
    EXPECT_EQ(heightsOf(trees_, rows.lastSearch), each.stored);
  }
}

TEST_F(BackEndTest, EditSessionsFollowRollbacksOfADeltaTableThatDoesNotCountThem) {
  const auto session = newSession(trees_);
  const auto table = tableOf(session);
  setHeights(table, among({1}), 10);  // creates the delta table
  // Possible only now, as the delta table did not exist before the first edit.
  const Without<ITableWriteCounts> limited(openTable(workspace_, u"Trees_DELTA"));
  // Takes back whatever edit did in the database, without telling the session.
  const auto rollBack = [&](const std::function<void()>& edit) {
    const auto transactions = query<ITransactions>(workspace_);
    check(transactions->StartTransaction());
    edit();
    check(transactions->AbortTransaction());
  };
  // The record for tree 2 is gone after the rollback, so the session must show the stored height 2
  // again, while tree 1 keeps the 10 from before the transaction.
  rollBack([&] { setHeights(table, among({2}), 20); });
  EXPECT_EQ(heightsOf(table), (Heights{{1, 10}, {2, 2}}));
  // This time the edit is a finished operation outside the transaction, and so it survives.
  inOperation(session, [&] { setHeights(table, among({2}), 20); });
  // The undo itself succeeds, but the rollback restores the record that it removed. Tree 2
  // therefore has the height 20 again, not 2.
  rollBack([&] { EXPECT_EQ(session->UndoEditOperation(), S_OK) << lastError(); });
  EXPECT_EQ(heightsOf(table), (Heights{{1, 10}, {2, 20}}));
  // Fetches the row by its id, which is another way to it than the search in heightsOf.
  EXPECT_EQ(valueOf(getRow(table, 2), kHeight).lVal, 20);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 10}, {2, 20}}));
}

TEST_F(BackEndTest, EditSessionsGoOnAfterARollbackThatRemovesTheirDeltaTable) {
  // The tables of the workspace are replaced for the whole test, including the delta table that
  // the session is going to make.
  const WorkspaceOf<UnawareTable> limited(workspace_);
  const auto session = newSession(trees_);
  const auto table = tableOf(session);
  const auto transactions = query<ITransactions>(workspace_);
  // No edit has been made yet, so the delta table is created inside the transaction and vanishes
  // with it. The second round shows that the session creates it anew instead of relying on the one
  // that is gone.
  for (const int height : {10, 20}) {
    check(transactions->StartTransaction());
    setHeights(table, {}, height);
    check(transactions->AbortTransaction());
    EXPECT_EQ(heightsOf(table), (Heights{{1, 1}, {2, 2}}));
    // Counting is checked apart from reading, because a session may answer the two in different
    // ways.
    EXPECT_EQ(count(table), 2);
  }
  // Outside a transaction, so this edit lasts and is the one that gets saved.
  setHeights(table, among({2}), 30);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 1}, {2, 30}}));
}

TEST_F(BackEndTest, EditSessionsSaveEveryChangeThroughTablesThatAskIRowChanges) {
  // This first session serves to create the delta table, which has to exist before it can be given
  // another IClassRowWrite. Its edit is discarded below.
  const auto edited = tableOf(newSession(trees_));
  setHeights(edited, among({1}), 5);
  const auto delta = openTable(workspace_, u"Trees_DELTA");
  EXPECT_EQ(query<IEditSession>(edited)->StopEditing(VARIANT_FALSE), S_OK) << lastError();

  // Both replacements are in place before the second session starts, so its edits and its saving
  // go through them.
  const StoredRows rows(trees_);
  const RowWrite records(delta);
  const auto session = newSession(trees_);
  // Not part of an operation, so the undo below must stop at this height: it goes from 20 back to
  // 10, not to the original 1 and 2.
  setHeights(tableOf(session), {}, 10);
  EXPECT_EQ(session->StartEditOperation(), S_OK);
  setHeights(tableOf(session), {}, 20);  // changes the records
  EXPECT_EQ(session->StopEditOperation(), S_OK);
  EXPECT_EQ(session->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(tableOf(session)), (Heights{{1, 10}, {2, 10}}));
  // Leaves the two trees with different heights, 10 and 30, so the save must carry both the
  // restored record and the one changed after the undo.
  setHeights(tableOf(session), among({2}), 30);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 10}, {2, 30}}));
}

TEST_F(BackEndTest, TablesNeedNotReportWhereTheirShapesAndIdsAre) {
  // The session has to find the shape and the id from the fields themselves.
  const Without<IClassFieldIndexes> limited(trees_);
  const auto xOf = [](const Ref<IRow>& row) { return pointsOf(ask(*query<IFeature>(row), &IFeature::get_Shape))[0].X; };
  const auto session = newSession(trees_);
  // The first round leaves the x values 10 and 11, the second 20 and 21. Saving must bring the
  // second pair to the stored rows.
  for (const double x : {10, 20}) {  // of an untouched row, and of one with pending edits
    const auto rows = update(tableOf(session), {});
    const auto inPlace = next(rows);
    // Alters the point that the row already holds. No value is put into the row, so the cursor
    // must notice the change by itself.
    check(objectIn<IPoint>(valueOf(inPlace, kShape))->PutCoords(x, 0));
    EXPECT_EQ(rows->UpdateRow(inPlace.get()), S_OK) << lastError();
    const auto replaced = next(rows);
    // The other way to change a shape: the row is given a new object.
    EXPECT_EQ(query<IFeature>(replaced)->putref_Shape(point(x + 1, 0).get()), S_OK) << lastError();
    EXPECT_EQ(rows->UpdateRow(replaced.get()), S_OK) << lastError();
  }
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(xOf(getRow(trees_, 1)), 20);
  EXPECT_EQ(xOf(getRow(trees_, 2)), 21);

  const auto cursor = create<IObjectCursorImpl>(CLSID_ObjectCursor);
  const auto buffer = newBuffer(trees_, {{}, point(5, 5), {}, 5});
  // The id travels in the buffer, as InsertRowWithIDs has no argument for it. The new row must get
  // 42 and not the next free id, 3.
  check(query<IRowBufferImpl>(buffer)->PutOID64(42));
  check(cursor->Setup(trees_.get(), VARIANT_FALSE, nullptr));
  EXPECT_EQ(query<ICursorImpl>(cursor)->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 1}, {2, 2}, {42, 5}}));

  // Takes away the description of the global ids as well, so the selection has to find their field
  // in another way.
  const Without<IGlobalIDClass> undescribed(trees_);
  const auto selection = create<ISelectionSetImpl>(CLSID_FIDSetSelection);
  // The filter matches tree 42 alone, hence the count of 1 below.
  EXPECT_EQ(
      selection->Init(trees_.get(), among({42}).get(), vornSelectionTypeGlobalIDs, vornSelectionOptionAll, nullptr),
      S_OK)
      << lastError();
  EXPECT_EQ(ask(*query<ISelectionSet>(selection), &ISelectionSet::get_Count), 1);
}

TEST_F(BackEndTest, AnUndoThatFailsMidwayChangesNothing) {
  // Creates the delta table, so that RowWrite can be laid over it, and discards the edit.
  const auto first = newSession(trees_);
  setHeights(tableOf(first), {}, 5);  // creates the delta table
  EXPECT_EQ(first->StopEditing(VARIANT_FALSE), S_OK) << lastError();

  // The session cannot rely on the workspace to make the undo one atomic change.
  const Without<IWorkspaceAtomicChanges> limited(workspace_);
  RowWrite records(openTable(workspace_, u"Trees_DELTA"));
  const auto session = newSession(trees_);
  // Two operations, each changing both trees, so undoing the last one has to write two records.
  for (const int height : {10, 20}) {
    EXPECT_EQ(session->StartEditOperation(), S_OK);
    setHeights(tableOf(session), {}, height);
    EXPECT_EQ(session->StopEditOperation(), S_OK);
  }
  // Set after the edits, which write through the same object. The undo writes its first record and
  // fails at the second.
  records.writesToFailure = 2;
  EXPECT_EQ(session->UndoEditOperation(), error::DatabaseError);
  // Both trees still have the height 20, so the record that was already written has been put back.
  EXPECT_EQ(heightsOf(tableOf(session)), (Heights{{1, 20}, {2, 20}}));
  // The countdown is at 0 again and nothing fails now. The operation must still be there to undo,
  // and the result is 10, the height of the operation before it.
  EXPECT_EQ(session->UndoEditOperation(), S_OK) << lastError();
  EXPECT_EQ(heightsOf(tableOf(session)), (Heights{{1, 10}, {2, 10}}));
}

// --- Relationship classes ------------------------------------------------------------------------

// It is registered, but its database has no relationship classes.
class UnrelatedTable final
    : public Implements<UnrelatedTable, ClassStubs<IObjectClass>, Refuse<IClassAttachments>, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"UnrelatedTable"};
  explicit UnrelatedTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  // Having an id, the table looks like one that can take part in relationship classes, so callers
  // go on and meet the refusal below.
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, 1); }
  HRESULT get_AliasName(BSTR* name) noexcept override { return get_Name(name); }
  HRESULT get_RelationshipClasses(int32_t, IEnumRelationshipClass**) noexcept override { return E_NOTIMPL; }
};

TEST_F(BackEndTest, TablesNeedNotSupportRelationshipClasses) {
  const WorkspaceOf<UnrelatedTable> limited(workspace_);
  // Opened through the replaced workspace, so this is an UnrelatedTable. trees_ was opened earlier
  // and serves to check what was stored.
  const auto trees = openTable(workspace_, u"Trees");
  const auto session = newSession(trees);
  setHeights(tableOf(session), among({2}), 20);
  EXPECT_EQ(session->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 1}, {2, 20}}));

  // Starts as true, so the false that is expected below must have been written by the call.
  VARIANT_BOOL has = VARIANT_TRUE;
  EXPECT_EQ(create<IAttachmentStorageAdmin>(CLSID_AttachmentManager)->HasAttachments(trees.get(), &has), S_OK);
  EXPECT_FALSE(has);

  const auto mappings = create<INameMappingEdit>(CLSID_NameMappings);
  check(mappings->Add(nameIn(workspace_, u"Trees").get(), -1));
  // Looking for related tables must succeed, although the table refuses to list its relationship
  // classes.
  EXPECT_EQ(mappings->AddRelated(workspace_.get()), S_OK) << lastError();
}

// --- Rows ----------------------------------------------------------------------------------------

TEST_F(BackEndTest, ATableMayPutAShapeIntoItsRowsAsAnyInterface) {
  const auto shape = point(5, 6);
  // The same point as four different interface pointers. The loop copies the variant, because the
  // swap below changes it.
  for (Variant value : {Variant(query<IUnknown>(shape)), Variant(query<IPoint>(shape)), Variant(query<IClone>(shape)),
                        Variant(shape)}) {
    const auto row = getRow(trees_, 1);
    // Puts the pointer into the slot without the conversions of a setter. Swapping keeps one owner
    // for each value: the old shape of the row is released along with the loop variable.
    std::swap(SlotAccess().of(*query<IRowSetup>(row))[kShape].value, static_cast<VARIANT&>(value));
    // The row must ask the held object for IGeometry here, since the pointer in the slot may be of
    // another interface.
    const auto held = ask(*query<IFeature>(row), &IFeature::get_Shape);
    EXPECT_EQ(ask(*held, &IGeometry::get_GeometryType), vornGeometryPoint);
    EXPECT_EQ(ask(*ask(*query<IFeature>(row), &IFeature::get_Extent), &IEnvelope::get_XMax), 5);
    // Replacing a shape that is held this way has to work too.
    EXPECT_EQ(query<IFeature>(row)->putref_Shape(point(7, 8).get()), S_OK) << lastError();
  }
}

TEST_F(BackEndTest, OnlyAShapeThatAClientChangesReplacesTheStoredOne) {
  // The table makes the shapes of its rows point by point, as from bytes of its own.
  const auto build = [&](std::span<RowValueSlot> slots, double x) {
    slots[kOid].value = Variant(int32_t{1}).detach();
    slots[kShape].value = Variant(point(x, 0)).detach();
    slots[kHeight].value = Variant(int32_t{1}).detach();
  };
  // Fetches the row anew on each call, so it shows what is stored and not what a row object still
  // holds.
  const auto storedX = [&] { return pointsOf(ask(*query<IFeature>(getRow(trees_, 1)), &IFeature::get_Shape))[0].X; };
  // Changes the stored shape through a second row object, behind the back of the one under test,
  // whose shape is outdated from then on.
  const auto moveStored = [&](double x) {
    const auto other = getRow(trees_, 1);
    setValue(other, kShape, Variant(point(x, 0)));
    check(other->Store());
  };
  RowFactory factory(*trees_,
                     {.rowClass = CLSID_Feature, .fields = fieldsOf(trees_), .oidField = kOid, .shapeField = kShape});
  RowSlots slots(5);
  // Taken before the slots move into the row. The span is used again further down to refill the
  // recycled row, so the move must leave the slots where they are.
  const auto values = slots.get();
  build(values, 1);
  const auto row = factory.make(std::move(slots));
  const auto setup = query<IRowSetup>(row);
  // In the first round the row holds x = 1 while 10 is stored. Storing a new height must leave the
  // 10 alone. Moving the row's own point to 11 then counts as a change by the client, so 11 is
  // stored. The second round does the same with 20 and 21 on the recycled row.
  for (const double x : {10, 20}) {
    moveStored(x);
    setValue(row, kHeight, static_cast<int32_t>(x));
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    EXPECT_EQ(storedX(), x);

    check(objectIn<IPoint>(valueOf(row, kShape))->PutCoords(x + 1, 0));
    EXPECT_EQ(row->Store(), S_OK) << lastError();
    EXPECT_EQ(storedX(), x + 1);

    // Releases the old values and must come before build, which overwrites the slots.
    check(setup->ClearValues());  // the row is recycled
    build(values, x + 1);
    factory.setUp(*setup, values);
  }
  // The row still holds x = 21. Moving by 5 must start from the stored 30 and give 35, not 26.
  moveStored(30);
  const auto set = create<ISet>(CLSID_Set);
  check(set->Add(row.get()));
  EXPECT_EQ(query<IFeatureEdit>(row)->MoveRowSet(set.get(), vectorOf(5, 0).get()), S_OK) << lastError();
  EXPECT_EQ(storedX(), 35);
}

TEST_F(BackEndTest, AnObjectIdMustBeAnInteger) {
  const auto row = getRow(trees_, 1);
  VARIANT& value = SlotAccess().of(*query<IRowSetup>(row))[0].value;
  // An empty value, as a row has before it gets an id. It is read as -1 and is no error.
  value = VARIANT{};
  EXPECT_EQ(ask(*row, &IRow::get_OID), -1);  // not set yet
  // The number is whole, but its type is a floating-point one. The type decides, so reading it
  // fails instead of converting 1.0 to 1.
  value.vt = VT_R8, value.dblVal = 1;
  int64_t id = 0;
  EXPECT_EQ(row->get_OID(&id), error::ValueTypeMismatch);
  EXPECT_THAT(lastError(), HasSubstr("no integer"));
}

TEST_F(BackEndTest, AStoreNoticesWhatAWorkspaceWithoutACountOfRollbacksHasTakenBack) {
  // The workspace offers no way to learn that something was rolled back, so the row has to find
  // out from the stored data when it is stored.
  const Without<IWorkspaceAtomicChanges> limited(workspace_);
  const auto session = query<IWorkspaceEdit>(workspace_);
  const auto row = getRow(trees_, 1);
  const auto store = [&](int32_t height) {
    setValue(row, kHeight, height);
    return row->Store();
  };
  check(session->StartEditing());
  // Each height is an operation of its own, so the undo below takes back 60 and leaves 50.
  for (const int32_t height : {50, 60}) {
    check(session->StartEditOperation());
    EXPECT_EQ(store(height), S_OK) << lastError();
    check(session->StopEditOperation());
  }
  check(session->UndoEditOperation());
  // The row object still believes that 60 is stored. Even without a new value, Store must report
  // this instead of succeeding.
  EXPECT_EQ(row->Store(), error::RowNotFound);
  // A new value must not cover it up either: 70 is refused, and 50 is what the session saves.
  EXPECT_EQ(store(70), error::RowNotFound);
  check(session->StopEditing(VARIANT_TRUE));
  EXPECT_EQ(heightsOf(trees_), (Heights{{1, 50}, {2, 2}}));
}

TEST_F(BackEndTest, ALoaderMayReuseItsGeometry) {
  const Without<IWorkspaceAtomicChanges> limited(workspace_);
  // Its writes read the shape and set the checksums to 0, so the rows below must keep their shapes
  // apart without that help.
  const RowWrite writing(trees_);
  const auto shape = point(0, 0);
  std::vector<Ref<IFeature>> rows;
  for (int i = 0; i < 3; ++i) {
    // Moves the one point that the earlier rows were given as well. Their stored shapes have to
    // stay as they were.
    check(query<IPoint>(shape)->PutCoords(i, 0));
    rows.push_back(query<IFeature>(ask(*trees_, &ITable::CreateRow)));
    check(rows.back()->putref_Shape(shape.get()));
    ASSERT_EQ(rows.back()->Store(), S_OK) << lastError();
  }
  // The shared point now lies at x = 2. Storing a height in the first row must not write that
  // position over its 0. The new rows have the ids 3, 4 and 5, hence i + 3.
  for (int i = 0; i < 3; ++i) {
    setValue(rows[i], kHeight, 5);
    EXPECT_EQ(rows[i]->Store(), S_OK) << lastError();
    EXPECT_EQ(pointsOf(objectIn<IGeometry>(valueOf(getRow(trees_, i + 3), kShape))), (Points{{double(i), 0}}));
  }
}

// --- Cursors -------------------------------------------------------------------------------------

// Its searches end with S_OK and null.
class LaxTable final : public Implements<LaxTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"LaxTable"};
  explicit LaxTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return produce(cursor, [&] {
      Ref<ICursor> inner;
      // A search that fails is reported as such; the lax ending concerns searches that were
      // opened.
      check(inner_->Search(filter, recycling, inner.out()));
      return make<LaxCursor, ICursor>(std::move(inner));
    });
  }

 private:
  class LaxCursor final : public Implements<LaxCursor, ReadingCursor> {
   public:
    static constexpr ClassInfo about{.name = u"LaxCursor"};
    // Asks the member, as the parameter has been moved from. This needs inner_ to be declared
    // before fields_.
    explicit LaxCursor(Ref<ICursor> inner) : inner_(std::move(inner)), fields_(ask(*inner_, &ICursor::get_Fields)) {}
    IFields* fields() const noexcept { return fields_.get(); }
    // Overriding NextRow below replaces the usual path to the rows, so this has none to give.
    Ref<IRow> nextRow() { return nullptr; }
    HRESULT NextRow(IRow** row) noexcept override {
      const HRESULT result = inner_->NextRow(row);
      // Hides the end of the rows: S_FALSE becomes S_OK, and the null row is the one sign left.
      // Failures pass unchanged.
      return result == S_FALSE ? S_OK : result;
    }

   private:
    const Ref<ICursor> inner_;
    const Ref<IFields> fields_;
  };
};

TEST_F(BackEndTest, ANullRowEndsASearch) {
  const auto lax = make<LaxTable, ITable>(trees_);
  const auto statistics = create<IDataStatistics>(CLSID_DataStatistics);
  check(statistics->put_Field(BString(u"Height")));
  // The statistics read the rows through the lax cursor. A reader that waits for S_FALSE would go
  // on with a null row.
  check(statistics->putref_Cursor(search(lax).get()));
  Ref<IComputedStatistics> computed;
  EXPECT_EQ(statistics->ComputeStatistics(computed.out()), S_OK) << lastError();
  // Two trees were read, and the null after them was not counted.
  EXPECT_EQ(ask(*computed, &IComputedStatistics::get_Count), 2);
}

// --- Copying -------------------------------------------------------------------------------------

TEST_F(BackEndTest, KeepsIdsOnlyThroughCursorsThatCan) {
  const auto copy = newTrees(workspace_, u"Copy");
  const auto cursor = openInsert(copy);
  // The cursor still inserts rows, but it cannot be asked to insert them with given ids.
  const Without<ICursorImpl> limited(cursor);
  const auto source = search(trees_);
  // Makes a pump from the fields of the source and returns its failure as a result. A new search
  // is opened for each call, so it starts at the first row.
  const auto pumpInto = [&](const Ref<IRowBuffer>& buffer) {
    RowPump pump(*fieldsOf(trees_), *cursor, *buffer, RowPump::Ids::New);
    return guard([&] { pump.pushAll(*search(trees_)); });
  };
  EXPECT_EQ(pumpInto(newBuffer(copy, {})), E_NOINTERFACE);
  EXPECT_THAT(lastError(), HasSubstr("ICursorImpl"));
  // The failure has to come before the first row is written, or the copy would be left half
  // filled.
  EXPECT_EQ(count(copy), 0);

  // Here the map is given outright. An entry is the index of the source field for the field at
  // that place, and -1 means none. The first entry maps the id, so keeping ids needs the missing
  // interface.
  RowPump keeping(FieldMap{0, kShape, -1, kHeight, kSpecies}, *cursor, *newBuffer(copy, {}), RowPump::Ids::Keep);
  EXPECT_EQ(guard([&] { keeping.pushAll(*search(trees_)); }), E_NOINTERFACE);
  EXPECT_THAT(lastError(), HasSubstr("ICursorImpl"));
  EXPECT_EQ(count(copy), 0);

  // The same, but with -1 for the id. There is no id to keep, so the plain cursor is enough
  // although Ids::Keep is asked for.
  RowPump pump(FieldMap{-1, kShape, -1, kHeight, kSpecies}, *cursor, *newBuffer(copy, {}), RowPump::Ids::Keep);
  pump.pushAll(*search(trees_));
  // Must precede the count, as inserted rows may still wait in the cursor.
  pump.flush();
  EXPECT_EQ(count(copy), 2);
}

TEST_F(BackEndTest, CopiesHaveTheIndexesOfATableWithoutSubtypes) {
  const auto source =
      newTable(workspace_, u"Numbers",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Number", vornFieldTypeInteger)}));
  check(source->AddIndex(sample::index(u"ByNumber", {u"Number"}, true).get()));
  // Withheld after the index is made. The copy has to carry over the index even though it cannot
  // ask this table about subtypes.
  const Without<IClassSubtypes> limited(source);
  EXPECT_EQ(convert(source, u"Copy"), S_OK) << lastError();
  // Stays negative if the copy has no such index.
  int32_t found = -1;
  check(ask(*openTable(workspace_, u"Copy"), &ITable::get_Indexes)->FindIndex(BString(u"ByNumber"), &found));
  EXPECT_GE(found, 0);
}

TEST_F(BackEndTest, CopiesHaveTheDomainsOfSubtypesWithoutIWorkspaceDomains) {
  const auto heights = newRange(u"Heights", 1, 5);
  addDomain(workspace_, heights);
  const auto source =
      newTable(workspace_, u"Shrubs",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Kind", vornFieldTypeInteger),
                          newField(u"Height", vornFieldTypeInteger)}));
  // The field that holds the subtype is named first, then subtype 1 is added, and only then can a
  // domain be tied to that subtype.
  check(query<IClassSubtypes>(source)->put_SubtypeFieldName(BString(u"Kind")));
  check(query<IClassSubtypes>(source)->AddSubtype(1, BString(u"Hedge")));
  check(query<IClassSubtypes>(source)->putref_Domain(1, BString(u"Height"), heights.get()));
  // Comes after the preparations, so that just the copying has to do without the interface.
  const Without<IWorkspaceDomains> limited(workspace_);
  EXPECT_EQ(convert(source, u"Copy"), S_OK) << lastError();
  Ref<IDomain> copied;
  // Asks for the domain of subtype 1, which is set on the subtype and not on the field itself.
  EXPECT_EQ(query<IClassSubtypes>(openTable(workspace_, u"Copy"))->get_Domain(1, BString(u"Height"), copied.out()),
            S_OK);
}

// A workspace whose tables begin with a key of their own and leave out blobs, that has no small integers, and that cuts
// the names of fields to ten characters. The second field with the same name ends in _1.
class Rearranging final : public OpenStubs<Overlay<IWorkspaceOpen>> {
 public:
  explicit Rearranging(const Ref<IWorkspace>& workspace) : Rearranging(workspace, query<IWorkspaceOpen>(workspace)) {}
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override { return inner_->OpenTable(name, table); }
  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extension, BSTR keyword,
                      ITable** table) noexcept override {
    return guard([&] {
      // Begins the list with a key under another name, so the fields of the new table are shifted
      // against the ones that were asked for.
      const auto own = newFields({newField(u"RowKey", vornFieldTypeOID)});
      for (const auto& given : elementsOf(Ref<IFields>(fields))) {
        // Changes a clone, so the caller's field definitions keep their names and types.
        const auto field = query<IFieldEdit>(cloneOf(given));
        const vornFieldType type = ask(*field, &IField::get_Type);
        // The given id field is dropped because RowKey takes its place. Blobs are dropped without
        // an error, so the caller must compare the fields of the new table to notice.
        if (type == vornFieldTypeOID || type == vornFieldTypeBlob) continue;
        if (type == vornFieldTypeSmallInteger) check(field->put_Type(vornFieldTypeInteger));
        std::u16string shortName = ask(*field, &IField::get_Name).str().substr(0, 10);
        int32_t taken = -1;
        check(own->FindField(BString(shortName), &taken));
        // Population2020 is cut to Population. If a field Population follows, its name is taken,
        // and the last two of its ten characters are replaced, which gives Populati_1. A name that
        // clashes must have at least two characters.
        if (taken >= 0) shortName.replace(shortName.size() - 2, 2, u"_1");
        check(field->put_Name(BString(shortName)));
        check(query<IFieldsEdit>(own)->AddField(field.get()));
      }
      return inner_->CreateTable(name, own.get(), clsid, extension, keyword, table);
    });
  }

 private:
  Rearranging(const Ref<IWorkspace>& workspace, Ref<IWorkspaceOpen> inner)
      : OpenStubs(workspace), inner_(std::move(inner)) {}
  const Ref<IWorkspaceOpen> inner_;
};

TEST_F(BackEndTest, CopiedValuesArriveInTheirFieldsWhereverTheTableHasThem) {
  // The names are chosen to collide when cut, with the longer one first, and the id is the last
  // field instead of the first.
  const auto towns = newTable(
      workspace_, u"Towns",
      newFields({newField(u"Population2020", vornFieldTypeInteger), newField(u"Population", vornFieldTypeInteger),
                 newField(u"Name", vornFieldTypeString, 20), newField(u"OBJECTID", vornFieldTypeOID)}));
  insert(towns, {1000, 1, u"Ayton", {}});
  const Rearranging limited(workspace_);
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  check(records->SetSourceTable(towns.get(), nullptr));
  Ref<ITable> saved, copied;
  int32_t count = 0;
  // The first of four ways to copy. The next is CopyToTable, and the two calls of convert name the
  // fields in other orders, one with the id and one without it.
  EXPECT_EQ(query<IRecordSet2>(records)->SaveAsTable(workspace_.get(), BString(u"Saved"), saved.out()), S_OK)
      << lastError();
  EXPECT_EQ(query<IRecordSetInitImpl>(records)->CopyToTable(VARIANT_FALSE, 0, workspace_.get(), BString(u"Moved"),
                                                            nullptr, copied.out(), &count),
            S_OK)
      << lastError();
  EXPECT_EQ(convert(towns, u"Whole", u"OBJECTID,Population2020,Population,Name"), S_OK) << lastError();
  EXPECT_EQ(convert(towns, u"Part", u"Name,Population2020,Population"), S_OK) << lastError();
  const std::vector<Ref<ITable>> copies{saved, copied, openTable(workspace_, u"Whole"), openTable(workspace_, u"Part")};
  for (const auto& table : copies) {
    const auto row = getRow(table, 1);
    // The value 1 belongs to Population, which was renamed, while the new field called Population
    // holds the 1000 of Population2020. Matching by name alone would swap or lose them.
    EXPECT_EQ(valueOf(row, indexOf(table, u"Populati_1")).lVal, 1);
    EXPECT_EQ(valueOf(row, indexOf(table, u"Population")).lVal, 1000);
    EXPECT_EQ(view(valueOf(row, indexOf(table, u"Name")).bstrVal), u"Ayton");
  }
  check(towns->AddField(newField(u"Picture", vornFieldTypeBlob).get()));
  // The new table has no place for the picture. The copy must fail and name the field instead of
  // dropping its values silently.
  EXPECT_EQ(convert(towns, u"Incomplete"), error::FieldNotFound);
  EXPECT_THAT(lastError(), HasSubstr("Picture"));
  Ref<ITable> incomplete;
  // The table had been created by then, so the failed copy has to remove it.
  EXPECT_EQ(query<IWorkspaceOpen>(workspace_)->OpenTable(BString(u"Incomplete"), incomplete.out()),
            error::TableNotFound);
}

TEST_F(BackEndTest, TablesThatAreCreatedWithoutTheNeededFieldsAreNotLeftBehind) {
  // The delta table and the table of selections come out without the fields that the library asked
  // for.
  const Rearranging limited(workspace_);
  // This and the next line take away atomic changes and transactions, so the library cannot roll
  // back the creation and must delete the table itself.
  const Without<IWorkspaceAtomicChanges> nonAtomic(workspace_);
  const Without<ITransactions> nonTransacted(workspace_);
  const auto expectNoTable = [&](const char16_t* name) {
    // Read first, because the attempt to open the table below may replace the description of the
    // error.
    EXPECT_THAT(lastError(), HasSubstr("with other fields"));
    Ref<ITable> left;
    EXPECT_EQ(query<IWorkspaceOpen>(workspace_)->OpenTable(BString(name), left.out()), error::TableNotFound);
  };
  const auto edited = tableOf(newSession(trees_));
  // The second attempt must fail in the same way. A table left by the first would change the
  // error.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(edited->Insert(VARIANT_FALSE, Ref<ICursor>().out()), error::NotSupported);
    expectNoTable(u"Trees_DELTA");
  }
  // A selection stores its ids in a table too, and gives up for the same reason.
  EXPECT_TRUE(failed(create<ISelectionSetImpl>(CLSID_Selection)
                         ->Init(trees_.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr)));
  expectNoTable(u"Selections");
}

TEST_F(BackEndTest, RenamedFieldsAreFoundBesideThoseOfAnotherType) {
  // The two population fields differ in type, integer and double, which is what tells them apart
  // after the renaming.
  const auto towns = newTable(
      workspace_, u"Towns",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Mayor", vornFieldTypeSmallInteger),
                 newField(u"Population2020", vornFieldTypeInteger), newField(u"Population", vornFieldTypeDouble)}));
  insert(towns, {{}, 7, 1000, 0.5});
  const Rearranging limited(workspace_);
  // Population2020 gets the name of the other, which has another type.
  EXPECT_EQ(convert(towns, u"Shortened", u"Population2020,Population"), S_OK) << lastError();
  const auto shortened = openTable(workspace_, u"Shortened");
  const auto town = getRow(shortened, 1);
  // The source also has a field Population, a double with 0.5. The integer 1000 must still arrive
  // here, and the 0.5 in Populati_1.
  EXPECT_EQ(valueOf(town, indexOf(shortened, u"Population")).lVal, 1000);
  EXPECT_EQ(valueOf(town, indexOf(shortened, u"Populati_1")).dblVal, 0.5);
  // Mayor gets another type.
  EXPECT_EQ(convert(towns, u"Widened", u"Mayor,Population2020"), S_OK) << lastError();
  const auto widened = openTable(workspace_, u"Widened");
  // Read as lVal, since the small integer has become an integer in the copy. The type differs
  // here, so the name has to identify the field.
  EXPECT_EQ(valueOf(getRow(widened, 1), indexOf(widened, u"Mayor")).lVal, 7);
  EXPECT_EQ(valueOf(getRow(widened, 1), indexOf(widened, u"Population")).lVal, 1000);
}

// --- Descriptions of failures --------------------------------------------------------------------

TEST_F(BackEndTest, FailuresNameTheMissingInterface) {
  const Without<IClassSubtypes> limited(trees_);
  const auto validator = create<IValidationImpl>(CLSID_ObjectClassValidator);
  // Init needs the subtypes of the table and must fail at once. The text is checked as well,
  // because the code alone would not say which interface is missing.
  EXPECT_EQ(validator->Init(workspace_.get(), trees_.get(), 1), E_NOINTERFACE);
  EXPECT_THAT(lastError(), HasSubstr("Interface not supported [IClassSubtypes]"));
}

// Its rows cannot be read any more.
class LostTable final : public Implements<LostTable, Extends<WrappedTable>> {
 public:
  static constexpr ClassInfo about{.name = u"LostTable"};
  explicit LostTable(const Ref<ITable>& table) : Implements(table, Wrapping()) {}
  // Reading by id fails, for one row and for several. Other calls go to the wrapped table, so an
  // edit gets as far as reading its rows again.
  HRESULT GetRow(int64_t, IRow**) noexcept override { return fail(); }
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor**) noexcept override { return fail(); }

 private:
  // Sets a description along with the code, so that the test can tell whether this text reaches
  // the client.
  static HRESULT fail() noexcept { return refuse<ITable>(error::DatabaseError, u"The server was stopped."); }
};

TEST_F(BackEndTest, AnEditThatCannotReadItsRowsAgainSaysWhy) {
  const auto table = make<LostTable, ITable>(trees_);
  // The rows are built by hand and belong to the lost table, which could not deliver them itself.
  RowFactory factory(*table,
                     {.rowClass = CLSID_Feature, .fields = fieldsOf(trees_), .oidField = kOid, .shapeField = kShape});
  const auto rows = create<ISet>(CLSID_Set);
  for (const int32_t id : {1, 2}) {  // a single row is read in another way than several
    RowSlots slots(5);
    slots.get()[kOid].value = Variant(id).detach();
    slots.get()[kShape].value = Variant(point(id, 0)).detach();
    const auto row = factory.make(std::move(slots));
    // The set is shared by both rounds. It holds one row in the first and two in the second, which
    // leads to GetRow and then to GetRows.
    check(rows->Add(row.get()));
    EXPECT_EQ(query<IFeatureEdit>(row)->MoveRowSet(rows.get(), vectorOf(5, 0).get()), error::DatabaseError);
    EXPECT_THAT(lastError(), HasSubstr("The server was stopped."));
  }
}

TEST_F(BackEndTest, ARefusedIndexIsNotReportedAsAMissingTable) {
  // The table for the selection can be created, but its index is refused.
  const Unindexed limited(workspace_);
  const auto selection = create<ISelectionSetImpl>(CLSID_Selection);
  EXPECT_NE(selection->Init(trees_.get(), nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr), S_OK);
  // Kept in a variable so that both checks look at the same text.
  const std::string text = lastError();
  EXPECT_THAT(text, HasSubstr("The operation is not supported"));
  // Naming that table would send the reader after a missing table, while the cause is the refused
  // index.
  EXPECT_THAT(text, Not(HasSubstr("SelectedObjects")));
}

}  // namespace
}  // namespace vorn::stored

// Edit sessions: saving, discarding, undo and events.
#include <functional>

#include <vorn/events.h>

#include "geometry/shapes.h"
#include "platform/component.h"
#include "storage/file_kinds.h"
#include "storage/rows.h"
#include "support/failing_memory.h"

namespace vorn {
namespace {

using namespace stored;

// Appends a short token for each event to one string, so a test can check the order of a whole
// session with a single comparison. The sink then runs react inside the same call, which lets a
// test act while the workspace is still in the middle of notifying.
class EditListener final : public Implements<EditListener, IWorkspaceEditEvents> {
 public:
  static constexpr ClassInfo about{.name = u"EditListener"};
  HRESULT OnStartEditing(VARIANT_BOOL) noexcept override { return note("start "); }
  HRESULT OnStopEditing(VARIANT_BOOL save) noexcept override { return note(save ? "saved " : "given up "); }
  HRESULT OnStartEditOperation() noexcept override { return note("("); }
  HRESULT OnStopEditOperation() noexcept override { return note(") "); }
  HRESULT OnAbortEditOperation() noexcept override { return note("aborted) "); }
  HRESULT OnUndoEditOperation() noexcept override { return note("undone "); }
  HRESULT OnRedoEditOperation() noexcept override { return note("redone "); }
  std::string received;
  // Starts as a lambda that does nothing because note() calls it unconditionally; an empty
  // std::function would throw there, and an exception leaving a noexcept method ends the process.
  std::function<void()> react = [] {};  // to each event

 private:
  HRESULT note(const char* what) noexcept {
    received += what;
    react();
    return S_OK;
  }
};

class EditingTest : public EachKindTest {};

TEST_P(EditingTest, OperationsAreUndoneAndSessionsSavedOrDiscarded) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto notes = newTable(workspace, u"Notes",
                              newFields({newField(u"ID", vornFieldTypeOID), newField(u"Text", vornFieldTypeString)}));
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto transactions = query<ITransactions>(workspace);
  const auto listener = Ref<EditListener>::adopt(new EditListener);
  Ref<IConnectionPoint> events;
  uint32_t cookie = 0;
  EXPECT_EQ(query<IConnectionPointContainer>(workspace)->FindConnectionPoint(IWorkspaceEditEvents::iid, events.out()),
            S_OK);
  EXPECT_EQ(events->Advise(static_cast<IWorkspaceEditEvents*>(listener.get()), &cookie), S_OK);
  // Inserts one row in an operation of its own, which adds "() " to the listener's log.
  const auto operate = [&](const char16_t* text) {
    EXPECT_EQ(edit->StartEditOperation(), S_OK) << lastError();
    insert(notes, {{}, text});
    EXPECT_EQ(edit->StopEditOperation(), S_OK);
  };

  // Written before any session, so no later undo or discard may remove this row.
  insert(notes, {{}, u"before"});
  EXPECT_EQ(edit->StartEditOperation(), E_UNEXPECTED);
  EXPECT_EQ(edit->StartEditing(), S_OK);
  EXPECT_EQ(transactions->StartTransaction(), S_FALSE);
  EXPECT_EQ(transactions->CommitTransaction(), E_UNEXPECTED) << "the edit session owns the transaction";
  operate(u"a");
  operate(u"b");
  // Added outside an operation, yet the undo below takes it back together with the operation
  // before it: the field goes and so does row b, leaving "before" and "a", the 2 rows counted
  // further down.
  EXPECT_EQ(notes->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK);
  EXPECT_EQ(edit->UndoEditOperation(), S_OK);
  EXPECT_FALSE(fieldOf(notes, u"More"));
  EXPECT_EQ(edit->StartEditOperation(), S_OK);
  EXPECT_EQ(notes->DeleteSearchedRows(nullptr), S_OK);
  // The refusal must leave both the session and the operation open, or the abort that follows
  // could not bring back the deleted rows.
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), E_UNEXPECTED) << "an operation is open";
  EXPECT_EQ(edit->AbortEditOperation(), S_OK);
  EXPECT_EQ(count(notes), 2);

  // A row from a recycling cursor cannot be stored during an edit session.
  const Variant changed(u"changed");
  const auto recycled = next(search(notes));
  EXPECT_EQ(recycled->put_Value(1, &changed), S_OK);
  EXPECT_EQ(recycled->Store(), error::RecycledRow);
  // This change goes through an update cursor and succeeds outside an operation. It is the only
  // one to reach the table, hence the single 'changed' row counted at the end.
  const auto rows = update(notes, where(u"Text = 'a'"));
  const auto row = next(rows);
  EXPECT_EQ(row->put_Value(1, &changed), S_OK);
  EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();

  EXPECT_EQ(edit->StartEditing(), S_OK);
  operate(u"c");
  EXPECT_EQ(edit->UndoEditOperation(), S_OK);
  EXPECT_EQ(edit->UndoEditOperation(), S_FALSE) << "saved edits cannot be undone";
  // A completed operation is still part of the session, so giving up the session drops d as well
  // and the count stays at 2.
  operate(u"d");
  EXPECT_EQ(edit->StopEditing(VARIANT_FALSE), S_OK);
  EXPECT_EQ(count(notes), 2);
  EXPECT_EQ(count(notes, where(u"Text = 'changed'")), 1);
  // S_OK instead of the earlier S_FALSE shows that the ended session has let go of the
  // transaction.
  EXPECT_EQ(transactions->StartTransaction(), S_OK);
  EXPECT_EQ(transactions->CommitTransaction(), S_OK);
  // Calls that were refused or had nothing to undo leave no token: the operation before the
  // session, the save with an operation open and the second undo are all absent.
  EXPECT_EQ(listener->received, "start () () undone (aborted) saved start () undone () given up ");
  EXPECT_EQ(events->Unadvise(cookie), S_OK);
}

// Only the address sanitizer notices if the workspace is used after its end.
TEST_P(EditingTest, ASinkMayReleaseTheWorkspaceWhoseEditsAreRolledBack) {
  // The first pass aborts an open operation, the second undoes a finished one.
  for (const bool isUndone : {false, true}) {
    const Folder folder;
    const auto listener = Ref<EditListener>::adopt(new EditListener);
    auto edit = query<IWorkspaceEdit>(newWorkspace(folder.file()));
    check(edit->StartEditing());
    check(edit->StartEditOperation());
    if (isUndone) check(edit->StopEditOperation());
    Ref<IConnectionPoint> events;
    uint32_t cookie = 0;
    check(query<IConnectionPointContainer>(edit)->FindConnectionPoint(IWorkspaceEditEvents::iid, events.out()));
    check(events->Advise(static_cast<IWorkspaceEditEvents*>(listener.get()), &cookie));
    // The sink clears edit during the call, so the call needs a pointer of its own. It holds no
    // reference, as one would keep the workspace alive and defeat the test.
    IWorkspaceEdit* const last = edit.get();
    listener->react = [&] { edit = nullptr; };
    EXPECT_EQ(isUndone ? last->UndoEditOperation() : last->AbortEditOperation(), S_OK);
    EXPECT_FALSE(edit);
    EXPECT_EQ(events->Unadvise(cookie), S_OK);
  }
}

TEST_P(EditingTest, RunningOutOfMemoryNeverLeavesHalfAChange) {
  const Folder folder;
  {
    // A statement about a spatial index runs others while SQLite prepares it, and these can roll the session back, too.
    const auto notes =
        newTable(newWorkspace(folder.file()), u"Notes",
                 newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)}));
    for (int i = 0; i < 20; ++i) insert(notes, {{}, point(i, i)});
  }
  HRESULT result = E_FAIL;
  // Each pass allows one allocation more, so the delete fails at a later point each time until it
  // finally succeeds.
  for (int32_t allowed = 0; result != S_OK; ++allowed) {
    const auto workspace = openWorkspace(folder.file());  // a new connection, which has no statements prepared
    const auto notes = openTable(workspace, u"Notes");
    const auto edit = query<IWorkspaceEdit>(workspace);
    ASSERT_EQ(edit->StartEditing(), S_OK) << lastError();
    ASSERT_EQ(edit->StartEditOperation(), S_OK) << lastError();
    // The temporary lives until the end of this full expression, so memory is limited for the
    // delete alone and is back to normal for the count and the abort.
    result = (FailingDatabaseMemory(allowed), notes->DeleteSearchedRows(nullptr));
    ASSERT_TRUE(allowed > 0 || failed(result)) << "no allocation was refused";
    // Either all 20 rows are gone or none is.
    ASSERT_EQ(count(notes), result == S_OK ? 0 : 20) << allowed;
    // When this succeeds the 20 rows are back, even after a successful delete. When it fails,
    // ending the session has to report the same error.
    const HRESULT aborted = edit->AbortEditOperation();
    ASSERT_EQ(edit->StopEditing(VARIANT_TRUE), aborted) << "the session can only be saved if SQLite has kept it";
  }
}

TEST_P(EditingTest, ClosingTheWorkspaceDiscardsUnsavedEdits) {
  const Folder folder;
  {
    const auto workspace = newWorkspace(folder.file());
    const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
    EXPECT_EQ(query<IWorkspaceEdit>(workspace)->StartEditing(), S_OK);
    EXPECT_EQ(query<IWorkspaceEdit>(workspace)->StartEditOperation(), S_OK);
    // The cursor and the buffer are temporaries, gone after this statement, so neither outlives
    // the workspace at the end of the block.
    EXPECT_EQ(openInsert(notes)->InsertRow(newBuffer(notes, {u"lost"}).get(), nullptr), S_OK);
  }
  EXPECT_EQ(count(openTable(openWorkspace(folder.file()), u"Notes")), 0);
}

TEST_P(EditingTest, ASinkMayOpenTheFileOfAWorkspaceThatIsBeingClosed) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    const Folder folder;
    const auto listener = Ref<EditListener>::adopt(new EditListener);
    // Declared outside the block so that the workspace opened by the sink outlives the one being
    // closed.
    Ref<IWorkspace> opened;
    {
      const auto workspace = newWorkspace(folder.file(), kind);
      newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
      Ref<IConnectionPoint> events;
      uint32_t cookie = 0;
      check(query<IConnectionPointContainer>(workspace)->FindConnectionPoint(IWorkspaceEditEvents::iid, events.out()));
      check(events->Advise(static_cast<IWorkspaceEditEvents*>(listener.get()), &cookie));
      check(query<IWorkspaceEdit>(workspace)->StartEditing());
      // Set after StartEditing so that the start event does not trigger it. The sink stays
      // advised, and the next event comes when the block ends and the workspace is released with
      // its session open.
      listener->react = [&] { opened = openWorkspace(folder.file(), kind); };
    }
    // Also proves that closing sent an event at all, since nothing else sets opened.
    ASSERT_TRUE(opened);
    EXPECT_EQ(count(openTable(opened, u"Notes")), 0);
  }
}

INSTANTIATE_FOR_EACH_KIND(EditingTest);

}  // namespace
}  // namespace vorn

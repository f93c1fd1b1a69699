/*
 * Runs an edit session as one transaction that holds a list of operations, each with its own undo
 * log. The state goes from Closed to Editing and, for the length of an operation, to InOperation;
 * each method checks it before acting. Stopping an operation keeps its log for a later undo, while
 * aborting or undoing replays the newest log and drops it. Ending the session hands the logs over
 * to the transaction, which is then committed or aborted as a whole.
 */
#include "storage/workspace/workspace_edit_session.h"

#include <exception>

#include "storage/workspace/workspace.h"

namespace vorn::storage {

void WorkspaceEditSession::requireNoEditSession() const { requireEditState(state_, State::Closed); }

void WorkspaceEditSession::require(State expected) {
  workspace().requireNoAtomicChange();
  requireEditState(state_, expected);
}

HRESULT WorkspaceEditSession::StartEditing() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    requireNoEditSession();
    if (!connection().startTransaction()) throw Failure(E_UNEXPECTED, u"A transaction is open.");
    recorder_.emplace(connection());
    state_ = State::Editing;
    workspace().fire(&IWorkspaceEditEvents::OnStartEditing, VARIANT_TRUE);
  });
}

HRESULT WorkspaceEditSession::StopEditing(VARIANT_BOOL saveEdits) noexcept {
  return attempt<IWorkspaceEdit>([&] {
    workspace().requireNoAtomicChange();
    // Discarding may interrupt an operation, but saving may not: with the state InOperation,
    // VARIANT_FALSE skips the check below and VARIANT_TRUE throws.
    const bool discardsOpenOperation = !saveEdits && state_ == State::InOperation;
    if (!discardsOpenOperation) require(State::Editing);
    state_ = State::Closed;
    // The logs were made with the recorder, so they go before it is reset.
    for (; !operations_.empty(); operations_.pop_back()) operations_.back()->log.leaveToTransaction();
    recorder_.reset();
    undoneRows_ = nullptr;
    // The session is over even if the commit fails, so the failure is reported after the sinks are notified.
    std::exception_ptr failure;
    try {
      saveEdits ? connection().commitTransaction() : connection().abortTransaction();
    } catch (...) {
      failure = std::current_exception();
    }
    workspace().updateTables();
    workspace().fire(&IWorkspaceEditEvents::OnStopEditing, saveEdits);
    if (failure) std::rethrow_exception(failure);
  });
}

HRESULT WorkspaceEditSession::StartEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::Editing);
    // The previous log is settled before a new one starts. It resumes if the new operation cannot
    // be created, or once that operation has been undone.
    if (!operations_.empty()) operations_.back()->log.settle();
    try {
      // Stores the number of renames so far, which UndoEditOperation compares to find out whether
      // tables were renamed since.
      operations_.push_back(std::make_unique<Operation>(*recorder_, connection().history().renames()));
    } catch (...) {
      resumeLastOperation();
      throw;
    }
    undoneRows_ = nullptr;
    state_ = State::InOperation;
    workspace().fire(&IWorkspaceEditEvents::OnStartEditOperation);
  });
}

HRESULT WorkspaceEditSession::StopEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&]() -> HRESULT {
    require(State::InOperation);
    // If a failure has rolled back the transaction, there is nothing to keep. The state is still
    // InOperation, as AbortEditOperation demands, and that call returns the cause of the rollback
    // to the caller.
    if (connection().wasRolledBack()) return AbortEditOperation();
    state_ = State::Editing;
    workspace().fire(&IWorkspaceEditEvents::OnStopEditOperation);
    return S_OK;
  });
}

void WorkspaceEditSession::requireNotRolledBack() {
  if (connection().wasRolledBack())
    throw Failure(connection().causeOfRollback(), u"The edit session was rolled back after an earlier failure.");
}

void WorkspaceEditSession::undoLastOperation() {
  // The log must undo before it is removed, and only then may the one below it resume.
  operations_.back()->log.undo();
  operations_.pop_back();
  resumeLastOperation();
  workspace().updateTables();
}

HRESULT WorkspaceEditSession::AbortEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    require(State::InOperation);
    const Ref<IWorkspace> kept(&workspace());  // a sink may release the last reference
    state_ = State::Editing;
    undoLastOperation();
    workspace().fire(&IWorkspaceEditEvents::OnAbortEditOperation);
    // Comes last, so sinks learn that the operation is over even when the call reports a failure.
    requireNotRolledBack();
  });
}

HRESULT WorkspaceEditSession::UndoEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&]() -> HRESULT {
    require(State::Editing);
    if (operations_.empty()) return S_FALSE;
    const Ref<IWorkspace> kept(&workspace());  // a sink may release the last reference
    const Operation& last = *operations_.back();
    // Fetched before undoLastOperation destroys the log. If the count of renames was 4 when the
    // operation started and is 5 now, the result is null.
    const auto undone = last.renamesBefore == connection().history().renames() ? last.log.writtenRows() : nullptr;
    undoLastOperation();
    // Set before the event is fired, so that sinks can already read the affected rows.
    undoneRows_ = undone;
    workspace().fire(&IWorkspaceEditEvents::OnUndoEditOperation);
    requireNotRolledBack();
    return S_OK;
  });
}

}  // namespace vorn::storage

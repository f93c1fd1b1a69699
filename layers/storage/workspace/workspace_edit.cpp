// Transactions, and the edit sessions that are built on them.
#include <utility>

#include "storage/workspace/workspace.h"

namespace vorn::storage {

// --- Transactions ----------------------------------------------------------------------------------

HRESULT Workspace::StartTransaction() noexcept {
  // S_FALSE tells the caller that a transaction was already open, and that this call has not
  // started one.
  return attempt<ITransactions>([&] { return connection_.startTransaction() ? S_OK : S_FALSE; });
}
HRESULT Workspace::CommitTransaction() noexcept {
  return attempt<ITransactions>([&] {
    // StopEditing uses the connection directly, so this check does not stop a session from ending
    // its own transaction.
    requireNoSession();
    try {
      connection_.commitTransaction();
    } catch (...) {
      updateTables();  // it was undone
      throw;
    }
  });
}
HRESULT Workspace::AbortTransaction() noexcept {
  return attempt<ITransactions>([&] {
    requireNoSession();
    connection_.abortTransaction();
    updateTables();
  });
}

HRESULT Workspace::BeginSetEdit(ISet*, VARIANT_BOOL* started) noexcept {
  if (!started) return E_POINTER;
  *started = VARIANT_FALSE;
  // A nested call succeeds but reports that it started nothing. Only the caller that received
  // VARIANT_TRUE may call EndSetEdit, or the outer set edit would end early.
  if (setEdit_ != SetEdit::None) return S_OK;
  return attempt<IWorkspaceSetEdit>([&] {
    // Remembers who owns the transaction. If none was open, the value is WithTransaction and
    // EndSetEdit commits. If one was open, for example that of an edit session, the value is
    // OfTransaction and EndSetEdit leaves it to its owner.
    setEdit_ = connection_.startTransaction() ? SetEdit::WithTransaction : SetEdit::OfTransaction;
    *started = VARIANT_TRUE;
  });
}
HRESULT Workspace::EndSetEdit() noexcept {
  // Cleared before the commit, so a commit that fails does not leave a set edit open.
  const SetEdit ended = std::exchange(setEdit_, SetEdit::None);
  if (ended == SetEdit::None) return refuse<IWorkspaceSetEdit>(E_UNEXPECTED, u"No set edit is open.");
  return ended == SetEdit::WithTransaction ? CommitTransaction() : S_OK;
}

// --- Edit sessions -----------------------------------------------------------------------------------

// A session is a transaction, so its own end decides.
void Workspace::requireNoSession() const {
  if (isBeingEdited_) throw Failure(E_UNEXPECTED, u"An edit session is open.");
}

// Both values of the argument demand a session; true also demands an open operation, and false
// demands that none is open.
void Workspace::requireOperation(bool open) const {
  if (!isBeingEdited_) throw Failure(E_UNEXPECTED, u"No edit session is open.");
  if (inOperation_ != open)
    throw Failure(E_UNEXPECTED, open ? u"No edit operation is open." : u"An edit operation is open.");
}

HRESULT Workspace::StartEditing() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    requireNoSession();
    if (!connection_.startTransaction()) throw Failure(E_UNEXPECTED, u"A transaction is open.");
    isBeingEdited_ = true;
    fire(&IWorkspaceEditEvents::OnStartEditing, VARIANT_TRUE);
  });
}

HRESULT Workspace::StopEditing(VARIANT_BOOL saveEdits) noexcept {
  return attempt<IWorkspaceEdit>([&] {
    // Saving is refused during an operation, but discarding is allowed. With saveEdits false and
    // an operation open, the check is skipped; with none open it still runs, and throws if there
    // is no session.
    if (saveEdits || !inOperation_) requireOperation(false);
    isBeingEdited_ = inOperation_ = false;
    // Newest first, because the savepoints are nested. Without leaveToTransaction, destroying each
    // change would roll back edits that are about to be saved.
    for (; !operations_.empty(); operations_.pop_back()) operations_.back()->leaveToTransaction();
    // A failure is held back as a result code, so that tables are updated and sinks notified
    // before check reports it.
    const HRESULT ended = guard([&] { saveEdits ? connection_.commitTransaction() : connection_.abortTransaction(); });
    updateTables();
    fire(&IWorkspaceEditEvents::OnStopEditing, saveEdits);
    check(ended);
  });
}

HRESULT Workspace::StartEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    requireOperation(false);
    // The change stays on the list, uncommitted, after the operation stops. That is what lets
    // UndoEditOperation roll it back later.
    operations_.push_back(std::make_unique<Connection::Change>(connection_));
    inOperation_ = true;
    fire(&IWorkspaceEditEvents::OnStartEditOperation);
  });
}

HRESULT Workspace::StopEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    requireOperation(true);
    inOperation_ = false;
    fire(&IWorkspaceEditEvents::OnStopEditOperation);
  });
}

// Destroying the newest change rolls it back. The list must not be empty.
void Workspace::undoLast() {
  operations_.pop_back();
  updateTables();
}

HRESULT Workspace::AbortEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&] {
    requireOperation(true);
    inOperation_ = false;
    undoLast();
    fire(&IWorkspaceEditEvents::OnAbortEditOperation);
  });
}

HRESULT Workspace::UndoEditOperation() noexcept {
  return attempt<IWorkspaceEdit>([&]() -> HRESULT {
    requireOperation(false);
    // Nothing to undo is not a failure.
    if (operations_.empty()) return S_FALSE;
    undoLast();
    fire(&IWorkspaceEditEvents::OnUndoEditOperation);
    return S_OK;
  });
}

}  // namespace vorn::storage

/*
 * Passes clients' transaction calls on to the connection and keeps the workspace in step with the
 * result. Committing and aborting both demand first that no edit session and no atomic change is
 * open. Whatever was rolled back, by an abort or by a failed commit, ends in the same cleanup of
 * operations and tables.
 */
#include "storage/workspace/workspace_transactions.h"

#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceTransactions::get_InTransaction(VARIANT_BOOL* in) noexcept {
  return answer(in, connection().inTransaction());
}

HRESULT WorkspaceTransactions::StartTransaction() noexcept {
  return attempt<ITransactions>([&]() -> HRESULT {
    // S_FALSE still counts as success, but the workspace is not notified.
    if (!connection().startTransaction()) return S_FALSE;
    workspace().onTransactionStarted();
    return S_OK;
  });
}

void WorkspaceTransactions::onRolledBack() noexcept {
  workspace().forgetRolledBackOperations();
  workspace().updateTables();
}

HRESULT WorkspaceTransactions::CommitTransaction() noexcept {
  return attempt<ITransactions>([&] {
    workspace().requireNoEditSession();
    workspace().requireNoAtomicChange();
    // A commit can fail with or without a rollback. If the count goes from 4 to 5, the cleanup
    // runs before the error is passed on; if it stays at 4, the workspace keeps its operations.
    const uint64_t rollbacks = connection().history().reversals();
    try {
      connection().commitTransaction();
    } catch (...) {
      if (connection().history().reversals() != rollbacks) onRolledBack();
      throw;
    }
  });
}

HRESULT WorkspaceTransactions::AbortTransaction() noexcept {
  return attempt<ITransactions>([&] {
    workspace().requireNoEditSession();
    workspace().requireNoAtomicChange();
    connection().abortTransaction();
    onRolledBack();
  });
}

}  // namespace vorn::storage

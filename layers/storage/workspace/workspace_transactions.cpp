#include "storage/workspace/workspace_transactions.h"

#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceTransactions::get_InTransaction(VARIANT_BOOL* in) noexcept {
  return answer(in, connection().inTransaction());
}

HRESULT WorkspaceTransactions::StartTransaction() noexcept {
  return attempt<ITransactions>([&] { return connection().startTransaction() ? S_OK : S_FALSE; });
}

HRESULT WorkspaceTransactions::CommitTransaction() noexcept {
  return attempt<ITransactions>([&] {
    workspace().requireNoEditSession();
    workspace().requireNoAtomicChange();
    try {
      connection().commitTransaction();
    } catch (...) {
      workspace().updateTables();  // a failed commit rolls back
      throw;
    }
  });
}

HRESULT WorkspaceTransactions::AbortTransaction() noexcept {
  return attempt<ITransactions>([&] {
    workspace().requireNoEditSession();
    workspace().requireNoAtomicChange();
    connection().abortTransaction();
    workspace().updateTables();
  });
}

}  // namespace vorn::storage

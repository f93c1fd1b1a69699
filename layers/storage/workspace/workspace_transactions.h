// Clients' transactions. The Connection holds the transaction state.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceTransactions : public WorkspaceEntry<WorkspaceTransactions, ITransactions> {
 public:
  HRESULT get_InTransaction(VARIANT_BOOL* in) noexcept override;
  HRESULT StartTransaction() noexcept override;
  HRESULT CommitTransaction() noexcept override;
  HRESULT AbortTransaction() noexcept override;

 private:
  void onRolledBack() noexcept;
};

}  // namespace vorn::storage

// Lets the library's own classes group writes in a Connection::Change.
#pragma once

#include <memory>
#include <vector>

#include <vorn/atomic_changes.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceAtomicChanges : public WorkspaceEntry<WorkspaceAtomicChanges, IWorkspaceAtomicChanges> {
 public:
  // Throws E_UNEXPECTED while a change is open. Savepoints must end in reverse order, but an event sink that runs
  // during a change could try to end the transaction or edit operation around it.
  void requireNoAtomicChange() const;
  // Rolls back the changes that were left open.
  void endAtomicChanges() noexcept;

  HRESULT BeginChange() noexcept override;
  HRESULT CommitChange() noexcept override;
  HRESULT RollBackChange() noexcept override;
  HRESULT get_Rollbacks(uint64_t* count) noexcept override;
  HRESULT get_IsChanging(VARIANT_BOOL* isChanging) noexcept override;

 private:
  std::vector<std::unique_ptr<Connection::Change>> changes_;  // the innermost is last
};

}  // namespace vorn::storage

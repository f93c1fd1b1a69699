// Set edits, which group the edits of several rows into one transaction. They do not nest.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceSetEdit : public WorkspaceEntry<WorkspaceSetEdit, IWorkspaceSetEdit> {
 public:
  HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT EndSetEdit() noexcept override;

 private:
  enum class State : uint8_t {
    Closed,
    JoinedTransaction,  // a transaction was already open, and EndSetEdit leaves it open
    OwnsTransaction,    // BeginSetEdit started the transaction, and EndSetEdit commits it
  };
  State state_ = State::Closed;
};

}  // namespace vorn::storage

// The capabilities and limits that a workspace reports.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceProperties : public WorkspaceEntry<WorkspaceProperties, IWorkspaceProperties> {
 public:
  HRESULT GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept override;
};

}  // namespace vorn::storage

// Reports the name under which the workspace would store a table or field.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceNameRules : public WorkspaceEntry<WorkspaceNameRules, IWorkspaceNameRules> {
 public:
  HRESULT ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept override;
};

}  // namespace vorn::storage

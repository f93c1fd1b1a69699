// Application locks, as byte locks in the file that also holds the schema locks.
#pragma once

#include <vorn/application_locks.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceApplocks : public WorkspaceEntry<WorkspaceApplocks, IWorkspaceApplocks> {
 public:
  HRESULT CreateApplockHolder(IApplockHolder** holder) noexcept override;
};

}  // namespace vorn::storage

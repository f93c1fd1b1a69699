// Reports the names that the workspace's tables have in SQL.
#pragma once

#include <vorn/table_naming.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceTableNaming : public WorkspaceEntry<WorkspaceTableNaming, IWorkspaceTableNaming> {
 public:
  HRESULT GetSystemTableName(BSTR constant, BSTR* name) noexcept override;
  HRESULT QualifyDatasetName(BSTR name, BSTR* qualifiedName) noexcept override;
  HRESULT IsOwner(BSTR owner, VARIANT_BOOL* is) noexcept override;
  HRESULT get_UpperFunctionName(BSTR* name) noexcept override;
  HRESULT TableExists(BSTR name, VARIANT_BOOL* exists) noexcept override;
};

}  // namespace vorn::storage

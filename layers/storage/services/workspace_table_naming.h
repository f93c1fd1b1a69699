// Reports where the workspace's schema is found: in a catalog, or in system tables and under which names.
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

class WorkspaceCatalogSchema : public WorkspaceEntry<WorkspaceCatalogSchema, IWorkspaceCatalogSchema> {
 public:
  HRESULT get_UsesCatalog(VARIANT_BOOL* uses) noexcept override;
  HRESULT CheckUpgrade(ICatalogUpgraderImpl*, int32_t) noexcept override { return E_NOTIMPL; }
  HRESULT ResetCatalog() noexcept override { return E_NOTIMPL; }
  HRESULT ReinitializeCatalog() noexcept override { return E_NOTIMPL; }
};

}  // namespace vorn::storage

// The lists that the dataset enumerator of a catalog compares with the catalog's items.
#pragma once

#include <vorn/catalog_datasets.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceTableNames : public WorkspaceEntry<WorkspaceTableNames, IWorkspaceTableNames> {
 public:
  HRESULT GetCategory(vornDatasetType type, VARIANT_BOOL flag, VARIANT_BOOL isInCatalog,
                      BSTR* category) noexcept override;
  HRESULT GetDatasetNames(VARIANT_BOOL isTopLevel, IEnumDatasetName** names) noexcept override;
};

class WorkspaceExtensionDatasets : public WorkspaceEntry<WorkspaceExtensionDatasets, IWorkspaceExtensionDatasets> {
 public:
  HRESULT GetExtensionDatasets(vornDatasetType type, IEnumExtensionDatasetRecord** datasets) noexcept override;
};

}  // namespace vorn::storage

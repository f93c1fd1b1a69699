// The workspace as a dataset: a container that is named after its file.
#pragma once

#include "core/tables/dataset_defaults.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// To copy, rename or delete a workspace, close it everywhere and then copy, rename or delete its file.
class WorkspaceDataset : public WorkspaceEntry<WorkspaceDataset, IDataset, DatasetDefaults<>::Body<Workspace>> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTContainer); }
  HRESULT get_Category(BSTR* category) noexcept override;
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override;
  HRESULT get_Workspace(IWorkspace** owner) noexcept override;
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override;
};

}  // namespace vorn::storage

// The workspace as a dataset: a container that is named after its file.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceDataset : public WorkspaceEntry<WorkspaceDataset, IDataset> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_BrowseName(BSTR* name) noexcept override { return get_Name(name); }
  HRESULT put_BrowseName(BSTR name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTContainer); }
  HRESULT get_Category(BSTR* category) noexcept override;
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override;
  HRESULT get_Workspace(IWorkspace** owner) noexcept override;
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override;
  HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) noexcept override;
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Delete() noexcept override;
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Rename(BSTR name) noexcept override;
};

}  // namespace vorn::storage

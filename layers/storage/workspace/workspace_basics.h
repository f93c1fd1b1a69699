// The workspace's location and factory, the list of its datasets, and clients' SQL statements.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Apart from ExecuteSQL, the methods only report. Path and type are read directly from the
// connection and the kind, and the dataset lists are made anew for each call.
class WorkspaceBasics : public WorkspaceEntry<WorkspaceBasics, IWorkspace> {
 public:
  HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept override;
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept override;
  HRESULT get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept override;
  HRESULT get_DatasetNames(vornDatasetType type, IEnumDatasetName** names) noexcept override;
  HRESULT get_PathName(BSTR* path) noexcept override;
  HRESULT get_Type(vornWorkspaceType* type) noexcept override;
  HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept override { return answer(option, false); }
  // A statement that writes takes effect as a whole or not at all. It fails with LockRefused if it
  // would write to a delta table.
  HRESULT ExecuteSQL(BSTR statement) noexcept override;
};

}  // namespace vorn::storage

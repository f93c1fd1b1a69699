// A table as a dataset of its workspace.
#pragma once

#include <vorn/tables.h>

#include "core/tables/dataset_defaults.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

// Deleting and renaming have separate conditions: a class in a topology or network cannot be
// deleted, and a view or a private class cannot be renamed.
class TableDataset : public TableEntry<TableDataset, IDataset, DatasetDefaults<>::Body<Table>> {
 public:
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override;
  HRESULT get_Category(BSTR* category) noexcept override;
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override;
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override;
  HRESULT Delete() noexcept override;
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override;
  // Also gives this object the schema loaded under the new name.
  HRESULT Rename(BSTR name) noexcept override;
};

}  // namespace vorn::storage

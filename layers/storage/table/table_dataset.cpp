#include "storage/table/table_dataset.h"

#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableDataset::get_Name(BSTR* name) noexcept { return answer(name, schema()->name); }
HRESULT TableDataset::get_FullName(IName** name) noexcept { return refuse<IDataset>(name, E_NOTIMPL); }
HRESULT TableDataset::get_Type(vornDatasetType* type) noexcept {
  return answer(type, schema()->shape >= 0 ? vornDTFeatureClass : vornDTTable);
}
HRESULT TableDataset::get_Category(BSTR* category) noexcept {
  return answer(category, schema()->shape >= 0 ? u"Feature Class" : u"Table");
}
HRESULT TableDataset::get_Workspace(IWorkspace** workspace) noexcept { return answer(workspace, &table().workspace()); }

HRESULT TableDataset::CanDelete(VARIANT_BOOL* can) noexcept { return answer(can, table().canChangeSchema()); }
HRESULT TableDataset::Delete() noexcept {
  return attempt<IDataset>([&] {
    table().changeSchema([&] { dropTable(connection(), *schema()); });
    table().invalidateCursors();
  });
}

HRESULT TableDataset::CanRename(VARIANT_BOOL* can) noexcept { return answer(can, table().canChangeSchema()); }
HRESULT TableDataset::Rename(BSTR name) noexcept {
  return attempt<IDataset>([&] {
    table().changeSchema([&] { renameTable(connection(), *schema(), view(name)); });
    table().load(view(name));
  });
}

HRESULT TableDatasetEdit::IsBeingEdited(VARIANT_BOOL* edited) noexcept {
  return table().workspace().IsBeingEdited(edited);
}

}  // namespace vorn::storage

/*
 * Presents the workspace as a dataset by answering from its path and kind and by forwarding to the
 * methods of IWorkspace, so it keeps no state of its own.
 */
#include "storage/workspace/workspace_dataset.h"

#include <vorn/names.h>

#include "framework/text/utf8.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceDataset::get_Name(BSTR* name) noexcept {
  const std::string_view path = connection().path();
  // For "/data/city.db" this gives "city.db". Without a slash, rfind returns npos, adding 1 wraps
  // it to 0, and the whole path is the name.
  return answer(name, path.substr(path.rfind('/') + 1));
}

HRESULT WorkspaceDataset::get_FullName(IName** name) noexcept {
  return produce<IDataset>(name, [&] {
    Ref<IWorkspaceNameImpl> created;
    check(create(CLSID_WorkspaceName, created));
    const auto factory = ask(workspace(), &IWorkspace::get_WorkspaceFactory);
    // The name gets the path and the factory, not a reference to this open workspace.
    check(created->Init(ask(workspace(), &IWorkspace::get_PathName), nullptr, factory.get()));
    return query<IName>(created);
  });
}

HRESULT WorkspaceDataset::get_Category(BSTR* category) noexcept {
  return answer(category, workspace().kind().category);
}
HRESULT WorkspaceDataset::get_Subsets(IEnumDataset** subsets) noexcept {
  // The subsets are the top-level datasets of any type.
  return workspace().get_Datasets(vornDTAny, subsets);
}
HRESULT WorkspaceDataset::get_Workspace(IWorkspace** owner) noexcept { return answer(owner, &workspace()); }
HRESULT WorkspaceDataset::get_PropertySet(IPropertySet** properties) noexcept {
  return workspace().get_ConnectionProperties(properties);
}

}  // namespace vorn::storage

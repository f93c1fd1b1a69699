#include "core/names/object_classes.h"

#include "core/names/dataset_name.h"

namespace vorn {
namespace {

Ref<ITable> openTableOf(IWorkspace* workspace, BSTR name) {
  Ref<ITable> table;
  check(queryOrThrow<IWorkspaceOpen>(Ref(workspace))->OpenTable(name, table.out()));
  return table;
}

}  // namespace

HRESULT FdaCoreUtil::GetObjectClassID(IWorkspace* workspace, BSTR name, int32_t& id) noexcept {
  id = -1;
  return guard([&] {
    if (const auto objectClass = query<IObjectClass>(openTableOf(workspace, name)))
      id = ask(*objectClass, &IObjectClass::get_ObjectClassID);
    return id == -1 ? S_FALSE : S_OK;
  });
}

HRESULT FdaCoreUtil::GetObjectClassModelName(IWorkspace* workspace, BSTR name, BString& modelName) noexcept {
  return guard([&] {
    const auto model = query<IModelInfo>(openTableOf(workspace, name));
    modelName = model ? ask(*model, &IModelInfo::get_ModelName) : BString(u"");
  });
}

}  // namespace vorn

#include "names/datasets/stored_class_name.h"

#include <algorithm>

#include "core/names/object_classes.h"

namespace vorn {

StoredClassName::ClassFacts& StoredClassName::fetchedFacts() {
  if (auto workspaceName = currentWorkspaceName(); name_ != fetchedName_ || workspaceName != fetchedWorkspaceName_) {
    fetched_ = {};
    fetchedName_ = name_;
    fetchedWorkspaceName_ = std::move(workspaceName);
  }
  return fetched_;
}

HRESULT StoredClassName::get_ObjectClassID(int32_t* id) noexcept {
  RETURN_IF_FAILED(answer(id, given_.id.value_or(-1)));
  if (given_.id) return S_OK;
  return guard([&] {
    std::optional<int32_t>& known = fetchedFacts().id;
    if (!known) {
      const auto workspace = query<IWorkspace>(openWorkspace());
      const HRESULT result = FdaCoreUtil::GetObjectClassID(workspace.get(), BString(name_), *id);
      if (result != S_OK) return result;  // a table without an id may get one later
      known = *id;
    }
    return answer(id, *known);
  });
}

HRESULT StoredClassName::put_ObjectClassID(int32_t id) noexcept {
  return id < -1 ? E_INVALIDARG : store(given_.id, id);
}

HRESULT StoredClassName::get_ModelName(BSTR* name) noexcept {
  return produce(name, [&] {
    if (given_.modelName) return *given_.modelName;
    std::optional<std::u16string>& known = fetchedFacts().modelName;
    if (!known) {
      BString modelName;
      check(FdaCoreUtil::GetObjectClassModelName(query<IWorkspace>(openWorkspace()).get(), BString(name_), modelName));
      known = modelName.str();
    }
    return *known;
  });
}

HRESULT StoredClassName::put_ModelName(BSTR name) noexcept {
  return guard([&] { given_.modelName = view(name); });
}

HRESULT StoredClassName::put_StatTime(int32_t kind, int32_t time) noexcept {
  return kind >= 0 && kind < std::ssize(fileTimes_) ? store(fileTimes_[kind], time) : S_OK;
}

HRESULT StoredClassName::get_StatTime(int32_t kind, int32_t* time) noexcept {
  return answer(time, kind >= 0 && kind < std::ssize(fileTimes_) ? fileTimes_[kind] : 0);
}

HRESULT StoredClassName::get_StatSize(int32_t* size) noexcept {
  return answer(size, std::min<uint64_t>(fileSize_, INT32_MAX));
}

}  // namespace vorn

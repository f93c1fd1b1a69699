#include "storage/services/workspace_extension_list.h"

#include <vorn/class_ids.h>

#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

constexpr Guid kExtensionClasses[] = {CLSID_TopologyWorkspaceExtension};

}  // namespace

// After a failure, the next call continues with the extension that failed.
const std::vector<Ref<IWorkspaceExtension>>& WorkspaceExtensionList::loadedExtensions() {
  while (extensions_.size() < std::size(kExtensionClasses)) {
    Ref<IWorkspaceExtension> extension;
    check(create(kExtensionClasses[extensions_.size()], extension));
    if (const auto control = query<IWorkspaceExtensionControl>(extension))
      check(control->Init(workspace().helper().get()));
    extensions_.push_back(std::move(extension));
  }
  return extensions_;
}

void WorkspaceExtensionList::shutDownExtensions() noexcept {
  for (const auto& extension : extensions_)
    if (const auto control = query<IWorkspaceExtensionControl>(extension)) static_cast<void>(control->Shutdown());
  extensions_.clear();
}

HRESULT WorkspaceExtensionList::get_Count(int32_t* count) noexcept {
  return answer(count, std::size(kExtensionClasses));
}

HRESULT WorkspaceExtensionList::get_Item(int32_t index, IWorkspaceExtension** extension) noexcept {
  return produce<IWorkspaceExtensionManager>(extension, [&] {
    if (index < 0 || index >= std::ssize(kExtensionClasses)) throw Failure(E_INVALIDARG);
    return loadedExtensions()[index];
  });
}

HRESULT WorkspaceExtensionList::GetExtensionForType(vornDatasetType type, VARIANT_BOOL,
                                                    IWorkspaceExtension** extension) noexcept {
  return produce<IWorkspaceExtensionManager>(extension, [&]() -> Ref<IWorkspaceExtension> {
    for (const auto& loaded : loadedExtensions()) {
      VARIANT_BOOL handles = VARIANT_FALSE;
      if (const auto typed = query<IWorkspaceExtension2>(loaded)) check(typed->get_HandlesDatasetType(type, &handles));
      if (handles) return loaded;
    }
    return nullptr;
  });
}

}  // namespace vorn::storage

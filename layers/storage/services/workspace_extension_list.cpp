/*
 * Creates the workspace's extensions from a fixed list of classes and finds them by index, dataset
 * type or identifier. Lookups that need the objects go through loadedExtensions, which fills one
 * vector in list order and hands the workspace's helper to each extension that takes one. The
 * count comes from the list alone, so asking for it loads nothing.
 */
#include "storage/services/workspace_extension_list.h"

#include <vorn/class_ids.h>

#include "framework/classes/uid_of.h"
#include "platform/or_throw.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Only a file with a catalog has the last one.
constexpr Guid kExtensionClasses[] = {CLSID_TopologyWorkspaceExtension, CLSID_CatalogDatasetWorkspaceExtension};

// Reports no datasets or tables and holds no state, so FindExtension makes a new one for each
// request. It is not in kExtensionClasses, so it is neither counted nor given Init or Shutdown.
class RepresentationExtension final
    : public Implements<RepresentationExtension, IWorkspaceExtension, IRepresentationExtension> {
 public:
  static constexpr ClassInfo about{.name = u"RepresentationExtension"};

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, about.name); }
  HRESULT get_GUID(IUID** clsid) noexcept override {
    return produce<IWorkspaceExtension>(clsid, [] { return uidOf(kRepresentationExtension); });
  }
  HRESULT GetPrivateDatasetNames(vornDatasetType, IEnumBSTR** names) noexcept override { return clearOut(names); }
  HRESULT GetOtherTableNames(IEnumBSTR** names) noexcept override { return clearOut(names); }
  HRESULT OpenRepresentationClass(BSTR, IDataset** representationClass) noexcept override {
    return refuse<IRepresentationExtension>(representationClass, error::DatasetNotFound);
  }
};

}  // namespace

int32_t WorkspaceExtensionList::extensionCount() {
  // The negated bool subtracts 0 or 1: of the two classes, a file with a catalog gets 2 and
  // another gets 1. The cut is at the end, so the catalog class must stay last.
  return static_cast<int32_t>(std::size(kExtensionClasses)) - !usesCatalog(connection());
}
void WorkspaceExtensionList::requireIndex(int32_t index) {
  if (index < 0 || index >= extensionCount()) throw Failure(E_INVALIDARG, u"The extension index is out of range.");
}

// After a failure, the next call continues with the extension that failed.
const std::vector<Ref<IWorkspaceExtension>>& WorkspaceExtensionList::loadedExtensions() {
  while (std::ssize(extensions_) < extensionCount()) {
    Ref<IWorkspaceExtension> extension;
    check(create(kExtensionClasses[extensions_.size()], extension));
    if (const auto control = query<IWorkspaceExtensionControl>(extension))
      check(control->Init(workspace().helper().get()));
    // Added only after Init has succeeded, because the vector's size is also the index of the next
    // class to create.
    extensions_.push_back(std::move(extension));
  }
  return extensions_;
}

void WorkspaceExtensionList::shutDownExtensions() noexcept {
  // Results are dropped so that one failing extension does not keep the others from being shut
  // down.
  for (const auto& extension : extensions_)
    if (const auto control = query<IWorkspaceExtensionControl>(extension)) static_cast<void>(control->Shutdown());
  extensions_.clear();
}

HRESULT WorkspaceExtensionList::get_Count(int32_t* count) noexcept {
  return produce<IWorkspaceExtensionManager>(count, [&] { return extensionCount(); });
}

HRESULT WorkspaceExtensionList::get_Item(int32_t index, IWorkspaceExtension** extension) noexcept {
  return produce<IWorkspaceExtensionManager>(extension, [&] {
    // Checked first, so a bad index creates no extension. A good one loads the whole list, not
    // just its own entry.
    requireIndex(index);
    return loadedExtensions()[index];
  });
}

HRESULT WorkspaceExtensionList::get_IsRegistered(int32_t index, VARIANT_BOOL* isRegistered) noexcept {
  return produce<IWorkspaceExtensionManager>(isRegistered, [&] {
    requireIndex(index);
    return false;
  });
}

HRESULT WorkspaceExtensionList::GetExtensionForType(vornDatasetType type, VARIANT_BOOL,
                                                    IWorkspaceExtension** extension) noexcept {
  return produce<IWorkspaceExtensionManager>(extension, [&]() -> Ref<IWorkspaceExtension> {
    for (const auto& loaded : loadedExtensions()) {
      // Reset for each extension, so one without IWorkspaceExtension2 counts as not handling the
      // type. The first match in list order wins.
      VARIANT_BOOL handles = VARIANT_FALSE;
      if (const auto typed = query<IWorkspaceExtension2>(loaded)) check(typed->get_HandlesDatasetType(type, &handles));
      if (handles) return loaded;
    }
    return nullptr;
  });
}

HRESULT WorkspaceExtensionLookup::FindExtension(IUID* id, IWorkspaceExtension** extension) noexcept {
  return produce<IWorkspaceExtensionLookup>(extension, [&] {
    if (!id) throw Failure(E_POINTER);
    const Guid wanted = guidOf(id, E_INVALIDARG);
    // Answered before the list is touched, so this request loads no extensions.
    if (wanted == kRepresentationExtension) return make<RepresentationExtension, IWorkspaceExtension>();
    for (const auto& loaded : workspace().loadedExtensions())
      if (guidOf(ask(*loaded, &IWorkspaceExtension::get_GUID).get()) == wanted) return loaded;
    throw Failure(E_INVALIDARG, u"The workspace has no such extension.");
  });
}

}  // namespace vorn::storage

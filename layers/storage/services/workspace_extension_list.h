// The workspace's extensions. They are loaded on first use, and reach the workspace through a helper that does not
// own it; see workspace_helper_link.h.
#pragma once

#include <vector>

#include <vorn/workspace_extensions.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceExtensionList : public WorkspaceEntry<WorkspaceExtensionList, IWorkspaceExtensionManager> {
 public:
  HRESULT get_Count(int32_t* count) noexcept override;
  HRESULT get_Item(int32_t index, IWorkspaceExtension** extension) noexcept override;
  HRESULT get_ExtensionCount(VARIANT_BOOL, VARIANT_BOOL, int32_t* count) noexcept override { return get_Count(count); }
  HRESULT get_Extension(int32_t index, VARIANT_BOOL, VARIANT_BOOL, IWorkspaceExtension** extension) noexcept override {
    return get_Item(index, extension);
  }
  HRESULT get_IsRegistered(int32_t index, VARIANT_BOOL* isRegistered) noexcept override;
  HRESULT GetExtensionForType(vornDatasetType type, VARIANT_BOOL, IWorkspaceExtension** extension) noexcept override;

  const std::vector<Ref<IWorkspaceExtension>>& loadedExtensions();
  // For FinalRelease.
  void shutDownExtensions() noexcept;

 private:
  int32_t extensionCount();
  void requireIndex(int32_t index);

  std::vector<Ref<IWorkspaceExtension>> extensions_;  // those that have been loaded so far
};

class WorkspaceExtensionLookup : public WorkspaceEntry<WorkspaceExtensionLookup, IWorkspaceExtensionLookup> {
 public:
  HRESULT FindExtension(IUID* id, IWorkspaceExtension** extension) noexcept override;
};

}  // namespace vorn::storage

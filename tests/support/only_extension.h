/*
 * Makes a workspace appear to have exactly one extension. Overlay answers queries for the
 * extension manager with this object and passes other interfaces on to the workspace. The counts
 * are 1 to match the getters, which ignore index and flags.
 */
#pragma once

#include <vorn/workspace_extensions.h>

#include "support/overlay.h"

namespace vorn {

// While it exists, the workspace has this extension and no other.
class OnlyExtension final : public Overlay<IWorkspaceExtensionManager> {
 public:
  OnlyExtension(const Ref<IWorkspace>& workspace, Ref<IWorkspaceExtension> only)
      : Overlay(workspace), only_(std::move(only)) {}
  HRESULT get_Count(int32_t* count) noexcept override { return answer(count, 1); }
  HRESULT get_Item(int32_t, IWorkspaceExtension** extension) noexcept override { return answer(extension, only_); }
  HRESULT get_ExtensionCount(VARIANT_BOOL, VARIANT_BOOL, int32_t* count) noexcept override { return answer(count, 1); }
  HRESULT get_Extension(int32_t, VARIANT_BOOL, VARIANT_BOOL, IWorkspaceExtension** extension) noexcept override {
    return answer(extension, only_);
  }
  HRESULT get_IsRegistered(int32_t, VARIANT_BOOL* isRegistered) noexcept override { return answer(isRegistered, true); }
  // Answers with null for every dataset type, so the extension is found by enumeration but not by
  // type.
  HRESULT GetExtensionForType(vornDatasetType, VARIANT_BOOL, IWorkspaceExtension** extension) noexcept override {
    return clearOut(extension);
  }

 private:
  // Holds a reference, so the extension lives at least as long as the overlay.
  const Ref<IWorkspaceExtension> only_;
};

}  // namespace vorn

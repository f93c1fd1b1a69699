// The helper through which the workspace's extensions reach it.
//
// The workspace owns its extensions, they own the helper, and a helper owns the object that it is given. To avoid a
// cycle, that object is a stand-in whose reference count does nothing.
#pragma once

#include <vorn/helpers.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceHelperLink : public WorkspaceEntry<WorkspaceHelperLink, IWorkspaceExtensionControl> {
 public:
  // A helper that a host connects owns the workspace, so the workspace keeps no reference to it.
  HRESULT Init(IWorkspaceHelper* helper) noexcept override { return helper ? S_OK : E_POINTER; }
  HRESULT Shutdown() noexcept override { return S_OK; }

  // Returns the workspace's own helper, creating it on first use. It does not keep the workspace open.
  Ref<IWorkspaceHelper> helper();
  // For FinalRelease. Afterwards the helper returns null to whoever still holds it.
  void clearHelper() noexcept;

 private:
  struct NonOwning final : IUnknown {
    HRESULT QueryInterface(const Guid& iid, void** out) noexcept override { return target->QueryInterface(iid, out); }
    uint32_t AddRef() noexcept override { return 1; }
    uint32_t Release() noexcept override { return 1; }
    IUnknown* target = nullptr;
  };

  NonOwning standIn_;
  Ref<IWorkspaceHelperImpl> helper_;
};

class WorkspaceHelperSource : public WorkspaceEntry<WorkspaceHelperSource, IWorkspaceHelperSource> {
 public:
  HRESULT get_Helper(IWorkspaceHelper** helper) noexcept override;
};

}  // namespace vorn::storage

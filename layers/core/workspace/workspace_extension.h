// What all workspace extensions have in common: the link to their workspace.
//
//   class TopologyWorkspaceExtension final
//       : public Implements<TopologyWorkspaceExtension, Also<IWorkspaceExtension, IWorkspaceExtension3>,
//                           Also<IWorkspaceExtension2, IWorkspaceExtension3>, WorkspaceExtension,
//                           Also<IWorkspaceExtensionControl, IWorkspaceExtensionControl>, ...
#pragma once

#include <vorn/workspace_extensions.h>

#include "framework/classes/uid_of.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

struct WorkspaceExtension {
  using Interface = IWorkspaceExtension3;
  template <class Self>
  class Body : public Face<Self, IWorkspaceExtension3>, public Face<Self, IWorkspaceExtensionControl> {
   public:
    HRESULT Init(IWorkspaceHelper* helper) noexcept override { return store(helper_, helper); }
    // The helper is kept: it does not keep the workspace open.
    HRESULT Shutdown() noexcept override { return S_OK; }
    HRESULT get_GUID(IUID** clsid) noexcept override {
      return produce<IWorkspaceExtension>(clsid, [] { return uidOf(Self::about.clsid); });
    }
    HRESULT GetOtherTableNames(IEnumBSTR** names) noexcept override { return clearOut(names); }
    HRESULT get_Workspace(IWorkspace** workspace) noexcept override {
      return produce<IWorkspaceExtension2>(workspace, [&] { return query<IWorkspace>(workspaceOrNull()); });
    }

   protected:
    // Throws E_FAIL if the workspace has closed.
    Ref<IUnknown> workspace() const {
      Ref<IUnknown> found = workspaceOrNull();
      if (!found) throw Failure(E_FAIL, u"The workspace of the extension is closed.");
      return found;
    }

   private:
    Ref<IUnknown> workspaceOrNull() const {
      if (!helper_) throw Failure(E_FAIL, u"The workspace extension has not been initialized.");
      return ask(*helper_, &IWorkspaceHelper::get_Object);
    }

    Ref<IWorkspaceHelper> helper_;
  };
};

}  // namespace vorn

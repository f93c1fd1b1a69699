// Back-references from an extension to the class or workspace that owns it.
#include <vorn/class_ids.h>
#include <vorn/helpers.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

class ClassHelper final : public Implements<ClassHelper, IClassHelper, IClassHelperImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_ClassHelper, .name = u"ClassHelper"};

  HRESULT get_Object(IUnknown** object) noexcept override { return answer(object, object_); }
  HRESULT Init(int64_t tag, IClassHelperClient* object, IUnknown* argument) noexcept override {
    if (!object) return E_POINTER;
    tag_ = tag;
    RETURN_IF_FAILED(object->Init(this, argument));
    object_ = object;
    return S_OK;
  }
  HRESULT Clear() noexcept override {
    if (const auto object = object_) static_cast<void>(object->Shutdown());
    object_ = nullptr;
    tag_ = 0;
    return S_OK;
  }

 private:
  int64_t tag_ = 0;
  Ref<IClassHelperClient> object_;
};

class WorkspaceHelper final : public Implements<WorkspaceHelper, IWorkspaceHelper, IWorkspaceHelperImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_WorkspaceHelper, .name = u"WorkspaceHelper"};

  // A workspace gives its own helper a non-owning stand-in. The query turns that into a real reference.
  HRESULT get_Object(IUnknown** workspace) noexcept override { return answer(workspace, query<IUnknown>(workspace_)); }
  HRESULT Init(int64_t tag, IUnknown* workspace) noexcept override {
    const auto control = query<IWorkspaceExtensionControl>(workspace);
    if (!control) return E_FAIL;
    tag_ = tag;
    RETURN_IF_FAILED(control->Init(this));
    workspace_ = workspace;
    return S_OK;
  }
  HRESULT Clear() noexcept override {
    if (const auto control = query<IWorkspaceExtensionControl>(workspace_)) static_cast<void>(control->Shutdown());
    workspace_ = nullptr;
    tag_ = 0;
    return S_OK;
  }

 private:
  int64_t tag_ = 0;
  Ref<IUnknown> workspace_;
};

}  // namespace vorn

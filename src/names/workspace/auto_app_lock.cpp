// Makes MerivalUtil::AutoApplock available to hosts.
#include <optional>

#include <vorn/class_ids.h>

#include "names/workspace/auto_applock.h"
#include "platform/component.h"
#include "platform/failure.h"

namespace vorn {

class AutoAppLock final : public Implements<AutoAppLock, IAutoAppLock> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AutoAppLock, .name = u"AutoAppLock"};

  HRESULT Init(IWorkspace* workspace) noexcept override {
    return guard([&] {
      if (!locks_) locks_.emplace(workspace);
    });
  }
  HRESULT StartApplock(vornApplockType type, vornApplockMode mode, Guid resource, int32_t id,
                       VARIANT_BOOL wait) noexcept override {
    return forward(&MerivalUtil::AutoApplock::StartApplock, type, mode, resource, id, wait);
  }
  HRESULT StartApplockOnVersion(vornApplockType type, vornApplockMode mode, int32_t versionId) noexcept override {
    return forward(&MerivalUtil::AutoApplock::StartApplockOnVersion, type, mode, versionId);
  }
  HRESULT StopApplock(vornApplockType type, vornApplockMode mode) noexcept override {
    return forward(&MerivalUtil::AutoApplock::StopApplock, type, mode);
  }

 private:
  // Every success code becomes S_OK.
  HRESULT forward(auto method, const auto&... arguments) noexcept {
    if (!locks_) return E_UNEXPECTED;
    const HRESULT result = (*locks_.*method)(arguments...);
    return failed(result) ? result : S_OK;
  }

  std::optional<MerivalUtil::AutoApplock> locks_;
};

}  // namespace vorn

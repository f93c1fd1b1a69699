// Holds application locks on a workspace until it is destroyed. See IAutoAppLock for the methods.
#pragma once

#include <vorn/application_locks.h>
#include <vorn/ref.h>

namespace vorn::MerivalUtil {

class AutoApplock {
 public:
  explicit AutoApplock(IWorkspace* workspace) noexcept : workspace_(query<IWorkspaceApplocks>(workspace)) {}
  AutoApplock(const AutoApplock&) = delete;
  AutoApplock& operator=(const AutoApplock&) = delete;

  HRESULT StartApplock(vornApplockType type, vornApplockMode mode, const Guid& resource, int32_t id,
                       VARIANT_BOOL wait) noexcept;
  HRESULT StartApplockOnVersion(vornApplockType type, vornApplockMode mode, int32_t versionId) noexcept;
  HRESULT StopApplock(vornApplockType type, vornApplockMode mode) noexcept;  // S_FALSE if no such lock is held

 private:
  const Ref<IWorkspaceApplocks> workspace_;
  Ref<IApplockHolder> holder_;  // null until the first lock
};

}  // namespace vorn::MerivalUtil

#include "names/workspace/auto_applock.h"

#include <vorn/errors.h>

#include "platform/failure.h"

namespace vorn::MerivalUtil {
namespace {

// The resource under which versions are locked by their ids.
constexpr Guid kVersionsResource{"E85B1C07-3D64-4A9F-8C21-7B0D5F96A4E3"};

}  // namespace

HRESULT AutoApplock::StartApplock(vornApplockType type, vornApplockMode mode, const Guid& resource, int32_t id,
                                  VARIANT_BOOL wait) noexcept {
  if (!workspace_) return refuse<IAutoAppLock>(error::NotSupported);
  if (!holder_) RETURN_IF_FAILED(workspace_->CreateApplockHolder(holder_.out()));
  if (!holder_) return refuse<IAutoAppLock>(error::NotSupported);
  return holder_->Lock(type, mode, resource, id, wait);
}

HRESULT AutoApplock::StartApplockOnVersion(vornApplockType type, vornApplockMode mode, int32_t versionId) noexcept {
  return StartApplock(type, mode, kVersionsResource, versionId, VARIANT_FALSE);
}

HRESULT AutoApplock::StopApplock(vornApplockType type, vornApplockMode mode) noexcept {
  if (!workspace_) return refuse<IAutoAppLock>(error::NotSupported);
  return holder_ ? holder_->Unlock(type, mode) : S_FALSE;
}

}  // namespace vorn::MerivalUtil

// Application locks let the users of a workspace coordinate work of their own. They do not block reading or writing.
#pragma once

#include <vorn/workspace.h>

namespace vorn {

// Applications choose the values. Locks of different types never conflict.
enum vornApplockType : int32_t {};

// An exclusive lock conflicts with every lock of another holder on the same resource, in this or any other process.
enum vornApplockMode : int32_t { vornApplockShared = 0, vornApplockExclusive = 1 };

// One holder of locks. They end when it is released or its process exits, even by a crash.
struct IApplockHolder : IUnknown {
  static constexpr Guid iid{"B7E3D0C4-5A19-4F62-9D8B-20C6F41A7E95"};
  // The type, `resource` and `id` together identify what is locked. A conflict fails with error::LockRefused: at
  // once, or with `wait` after five seconds. A holder never conflicts with itself.
  virtual HRESULT Lock(vornApplockType type, vornApplockMode mode, const Guid& resource, int32_t id,
                       VARIANT_BOOL wait) noexcept = 0;
  // Ends all of the holder's locks of this type and mode. Returns S_FALSE if there are none.
  virtual HRESULT Unlock(vornApplockType type, vornApplockMode mode) noexcept = 0;
};

struct IWorkspaceApplocks : IUnknown {
  static constexpr Guid iid{"4D92A6F8-E07B-43C1-B5A4-9F18C3D26B70"};
  // The holder does not keep the workspace open.
  virtual HRESULT CreateApplockHolder(IApplockHolder** holder) noexcept = 0;
};

// A holder of locks for hosts; see IApplockHolder. Before Init, the other methods fail with E_UNEXPECTED. They fail
// with error::NotSupported if the workspace has no application locks.
struct IAutoAppLock : IUnknown {
  static constexpr Guid iid{"A16709E3-B0B1-4F84-8EED-6EA10D5B9362"};
  virtual HRESULT Init(IWorkspace* workspace) noexcept = 0;  // only the first call has an effect
  virtual HRESULT StartApplock(vornApplockType type, vornApplockMode mode, Guid resource, int32_t id,
                               VARIANT_BOOL wait) noexcept = 0;
  // Locks a version of the workspace, without waiting.
  virtual HRESULT StartApplockOnVersion(vornApplockType type, vornApplockMode mode, int32_t versionId) noexcept = 0;
  virtual HRESULT StopApplock(vornApplockType type, vornApplockMode mode) noexcept = 0;
};

}  // namespace vorn

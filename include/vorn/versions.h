// Optional interfaces of the datasets of a workspace that has versions.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IVersion : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"CE1023AF-3DA1-4CDE-9D3F-54F43CA86541"};
  virtual HRESULT get_VersionName(BSTR* name) noexcept = 0;  // compared without regard to case
};

struct IVersionedObject : IUnknown {
  static constexpr Guid iid{"4A1FB361-B863-11D1-9CE7-0000F8780619"};
  // The version through which the dataset was opened.
  virtual HRESULT get_Version(IVersion** version) noexcept = 0;
  virtual HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* isRegistered) noexcept = 0;
};

}  // namespace vorn

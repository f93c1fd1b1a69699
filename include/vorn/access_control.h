// Controls what users may do with rows that another user owns.
#pragma once

#include <vorn/serialize.h>

namespace vorn {

struct IOwnershipBasedAccessControl : IUnknown {
  static constexpr Guid iid{"406812AD-189B-439D-A186-323E2B6E3CF5"};
  virtual HRESULT get_AllowOthersToDelete(VARIANT_BOOL* allow) noexcept = 0;
  virtual HRESULT get_AllowOthersToUpdate(VARIANT_BOOL* allow) noexcept = 0;
  virtual HRESULT get_Enabled(VARIANT_BOOL* enabled) noexcept = 0;
};
struct IOwnershipBasedAccessControlImpl : IUnknown {
  static constexpr Guid iid{"048354C8-3277-4B86-999B-42E467C3F36D"};
  virtual HRESULT Init(VARIANT_BOOL enabled, VARIANT_BOOL othersDelete, VARIANT_BOOL othersUpdate) noexcept = 0;
  // Adds a member named "ownershipBasedAccessControl" plus `suffix`. Its value is null if access control is
  // disabled.
  virtual HRESULT ToJSON(BSTR suffix, IJSONObject* parent) noexcept = 0;
  virtual HRESULT get_AllowOthersToQuery(VARIANT_BOOL* allow) noexcept = 0;
  virtual HRESULT put_AllowOthersToQuery(VARIANT_BOOL allow) noexcept = 0;
};

}  // namespace vorn

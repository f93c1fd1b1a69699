// The settings of an inspection for conflicts between versions.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// The library stores these values for its callers and does not interpret them. A new object has -1 for each number.
struct IConflictInspection : IUnknown {
  static constexpr Guid iid{"DC10197E-8884-11D2-AABB-00C04FA37B82"};
  virtual HRESULT put_Setting1(int32_t value) noexcept = 0;
  virtual HRESULT get_Setting1(int32_t* value) noexcept = 0;
  virtual HRESULT put_Setting2(int32_t value) noexcept = 0;
  virtual HRESULT get_Setting2(int32_t* value) noexcept = 0;
  virtual HRESULT put_Setting3(int64_t value) noexcept = 0;
  virtual HRESULT get_Setting3(int64_t* value) noexcept = 0;
  virtual HRESULT put_Text(BSTR text) noexcept = 0;
  virtual HRESULT get_Text(BSTR* text) noexcept = 0;
};

}  // namespace vorn

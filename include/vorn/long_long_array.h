// An array of 64-bit integers, such as ObjectIDs.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct ILongLongArray : IUnknown {
  static constexpr Guid iid{"DBC84B8A-D9AE-45AB-A653-4BEF6054BB9E"};
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT get_Element(int32_t index, int64_t* element) noexcept = 0;  // E_INVALIDARG if out of range
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT Add(int64_t element) noexcept = 0;
};

inline constexpr Guid CLSID_LongLongArray{"EDA6A6D1-1E35-4A56-9F00-881095CAB8DB"};

}  // namespace vorn

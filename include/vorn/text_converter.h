// Converts values to the text that documents use for them.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IBytesToText : IUnknown {
  static constexpr Guid iid{"65F683F5-9D6F-4AE6-A597-3CF1247CBD2F"};
  // Returns Base64 without line breaks. `bytes` must be VT_ARRAY | VT_UI1 and `reserved` 0, or the result is
  // E_INVALIDARG.
  virtual HRESULT ToText(const VARIANT* bytes, int32_t reserved, BSTR* text) noexcept = 0;
};

inline constexpr Guid CLSID_TextConverter{"DCB0F748-2D17-40B5-90C2-7D0B39660405"};

}  // namespace vorn

// The layout of a BSTR, and changing its length in place.
#pragma once

#include <cstdint>
#include <utility>

#include <vorn/unknown.h>

namespace vorn {

// The header that precedes the characters of a BSTR. Both members count bytes.
struct BstrPrefix {
  uint32_t capacity;
  uint32_t size;
};
inline BstrPrefix* prefixOf(const char16_t* text) noexcept {
  return reinterpret_cast<BstrPrefix*>(const_cast<char16_t*>(text)) - 1;
}

// Changes the length of a BSTR, reusing its allocation if that is large enough. The caller must then write all
// of its characters. After a failure `text` is null.
[[nodiscard]] inline HRESULT resize(BSTR& text, uint32_t length) noexcept {
  if (text && length <= prefixOf(text)->capacity / 2) {
    prefixOf(text)->size = length * 2;
    text[length] = 0;
    return S_OK;
  }
  SysFreeString(std::exchange(text, nullptr));
  text = SysAllocStringLen(nullptr, length);
  return text ? S_OK : E_OUTOFMEMORY;
}

}  // namespace vorn

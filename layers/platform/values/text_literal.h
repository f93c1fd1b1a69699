// String literals as BSTRs, without an allocation:
//   data->put_TypeName(u"Field"_bstr)
#pragma once

#include <algorithm>
#include <cstddef>

#include <vorn/types.h>

namespace vorn {

// Has the layout of a BSTR: the length in bytes precedes the characters.
template <size_t N>
struct TextLiteral {
  uint32_t bytes = (N - 1) * sizeof(char16_t);
  char16_t text[N];
  consteval TextLiteral(const char16_t (&characters)[N]) { std::copy_n(characters, N, text); }
};

// Use the result only as an input parameter. It must never be freed or modified.
template <TextLiteral literal>
constexpr BSTR operator""_bstr() noexcept {
  return const_cast<BSTR>(literal.text);
}

}  // namespace vorn

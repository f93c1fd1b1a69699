// Texts that are known when the code is written, as a BSTR without an allocation:
//   data->put_TypeName(u"Field"_bstr)
#pragma once

#include <algorithm>
#include <cstddef>

#include <vorn/types.h>

namespace vorn {

// Laid out as a BSTR: the length in bytes stands in front of the characters.
template <size_t N>
struct TextLiteral {
  uint32_t bytes = (N - 1) * sizeof(char16_t);
  char16_t text[N];
  consteval TextLiteral(const char16_t (&characters)[N]) { std::copy_n(characters, N, text); }
};

// Only for parameters, which leave a text with the caller; never to be freed.
template <TextLiteral literal>
constexpr BSTR operator""_bstr() noexcept {
  return const_cast<BSTR>(literal.text);
}

}  // namespace vorn

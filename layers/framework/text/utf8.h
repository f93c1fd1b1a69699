// Texts on their way to and from libraries that want UTF-8.
#pragma once

#include <string>
#include <string_view>

#include <vorn/types.h>

namespace vorn {

// Half of a surrogate pair has no UTF-8 form: it becomes three bytes all the same, so that every
// text comes back as it was. Whoever writes for others must refuse these (isWellFormed).
void appendUtf8(std::string& target, std::u16string_view text);
std::string toUtf8(std::u16string_view text);
bool isWellFormed(std::string_view utf8) noexcept;

// Bytes that are no UTF-8 become U+FFFD.
std::u16string toUtf16(std::string_view utf8);
HRESULT answer(BSTR* out, std::string_view utf8) noexcept;

// Whether both say the same, without converting one: names are looked up all the time.
bool sameText(const char* utf8, std::u16string_view text) noexcept;

}  // namespace vorn

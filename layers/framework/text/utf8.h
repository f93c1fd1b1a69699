// Conversion between UTF-16 and UTF-8.
#pragma once

#include <string>
#include <string_view>

#include <vorn/types.h>

namespace vorn {

// An unpaired surrogate is encoded as three bytes, although that is not valid UTF-8, so that every string
// survives a round trip. Code that writes for other programs must reject such output; isWellFormed detects it.
void appendUtf8(std::string& target, std::u16string_view text);
std::string toUtf8(std::u16string_view text);
bool isWellFormed(std::string_view utf8) noexcept;

// Invalid bytes become U+FFFD.
std::u16string toUtf16(std::string_view utf8);
HRESULT answer(BSTR* out, std::string_view utf8) noexcept;

// Compares a null-terminated UTF-8 string with a UTF-16 string without allocating.
bool sameText(const char* utf8, std::u16string_view text) noexcept;

}  // namespace vorn

// Texts on their way between the library's UTF-16 and the database's UTF-8.
#pragma once

#include <string>
#include <string_view>

#include "interfaces/types.h"

namespace vorn::storage {

// Every text comes back as it went in: half a surrogate pair, which has no UTF-8, gets the three
// bytes that its number would have.
void appendUtf8(std::string& target, std::u16string_view text);
std::string utf8(std::u16string_view text);
std::u16string utf16(std::string_view text);

// Makes `text` hold the characters, in its own memory while that is large enough.
void assignBstr(BSTR& text, std::string_view characters);

}  // namespace vorn::storage

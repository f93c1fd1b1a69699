// Texts on their way to and from PROJ.
#pragma once

#include <unicode/unistr.h>

#include <string>
#include <string_view>

namespace vorn::geometry {

inline std::u16string toUtf16(std::string_view utf8) {
  const auto text = icu::UnicodeString::fromUTF8(icu::StringPiece(utf8.data(), static_cast<int32_t>(utf8.size())));
  // Passing the length keeps embedded null characters.
  return {text.getBuffer(), static_cast<size_t>(text.length())};
}
inline std::string toUtf8(std::u16string_view text) {
  std::string utf8;
  // The false tells ICU that the text need not be null-terminated; this constructor aliases the
  // characters instead of copying them.
  icu::UnicodeString(false, text.data(), static_cast<int32_t>(text.size())).toUTF8String(utf8);
  return utf8;
}

}  // namespace vorn::geometry

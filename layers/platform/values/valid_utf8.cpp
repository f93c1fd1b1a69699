#include "platform/values/valid_utf8.h"

#include <unicode/ustring.h>

namespace vorn {

// icu::UnicodeString::toUTF8String would return an empty string if memory ran out.
std::string toValidUtf8(std::u16string_view text) {
  constexpr size_t kMostBytesPerUnit = 3;
  std::string utf8(text.size() * kMostBytesPerUnit, '\0');
  int32_t size = 0;
  UErrorCode status = U_ZERO_ERROR;
  u_strToUTF8WithSub(utf8.data(), static_cast<int32_t>(utf8.size()), &size, text.data(),
                     static_cast<int32_t>(text.size()), 0xFFFD, nullptr, &status);
  utf8.resize(size);
  return utf8;
}

}  // namespace vorn

// UTF-8 for readers that accept no damaged text.
#pragma once

#include <string>
#include <string_view>

namespace vorn {

// Puts U+FFFD in the place of each unpaired surrogate.
std::string toValidUtf8(std::u16string_view text);

}  // namespace vorn

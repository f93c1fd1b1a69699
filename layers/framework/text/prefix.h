// Tests the start of a string.
#pragma once

#include "framework/text/text.h"

namespace vorn {

inline bool startsWithIgnoringCase(std::u16string_view text, std::u16string_view prefix) noexcept {
  return wcsicmp(text.substr(0, prefix.size()), prefix) == 0;
}

}  // namespace vorn

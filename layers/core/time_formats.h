// How fields of texts and numbers tell a time.
#pragma once

#include <string_view>

#include "interfaces/time_values.h"

namespace vorn::MerivalUtil {

// Of a text such as "yyyy-MM-dd HH:mm:ss"; an empty one is the standard format.
vornTimeStringFormat GetTimeStringFormatEnum(std::u16string_view format) noexcept;

}  // namespace vorn::MerivalUtil

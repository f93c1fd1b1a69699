// How fields of texts and numbers tell a time.
#pragma once

#include <string>
#include <string_view>

#include <vorn/time_values.h>

namespace vorn::MerivalUtil {

// Of a text such as "yyyy-MM-dd HH:mm:ss"; an empty one is the standard format.
vornTimeStringFormat GetTimeStringFormatEnum(std::u16string_view format) noexcept;
// The digits of a number that tells a time, whatever its type and the user's locale: "20240506".
// Empty for what is no number.
std::u16string GetStringFromVariant(const VARIANT& value);

}  // namespace vorn::MerivalUtil

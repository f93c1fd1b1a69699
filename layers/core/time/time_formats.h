// Time formats of string and numeric fields.
#pragma once

#include <string>
#include <string_view>

#include <vorn/time_values.h>

namespace vorn::MerivalUtil {

// Looks up a pattern such as "yyyy-MM-dd HH:mm:ss". An empty pattern is the standard format.
vornTimeStringFormat GetTimeStringFormatEnum(std::u16string_view format) noexcept;
// Returns the digits of a numeric time value ("20240506"), whatever its type and the user's locale. The result is
// empty if the value is not a number.
std::u16string GetStringFromVariant(const VARIANT& value);

}  // namespace vorn::MerivalUtil

// What the whole library agrees on about the values of fields and the names of tables.
#pragma once

#include <cmath>
#include <string_view>

#include "framework/text/text.h"

namespace vorn {

namespace FdaCoreUtil {
// Whether the text is an id in braces.
inline bool ValidateGuidFormat(std::u16string_view text) noexcept {
  Guid id;
  return succeeded(VORN_CLSIDFromString(text, id));
}
}  // namespace FdaCoreUtil

namespace MerivalUtil {
// The time of day of a date, from 0 to below 1. Before 1899 the fraction still counts from midnight.
inline double GetTime(double date) noexcept { return std::abs(date - std::trunc(date)); }
// "parcels" for "city.owner.parcels".
constexpr std::u16string_view GetUnQualifiedNameForServer(std::u16string_view name) noexcept {
  return name.substr(name.rfind(u'.') + 1);
}
}  // namespace MerivalUtil

}  // namespace vorn

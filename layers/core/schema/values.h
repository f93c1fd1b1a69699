// Library-wide conventions for field values and table names.
#pragma once

#include <cmath>
#include <string_view>

#include "framework/text/text.h"

namespace vorn {

namespace FdaCoreUtil {
// Returns true if the string is a GUID in braces.
inline bool ValidateGuidFormat(std::u16string_view text) noexcept {
  Guid id;
  return succeeded(VORN_CLSIDFromString(text, id));
}
}  // namespace FdaCoreUtil

namespace MerivalUtil {
// Returns "parcels" for "city.owner.parcels".
constexpr std::u16string_view GetUnQualifiedNameForServer(std::u16string_view name) noexcept {
  return name.substr(name.rfind(u'.') + 1);
}
}  // namespace MerivalUtil

}  // namespace vorn

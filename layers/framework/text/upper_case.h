#pragma once

#include <string>
#include <string_view>

namespace vorn {

// Returns what the SQL function UPPER returns for the string. The result does not depend on the user's locale, and
// may be longer than the input: "ß" becomes "SS".
std::u16string MakeUpper(std::u16string_view text);

namespace MerivalUtil {
// The form in which a catalog stores and compares physical names.
inline std::u16string ToUpperIcu(std::u16string_view text) { return MakeUpper(text); }
// Whether a catalog stores both as the same physical name. Case folding does not tell: it treats the dotless i and its
// capital "I" as different letters.
inline bool HaveSamePhysicalName(std::u16string_view a, std::u16string_view b) {
  return ToUpperIcu(a) == ToUpperIcu(b);
}
}  // namespace MerivalUtil

}  // namespace vorn

#pragma once

#include <string>
#include <string_view>

namespace vorn {

// Returns what the SQL function LOWER returns for the string. The result does not depend on the user's locale.
std::u16string MakeLower(std::u16string_view text);

}  // namespace vorn

// Which names a new table or field may have.
#pragma once

#include <cstdint>
#include <string_view>

namespace vorn {

enum class NameFault : uint8_t { None, InvalidCharacter, Keyword };

// Clients put names into SQL unquoted, so a name that needs quotes could change the meaning of a statement. Workspaces
// refuse such names, and copies that may be stored replace them. They must keep all others, or their rows would lose
// these values on the way back.
NameFault faultOfNewName(std::u16string_view name);

}  // namespace vorn

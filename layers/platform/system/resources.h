// The string table: messages, titles and help file names by numeric id.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vorn {

struct StringResource {
  uint32_t id;
  const char16_t* text;
};

// The table is not copied and must be sorted by id.
void setStringTable(std::span<const StringResource> table) noexcept;
// Returns an empty string for an unknown id.
std::u16string_view loadString(uint32_t id) noexcept;

}  // namespace vorn

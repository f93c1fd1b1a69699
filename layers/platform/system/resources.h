// Texts that a library keeps under numbers: messages, titles, help files.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vorn {

struct StringResource {
  uint32_t id;
  const char16_t* text;
};

// The table must outlive the process's use of it; its rows stand in ascending order of id.
void setStringTable(std::span<const StringResource> table) noexcept;
// Empty when there is no such text.
std::u16string_view loadString(uint32_t id) noexcept;

}  // namespace vorn

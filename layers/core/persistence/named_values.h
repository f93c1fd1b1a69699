// Enumerations by name.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vorn {

// An enumeration's values and the texts by which documents name them.
struct NamedValue {
  int32_t value;
  const char16_t* name;
};
using NamedValues = std::span<const NamedValue>;
// Null for a value without a name.
const char16_t* nameOf(NamedValues values, int32_t value) noexcept;
enum class LetterCase { Matters, Ignored };
bool valueOf(NamedValues values, std::u16string_view name, int32_t& value,
             LetterCase letterCase = LetterCase::Matters) noexcept;

}  // namespace vorn

// Converts between enumeration values and their names.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace vorn {

// An enumeration value and its name in documents.
struct NamedValue {
  int32_t value;
  const char16_t* name;
};
using NamedValues = std::span<const NamedValue>;
// Returns null if the value has no name.
const char16_t* nameOf(NamedValues values, int32_t value) noexcept;
enum class LetterCase { Matters, Ignored };
// Returns false, and leaves `value` unchanged, if the name is unknown.
bool valueOf(NamedValues values, std::u16string_view name, int32_t& value,
             LetterCase letterCase = LetterCase::Matters) noexcept;

}  // namespace vorn

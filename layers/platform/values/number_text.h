// The text form of numbers for programs, files and SQL, which does not depend on the user's language.
#pragma once

#include <charconv>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <string>
#include <type_traits>

namespace vorn {

// Appends the shortest text that parses back to the same number.
template <class T>
requires std::is_arithmetic_v<T>
void appendValue(std::string& text, T value) {
  char digits[32];
  const auto append = [&](auto number) { text.append(digits, std::to_chars(digits, std::end(digits), number).ptr); };
  if constexpr (std::is_same_v<T, bool>) {
    text += value ? "true" : "false";
  } else if constexpr (std::is_floating_point_v<T>) {
    if (!std::isfinite(value))
      text += std::isnan(value) ? "NaN" : value > 0 ? "INF" : "-INF";
    else if (value == std::trunc(value) && std::abs(value) < 1e15 && !(value == 0 && std::signbit(value)))
      append(static_cast<int64_t>(value));  // people expect 100000, not 1e+05
    else
      append(value);
  } else {
    append(value);
  }
}

}  // namespace vorn

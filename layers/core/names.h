// Names are compared without regard to case, in every script.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vorn {

namespace MerivalUtil {
// Below 0, 0 or above 0.
int32_t CompareFoldCase(std::u16string_view a, std::u16string_view b) noexcept;
// Equal for texts that compare as equal.
size_t ihash(std::u16string_view text) noexcept;
}  // namespace MerivalUtil

// For maps and sets of names: std::map<std::u16string, T, LessFoldCase>.
struct LessFoldCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const noexcept {
    return MerivalUtil::CompareFoldCase(a, b) < 0;
  }
};
// std::unordered_map<std::u16string, T, HashFoldCase, EqualFoldCase>
struct HashFoldCase {
  using is_transparent = void;
  size_t operator()(std::u16string_view text) const noexcept { return MerivalUtil::ihash(text); }
};
struct EqualFoldCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const noexcept {
    return MerivalUtil::CompareFoldCase(a, b) == 0;
  }
};

}  // namespace vorn

// Names without regard to case, hashes.
#pragma once

#include <string>
#include <string_view>

#include "framework/text/utf8.h"
#include "platform/values/guid_text.h"

namespace vorn {

namespace MerivalUtil {
// Below 0, 0, above 0. Full case folding: "STRASSE" equals "straße".
int CompareFoldCase(std::u16string_view a, std::u16string_view b) noexcept;
inline int CompareFoldCase2(std::u16string_view a, std::u16string_view b) noexcept { return CompareFoldCase(a, b); }
// Equal for texts that compare equal.
size_t ihash(std::u16string_view text) noexcept;
}  // namespace MerivalUtil

// The C runtime's comparison: letter by letter in lower case, no letter becomes two.
int wcsicmp(std::u16string_view a, std::u16string_view b) noexcept;

// For maps by name; they also find by a std::u16string_view.
struct FoldCaseHash {
  using is_transparent = void;
  size_t operator()(std::u16string_view text) const noexcept { return MerivalUtil::ihash(text); }
};
struct FoldCaseEqual {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const noexcept {
    return MerivalUtil::CompareFoldCase(a, b) == 0;
  }
};
struct FoldCaseLess {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const noexcept {
    return MerivalUtil::CompareFoldCase(a, b) < 0;
  }
};

// Of the exact characters, the same in every process.
uint32_t HashProc(std::u16string_view text) noexcept;

}  // namespace vorn

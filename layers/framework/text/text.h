// Case-insensitive comparison and hashing of strings.
#pragma once

#include <string>
#include <string_view>

#include "framework/text/utf8.h"
#include "platform/values/guid_text.h"

namespace vorn {

namespace MerivalUtil {
// Returns a negative number, zero or a positive number. Uses full case folding: "STRASSE" equals "straße".
int CompareFoldCase(std::u16string_view a, std::u16string_view b) noexcept;
inline int CompareFoldCase2(std::u16string_view a, std::u16string_view b) noexcept { return CompareFoldCase(a, b); }
// A hash that is consistent with CompareFoldCase.
size_t ihash(std::u16string_view text) noexcept;
}  // namespace MerivalUtil

// Compares code units in lower case. Unlike CompareFoldCase, it never expands one letter to several.
int wcsicmp(std::u16string_view a, std::u16string_view b) noexcept;

// Functors for case-insensitive containers. They allow lookup by std::u16string_view.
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

// A case-sensitive hash that is the same in every process.
uint32_t HashProc(std::u16string_view text) noexcept;

}  // namespace vorn

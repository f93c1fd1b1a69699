/*
 * Compares and hashes UTF-16 text without regard to case. Both functions handle ASCII themselves
 * and leave the rest to ICU's case folding. They must fold alike, because a hash table needs equal
 * hashes for texts that compare as equal.
 */
#include "core/names.h"

#include <unicode/stringoptions.h>
#include <unicode/ustring.h>
#include <unicode/utf16.h>

#include <algorithm>

namespace vorn {
namespace {

constexpr char16_t lower(char16_t c) { return c >= u'A' && c <= u'Z' ? c + 32 : c; }

}  // namespace

int32_t MerivalUtil::CompareFoldCase(std::u16string_view a, std::u16string_view b) noexcept {
  const size_t shared = std::min(a.size(), b.size());
  size_t i = 0;
  // Stops at the first unit outside ASCII in either text, because folding can cross that border:
  // the Kelvin sign U+212A equals k.
  for (; i < shared && a[i] < 0x80 && b[i] < 0x80; ++i)
    if (const int32_t difference = lower(a[i]) - lower(b[i])) return difference;
  if (i == shared) return static_cast<int32_t>(a.size() > b.size()) - static_cast<int32_t>(a.size() < b.size());
  UErrorCode error = U_ZERO_ERROR;
  return u_strCaseCompare(a.data() + i, static_cast<int32_t>(a.size() - i), b.data() + i,
                          static_cast<int32_t>(b.size() - i), U_COMPARE_CODE_POINT_ORDER, &error);
}

size_t MerivalUtil::ihash(std::u16string_view text) noexcept {
  uint64_t hash = 0xCBF29CE484222325;
  const auto add = [&hash](char16_t unit) { hash = (hash ^ unit) * 0x100000001B3; };
  for (size_t i = 0; i < text.size();) {
    if (text[i] < 0x80) {
      add(lower(text[i++]));
      continue;
    }
    // Surrogate pairs must be folded whole. Folding may lengthen a text: "ß" adds s twice, just as
    // "SS" does.
    const int32_t units = i + 1 < text.size() && U16_IS_LEAD(text[i]) && U16_IS_TRAIL(text[i + 1]) ? 2 : 1;
    char16_t folded[4];  // a character folds into three at most
    UErrorCode error = U_ZERO_ERROR;
    const int32_t count = u_strFoldCase(folded, 4, text.data() + i, units, U_FOLD_CASE_DEFAULT, &error);
    std::for_each(folded, folded + count, add);
    i += units;
  }
  return hash;
}

}  // namespace vorn

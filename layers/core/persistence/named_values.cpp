/*
 * Searches a table from front to back in both directions, so if a value or a name occurs twice,
 * the entry listed first wins.
 */
#include "core/persistence/named_values.h"

#include <algorithm>

#include "framework/text/text.h"

namespace vorn {

const char16_t* nameOf(NamedValues values, int32_t value) noexcept {
  const auto found = std::ranges::find(values, value, &NamedValue::value);
  return found != values.end() ? found->name : nullptr;
}

bool valueOf(NamedValues values, std::u16string_view name, int32_t& value, LetterCase letterCase) noexcept {
  const auto found = std::ranges::find_if(values, [&](const NamedValue& each) {
    // With LetterCase::Ignored, an earlier entry that differs only in case wins over a later exact
    // match.
    return name == each.name ||
           (letterCase == LetterCase::Ignored && MerivalUtil::CompareFoldCase(name, each.name) == 0);
  });
  if (found == values.end()) return false;
  value = found->value;
  return true;
}

}  // namespace vorn

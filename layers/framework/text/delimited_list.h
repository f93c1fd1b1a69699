// Splits delimited lists.
#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

namespace vorn {

// Returns the items, trimmed of white space, as views into `text`. An empty string has no items.
inline std::vector<std::u16string_view> DelimitedList(std::u16string_view text, char16_t delimiter = u',') {
  constexpr std::u16string_view kBlanks = u" \t\r\n";
  std::vector<std::u16string_view> items;
  for (size_t start = 0; !text.empty() && start <= text.size();) {
    const size_t end = std::min(text.find(delimiter, start), text.size());
    std::u16string_view item = text.substr(start, end - start);
    item.remove_prefix(std::min(item.find_first_not_of(kBlanks), item.size()));
    item.remove_suffix(item.size() - (item.find_last_not_of(kBlanks) + 1));
    items.push_back(item);
    start = end + 1;
  }
  return items;
}

}  // namespace vorn

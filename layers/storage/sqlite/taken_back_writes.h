// Which changes no longer hold, by the numbers that Connection::lastWrite gives them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>

#include "platform/failure.h"

namespace vorn::storage {

// Without memory to note them, changes count as still made.
class TakenBackWrites {
 public:
  // The changes after the number `before`, up to `last`.
  void add(int64_t before, int64_t last) noexcept {
    if (last <= before) return;
    auto range = ranges_.upper_bound(before);
    if (range != ranges_.begin() && std::prev(range)->second >= before)
      --range;
    else if (failed(guard([&] { range = ranges_.emplace(before, last).first; })))
      return;
    range->second = std::max(range->second, last);
    // Ranges that overlap or touch become one, so that many rollbacks in a row cost nothing.
    for (auto next = std::next(range); next != ranges_.end() && next->first <= range->second;
         next = ranges_.erase(next))
      range->second = std::max(range->second, next->second);
  }

  bool contains(int64_t number) const noexcept { return lastHeld(number) != number; }
  // Returns the number of the last change up to this one that still holds. If there is none, no change has the number.
  int64_t lastHeld(int64_t number) const noexcept {
    for (auto range = ranges_.lower_bound(number); range != ranges_.begin() && (--range)->second >= number;)
      number = range->first;
    return number;
  }

 private:
  std::map<int64_t, int64_t> ranges_;  // from the key, which is outside, to the value; they don't overlap
};

}  // namespace vorn::storage

// Which changes of a connection no longer hold, by the numbers that sqlite3_total_changes64 gives them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>

#include "platform/failure.h"

namespace vorn::storage {

class TakenBackWrites {
 public:
  // The changes after the number `before`, up to `last`. Without memory, they count as still made.
  void add(int64_t before, int64_t last) noexcept {
    if (last <= before) return;
    // A range that starts at `last` is a later one.
    const auto next = ranges_.erase(ranges_.lower_bound(before), ranges_.lower_bound(last));
    if (next != ranges_.begin() && std::prev(next)->second == before)
      std::prev(next)->second = last;  // many rollbacks in a row make one range
    else
      static_cast<void>(guard([&] { ranges_.emplace(before, last); }));
  }
  // The same changes hold again after a redo. They may be part of a longer range; see add.
  void remove(int64_t before, int64_t last) noexcept {
    const auto next = ranges_.upper_bound(before);
    if (last <= before || next == ranges_.begin()) return;
    const auto range = std::prev(next);
    const int64_t end = range->second;
    if (range->first == before)
      ranges_.erase(range);
    else
      range->second = std::min(end, before);
    if (end > last) static_cast<void>(guard([&] { ranges_.emplace(last, end); }));
  }
  bool contains(int64_t number) const noexcept { return lastHeld(number) != number; }
  // Returns the number of the last change up to this one that still holds, or 0.
  int64_t lastHeld(int64_t number) const noexcept {
    for (auto range = ranges_.lower_bound(number); range != ranges_.begin() && (--range)->second >= number;)
      number = range->first;
    return number;
  }

 private:
  std::map<int64_t, int64_t> ranges_;  // they don't overlap
};

}  // namespace vorn::storage

// Which changes of a connection no longer hold, by the numbers that sqlite3_total_changes64 gives them.
#pragma once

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
    ranges_.erase(ranges_.lower_bound(before), ranges_.lower_bound(last));  // one that starts at `last` is a later one
    static_cast<void>(guard([&] { ranges_.emplace(before, last); }));
  }
  // The same changes hold again after a redo.
  void remove(int64_t before, int64_t last) noexcept {
    if (last > before) ranges_.erase(before);
  }
  bool contains(int64_t number) const noexcept {
    const auto next = ranges_.lower_bound(number);
    return next != ranges_.begin() && std::prev(next)->second >= number;
  }

 private:
  std::map<int64_t, int64_t> ranges_;  // they don't overlap
};

}  // namespace vorn::storage

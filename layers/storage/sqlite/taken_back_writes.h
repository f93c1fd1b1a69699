// Which changes no longer hold, by the numbers that Connection::lastWrite gives them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <map>
#include <mutex>

#include "platform/failure.h"

namespace vorn::storage {

// The changes after the number `before`, up to `last`. Without memory to note them, they count as still made. All
// connections of the process share one object, because values such as catalog items outlive the connection that they
// were written through.
class TakenBackWrites {
 public:
  static TakenBackWrites& ofProcess() {
    static auto* const all = new TakenBackWrites;  // never destroyed: a connection may be closed at the very end
    return *all;
  }

  // For good: by a rollback, or with an edit session or operation.
  void add(int64_t before, int64_t last) noexcept {
    if (last <= before) return;
    const std::lock_guard locked(lock_);
    auto range = rolledBack_.upper_bound(before);
    if (range != rolledBack_.begin() && std::prev(range)->second >= before)
      --range;
    else if (failed(guard([&] { range = rolledBack_.emplace(before, last).first; })))
      return;
    range->second = std::max(range->second, last);
    // Ranges that overlap or touch become one, so that many rollbacks in a row cost nothing.
    for (auto next = std::next(range); next != rolledBack_.end() && next->first <= range->second;
         next = rolledBack_.erase(next))
      range->second = std::max(range->second, next->second);
  }
  // Until a redo. A part may have been rolled back before; a redo does not restore that.
  void undo(int64_t before, int64_t last) noexcept {
    const std::lock_guard locked(lock_);
    if (before < last) static_cast<void>(guard([&] { undone_.emplace(before, last); }));
  }
  void redo(int64_t before, int64_t last) noexcept {
    const std::lock_guard locked(lock_);
    if (before < last) undone_.erase(before);
  }

  bool contains(int64_t number) const noexcept { return lastHeld(number) != number; }
  // Returns the number of the last change up to this one that still holds. If there is none, no change has the number.
  int64_t lastHeld(int64_t number) const noexcept {
    const std::lock_guard locked(lock_);
    for (int64_t later = number + 1; number < later;) {
      later = number;
      number = lastOutside(undone_, lastOutside(rolledBack_, number));
    }
    return number;
  }

 private:
  using Ranges = std::map<int64_t, int64_t>;  // from the key, which is outside, to the value; they don't overlap

  static int64_t lastOutside(const Ranges& ranges, int64_t number) noexcept {
    for (auto range = ranges.lower_bound(number); range != ranges.begin() && (--range)->second >= number;)
      number = range->first;
    return number;
  }

  mutable std::mutex lock_;
  Ranges rolledBack_;
  Ranges undone_;  // one for each operation
};

}  // namespace vorn::storage

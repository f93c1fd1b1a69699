// Finds out whether rows that were read from a table may have changed since.
//
//   WriteWatch watch(writesOrEventsOf(table));
//   watch.restart();
//   rows = readSome(table);
//   ...
//   if (watch.mayHaveChanged()) ...  // read them again
//
// Functions throw on a failure.
#pragma once

#include <optional>

#include <vorn/ref.h>
#include <vorn/tables.h>
#include <vorn/write_counts.h>

#include "platform/answer.h"

namespace vorn {

// Returns the table's own counts. If it does not count its writes, returns an object that counts its events and those
// of its workspace. Some writes send no event, so use that only for rows that a cursor reads ahead and soon returns.
Ref<ITableWriteCounts> writesOrEventsOf(ITable& table);

class WriteWatch {
 public:
  // Without a counter, the table may have changed at any time.
  explicit WriteWatch(Ref<ITableWriteCounts> counter) noexcept : counter_(std::move(counter)) {}
  // Call this before the rows are read.
  void restart() { known_ = counts(); }
  bool mayHaveChanged() const { return !known_ || known_ != counts(); }

 private:
  std::optional<TableWriteCounts> counts() const {
    if (!counter_) return std::nullopt;
    return ask(*counter_, &ITableWriteCounts::get_WriteCounts);
  }

  Ref<ITableWriteCounts> counter_;  // may be null
  std::optional<TableWriteCounts> known_;
};

}  // namespace vorn

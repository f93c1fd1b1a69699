// Finds out whether a copy of a table's rows may still be used.
//
//   WriteWatch watch(table);
//   watch.restart();
//   rows = readAll(*table);
//   ...
//   if (watch.mayHaveChanged()) ...  // read them again
#pragma once

#include <optional>

#include <vorn/ref.h>
#include <vorn/tables.h>
#include <vorn/write_counts.h>

#include "platform/answer.h"

namespace vorn {

// A table that does not count its writes may have changed at any time. Functions throw on a failure.
class WriteWatch {
 public:
  explicit WriteWatch(ITable* table) noexcept : counter_(query<ITableWriteCounts>(table)) {}
  bool countsWrites() const noexcept { return counter_ != nullptr; }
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

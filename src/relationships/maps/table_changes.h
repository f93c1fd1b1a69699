// Collects the changes of a table that a copy of its rows has not caught up with.
#pragma once

#include <cstdint>
#include <unordered_set>

#include <vorn/ref.h>
#include <vorn/tables.h>
#include <vorn/write_counts.h>

#include "platform/or_throw.h"

namespace vorn {

// Events name the rows that changed. If the table counts more writes than the events account for, all rows count as
// changed. Functions that are not noexcept throw Failure.
class TableChanges {
 public:
  // Throws E_FAIL for a table that does not count its writes, because it may change at any time.
  explicit TableChanges(ITable& table) : table_(&table), counter_(queryOrThrow<ITableWriteCounts>(&table, E_FAIL)) {}
  ITable& table() const { return *table_; }

  // Compares the table's counts. Call it before the next two functions.
  void detectUnreportedWrites();
  bool areAllChanged() const noexcept { return areAllChanged_; }  // true at first
  const std::unordered_set<int64_t>& changedIds() const noexcept { return changedIds_; }
  // Call this after the copy has caught up.
  void clear() noexcept;
  void markAllChanged() noexcept { areAllChanged_ = true; }

  void onRowWritten(IRow& row) noexcept;
  void onUndoOrRedo() noexcept;

 private:
  void accountFor(uint64_t TableWriteCounts::*count);

  const Ref<ITable> table_;
  const Ref<ITableWriteCounts> counter_;
  TableWriteCounts known_;  // the writes that the copy includes, or that are marked below
  bool areAllChanged_ = true;
  std::unordered_set<int64_t> changedIds_;
};

}  // namespace vorn

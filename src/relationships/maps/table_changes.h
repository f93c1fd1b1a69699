// Collects the changes of a table that a copy of its rows has not caught up with.
#pragma once

#include <cstdint>
#include <unordered_set>

#include <vorn/ref.h>
#include <vorn/tables.h>
#include <vorn/write_counts.h>

namespace vorn {

// Events name the rows that changed. If the table counts more writes than the events account for, all rows count as
// changed. Functions that are not noexcept throw Failure.
class TableChanges {
 public:
  explicit TableChanges(ITable& table) noexcept : table_(&table), counter_(query<ITableWriteCounts>(&table)) {}
  ITable& table() const { return *table_; }

  // Compares the table's counts. Call it before the next two functions.
  void detectUnreportedWrites();
  bool areAllChanged() const noexcept { return areAllChanged_; }  // true at first
  const std::unordered_set<int64_t>& changedIds() const noexcept { return changedIds_; }
  // Call this after the copy has caught up.
  void clear() noexcept;
  void markAllChanged() noexcept { areAllChanged_ = true; }

  void onRowWritten(IRow& row) noexcept;
  void onUnknownRowWritten() noexcept { wasEdited_ = areAllChanged_ = true; }
  void onStartEditing() noexcept { wasEdited_ = false; }
  // The edits may have been rolled back, and it is unknown which.
  void onEditsEnded() noexcept { areAllChanged_ |= wasEdited_; }
  void onUndoOrRedo() noexcept;

 private:
  void accountFor(uint64_t TableWriteCounts::*count);

  const Ref<ITable> table_;
  const Ref<ITableWriteCounts> counter_;  // may be null
  TableWriteCounts known_;                // the writes that the copy includes, or that are marked below
  bool areAllChanged_ = true;
  std::unordered_set<int64_t> changedIds_;
  bool wasEdited_ = false;  // a row event has arrived since the edit session started
};

}  // namespace vorn

// The state of a row object in memory, for edits that may fail. Without it, a row would keep the values of a change
// that was rolled back, and its next Store would write them.
#pragma once

#include <vector>

#include "core/workspace/atomic_change.h"
#include "rows/feature/row_changes.h"

namespace vorn {

// Objects in the row, such as its shape, may be replaced until restore is called, but must not be changed in place.
class SavedRow {
 public:
  explicit SavedRow(Feature& row);
  // Call it once the stored changes are rolled back.
  void restore() noexcept;

 private:
  struct SavedSlot {
    Variant value;
    uint32_t checksum, changed;
  };

  Feature* row_;
  std::vector<SavedSlot> slots_;  // in the order of RowRecord::forEachSlot
  RowChanges::Originals originals_;
  ShapeChanges::State shape_;
  bool wasNew_, wasDeleted_;
};

// An AtomicChange that also covers one row object in memory.
class AtomicRowChange {
 public:
  // Throws Failure.
  explicit AtomicRowChange(Feature& row);
  ~AtomicRowChange();

  // False if the workspace cannot roll back. Neither the stored rows nor the row object are restored then.
  bool isAtomic() const noexcept { return change_.isAtomic(); }
  void commit();
  // Restores the row object now, for a caller that takes the stored changes back by itself.
  void restoreRowObject() noexcept;

 private:
  AtomicChange change_;
  SavedRow saved_;
  bool isOpen_ = true;
};

}  // namespace vorn

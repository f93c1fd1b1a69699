// Turns records of the delta table into rows of the edited table.
#pragma once

#include <vorn/id_sets.h>

#include "editing/session/pending_edits.h"

namespace vorn {

class SessionRows {
 public:
  // With `recycling`, every call returns the same row object.
  SessionRows(const EditedTable& table, bool recycling);
  ~SessionRows();
  SessionRows(const SessionRows&) = delete;
  SessionRows& operator=(const SessionRows&) = delete;

  // Moves the record's values into a row. If the table's cursors share a row object for the record, returns that object
  // instead, as it is.
  Ref<IRow> take(std::span<RowValueSlot> record);
  // Copies the values and the objects in them.
  Ref<IRow> copy(std::span<const RowValueSlot> record);

 private:
  Ref<IRow> findPooled(std::span<const RowValueSlot> record) const;
  Ref<IRow> refill(std::span<RowValueSlot> record);

  const EditedTable& table_;
  RowFactory factory_;
  const bool recycles_;
  Ref<IRowPoolOwner> pools_;
  Ref<IObjectCache> pool_;  // null unless the table shares row objects

  // Set when the first row is recycled. The slots belong to it.
  Ref<IRow> recycled_;
  Ref<IRowSetup> recycledSetup_;
  std::span<RowValueSlot> recycledSlots_;
};

}  // namespace vorn

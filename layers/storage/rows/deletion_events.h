// The events for rows that are deleted without row objects.
//
// Sinks are notified only after the whole deletion has succeeded. The row objects for the first events are made before
// it, and for many rows the remaining values wait in a spool, so that few objects exist at a time. Values are read only
// if a sink needs objects.
#pragma once

#include <optional>
#include <vector>

#include "storage/rows/row_maker.h"
#include "storage/sqlite/row_spool.h"
#include "storage/table/table.h"

namespace vorn::storage {

class DeletionEvents {
 public:
  // Whether the table has a sink for these events.
  static bool areWanted(Table& table) noexcept;

  explicit DeletionEvents(Table& table) noexcept : table_(&table) {}
  // Call it before the rows are deleted. Throws on failure.
  void add(const std::vector<int64_t>& ids);
  // Call it once, after the commit. If memory does not suffice for the object of a spooled row, its OnDelete is
  // omitted, because the deletion has been made. OnRowsDeleted always lists all rows.
  void fire() noexcept;

 private:
  void fireFor(IObject& object) noexcept;

  const Ref<Table> table_;
  std::vector<int64_t> ids_;
  std::vector<Ref<IObject>> objects_;
  std::optional<RowMaker> maker_;
  std::optional<RowSpool> spool_;  // not used if an edit session shows the rows
};

}  // namespace vorn::storage

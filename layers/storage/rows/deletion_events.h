// The events for rows that are deleted without row objects.
//
// Sinks are notified only after the whole deletion has succeeded. Until then the values for their row objects wait in
// a spool, so that only one object exists at a time. Values are read only if a sink needs objects.
#pragma once

#include <optional>
#include <vector>

#include "storage/rows/row_maker.h"
#include "storage/sqlite/row_spool.h"
#include "storage/table/table.h"

namespace vorn::storage {

// Methods throw on failure.
class DeletionEvents {
 public:
  // Whether the table has a sink for these events.
  static bool areWanted(Table& table) noexcept;

  explicit DeletionEvents(Table& table) noexcept : table_(&table) {}
  // Call it before the rows are deleted.
  void add(const std::vector<int64_t>& ids);
  // Call it once, after the commit.
  void fire();

 private:
  void fireFor(IObject& object);

  const Ref<Table> table_;
  std::vector<int64_t> ids_;
  std::optional<RowMaker> maker_;
  std::optional<RowSpool> spool_;
  std::vector<Ref<IObject>> edited_;  // in place of the spool if an edit session shows the rows
};

}  // namespace vorn::storage

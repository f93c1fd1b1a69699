// Makes a table's row objects and fills them with what a statement found.
#pragma once

#include <memory>
#include <vector>

#include "core/tables/row_factory.h"
#include "storage/sqlite/values.h"

struct sqlite3_stmt;

namespace vorn::storage {

class RowMaker {
 public:
  // Rows that carry these of the table's fields, and shapes in the system `output` when there is one.
  // Whoever holds this holds the owner.
  RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table, const std::vector<int>& fields,
           Ref<ISpatialReference> output = {});
  // Rows with all fields.
  RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table);

  const Ref<IFields>& fields() const noexcept { return factory_.fields(); }

  // The statement's first columns are the fields.
  Ref<IRow> make(sqlite3_stmt* values);
  // The same row every time.
  const Ref<IRow>& refill(sqlite3_stmt* values);
  // Without values; none of them counts as written.
  Ref<IRow> makeEmpty() { return factory_.make(RowSlots(readers_.size())); }

 private:
  void read(sqlite3_stmt* values, std::span<RowValueSlot> slots) const;

  RowFactory factory_;
  std::vector<ValueReader> readers_;  // one for each slot
  int shapeSlot_ = -1;
  const Ref<ISpatialReference> output_;

  Ref<IRow> recycled_;
  Ref<IRowSetup> recycledSetup_;
  Ref<IFeatureChangesImpl> recycledChanges_;
  std::span<RowValueSlot> recycledSlots_;
};

}  // namespace vorn::storage

// Creates a table's row objects and fills them from a statement's current row.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "core/tables/held_row.h"
#include "core/tables/row_factory.h"
#include "storage/sqlite/values.h"

struct sqlite3_stmt;

namespace vorn::storage {

class RowMaker {
 public:
  // The rows carry only `fields`. Shapes are projected to `output` unless it is null, and timestamps are expressed
  // in `timeOffset` minutes from UTC unless it is empty. The caller must keep `owner` alive.
  RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table, const std::vector<int>& fields,
           Ref<ISpatialReference> output = {}, std::optional<int16_t> timeOffset = {});
  // The rows carry all fields.
  RowMaker(ITable& owner, const std::shared_ptr<const TableSchema>& table);

  const Ref<IFields>& fields() const noexcept { return factory_.fields(); }

  // Returns a new row. The statement's first columns must be the fields, in order. A caller that has already read the
  // ObjectID passes it as `id`, which saves reading it again; 0 means that it is not known.
  Ref<IRow> make(sqlite3_stmt* values, int64_t id = 0);
  // Like make, but reuses one row object.
  const Ref<IRow>& refill(sqlite3_stmt* values, int64_t id = 0);
  // Returns a new row whose values are all empty and unchanged.
  Ref<IRow> makeEmpty() { return factory_.make(RowSlots(readers_.size())); }

 private:
  void read(sqlite3_stmt* values, int64_t id, std::span<RowValueSlot> slots) const;

  RowFactory factory_;
  std::vector<ValueReader> readers_;  // one for each slot
  int shapeSlot_ = -1;
  int idColumn_;  // the ObjectID, or else the column after the fields, in which a statement may select the rowid
  const Ref<ISpatialReference> output_;

  // Set by the first refill. The slots are owned by the recycled row.
  Ref<IRow> recycled_;
  Ref<IRowSetup> recycledSetup_;
  Ref<IHeldRow> recycledHeld_;  // null for a host's row
  std::span<RowValueSlot> recycledSlots_;
};

}  // namespace vorn::storage

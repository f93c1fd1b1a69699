/*
 * Builds row objects from records by moving their values instead of copying them. A record passes
 * through take, which tries the recycled row, then the table's pool, and only then makes a new
 * row. Recycling and pooling exclude each other, since the constructor opens a pool only without
 * recycling. The destructor closes the pool.
 */
#include "editing/session/session_rows.h"

#include <algorithm>

#include "core/errors.h"
#include "framework/classes/uid_of.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

RowLayout layoutOf(const EditedTable& table) {
  return {.rowClass = guidOf(ask(table.table, &ITable::get_CLSID).get()),
          .fields = table.fields,
          .oidField = table.oidField,
          .shapeField = table.shapeField};
}

}  // namespace

SessionRows::SessionRows(const EditedTable& table, bool recycling)
    : table_(table), factory_(table.table, layoutOf(table)), recycles_(recycling) {
  if (recycling) return;
  pools_ = query<IRowPoolOwner>(&table.table);
  if (pools_) check(pools_->OpenPool(pool_.out()));
}

SessionRows::~SessionRows() {
  if (pool_) static_cast<void>(pools_->ClosePool());
}

Ref<IRow> SessionRows::findPooled(std::span<const RowValueSlot> record) const {
  Ref<IRow> row;
  if (!pool_) return row;
  // A record whose id is not a whole number is looked up as -1.
  const int64_t id = wholeNumberOf(record[table_.oidField].value).value_or(-1);
  const HRESULT found = keepingErrorInfo([&] { return pools_->FindRow(pool_.get(), id, row.out()); });
  return found == S_OK ? row : nullptr;
}

Ref<IRow> SessionRows::take(std::span<RowValueSlot> record) {
  if (recycled_) return refill(record);
  // On a hit the record keeps its values, because nothing has been swapped yet.
  if (Ref<IRow> pooled = findPooled(record)) return pooled;
  RowSlots slots(record.size());
  const std::span<RowValueSlot> values = slots.get();
  // The record gets the new row's blank slots in exchange, so each value keeps a single owner.
  std::ranges::swap_ranges(values, record);
  const Ref<IRow> row = factory_.make(std::move(slots));
  if (recycles_) {
    recycledSetup_ = queryOrThrow<IRowSetup>(row);
    check(recycledSetup_->put_Recycled(VARIANT_TRUE));
    // The span outlives the move of `slots` into the row, and refill writes through it.
    recycledSlots_ = values;
    recycled_ = row;
  }
  if (pool_) check(pool_->Add(row.get()));
  return row;
}

Ref<IRow> SessionRows::refill(std::span<RowValueSlot> record) {
  // Must come before the loop, which overwrites the slots without releasing what they hold.
  check(recycledSetup_->ClearValues());
  for (size_t i = 0; i < record.size(); ++i) recycledSlots_[i] = std::exchange(record[i], {});
  factory_.setUp(*recycledSetup_, recycledSlots_);
  check(recycledSetup_->ClearDeleted());
  return recycled_;
}

Ref<IRow> SessionRows::copy(std::span<const RowValueSlot> record) {
  RowSlots copies(record.size());
  for (size_t i = 0; i < record.size(); ++i)
    copies.get()[i] = {.value = ownCopy(record[i].value).detach(), .checksum = record[i].checksum};
  return take(copies.get());
}

}  // namespace vorn

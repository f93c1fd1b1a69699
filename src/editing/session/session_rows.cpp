#include "editing/session/session_rows.h"

#include <vorn/collections.h>

#include "core/errors.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

RowLayout layoutOf(const EditedTable& table) {
  Guid rowClass;
  check(queryOrThrow<IUIDGuid>(ask(table.table, &ITable::get_CLSID))->GetGuid(&rowClass, nullptr));
  return {.rowClass = rowClass, .fields = table.fields, .oidField = table.oidField, .shapeField = table.shapeField};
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

Ref<IRow> SessionRows::findPooled(int64_t id) const {
  Ref<IRow> row;
  if (pool_ && keepingErrorInfo([&] { return pools_->FindRow(pool_.get(), id, row.out()); }) != S_OK) return nullptr;
  return row;
}

Ref<IRow> SessionRows::take(std::span<RowValueSlot> record) {
  if (recycled_) return refill(record);
  RowSlots slots(record.size());
  const std::span<RowValueSlot> values = slots.get();
  for (size_t i = 0; i < record.size(); ++i) std::swap(values[i].value, record[i].value);
  const Ref<IRow> row = factory_.make(std::move(slots));
  if (recycles_) {
    check(queryOrThrow<IRowSetup>(row)->put_Recycled(VARIANT_TRUE));
    recycledSlots_ = values;
    recycled_ = row;
  }
  if (pool_) check(pool_->Add(row.get()));
  return row;
}

Ref<IRow> SessionRows::refill(std::span<RowValueSlot> record) {
  const auto setup = queryOrThrow<IRowSetup>(recycled_);
  check(setup->ClearValues());
  for (size_t i = 0; i < record.size(); ++i) recycledSlots_[i].value = std::exchange(record[i].value, {});
  factory_.setUp(*setup, recycledSlots_);
  check(setup->ClearDeleted());
  return recycled_;
}

Ref<IRow> SessionRows::copy(std::span<const RowValueSlot> record) {
  RowSlots copies(record.size());
  for (size_t i = 0; i < record.size(); ++i) copies.get()[i].value = ownCopy(record[i].value).detach();
  return take(copies.get());
}

}  // namespace vorn

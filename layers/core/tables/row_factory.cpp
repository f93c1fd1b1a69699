/*
 * Passes arrays of value slots into and out of rows, using a memory stream as the carrier of a
 * pointer and a size in bytes. SlotAccess asks a row for its slots this way, and RowFactory goes
 * the other way to set up a new row with slots that were filled beforehand.
 */
#include "core/tables/row_factory.h"

#include <algorithm>

#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

// Room for at least one slot is requested, so a row without fields gets a block too.
RowSlots::RowSlots(size_t count)
    : data_(static_cast<RowValueSlot*>(CoTaskMemAlloc(std::max<size_t>(count, 1) * sizeof(RowValueSlot)))),
      count_(count) {
  if (!data_) throw std::bad_alloc();
  std::fill_n(data_, count, RowValueSlot{});
}

RowSlots::~RowSlots() {
  if (!data_) return;
  for (RowValueSlot& slot : get()) static_cast<void>(VariantClear(&slot.value));
  CoTaskMemFree(data_);
}

std::span<RowValueSlot> SlotAccess::of(IRowSetup& row) {
  void* slots = nullptr;
  uint32_t size = 0;
  if (!carrier_) check(create(CLSID_MemoryStream, carrier_));
  check(row.CopyValuesTo(carrier_.get()));
  check(carrier_->GetBuffer(&slots, &size));
  // The stream counts bytes, the span counts slots.
  return {static_cast<RowValueSlot*>(slots), size / sizeof(RowValueSlot)};
}

std::span<RowValueSlot> RecycledSlotAccess::of(IRow& row) {
  if (&row != row_.get()) {
    // The row is remembered only after its slots were found. If the lookup throws, the former row
    // and its slots still match.
    slots_ = access_.of(*queryOrThrow<IRowSetup>(&row));
    row_ = &row;
  }
  return slots_;
}

RowFactory::RowFactory(ITable& table, RowLayout layout) : table_(table), layout_(std::move(layout)) {
  if (!layout_.fields) throw Failure(E_INVALIDARG, u"The row layout has no fields.");
  check(create(CLSID_MemoryStream, carrier_));
}

Ref<IRow> RowFactory::make(RowSlots slots) {
  Ref<IRowSetup> row;
  check(create(layout_.rowClass, row));
  setUp(*row, slots.handOver());  // the row owns the slots now, even if its setup fails
  Ref<IRow> made = query<IRow>(row);
  if (!made) throw Failure(E_NOINTERFACE, u"The table's row class does not implement IRow.");
  return made;
}

void RowFactory::setUp(IRowSetup& row, std::span<RowValueSlot> slots) {
  check(carrier_->PutBuffer(slots.data(), static_cast<uint32_t>(slots.size_bytes()), 0));
  check(row.Setup(&table_, layout_.oidField, carrier_.get(), layout_.fields.get()));
  // A negative index means that the layout has no shape.
  if (layout_.shapeField < 0) return;
  if (const auto feature = query<IFeatureSetup>(&row)) check(feature->SetShapeFieldIndex(layout_.shapeField));
}

}  // namespace vorn

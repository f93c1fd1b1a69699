#include "core/row_factory.h"

#include <algorithm>

#include "platform/answer.h"

namespace vorn {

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

RowFactory::RowFactory(ITable& table, RowKind kind) : table_(table), kind_(std::move(kind)) {
  if (!kind_.fields) throw Failure(E_INVALIDARG);
  check(create(CLSID_MemoryStream, carrier_));
}

Ref<IRow> RowFactory::make(RowSlots slots) {
  Ref<IRowSetup> row;
  check(create(kind_.rowClass, row));
  setUp(*row, slots.handOver());  // the row frees them from here on, whatever happens
  return query<IRow>(row);
}

void RowFactory::setUp(IRowSetup& row, std::span<RowValueSlot> slots) {
  check(carrier_->PutBuffer(slots.data(), static_cast<uint32_t>(slots.size_bytes()), 0));
  check(row.Setup(&table_, kind_.oidField, carrier_.get(), kind_.fields.get()));
  if (kind_.shapeField < 0) return;
  if (const auto feature = query<IFeatureSetup>(&row)) check(feature->SetShapeFieldIndex(kind_.shapeField));
}

HRESULT FdaCoreUtil::CreateRowBuffer(ITable& table, const RowKind& kind, IRowBuffer** buffer) noexcept {
  if (!buffer) return E_POINTER;
  *buffer = nullptr;
  return guard([&] {
    RowFactory factory(table, kind);
    *buffer = factory.make(RowSlots(ask(*kind.fields, &IFields::get_FieldCount))).detach();
  });
}

}  // namespace vorn

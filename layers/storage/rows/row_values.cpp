#include "storage/rows/row_values.h"

#include <utility>

#include <vorn/errors.h>

#include "core/schema/field_lookup.h"
#include "core/tables/row_copy.h"

namespace vorn::storage {

const VARIANT& RowValues::value(int field) const noexcept {
  static const VARIANT none{};
  const RowValueSlot* slot = (*this)[field];
  return slot ? slot->value : none;
}

Ref<IField> RowValues::sourceOf(int field) const { return fieldAt(*given_, indexInRow_[field]); }

void RowValues::read(IRowBuffer& buffer) {
  const auto row = query<IRowSetup>(&buffer);
  if (!row) return copy(buffer);
  if (ask(*row, &IRowSetup::get_IsDeleted)) throw Failure(error::FeatureDeleted);
  Ref<IFields> fields;
  check(row->get_Fields(fields.out()));
  if (!fields) throw Failure(E_INVALIDARG, u"The row has no fields.");
  if (fields != fields_) {
    fields_ = nullptr;  // stays null if matching throws
    matchFields(*fields, fieldMapOf(*fields));
    fields_ = std::move(fields);
  }
  const std::span<RowValueSlot> slots = access_.of(*row);
  slots_ = slots.data();
  slotCount_ = static_cast<int>(slots.size());
}

void RowValues::copy(IRowBuffer& buffer) {
  fields_ = nullptr;
  Ref<IFields> fields;
  check(buffer.get_Fields(fields.out()));
  int32_t count = 0;
  check(fields->get_FieldCount(&count));
  copies_.assign(count, {});
  copySlots_.assign(count, {});
  for (int32_t i = 0; i < count; ++i) {
    check(buffer.get_Value(i, copies_[i].out()));
    copySlots_[i] = {.value = copies_[i], .changed = 1};
  }
  matchFields(*fields, {});
  slots_ = copySlots_.data();
  slotCount_ = count;
}

// The buffer may predate a schema change or belong to another table.
void RowValues::matchFields(IFields& fields, std::span<const int32_t> slotOfField) {
  const FieldMap map = mapRowToTable(fields, *table_->fieldObjects);
  given_ = &fields;
  indexInRow_.assign(table_->fields.size(), -1);
  slotOfField_.assign(table_->fields.size(), -1);
  for (int i = 0; i < std::ssize(map); ++i) {
    if (map[i] == -1) continue;
    indexInRow_[map[i]] = i;
    slotOfField_[map[i]] = slotOfField.empty() ? i : slotOfField[i];
  }
}

}  // namespace vorn::storage

/*
 * Lets a writer look up a buffer's values by the table's field indexes, however the buffer orders
 * its own fields. read prepares everything for one buffer: it matches the fields, then points to
 * the row's slots or to copies of the values. The other methods refer to the latest buffer read.
 */
#include "storage/rows/row_values.h"

#include <utility>

#include "core/schema/field_lookup.h"
#include "core/tables/changed_shape.h"
#include "core/tables/row_copy.h"

namespace vorn::storage {

const VARIANT& RowValues::value(int field) const noexcept {
  static const VARIANT none{};
  const RowValueSlot* slot = (*this)[field];
  return slot ? slot->value : none;
}

bool RowValues::isChanged(int field) const {
  const RowValueSlot* const slot = (*this)[field];
  // An empty value does not count as set, even if its slot is marked as changed.
  return slot && slot->value.vt != VT_EMPTY && (slot->changed || (field == table_->shape && hasChangedShape(*buffer_)));
}

Ref<IField> RowValues::sourceOf(int field) const { return fieldAt(*fields_, indexInRow_[field]); }

void RowValues::read(IRowBuffer& buffer) {
  const auto row = query<IRowSetup>(&buffer);
  // Reading a value fails with FeatureDeleted, or finds that the deletion was taken back.
  if (row && ask(*row, &IRowSetup::get_IsDeleted)) check(buffer.get_Value(0, Variant().out()));
  Ref<IFields> fields = row ? ask(*row, &IRowSetup::get_Fields) : ask(buffer, &IRowBuffer::get_Fields);
  if (!fields) throw Failure(E_INVALIDARG, u"The row has no fields.");
  // Matching is skipped while successive buffers share one field collection and are of the same
  // kind, as in a loop over similar rows.
  if (fields != fields_ || hasSlots_ != (row != nullptr)) {
    fields_ = nullptr;  // stays null if matching throws
    hasSlots_ = row != nullptr;
    matchFields(*fields);
    fields_ = std::move(fields);
  }
  buffer_ = &buffer;
  const std::span<RowValueSlot> slots = row ? access_.of(*row) : copy(buffer);
  slots_ = slots.data();
  slotCount_ = static_cast<int>(slots.size());
}

std::span<RowValueSlot> RowValues::copy(IRowBuffer& buffer) {
  const int32_t count = ask(*fields_, &IFields::get_FieldCount);
  copies_.assign(count, {});
  copySlots_.assign(count, {});
  for (int32_t i = 0; i < count; ++i) {
    check(buffer.get_Value(i, copies_[i].out()));
    // Such a buffer does not tell which values were set, so every one is marked as changed.
    // copies_ owns the strings and objects that these slots refer to.
    copySlots_[i] = {.value = copies_[i], .changed = 1};
  }
  return copySlots_;
}

// The buffer may predate a schema change or belong to another table.
void RowValues::matchFields(IFields& fields) {
  const FieldMap map = mapRowToTable(fields, *table_->fieldObjects);
  const std::span<const int32_t> slots = hasSlots_ ? fieldMapOf(fields) : std::span<const int32_t>();
  indexInRow_.assign(table_->fields.size(), -1);
  slotOfField_.assign(table_->fields.size(), -1);
  for (int i = 0; i < std::ssize(map); ++i) {
    if (map[i] == -1) continue;
    indexInRow_[map[i]] = i;
    // If map is {3, -1, 0} for a table of four fields, indexInRow_ becomes {2, -1, -1, 0}. With
    // row slots {1, -1, 0}, slotOfField_ becomes {0, -1, -1, 1}.
    slotOfField_[map[i]] = hasSlots_ ? slots[i] : i;
  }
}

}  // namespace vorn::storage

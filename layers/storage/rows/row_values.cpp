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

Ref<IField> RowValues::sourceOf(int field) const { return fieldNamed(*given_, table_->fields[field].name); }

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

// Fields are matched by name, because the buffer may predate a schema change or belong to another table. A class has
// only one shape, which may have another name there: a field checker changes it for a folder workspace.
void RowValues::matchFields(IFields& fields, std::span<const int32_t> slotOfField) {
  requireCommonField(fields, *table_->fieldObjects);
  given_ = &fields;
  slotOfField_.assign(table_->fields.size(), -1);
  for (size_t i = 0; i < table_->fields.size(); ++i) {
    auto same = static_cast<int32_t>(i);
    if (&fields != table_->fieldObjects.get()) {
      check(fields.FindField(BString(table_->fields[i].name), &same));
      if (same < 0 && std::cmp_equal(i, table_->shape)) same = firstIndexOfType(fields, vornFieldTypeGeometry);
    }
    if (slotOfField.empty())
      slotOfField_[i] = same;
    else if (same >= 0 && std::cmp_less(same, slotOfField.size()))
      slotOfField_[i] = slotOfField[same];
  }
}

}  // namespace vorn::storage

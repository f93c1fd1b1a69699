// Gives access to the values of any row buffer by a table's field indexes.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include <vorn/rows.h>

#include "core/tables/row_factory.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

class RowValues {
 public:
  explicit RowValues(std::shared_ptr<const TableSchema> table) : table_(std::move(table)) {}

  // Refers to the buffer's own slots if it exposes them, so the values are valid only until the buffer changes.
  void read(IRowBuffer& buffer);

  // Returns null if the buffer does not carry the field.
  const RowValueSlot* operator[](int field) const noexcept {
    const int slot = slotOfField_[field];
    return slot >= 0 && slot < slotCount_ ? slots_ + slot : nullptr;
  }
  // Returns VT_EMPTY if the buffer does not carry the field.
  const VARIANT& value(int field) const noexcept;
  // Whether the value was set. A shape may also have been changed in place.
  bool isChanged(int field) const;
  // Notes in the buffer which shape is stored now. Does nothing for 0.
  void putChecksum(int shapeField, uint32_t checksum) noexcept {
    if (checksum && (*this)[shapeField]) slots_[slotOfField_[shapeField]].checksum = checksum;
  }
  // Returns the buffer's own field, whose type may differ from that of the table's. The buffer must carry it.
  Ref<IField> sourceOf(int field) const;

 private:
  void matchFields(IFields& fields);
  std::span<RowValueSlot> copy(IRowBuffer& buffer);

  const std::shared_ptr<const TableSchema> table_;
  // Of the latest buffer:
  IRowBuffer* buffer_ = nullptr;
  Ref<IFields> fields_;           // null if they could not be matched
  bool hasSlots_ = false;         // whether it exposes its slots; otherwise each value is copied to a slot of its index
  std::vector<int> indexInRow_;   // of each field; -1 if the buffer lacks it
  std::vector<int> slotOfField_;  // the same
  RowValueSlot* slots_ = nullptr;
  int slotCount_ = 0;
  SlotAccess access_;
  std::vector<Variant> copies_;  // used for a buffer that does not expose its slots
  std::vector<RowValueSlot> copySlots_;
};

}  // namespace vorn::storage

// The values of a row buffer, whoever made it, by the fields of a table.
#pragma once

#include <memory>
#include <vector>

#include <vorn/rows.h>
#include <vorn/streams.h>

#include "storage/schema/schema.h"

namespace vorn::storage {

class RowValues {
 public:
  explicit RowValues(std::shared_ptr<const TableSchema> table) : table_(std::move(table)) {}

  // Refers to the buffer's own values where it can: they count until the buffer changes.
  void read(IRowBuffer& buffer);

  // Null: the buffer doesn't carry the field.
  const RowValueSlot* operator[](int field) const noexcept {
    const int slot = slotOfField_[field];
    return slot >= 0 && slot < slotCount_ ? slots_ + slot : nullptr;
  }
  // VT_EMPTY when there is none.
  const VARIANT& value(int field) const noexcept;

 private:
  void matchFields(IFields& fields, const int32_t* slotOfField);
  void copy(IRowBuffer& buffer);

  const std::shared_ptr<const TableSchema> table_;
  Ref<IFields> fields_;           // of the last buffer
  std::vector<int> slotOfField_;  // -1: none
  const RowValueSlot* slots_ = nullptr;
  int slotCount_ = 0;
  Ref<IByteBufferStream> stream_;
  std::vector<Variant> copies_;  // of a buffer that doesn't show its own
  std::vector<RowValueSlot> copySlots_;
};

}  // namespace vorn::storage

// Marks values that the session puts directly into the slots of a row, which is faster than IRowBuffer::put_Value.
#pragma once

#include <span>
#include <vector>

#include <vorn/rows.h>

#include "platform/failure.h"

namespace vorn {

// While this object exists, the slots and IRowChanges both report the added fields as changed, because a table may ask
// either which values to write. It leaves no marks in the row, which may be recycled.
class ChangedSlots {
 public:
  ChangedSlots(IRow& row, std::span<RowValueSlot> slots) : changes_(query<IRowChangesImpl>(&row)), slots_(slots) {}
  ~ChangedSlots() {
    for (const int32_t field : fields_) {
      slots_[field].changed = 0;
      if (changes_) static_cast<void>(changes_->put_ValueChanged(field, VARIANT_FALSE));
    }
  }
  ChangedSlots(const ChangedSlots&) = delete;
  ChangedSlots& operator=(const ChangedSlots&) = delete;

  // Call this before the value is replaced, so that the row keeps the original one.
  void add(int32_t field) {
    fields_.push_back(field);
    if (changes_) check(changes_->put_ValueChanged(field, VARIANT_TRUE));
    slots_[field].changed = 1;
  }

 private:
  const Ref<IRowChangesImpl> changes_;
  const std::span<RowValueSlot> slots_;
  std::vector<int32_t> fields_;
};

}  // namespace vorn

// The record that a table puts into a row: the owning table, the fields and the value slots.
#pragma once

#include <string>

#include <vorn/tables.h>

#include "framework/collections/small_array.h"
#include "rows/feature/feature_entry.h"

namespace vorn {

class RowRecord : public FeatureEntry<RowRecord, IRowSetup> {
 public:
  HRESULT Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept override;
  HRESULT ClearValues() noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept final;
  HRESULT CopyValuesTo(IByteBufferStream* values) noexcept override;
  HRESULT get_IsDeleted(VARIANT_BOOL* deleted) noexcept override { return answer(deleted, isDeleted_); }
  HRESULT put_IsNew(VARIANT_BOOL isNew) noexcept override;
  HRESULT put_Recycled(VARIANT_BOOL recycled) noexcept override;
  HRESULT get_Recycled(VARIANT_BOOL* recycled) noexcept override { return answer(recycled, isRecycled_); }
  HRESULT ClearDeleted() noexcept override;

  // Null before Setup, and for a row without a table.
  const Ref<ITable>& owner() const noexcept { return owner_; }
  // Null before Setup.
  const Ref<IFields>& fields() const noexcept { return fields_; }
  int32_t fieldCount() const noexcept { return static_cast<int32_t>(places_.size()); }
  bool hasField(int32_t index) const noexcept { return index >= 0 && index < fieldCount(); }
  // Fails if there is no such field, also if the collection is a host's and reports a success without returning one.
  HRESULT findField(int32_t index, Ref<IField>& field) const noexcept;
  // Requires hasField(index). The field is null if it was removed from the collection after Setup.
  IField* peekField(int32_t index) const noexcept { return fieldsInfo_->PeekField(index); }

  // Returns the slot that holds a field's value, or null if the field does not exist or was not fetched.
  RowValueSlot* slotOf(int32_t index) const noexcept {
    if (!hasField(index)) return nullptr;
    const int32_t slot = places_[index];
    return slot >= 0 && slot < slotCount_ ? slots_ + slot : nullptr;
  }
  template <class Action>
  void forEachSlot(Action&& action) const {
    for (int32_t index = 0; index < fieldCount(); ++index)
      if (RowValueSlot* slot = slotOf(index)) action(*slot);
  }

  int32_t oidField() const noexcept { return oidField_; }
  RowValueSlot* oidSlot() const noexcept { return oidSlot_; }
  // Returns the ObjectID, or -1 if the row has none.
  int64_t oid() const noexcept;
  // Names the row's class and ObjectID, for error messages.
  std::u16string rowText() const noexcept;

  bool isRecycled() const noexcept { return isRecycled_; }
  bool isNew() const noexcept { return isNew_; }
  void setNew(bool isNew) noexcept { isNew_ = isNew; }
  bool isDeleted() const noexcept { return isDeleted_; }
  void markDeleted() noexcept { isDeleted_ = true; }

 protected:
  ~RowRecord() { CoTaskMemFree(slots_); }

 private:
  HRESULT placeValues() noexcept;
  HRESULT findOidField(int32_t index) noexcept;

  Ref<ITable> owner_;
  Ref<IFields> fields_;
  const IFieldsInfo* fieldsInfo_ = nullptr;  // non-owning; an interface of fields_
  // The slot of each field, or -1 if it was not fetched. Setup copies them, because the collection may change while the
  // row is alive. After a failed Setup a slot index may be out of range.
  SmallArray<int32_t, 12> places_;
  // The slots own their values. The row frees only the array that it holds when it is destroyed: an array
  // that Setup replaces stays the table's responsibility.
  RowValueSlot* slots_ = nullptr;
  int32_t slotCount_ = 0;
  int32_t oidField_ = -1;
  RowValueSlot* oidSlot_ = nullptr;  // an element of slots_; null without an owner or a fetched ObjectID

  // Setup leaves these three flags unchanged.
  bool isRecycled_ = false;  // a cursor reuses this object for its next record
  bool isNew_ = false;       // the table does not contain the row yet, so Store inserts it
  bool isDeleted_ = false;   // reading, writing and storing fail until ClearDeleted or put_IsNew(true)
};

}  // namespace vorn

/*
 * Takes over the value array that a table passes in and finds the slot of a field through a copied
 * map. Setup runs in a fixed order: adopt the array, copy the field map, reset the change marks,
 * then look for the ObjectID slot. Later calls reach the values through that map, except
 * ClearValues and CopyValuesTo, which work on the whole array. The flags for new, recycled and
 * deleted rows are independent of Setup.
 */
#include "rows/feature/row_record.h"

#include <algorithm>
#include <span>

#include <vorn/streams.h>

#include "core/errors.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// Frees what the value owns. The type is kept.
void releaseValue(VARIANT& value) noexcept {
  // The slot is emptied before anything is released, because a final Release can run code that
  // reads this slot again. Numbers pass through too: a VT_I4 of 5 becomes 0 and nothing is freed.
  VARIANT old = value;
  value.byref = nullptr;
  if (!old.byref) return;
  if (old.vt == VT_BSTR)
    SysFreeString(old.bstrVal);
  else if (old.vt == VT_UNKNOWN)
    old.punkVal->Release();
  else if (old.vt & VT_ARRAY)
    static_cast<void>(SafeArrayDestroy(old.parray));
}

}  // namespace

HRESULT RowRecord::Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept {
  if (!fields || !values) return E_INVALIDARG;
  void* data = nullptr;
  uint32_t size = 0;
  RETURN_IF_FAILED(values->GetBuffer(&data, &size));
  // Null data with a size of 0 is accepted and gives a row without slots.
  if (!data && size) return E_POINTER;
  if (owner != owner_.get()) owner_ = owner;
  if (fields != fields_.get()) fields_ = fields;
  slots_ = static_cast<RowValueSlot*>(data);
  slotCount_ = static_cast<int32_t>(size / sizeof(RowValueSlot));
  // This pointer leads into the previous array, so it must be gone before placeValues can fail and
  // return.
  oidSlot_ = nullptr;
  entry<FeatureShape>().resetSlot();
  RETURN_IF_FAILED(placeValues());
  // The marks are reached through places_, so this has to follow placeValues.
  static_cast<void>(entry<FieldChangeStates>().ResetFieldChangeStates());
  entry<RowChanges>().markAllUnchanged();
  RETURN_IF_FAILED(findOidField(oidFieldIndex));
  if (owner_) oidSlot_ = slotOf(oidField_);
  return S_OK;
}

HRESULT RowRecord::placeValues() noexcept {
  // Clearing first means that an early failure leaves a row without fields, for which slotOf
  // returns null.
  places_.clear();
  const auto info = query<IFieldsInfo>(fields_);
  if (!info) return refuse<IRowSetup>(E_NOINTERFACE, u"IFieldsInfo");
  fieldsInfo_ = info.get();
  int32_t count = 0;
  int32_t* map = nullptr;
  RETURN_IF_FAILED(fields_->get_FieldCount(&count));
  RETURN_IF_FAILED(info->get_FieldMap(&map));
  RETURN_IF_FAILED(guard([&] { places_.reset(count); }));
  if (count > 0 && !map) return E_POINTER;
  for (int32_t index = 0; index < count; ++index) places_[index] = map[index];
  // Negative entries pass, since they stand for fields that were not fetched. With 3 slots, the
  // map {0, -1, 2} is accepted and {0, 3} is refused.
  if (std::ranges::all_of(places_, [&](int32_t slot) { return slot < slotCount_; })) return S_OK;
  return refuse<IRowSetup>(
      error::IndexOutOfRange,
      u"Feature setup failed because field map contained indexes past the end of the value array.");
}

HRESULT RowRecord::findField(int32_t index, Ref<IField>& field) const noexcept {
  if (!fields_) return error::FieldNotFound;
  RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
  return field ? S_OK : error::FieldNotFound;
}

HRESULT RowRecord::findOidField(int32_t index) noexcept {
  oidField_ = index;
  // An index of -1 asks for a lookup by name in the table. A table that has no ObjectID, or fails
  // to say so, does not make Setup fail.
  if (index != -1 || !owner_) return S_OK;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (failed(owner_->get_HasOID(&has)) || !has) return S_OK;
  BString name;
  RETURN_IF_FAILED(owner_->get_OIDFieldName(name.out()));
  if (!name.empty()) static_cast<void>(fields_->FindField(name, &oidField_));
  return S_OK;
}

HRESULT RowRecord::ClearValues() noexcept {
  // Visit the slots rather than the fields: after a failed Setup the row owns slots that no field maps to.
  for (RowValueSlot& slot : std::span(slots_, slotCount_)) releaseValue(slot.value);
  entry<RowChanges>().clearOriginalValues();
  entry<ShapeChanges>().forgetShape();
  return S_OK;
}

HRESULT RowRecord::CopyValuesTo(IByteBufferStream* values) noexcept {
  if (!values) return E_INVALIDARG;
  static_cast<void>(entry<FeatureShape>().heldShape());  // a caller may have changed it in place
  // The slots are passed as raw bytes, including the pointers in them, and no reference is added
  // here.
  return values->PutBuffer(slots_, static_cast<uint32_t>(slotCount_ * sizeof(RowValueSlot)), 0);
}

HRESULT RowRecord::put_IsNew(VARIANT_BOOL isNew) noexcept {
  isNew_ = isNew != VARIANT_FALSE;
  if (isNew_) isDeleted_ = false;
  return S_OK;
}

HRESULT RowRecord::put_Recycled(VARIANT_BOOL recycled) noexcept {
  isRecycled_ = recycled != VARIANT_FALSE;
  return S_OK;
}

HRESULT RowRecord::ClearDeleted() noexcept {
  isDeleted_ = false;
  return S_OK;
}

HRESULT RowRecord::get_Fields(IFields** fields) noexcept {
  RETURN_IF_FAILED(answer(fields, fields_));
  return fields_ ? S_OK : E_FAIL;
}

// A slot whose value is no whole number, such as a null, also gives -1.
int64_t RowRecord::oid() const noexcept { return oidSlot_ ? wholeNumberOf(oidSlot_->value).value_or(-1) : -1; }

std::u16string RowRecord::rowText() const noexcept {
  std::u16string text;
  static_cast<void>(guard([&] {
    BString name;
    if (const auto dataset = query<IDataset>(owner_)) static_cast<void>(dataset->get_Name(name.out()));
    // Without an ObjectID slot the text gets no number at all, rather than the -1 that oid() would
    // return.
    text = vorn::rowText(name.view(), oidSlot_ ? std::optional(oid()) : std::nullopt);
  }));
  return text;
}

}  // namespace vorn

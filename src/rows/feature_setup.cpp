// How a table fills a row with a record's values, once or again for each record.
#include <utility>

#include "core/errors.h"
#include "interfaces/streams.h"
#include "rows/feature.h"

namespace vorn {
namespace {

// Frees what the variant points to and clears the data, but leaves the type as it is. The members
// share one union, so clearing `byref` also clears numbers: a VT_I4 of 5 becomes a VT_I4 of 0. The
// early return covers null pointers and zeros, which have nothing to free.
void release(VARIANT& value) noexcept {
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

const BString& validationStatusName() {
  static const BString name(u"ValidationStatus");
  return name;
}

}  // namespace

// The row works directly in the stream's buffer and does not copy it, so the buffer must stay
// where it is while the row uses these slots. If nothing but the contents has changed since the
// last call, the fields are not looked up again.
HRESULT Feature::Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept {
  if (!fields || !values) return E_INVALIDARG;
  void* data = nullptr;
  uint32_t size = 0;
  RETURN_IF_FAILED(values->GetBuffer(&data, &size));
  const int32_t slotCount = static_cast<int32_t>(size / sizeof(RowValueSlot));

  // A recycling cursor comes here for every record with what the row has already.
  const bool again = isSetUp_ && owner == owner_.get() && fields == fields_.get() && data == slots_ &&
                     slotCount == slotCount_ && oidFieldIndex == oidArgument_;
  // This is cleared on the short path too, so SetShapeFieldIndex must be called after each Setup
  // for the row to have a shape slot.
  shapeSlot_ = nullptr;
  if (!again) {
    // If a later step fails, the flag stays false and the next call does the full setup, even with
    // the same arguments.
    isSetUp_ = false;
    oidSlot_ = nullptr;
    if (owner != owner_.get()) owner_ = owner;
    slots_ = static_cast<RowValueSlot*>(data);
    slotCount_ = slotCount;
    RETURN_IF_FAILED(adoptFields(fields));
  }
  static_cast<void>(ResetFieldChangeStates());
  mergeOriginalValues();
  if (again) return S_OK;

  RETURN_IF_FAILED(findOidField(oidFieldIndex));
  if (owner_) {
    oidSlot_ = slotOf(oidField_);
    // The result of FindField is ignored, so -1 must stand here first to mean that there is no
    // such field.
    validationStatusField_ = -1;
    static_cast<void>(fields_->FindField(validationStatusName(), &validationStatusField_));
  }
  // The argument is kept, not the index that was found. If -1 was passed and findOidField arrived
  // at 0, the next call passes -1 again and must still count as the same.
  oidArgument_ = oidFieldIndex;
  isSetUp_ = true;
  return S_OK;
}

HRESULT Feature::adoptFields(IFields* fields) noexcept {
  fieldCount_ = 0;  // until the new collection's map is here
  if (fields != fields_.get()) fields_ = fields;
  int32_t count = 0;
  RETURN_IF_FAILED(fields->get_FieldCount(&count));
  const auto info = query<IFieldsInfo>(fields);
  if (!info) return E_NOINTERFACE;
  int32_t* map = nullptr;
  uint32_t* types = nullptr;
  RETURN_IF_FAILED(info->get_FieldMap(&map));
  RETURN_IF_FAILED(info->get_ValueTypes(&types));
  fieldMap_ = map;
  valueTypes_ = types;
  fieldCount_ = map && types ? count : 0;
  // With 5 slots a map entry of 4 is accepted and one of 5 is refused. Negative entries pass.
  for (int32_t index = 0; index < fieldCount_; ++index)
    if (fieldMap_[index] >= slotCount_)
      return fail<IRowSetup>(
          error::IndexOutOfRange,
          u"Feature setup failed because field map contained indexes past the end of the value array.");
  return S_OK;
}

HRESULT Feature::findOidField(int32_t index) noexcept {
  oidField_ = index;
  // An index from the caller is taken as it is. Only -1 makes the row ask its table, and a table
  // that fails to answer counts as having no ObjectID.
  if (index != -1 || !owner_) return S_OK;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (failed(owner_->get_HasOID(&has)) || !has) return S_OK;
  BString name;
  RETURN_IF_FAILED(owner_->get_OIDFieldName(name.out()));
  if (!name.empty()) static_cast<void>(fields_->FindField(name, &oidField_));
  return S_OK;
}

HRESULT Feature::SetShapeFieldIndex(int32_t index) noexcept {
  shapeSlot_ = slotOf(index);
  // An index without a slot leaves the row with no shape field, and the call still succeeds.
  shapeField_ = shapeSlot_ ? index : -1;
  return S_OK;
}

HRESULT Feature::ClearValues() noexcept {
  forEachSlot([](RowValueSlot& slot) { release(slot.value); });
  // The next record's values come now, and the last one's history is none of theirs.
  if (!editOriginals_.empty()) editOriginals_.clear();
  if (!readOriginals_.empty()) readOriginals_.clear();
  extent_ = {};
  return S_OK;
}

HRESULT Feature::CopyValuesTo(IByteBufferStream* values) noexcept {
  if (!values) return E_INVALIDARG;
  // The slots go out as raw bytes with the size in bytes; strings and objects in them are not
  // duplicated here.
  return values->PutBuffer(slots_, static_cast<uint32_t>(slotCount_ * sizeof(RowValueSlot)), 0);
}

HRESULT Feature::get_IsDeleted(VARIANT_BOOL* deleted) noexcept { return answer(deleted, deleted_); }

HRESULT Feature::put_IsNew(VARIANT_BOOL isNew) noexcept {
  isNew_ = isNew != VARIANT_FALSE;
  // A new row cannot be deleted as well. Passing false leaves the deleted state alone.
  if (isNew_) deleted_ = false;
  return S_OK;
}

HRESULT Feature::put_Recycled(VARIANT_BOOL recycled) noexcept {
  recycled_ = recycled != VARIANT_FALSE;
  return S_OK;
}

HRESULT Feature::get_Recycled(VARIANT_BOOL* recycled) noexcept { return answer(recycled, recycled_); }

HRESULT Feature::ClearDeleted() noexcept {
  deleted_ = false;
  return S_OK;
}

}  // namespace vorn

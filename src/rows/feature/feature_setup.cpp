// How a table fills a row with a record's values, once or again for each record.
#include <algorithm>
#include <span>
#include <utility>

#include <vorn/streams.h>

#include "core/errors.h"
#include "rows/feature/feature.h"

namespace vorn {
namespace {

// The pointer is emptied before the object is freed, so clearing a slot twice frees nothing twice.
// The type stays. Numbers share this storage with the pointer: they are zeroed too, and no branch
// frees anything for them.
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

}  // namespace

// Points the row at the values in the stream's buffer without copying them, so that buffer must
// stay valid as long as the row uses its slots, including the ClearValues in the destructor.
// SetShapeFieldIndex must follow, because the shape slot is left null here.
HRESULT Feature::Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept {
  if (!fields || !values) return E_INVALIDARG;
  void* data = nullptr;
  uint32_t size = 0;
  RETURN_IF_FAILED(values->GetBuffer(&data, &size));
  if (owner != owner_.get()) owner_ = owner;
  if (fields != fields_.get()) fields_ = fields;
  slots_ = static_cast<RowValueSlot*>(data);
  slotCount_ = static_cast<int32_t>(size / sizeof(RowValueSlot));
  // These pointed into the previous buffer, so they are dropped before the next step that can
  // fail.
  oidSlot_ = shapeSlot_ = nullptr;
  RETURN_IF_FAILED(placeValues());
  static_cast<void>(ResetFieldChangeStates());
  // A row filled again without ClearValues keeps its history: what was an original since the last
  // store becomes one since reading. After ClearValues there is nothing to merge.
  mergeOriginalValues();
  RETURN_IF_FAILED(findOidField(oidFieldIndex));
  // Looked up last, as it needs both the places of the fields and the index found just above.
  if (owner_) oidSlot_ = slotOf(oidField_);
  return S_OK;
}

// Maps a field's position to its slot and value type. With the map {0, 2, 1} and three slots,
// field 1 lives in slot 2; with two slots, the same map is refused because slot 2 is past the end.
HRESULT Feature::placeValues() noexcept {
  places_.clear();
  const auto info = query<IFieldsInfo>(fields_);
  if (!info) return E_NOINTERFACE;
  fieldsInfo_ = info.get();
  int32_t count = 0;
  int32_t* map = nullptr;
  uint32_t* types = nullptr;
  RETURN_IF_FAILED(fields_->get_FieldCount(&count));
  RETURN_IF_FAILED(info->get_FieldMap(&map));
  RETURN_IF_FAILED(info->get_ValueTypes(&types));
  // Resizing can throw, and an exception that left this noexcept method would end the process.
  RETURN_IF_FAILED(guard([&] { places_.resize(count); }));
  for (int32_t index = 0; index < count; ++index)
    places_[index] = {.slot = map[index], .valueType = static_cast<VARTYPE>(types[index])};
  if (std::ranges::all_of(places_, [&](const Place& place) { return place.slot < slotCount_; })) return S_OK;
  return refuse<IRowSetup>(
      error::IndexOutOfRange,
      u"Feature setup failed because field map contained indexes past the end of the value array.");
}

// An index of -1 asks for a search by the owner's OID field name. A table without an OID, or a
// name that isn't among the fields, is no error.
HRESULT Feature::findOidField(int32_t index) noexcept {
  oidField_ = index;
  if (index != -1 || !owner_) return S_OK;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (failed(owner_->get_HasOID(&has)) || !has) return S_OK;
  BString name;
  RETURN_IF_FAILED(owner_->get_OIDFieldName(name.out()));
  if (!name.empty()) static_cast<void>(fields_->FindField(name, &oidField_));
  return S_OK;
}

// A field without a slot is recorded as -1, so shapeField_ names a field only if its shape can be
// reached.
HRESULT Feature::SetShapeFieldIndex(int32_t index) noexcept {
  shapeSlot_ = slotOf(index);
  shapeField_ = shapeSlot_ ? index : -1;
  return S_OK;
}

// The slots themselves stay in place and may be cleared again; on a row that was never filled the
// span is empty.
HRESULT Feature::ClearValues() noexcept {
  // All of them, not by field: after a set-up that failed the row owns slots that it can't place.
  for (RowValueSlot& slot : std::span(slots_, slotCount_)) release(slot.value);
  // The next record's values come now, and the last one's history is none of theirs.
  if (!editOriginals_.empty()) editOriginals_.clear();
  if (!readOriginals_.empty()) readOriginals_.clear();
  extent_ = {};
  return S_OK;
}

HRESULT Feature::CopyValuesTo(IByteBufferStream* values) noexcept {
  if (!values) return E_INVALIDARG;
  // The slots go out as raw bytes, and no references are added here for the strings and objects
  // they point to.
  return values->PutBuffer(slots_, static_cast<uint32_t>(slotCount_ * sizeof(RowValueSlot)), 0);
}

HRESULT Feature::get_IsDeleted(VARIANT_BOOL* deleted) noexcept { return answer(deleted, deleted_); }

HRESULT Feature::put_IsNew(VARIANT_BOOL isNew) noexcept {
  isNew_ = isNew != VARIANT_FALSE;
  // A new row can't be a deleted one. Setting the flag to false leaves deleted_ alone.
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

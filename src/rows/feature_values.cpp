// Reading and writing values by field index.
#include <fmt/format.h>

#include <utility>

#include "core/field_types.h"
#include "framework/display_text.h"
#include "framework/utf8.h"
#include "platform/variant.h"
#include "rows/feature.h"
#include "rows/field_errors.h"

namespace vorn {

HRESULT Feature::get_Value(int32_t index, VARIANT* value) noexcept {
  if (deleted_) [[unlikely]]
    return fail<IRowBuffer>(error::FeatureDeleted);
  if (!value) [[unlikely]]
    return E_POINTER;
  // The usual case comes before the index check, because a slot already proves that the field
  // exists.
  if (const RowValueSlot* slot = slotOf(index)) return copyToNew(value, slot->value);
  if (!hasField(index))
    return oidSlot_ && query<IDataset>(owner_) ? failForRow(error::FieldNotFound, IRowBuffer::iid)
                                               : fail<IRowBuffer>(error::FieldNotFound);
  // The field exists but has no slot, so the caller gets VT_EMPTY and S_OK.
  VariantInit(value);
  return S_OK;
}

HRESULT Feature::put_Value(int32_t index, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  RowValueSlot* slot = slotOf(index);
  if (!slot) return fail<IRowBuffer>(error::IndexOutOfRange);
  // Shapes branch off before the test for editable fields and before `write`, so neither applies
  // to them here.
  if (index == shapeField_) {
    if (value->vt == VT_NULL) return putref_Shape(nullptr);
    return value->vt == VT_UNKNOWN ? putref_Shape(query<IGeometry>(value->punkVal).get()) : E_FAIL;
  }
  IField* field = fieldsInfo_->PeekField(index);
  if (!field) return fail<IRowBuffer>(error::FieldNotFound);
  VARIANT_BOOL editable = VARIANT_FALSE;
  RETURN_IF_FAILED(field->get_Editable(&editable));
  if (!editable) return failForField<IRowBuffer>(error::FieldNotEditable, field);
  return write(index, *slot, *field, *value);
}

// Unlike put_Value this does not ask whether the field is editable, and it takes a shape through
// `write` instead of putref_Shape.
HRESULT Feature::WriteValue(int32_t index, const VARIANT* value) noexcept {
  if (deleted_) return fail<IRowBuffer>(error::FeatureDeleted);
  if (!value) return E_POINTER;
  // oidField_ is -1 in a row without an ObjectID, so hasField is needed to keep an index of -1
  // from matching it.
  if (hasField(index) && index == oidField_) return S_FALSE;
  RowValueSlot* slot = slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  IField* field = fieldsInfo_->PeekField(index);
  return field ? write(index, *slot, *field, *value) : fail<IRowBuffer>(error::FieldNotFound);
}

// Ids are written only by those who give them out: S_FALSE.
HRESULT Feature::write(int32_t index, RowValueSlot& slot, IField& field, const VARIANT& value) noexcept {
  // put_Value relies on this check, as it makes none of its own.
  if (deleted_) return fail<IRowBuffer>(error::FeatureDeleted);
  vornFieldType type{};
  RETURN_IF_FAILED(field.get_Type(&type));
  if (index == oidField_ || type == vornFieldTypeGlobalID) return S_FALSE;

  // An empty value or empty text for a GUID field means null. Without this case the format check
  // further down would refuse the empty text.
  const bool isEmptyGuid =
      type == vornFieldTypeGUID && (value.vt == VT_EMPTY || (value.vt == VT_BSTR && view(value.bstrVal).empty()));
  if (value.vt == VT_NULL || isEmptyGuid) {
    VARIANT_BOOL nullable = VARIANT_FALSE;
    RETURN_IF_FAILED(field.get_IsNullable(&nullable));
    if (!nullable) return failForField<IRowBuffer>(error::FieldNotNullable, &field);
    return replaceValue(index, slot, Variant::null());
  }

  const VARTYPE wanted = places_[index].valueType;
  Variant next;
  // Nothing is converted to an object: a field that stores objects takes only VT_UNKNOWN, or null
  // in the branch above.
  if (wanted == VT_UNKNOWN && value.vt != VT_UNKNOWN) return E_INVALIDARG;
  if (wanted == VT_UNKNOWN && index == shapeField_) {
    const auto geometry = query<IGeometry>(value.punkVal);
    // A null pointer becomes a null shape, while an object that is no geometry is refused.
    if (value.punkVal && !geometry) return E_NOINTERFACE;
    next = geometry ? Variant(geometry) : Variant::null();
  } else if (value.vt == wanted) {
    RETURN_IF_FAILED(copyToNew(&next, value));
  } else if (failed(VariantToDisplayText(&next, &value, wanted))) {
    return failForField<IFeature>(error::ValueTypeMismatch, &field);
  }
  // This comes after both the copy and the conversion, so a date given as text is fitted to the
  // field's type like one given as a date.
  if (next.vt == VT_DATE) next.date = fitDate(next.date, type);
  // The text that would be stored is checked, before replaceValue, so a malformed GUID leaves the
  // slot as it was.
  if (type == vornFieldTypeGUID && next.vt == VT_BSTR && !FdaCoreUtil::ValidateGuidFormat(view(next.bstrVal)))
    return failForField<IRowBuffer>(error::FieldError, &field);
  return replaceValue(index, slot, std::move(next));
}

HRESULT Feature::replaceValue(int32_t index, RowValueSlot& slot, Variant&& value) noexcept {
  return guard([&] {
    // Only the first change of a field makes an entry. If 5 is replaced by 7 and then by 9, the
    // original stays 5 and the 7 is dropped. The entry is made before the swap, so the slot is
    // untouched if there is no memory for it.
    const auto [original, isFirstChange] = editOriginals_.try_emplace(index);
    // Writing an equal value leaves `unchanged_` alone, though the slot is still marked and an
    // original kept. The comparison needs the old value, so it must precede the swap.
    if (unchanged_ && !equalValues(slot.value, value)) unchanged_ = false;
    std::swap(slot.value, static_cast<VARIANT&>(value));
    slot.changed = 1;
    // After the swap `value` holds what was in the slot before.
    if (isFirstChange) original->second = std::move(value);
  });
}

HRESULT Feature::get_Fields(IFields** fields) noexcept {
  // The output is set even if the call then fails, so the caller finds null in it and not an old
  // pointer.
  RETURN_IF_FAILED(answer(fields, fields_));
  return fields_ ? S_OK : E_FAIL;
}

HRESULT Feature::get_Table(ITable** table) noexcept {
  RETURN_IF_FAILED(answer(table, owner_));
  return owner_ ? S_OK : E_FAIL;
}

HRESULT Feature::get_Class(IObjectClass** objectClass) noexcept {
  const auto found = query<IObjectClass>(owner_);
  RETURN_IF_FAILED(answer(objectClass, found));
  return found ? S_OK : E_FAIL;
}

HRESULT Feature::get_HasOID(VARIANT_BOOL* has) noexcept { return answer(has, oidSlot_ != nullptr); }

HRESULT Feature::get_OID(int64_t* oid) noexcept {
  RETURN_IF_FAILED(answer(oid, this->oid()));
  return oidSlot_ ? S_OK : E_FAIL;
}

// Integers of two, four and eight bytes are read; any other type, null included, gives -1. get_OID
// succeeds whenever there is a slot, so -1 can arrive with S_OK.
int64_t Feature::oid() const noexcept {
  if (!oidSlot_) return -1;
  const VARIANT& value = oidSlot_->value;
  return value.vt == VT_I4 ? value.lVal : value.vt == VT_I8 ? value.llVal : value.vt == VT_I2 ? value.iVal : -1;
}

HRESULT Feature::PutOID64(int64_t oid) noexcept {
  if (deleted_) return fail<IRowBuffer>(error::FeatureDeleted);
  if (oidField_ == -1) return S_FALSE;
  if (!oidSlot_) return error::IndexOutOfRange;
  // An id that fits 32 bits is stored as VT_I4, a larger one as VT_I8. 2147483647 survives the
  // cast unchanged, but 2147483648 turns negative and no longer compares equal.
  const bool isSmall = oid == static_cast<int32_t>(oid);
  Variant next = isSmall ? Variant(static_cast<int32_t>(oid)) : Variant(oid);
  std::swap(oidSlot_->value, static_cast<VARIANT&>(next));
  oidSlot_->changed = 1;
  return S_OK;
}

HRESULT Feature::PutDesignatedGuid(BSTR text) noexcept {
  const auto indexes = query<IClassFieldIndexes>(owner_);
  if (!indexes) return E_FAIL;
  int32_t index = -1;
  RETURN_IF_FAILED(indexes->get_GlobalIDFieldIndex(&index));
  return index == -1 ? S_FALSE : PutGuidValue(index, text);
}

HRESULT Feature::PutGuidValue(int32_t index, BSTR text) noexcept {
  if (deleted_) return fail<IRowBuffer>(error::FeatureDeleted);
  RowValueSlot* slot = slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  // Invalid text is not simply rejected: null is stored and the slot marked before the error is
  // returned.
  const bool isGuid = FdaCoreUtil::ValidateGuidFormat(view(text));
  Variant next = isGuid ? Variant(view(text)) : Variant::null();
  // A failed allocation shows as a null string. It is caught before the swap, so the old GUID
  // stays.
  if (isGuid && !next.bstrVal) return E_OUTOFMEMORY;
  std::swap(slot->value, static_cast<VARIANT&>(next));
  slot->changed = 1;
  if (isGuid) return S_OK;
  Ref<IField> field;
  RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
  return failForField<IRowBuffer>(error::FieldError, field.get());
}

// Adds the class name and, if there is an ObjectID slot, the id, as in " (class name: Roads, oid:
// 17)". The text is assigned in the last step, so if building it throws, it stays empty and
// `result` is reported without the detail.
HRESULT Feature::failForRow(HRESULT result, const Guid& iid) noexcept {
  std::u16string text;
  static_cast<void>(guard([&] {
    BString name;
    if (const auto dataset = query<IDataset>(owner_)) static_cast<void>(dataset->get_Name(name.out()));
    const std::string className = toUtf8(MerivalUtil::GetUnQualifiedNameForServer(name.view()));
    text = toUtf16(oidSlot_ ? fmt::format(" (class name: {}, oid: {})", className, oid())
                            : fmt::format(" (class name: {})", className));
  }));
  return FdaCoreUtil::ChainError(result, iid, text);
}

}  // namespace vorn

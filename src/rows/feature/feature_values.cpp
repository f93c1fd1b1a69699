// Reading and writing values by field index.
#include <utility>

#include "core/schema/field_types.h"
#include "framework/cloning/cloning.h"
#include "framework/text/display_text.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"
#include "rows/feature/refusals.h"

namespace vorn {

// A deleted row refuses before anything else is looked at. A field of the row that has no slot
// reads as an empty variant with S_OK, and only an index outside the fields is an error.
HRESULT Feature::get_Value(int32_t index, VARIANT* value) noexcept {
  if (deleted_) [[unlikely]]
    return refuse<IRowBuffer>(error::FeatureDeleted);
  if (!value) [[unlikely]]
    return E_POINTER;
  if (const RowValueSlot* slot = slotOf(index)) return copyToNew(value, slot->value);
  // The message names the row only if it has an id and its owner is a dataset.
  if (!hasField(index))
    return refuse<IRowBuffer>(error::FieldNotFound, oidSlot_ && query<IDataset>(owner_) ? rowText() : u"");
  // VariantInit overwrites without releasing, so the caller must pass a variant that holds
  // nothing.
  VariantInit(value);
  return S_OK;
}

// The way in for values from outside. It sends shapes to putref_Shape and turns away fields that
// aren't editable; WriteValue makes neither of these distinctions, so code that must fill a
// read-only field calls that instead.
HRESULT Feature::put_Value(int32_t index, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!slotOf(index)) return refuse<IRowBuffer>(error::IndexOutOfRange);
  IField* field = fieldsInfo_->PeekField(index);
  if (!field) return refuse<IRowBuffer>(error::FieldNotFound);
  if (index == shapeField_) {
    if (value->vt == VT_NULL) return putref_Shape(nullptr);
    if (value->vt == VT_UNKNOWN) return putref_Shape(query<IGeometry>(value->punkVal).get());
    return refuseField<IRowBuffer>(E_FAIL, *field);
  }
  VARIANT_BOOL editable = VARIANT_FALSE;
  RETURN_IF_FAILED(field->get_Editable(&editable));
  return editable ? WriteValue(index, value) : refuseField<IRowBuffer>(error::FieldNotEditable, *field);
}

// Ids are written only by those who give them out: S_FALSE.
HRESULT Feature::WriteValue(int32_t index, const VARIANT* value) noexcept {
  if (deleted_) return refuse<IRowBuffer>(error::FeatureDeleted);
  if (!value) return E_POINTER;
  // S_FALSE is no failure, so a caller that copies a whole row can go on past the ids. PutOID64
  // and PutDesignatedGuid are the ways to set them.
  if (hasField(index) && index == oidField_) return S_FALSE;
  RowValueSlot* slot = slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  IField* field = fieldsInfo_->PeekField(index);
  if (!field) return refuse<IRowBuffer>(error::FieldNotFound);
  vornFieldType type{};
  RETURN_IF_FAILED(field->get_Type(&type));
  if (type == vornFieldTypeGlobalID) return S_FALSE;
  // The value is fitted outside the slot, so one that is refused leaves the old value and its mark
  // untouched.
  Variant fitted;
  RETURN_IF_FAILED(fitValue(index, *field, type, *value, fitted));
  return replaceValue(index, *slot, std::move(fitted));
}

// The value as the field holds it.
HRESULT Feature::fitValue(int32_t index, IField& field, vornFieldType type, const VARIANT& value,
                          Variant& fitted) const noexcept {
  // A GUID field takes an empty variant or an empty text as null, and then the test for nullable
  // applies to it as well.
  const bool isEmptyGuid =
      type == vornFieldTypeGUID && (value.vt == VT_EMPTY || (value.vt == VT_BSTR && view(value.bstrVal).empty()));
  if (value.vt == VT_NULL || isEmptyGuid) {
    VARIANT_BOOL nullable = VARIANT_FALSE;
    RETURN_IF_FAILED(field.get_IsNullable(&nullable));
    fitted = Variant::null();
    return nullable ? S_OK : refuseField<IRowBuffer>(error::FieldNotNullable, field);
  }
  // places_ is read without a test of the index; WriteValue has found the slot for it before.
  const VARTYPE wanted = places_[index].valueType;
  // A shape is stored through its IGeometry pointer. A null pointer becomes a null value, while an
  // object that is no geometry is refused.
  if (index == shapeField_ && value.vt == VT_UNKNOWN) {
    const auto geometry = query<IGeometry>(value.punkVal);
    fitted = geometry ? Variant(geometry) : Variant::null();
    return geometry || !value.punkVal ? S_OK : refuseField<IRowBuffer>(E_NOINTERFACE, field);
  }
  // A value of the right type is copied as it is and others are converted. An object can't be made
  // from another type, so that case is refused before the conversion is tried.
  if (value.vt == wanted) {
    RETURN_IF_FAILED(copyToNew(&fitted, value));
  } else if (wanted == VT_UNKNOWN) {
    return refuseField<IRowBuffer>(E_INVALIDARG, field);
  } else if (failed(VariantToDisplayText(&fitted, &value, wanted))) {
    return refuseField<IFeature>(error::ValueTypeMismatch, field);
  }
  // This comes after the conversion, so that a date made from a text is fitted in the same way as
  // one passed in.
  if (fitted.vt == VT_DATE) fitted.date = fitDate(fitted.date, type);
  if (type == vornFieldTypeGUID && !FdaCoreUtil::ValidateGuidFormat(view(fitted.bstrVal)))
    return refuseField<IRowBuffer>(error::FieldError, field);
  return S_OK;
}

HRESULT Feature::replaceValue(int32_t index, RowValueSlot& slot, Variant&& value) noexcept {
  return guard([&] {
    // Only the first write of a field adds an entry, so the value from before the edits is kept:
    // writing 7 and then 9 over 5 keeps 5 and drops 7. The entry is made first because that can
    // throw, and the slot is then still unchanged.
    const auto [original, isFirstChange] = editOriginals_.try_emplace(index);
    // The comparison has to come before the swap. Writing an equal value still marks the field as
    // changed, but leaves unchanged_ set.
    if (unchanged_ && !equalValues(slot.value, value)) unchanged_ = false;
    // Swapping can't fail, and it leaves the old value in `value` for the lines below.
    std::swap(slot.value, static_cast<VARIANT&>(value));
    slot.changed = 1;
    if (isFirstChange) original->second = std::move(value);
  });
}

HRESULT Feature::get_Fields(IFields** fields) noexcept {
  // The out pointer is filled even when there is nothing to give, so the caller finds null along
  // with E_FAIL. get_Table and get_Class do the same.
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
  // Without an id slot the caller gets -1 and E_FAIL. A slot that holds no whole number also gives
  // -1, but with S_OK.
  return oidSlot_ ? S_OK : E_FAIL;
}

int64_t Feature::oid() const noexcept { return oidSlot_ ? wholeNumberOf(oidSlot_->value).value_or(-1) : -1; }

HRESULT Feature::PutOID64(int64_t oid) noexcept {
  if (deleted_) return refuse<IRowBuffer>(error::FeatureDeleted);
  // A row without an id field has nothing to set, which is S_FALSE; an id field that has no slot
  // is an error.
  if (oidField_ == -1) return S_FALSE;
  if (!oidSlot_) return error::IndexOutOfRange;
  // The id keeps the small type if it fits: 5 is stored with 32 bits, while 3000000000 would come
  // back from the cast as -1294967296 and is stored with 64.
  const bool isSmall = oid == static_cast<int32_t>(oid);
  Variant next = isSmall ? Variant(static_cast<int32_t>(oid)) : Variant(oid);
  // The old id is released with `next`. Neither the kept originals nor unchanged_ learn of this
  // change, as they would through replaceValue.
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

// Writes past the refusal that WriteValue has for global ids. A text that is no GUID sets the
// field to null, marks it as changed and is then reported, so after FieldError the old value is
// gone.
HRESULT Feature::PutGuidValue(int32_t index, BSTR text) noexcept {
  if (deleted_) return refuse<IRowBuffer>(error::FeatureDeleted);
  RowValueSlot* slot = slotOf(index);
  if (!slot) return error::IndexOutOfRange;
  const bool isGuid = FdaCoreUtil::ValidateGuidFormat(view(text));
  Variant next = isGuid ? Variant(view(text)) : Variant::null();
  // The text is allocated by the variant, and a null string is the sign that this failed. It is
  // tested before the swap, so the slot keeps its value.
  if (isGuid && !next.bstrVal) return E_OUTOFMEMORY;
  std::swap(slot->value, static_cast<VARIANT&>(next));
  slot->changed = 1;
  if (isGuid) return S_OK;
  Ref<IField> field;
  RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
  return refuseField<IRowBuffer>(error::FieldError, *field);
}

std::u16string Feature::rowText() const noexcept {
  std::u16string text;
  // The text is for error messages, so a failure in making it must not hide the error being
  // reported. The caller gets an empty text instead.
  static_cast<void>(guard([&] {
    BString name;
    if (const auto dataset = query<IDataset>(owner_)) static_cast<void>(dataset->get_Name(name.out()));
    // The namespace is needed because the member of the same name hides the free function. The id
    // is left out for a row without an id slot.
    text = vorn::rowText(name.view(), oidSlot_ ? std::optional(oid()) : std::nullopt);
  }));
  return text;
}

}  // namespace vorn

// What a row's subtype brings: default values, and the rules that its table's validator knows.
#include <vorn/validation.h>

#include "core/errors.h"
#include "core/workspace/workspaces.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"
#include "rows/feature/refusals.h"

namespace vorn {

HRESULT Feature::get_SubtypeCode(int32_t* code) noexcept {
  // The code stays -1 on each failure that follows. A class without a subtype field gives 0 and
  // S_FALSE, and only a code read from the row gives S_OK, which InitDefaultValues relies on.
  RETURN_IF_FAILED(answer(code, -1));
  const auto subtypes = query<IClassSubtypes>(owner_);
  if (!subtypes) return E_INVALIDARG;
  int32_t field = -1;
  RETURN_IF_FAILED(subtypes->get_SubtypeFieldIndex(&field));
  if (field == -1) {
    *code = 0;
    return S_FALSE;
  }
  Variant value;
  RETURN_IF_FAILED(get_Value(field, &value));
  if (const auto number = wholeNumberOf(value)) return answer(code, *number);
  return refuse<IClassSubtypes>(value.vt == VT_NULL ? error::SubtypeCodeNull : error::SubtypeCodeNotInteger, rowText());
}

HRESULT Feature::put_SubtypeCode(int32_t code) noexcept {
  const auto subtypes = query<IClassSubtypes>(owner_);
  if (!subtypes) return E_INVALIDARG;
  int32_t field = -1;
  RETURN_IF_FAILED(subtypes->get_SubtypeFieldIndex(&field));
  BString name;
  // Without a subtype field 0 is the only code accepted, and there is nothing to write for it.
  // With one, a code is known if the class can name it.
  const bool isKnown = field == -1 ? code == 0 : subtypes->get_SubtypeName(code, name.out()) == S_OK;
  if (!isKnown) return refuse<IRowSubtypes>(E_FAIL, u"The class has no such subtype.");
  if (field == -1) return S_OK;
  const Variant value(code);
  // Going through put_Value keeps the test for an editable field and the conversion to the field's
  // own type.
  return put_Value(field, &value);
}

HRESULT Feature::InitDefaultValues() noexcept {
  if (!fields_) return E_FAIL;
  const auto subtypes = query<IClassSubtypes>(owner_);
  int32_t code = 0, subtypeField = -1;
  const HRESULT found = get_SubtypeCode(&code);
  if (failed(found)) {
    // The rows of a utility network get their fields' defaults whatever is wrong with their subtype.
    const bool goesOn = MerivalUtil::IsUtilityNetworkClass(owner_.get());
    // A null subtype is no error for other classes: the row just gets no defaults, and S_FALSE
    // says so. Any other trouble with the subtype is returned.
    if (!goesOn && found != error::SubtypeCodeNull) return found;
    // The failure is dealt with, so the error object it may have left must not be taken for one of
    // this call.
    SetErrorInfo(0, nullptr);
    if (!goesOn) return S_FALSE;
  }
  // A utility network class can come this far without IClassSubtypes. The index then stays -1,
  // which matches no field in the loop.
  if (subtypes) RETURN_IF_FAILED(subtypes->get_SubtypeFieldIndex(&subtypeField));

  for (int32_t index = 0; index < fieldCount(); ++index) {
    // The subtype chose the defaults, so a default must not replace it.
    if (index == subtypeField) continue;
    Ref<IField> field;
    BString name;
    Variant value;
    RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
    RETURN_IF_FAILED(field->get_Name(name.out()));
    const auto given = [&](HRESULT result) { return result == S_OK && !value.isNull(); };
    // The subtype's default goes before the field's own: with 5 from the subtype and 1 from the
    // field the row gets 5, and if the subtype's is null it gets 1. S_OK in `found` also proves
    // that `subtypes` isn't null, so it has to be tested first.
    if (!(found == S_OK && given(subtypes->get_DefaultValue(code, name, value.out()))) &&
        !given(field->get_DefaultValue(value.out())))
      continue;
    VARIANT_BOOL editable = VARIANT_FALSE;
    RETURN_IF_FAILED(field->get_Editable(&editable));
    // put_Value would refuse a field that isn't editable, so such a field is written directly. The
    // S_FALSE that WriteValue gives for id fields doesn't stop the loop.
    RETURN_IF_FAILED(editable ? put_Value(index, &value) : WriteValue(index, &value));
  }
  return S_OK;
}

// --- Validation ------------------------------------------------------------------------------------

template <class Check>
HRESULT Feature::askValidator(Check&& check) noexcept {
  // The validator is held only for the length of the check. An owner that has none is a refusal,
  // not a valid row.
  const auto validator = query<IValidationImpl>(owner_);
  return validator ? check(validator.get()) : refuse<IValidate>(error::ValidationNeedsSql);
}

// Invalid values are a result and not a failure: the call returns S_OK with a list of the fields
// concerned, which is empty if all of them passed. The caller owns the list.
HRESULT Feature::Validate(IFields** invalidFields) noexcept {
  if (!invalidFields) return E_POINTER;
  *invalidFields = nullptr;
  return askValidator([&](IValidationImpl* validator) -> HRESULT {
    Ref<IFieldsEdit> invalid;
    RETURN_IF_FAILED(create(CLSID_Fields, invalid));
    // The first field is the object id.
    for (int32_t index = 1; index < fieldCount(); ++index) {
      // The shape isn't put to the validator as a field value.
      if (index == shapeField_) continue;
      Ref<IField> field;
      BString name, message;
      VARIANT_BOOL valid = VARIANT_TRUE;
      RETURN_IF_FAILED(fields_->get_Field(index, field.out()));
      RETURN_IF_FAILED(field->get_Name(name.out()));
      // The message is asked for but dropped, since the list can only hold fields.
      // ValidateWithMessage is the call that hands out a text.
      RETURN_IF_FAILED(validator->ValidateField(row(), name, message.out(), &valid));
      if (!valid) RETURN_IF_FAILED(invalid->AddField(field.get()));
    }
    *invalidFields = invalid.detach();
    return S_OK;
  });
}

HRESULT Feature::GetBrokenRules(IEnumRule** rules) noexcept {
  return askValidator([&](IValidationImpl* validator) { return validator->GetBrokenRules(row(), rules); });
}
HRESULT Feature::GetBrokenRulesForField(BSTR fieldName, IEnumRule** rules) noexcept {
  return askValidator(
      [&](IValidationImpl* validator) { return validator->GetBrokenFieldRules(row(), fieldName, rules); });
}
// The validator judges the whole row in one call here; the loop of Validate, with the fields it
// leaves out, plays no part.
HRESULT Feature::ValidateWithMessage(BSTR* message, VARIANT_BOOL* valid) noexcept {
  return askValidator([&](IValidationImpl* validator) { return validator->ValidateRow(row(), message, valid); });
}

}  // namespace vorn

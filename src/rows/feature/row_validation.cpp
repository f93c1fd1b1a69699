/*
 * Passes validation requests to the IValidationImpl of the row's table, and reads or changes
 * single bits of the row's validation status. The requests all go through withValidator, which
 * refuses if the table has no such interface. The bit methods share readValidationStatus and do
 * not need the validator.
 */
#include "rows/feature/row_validation.h"

#include <vorn/system_tables.h>
#include <vorn/validation.h>

#include "core/errors.h"
#include "platform/values/text_literal.h"
#include "platform/values/variant.h"
#include "rows/feature/feature.h"

namespace vorn {

template <class Call>
HRESULT RowValidation::withValidator(Call&& call) noexcept {
  const auto validator = query<IValidationImpl>(record().owner());
  return validator ? call(validator.get())
                   : refuse<IValidate>(error::ValidationNeedsSql, u"The table lacks IValidationImpl.");
}

HRESULT RowValidation::Validate(IFields** invalidFields) noexcept {
  // The output stays null unless the loop gets through all fields; the collection is handed over
  // only at the end.
  RETURN_IF_FAILED(clearOut(invalidFields));
  return withValidator([&](IValidationImpl* validator) -> HRESULT {
    Ref<IFieldsEdit> invalid;
    RETURN_IF_FAILED(create(CLSID_Fields, invalid));
    for (int32_t index = 0; index < record().fieldCount(); ++index) {
      if (index == record().oidField() || index == entry<FeatureShape>().fieldIndex()) continue;
      Ref<IField> field;
      BString name, message;
      VARIANT_BOOL valid = VARIANT_TRUE;
      RETURN_IF_FAILED(record().findField(index, field));
      RETURN_IF_FAILED(field->get_Name(name.out()));
      RETURN_IF_FAILED(validator->ValidateField(row(), name, message.out(), &valid));
      // A field that breaks a rule is collected and the loop goes on, but a failing call ends it.
      if (!valid) RETURN_IF_FAILED(invalid->AddField(field.get()));
    }
    *invalidFields = invalid.detach();
    return S_OK;
  });
}

HRESULT RowValidation::GetBrokenRules(IEnumRule** rules) noexcept {
  return withValidator([&](IValidationImpl* validator) { return validator->GetBrokenRules(row(), rules); });
}
HRESULT RowValidation::GetBrokenRulesForField(BSTR fieldName, IEnumRule** rules) noexcept {
  return withValidator(
      [&](IValidationImpl* validator) { return validator->GetBrokenFieldRules(row(), fieldName, rules); });
}
HRESULT RowValidation::ValidateWithMessage(BSTR* message, VARIANT_BOOL* valid) noexcept {
  return withValidator([&](IValidationImpl* validator) { return validator->ValidateRow(row(), message, valid); });
}

// Null becomes 0, and a value that is no whole number becomes -1, which both callers then find
// outside the range 0 to 7.
HRESULT RowValidation::readValidationStatus(int32_t& field, int64_t& status) noexcept {
  field = -1;
  if (record().owner())
    static_cast<void>(record().fields()->FindField(operator""_bstr<c_fnValidationStatus>(), &field));
  if (field == -1) return error::FieldNotFound;
  Variant value;
  RETURN_IF_FAILED(row()->get_Value(field, &value));
  status = value.isNull() ? 0 : wholeNumberOf(value).value_or(-1);
  return S_OK;
}

HRESULT RowValidation::readValidationBit(int16_t bit, VARIANT_BOOL* value) noexcept {
  RETURN_IF_FAILED(answer(value, false));
  int32_t field = -1;
  int64_t status = 0;
  RETURN_IF_FAILED(readValidationStatus(field, status));
  if (status < 0 || status > 7) return error::ValueOutsideDomain;
  // A status of 5 is made of the bits 4 and 1, so asking for 4 answers true and asking for 2
  // answers false.
  return answer(value, (status & bit) != 0);
}

HRESULT RowValidation::writeValidationBit(int16_t bit, VARIANT_BOOL value) noexcept {
  int32_t field = -1;
  int64_t status = 0;
  RETURN_IF_FAILED(readValidationStatus(field, status));
  const bool isSet = (status & bit) != 0;
  // A bit that is already as wanted causes no write, so the field is not marked as changed for
  // nothing.
  if (status < 0 || status > 7 || isSet == (value != VARIANT_FALSE)) return S_OK;
  // The bit is known to differ here, so flipping it sets or clears it as asked: clearing 4 in a
  // status of 5 gives 1, and the other bits stay.
  const Variant changed(static_cast<int16_t>(status ^ bit));
  return entry<ValueAccess>().WriteValue(field, &changed);
}

}  // namespace vorn

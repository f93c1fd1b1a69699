// Validates a row through its table's validator, and accesses the row's validation status field.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowValidation : public FeatureEntry<RowValidation, IValidate> {
 public:
  HRESULT Validate(IFields** invalidFields) noexcept override;
  HRESULT GetBrokenRules(IEnumRule** rules) noexcept override;
  HRESULT GetBrokenRulesForField(BSTR fieldName, IEnumRule** rules) noexcept override;
  HRESULT ValidateWithMessage(BSTR* message, VARIANT_BOOL* valid) noexcept override;

  // The status is made of the bits 1, 2 and 4; null counts as 0. If the field holds any other value,
  // reading fails and writing does nothing.
  HRESULT readValidationBit(int16_t bit, VARIANT_BOOL* value) noexcept;
  HRESULT writeValidationBit(int16_t bit, VARIANT_BOOL value) noexcept;

 private:
  template <class Call>
  HRESULT withValidator(Call&& call) noexcept;
  HRESULT readValidationStatus(int32_t& field, int64_t& status) noexcept;
};

}  // namespace vorn

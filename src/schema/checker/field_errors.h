// The errors that the field checker reports, and their enumerator.
#pragma once

#include <vorn/field_checker.h>

#include "framework/collections/enumerators.h"

namespace vorn {

class FieldError final : public Implements<FieldError, IFieldError> {
 public:
  // The class cannot be created by id; GetClassID only identifies it.
  static constexpr ClassInfo about{.name = u"FieldError"};
  FieldError(int32_t index, vornFieldNameErrorType error) noexcept : index_(index), error_(error) {}

  HRESULT GetClassID(Guid* clsid) noexcept override {
    return answer(clsid, Guid{"23A73299-AB83-11D4-A64C-0008C711C8C1"});
  }
  HRESULT get_FieldIndex(int32_t* index) noexcept override { return answer(index, index_); }
  HRESULT get_FieldError(vornFieldNameErrorType* error) noexcept override { return answer(error, error_); }

 private:
  const int32_t index_;
  const vornFieldNameErrorType error_;
};

class FieldErrorEnum final
    : public enumerators::List<FieldErrorEnum, IEnumFieldError, Ref<IFieldError>, IEnumFieldErrorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"FieldErrorEnum"};

  HRESULT Add(IFieldError* error) noexcept override { return error ? append(error) : E_POINTER; }
};

}  // namespace vorn

// The errors that the field checker reports, and their enumerator.
#pragma once

#include <vector>

#include <vorn/field_checker.h>

#include "platform/answer.h"
#include "platform/component.h"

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

class FieldErrorEnum final : public Implements<FieldErrorEnum, IEnumFieldError, IEnumFieldErrorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"FieldErrorEnum"};

  HRESULT Next(IFieldError** error) noexcept override {
    RETURN_IF_FAILED(clearOut(error));
    return position_ == errors_.size() ? S_FALSE : answer(error, errors_[position_++]);
  }
  HRESULT Reset() noexcept override {
    position_ = 0;
    return S_OK;
  }
  HRESULT Add(IFieldError* error) noexcept override {
    return error ? guard([&] { errors_.emplace_back(error); }) : E_POINTER;
  }

 private:
  std::vector<Ref<IFieldError>> errors_;
  size_t position_ = 0;
};

}  // namespace vorn

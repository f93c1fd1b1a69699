// A filter condition that restricts a field to a list of values.
#include <vorn/query.h>

#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

class FieldValuesFilterDef final
    : public Implements<FieldValuesFilterDef, IFieldValuesFilterDef, IFilterDef, Cloned, Streamed> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldValuesFilterDef, .name = u"FieldValuesFilterDef"};
  static constexpr CloneResults cloneResults{
      .assignNull = E_INVALIDARG, .assignForeign = E_NOTIMPL, .compareNull = E_INVALIDARG, .compareForeign = E_NOTIMPL};
  static const StreamForm<FieldValuesFilterDef> streamForm;

  HRESULT copyTo(FieldValuesFilterDef& target) {
    Ref<IFilterValues> values;
    if (values_) RETURN_IF_FAILED(copyObject(values_.get(), values));
    target.fieldName_ = fieldName_;
    target.values_ = values;
    return S_OK;
  }
  bool isEqual(const FieldValuesFilterDef& other) const {
    bool equal = fieldName_ == other.fieldName_;
    if (equal) check(compareObjects(values_.get(), other.values_.get(), equal));
    return equal;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override {
    return other ? answer(identical, other == this) : E_INVALIDARG;
  }

  HRESULT get_FieldName(BSTR* name) noexcept override { return answer(name, fieldName_); }
  HRESULT put_FieldName(BSTR name) noexcept override { return keep(fieldName_, name); }
  HRESULT get_Values(IFilterValues** values) noexcept override { return answer(values, values_); }
  HRESULT putref_Values(IFilterValues* values) noexcept override { return store(values_, values); }

  HRESULT IsDirty() noexcept override { return S_OK; }
  HRESULT GetSizeMax(uint64_t* size) noexcept override { return answer(size, 0); }

 private:
  std::u16string fieldName_;
  Ref<IFilterValues> values_;
};

const StreamForm<FieldValuesFilterDef> FieldValuesFilterDef::streamForm({1}, {&FieldValuesFilterDef::fieldName_,
                                                                              &FieldValuesFilterDef::values_});

}  // namespace vorn

// The fields of a table whose values depend on each other.
#include <algorithm>
#include <vector>

#include <vorn/contingent_values.h>
#include <vorn/errors.h>

#include "framework/cloning/cloning.h"
#include "framework/collections/enumerators.h"
#include "framework/text/text.h"

namespace vorn {

// An ordered list of field names under one group name. The name has to be set before the first
// field is inserted, and since put_Name refuses an empty one, a named group stays named.
// InsertField is the single way in for fields and keeps their names unique.
class FieldGroup final : public Implements<FieldGroup, Also<IFieldGroup, IFieldGroupEdit>, IFieldGroupEdit, Cloned> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_FieldGroup, .name = u"FieldGroup"};
  static constexpr CloneResults cloneResults{
      .assignNull = E_INVALIDARG, .assignForeign = E_INVALIDARG, .compareForeign = E_INVALIDARG};

  HRESULT copyTo(FieldGroup& target) {
    if (&target == this) return S_OK;
    // A group without a name cannot be copied.
    if (name_.empty()) return E_UNEXPECTED;
    assignAll(Assignment{target.name_, name_}, Assignment{target.fieldNames_, fieldNames_});
    target.isRestrictive_ = isRestrictive_;
    return S_OK;
  }
  // The order of the fields is ignored.
  bool isEqual(FieldGroup& other) noexcept {
    // Names are unique within a group, so with equal counts a check in one direction is enough:
    // {A, B} equals {b, a}.
    return isRestrictive_ == other.isRestrictive_ && wcsicmp(name_, other.name_) == 0 &&
           fieldNames_.size() == other.fieldNames_.size() &&
           std::ranges::all_of(fieldNames_, [&](const std::u16string& name) { return other.find(name) >= 0; });
  }

  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_FieldCount(int32_t* count) noexcept override { return answer(count, fieldNames_.size()); }
  HRESULT get_FieldName(int32_t index, BSTR* name) noexcept override {
    if (!name) return E_POINTER;
    return has(index) ? answer(name, fieldNames_[index]) : E_BOUNDS;
  }
  // A missing field yields index -1 and S_FALSE, which is still a success code. Callers must test
  // the index or compare with S_OK.
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    if (!index) return E_POINTER;
    if (view(name).empty()) return E_INVALIDARG;
    *index = find(view(name));
    return *index >= 0 ? S_OK : S_FALSE;
  }
  HRESULT get_FieldNames(IEnumBSTR** names) noexcept override {
    return produce(names, [&] { return make<EnumBSTR, IEnumBSTR>(fieldNames_); });
  }
  HRESULT get_IsRestrictive(VARIANT_BOOL* restrictive) noexcept override { return answer(restrictive, isRestrictive_); }

  HRESULT put_Name(BSTR name) noexcept override { return view(name).empty() ? E_INVALIDARG : keep(name_, name); }
  // Inserting at the end leaves the checks of the name to InsertField.
  HRESULT AddField(BSTR name) noexcept override { return InsertField(static_cast<int32_t>(fieldNames_.size()), name); }
  HRESULT InsertField(int32_t index, BSTR name) noexcept override {
    if (view(name).empty()) return E_INVALIDARG;
    // The index may equal the count, which appends. With three fields, 0 to 3 are accepted.
    if (!has(index) && index != std::ssize(fieldNames_)) return E_BOUNDS;
    if (name_.empty()) return E_UNEXPECTED;
    // The search ignores case, so "AGE" is refused when "Age" is present.
    if (find(view(name)) >= 0) return E_INVALIDARG;
    return guard([&] { fieldNames_.emplace(fieldNames_.begin() + index, view(name)); });
  }
  // Takes either a VT_I4 index or a VT_BSTR name, and other variant types are refused. A bad index
  // gives E_BOUNDS and an unknown name FieldNotFound.
  HRESULT RemoveField(const VARIANT* indexOrName) noexcept override {
    if (!indexOrName) return E_INVALIDARG;
    int32_t index = -1;
    if (indexOrName->vt == VT_I4) {
      index = indexOrName->lVal;
      if (!has(index)) return E_BOUNDS;
    } else {
      // The type is tested first, because bstrVal shares its storage with the other members of the
      // variant.
      if (indexOrName->vt != VT_BSTR || view(indexOrName->bstrVal).empty()) return E_INVALIDARG;
      index = find(view(indexOrName->bstrVal));
      if (index < 0) return error::FieldNotFound;
    }
    fieldNames_.erase(fieldNames_.begin() + index);
    return S_OK;
  }
  HRESULT RemoveAllFields() noexcept override {
    fieldNames_.clear();
    return S_OK;
  }
  HRESULT put_IsRestrictive(VARIANT_BOOL restrictive) noexcept override {
    // Callers may pass a nonzero value other than VARIANT_TRUE, and it counts as true.
    isRestrictive_ = restrictive != VARIANT_FALSE;
    return S_OK;
  }

 private:
  bool has(int32_t index) const noexcept { return index >= 0 && index < std::ssize(fieldNames_); }
  // Returns the position of the name, ignoring case, or -1 if there is none.
  int32_t find(std::u16string_view name) const noexcept {
    const auto found = std::ranges::find_if(fieldNames_, [&](auto& each) { return wcsicmp(each, name) == 0; });
    return found == fieldNames_.end() ? -1 : static_cast<int32_t>(found - fieldNames_.begin());
  }

  std::u16string name_;
  std::vector<std::u16string> fieldNames_;  // unique, ignoring case
  bool isRestrictive_ = true;
};

}  // namespace vorn

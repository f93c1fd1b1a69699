#include "schema/domains/coded_value_domain.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <vorn/workspace.h>

#include "core/workspace/catalog.h"
#include "framework/text/display_text.h"
#include "platform/system/locale.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr bool isRealOrDate(VARTYPE type) { return type == VT_R4 || type == VT_R8 || type == VT_DATE; }

int64_t wholeNumber(const VARIANT& code) {
  return code.vt == VT_I2 ? code.iVal : code.vt == VT_I4 ? code.lVal : code.llVal;
}
double realNumber(const VARIANT& code) { return code.vt == VT_R4 ? code.fltVal : code.dblVal; }

// 5.4 becomes 5 as a whole number, but isn't it.
bool isExact(const VARIANT& code, const VARIANT& value) {
  Variant exact;
  return !isWhole(code.vt) || (succeeded(VariantToDisplayText(&exact, &value, VT_R8)) &&
                               exact.dblVal == static_cast<double>(wholeNumber(code)));
}

// What a field of days or of times keeps of a code.
void fit(VARIANT& code, vornFieldType type) {
  if (code.vt == VT_R4)
    code.fltVal = static_cast<float>(fitDate(code.fltVal, type));
  else if (isRealOrDate(code.vt))
    code.dblVal = fitDate(code.dblVal, type);
  else if (isWhole(code.vt) && type == vornFieldTypeTimeOnly)
    code.llVal = 0;
}

}  // namespace

size_t CodedValueDomain::CodeHash::operator()(const VARIANT& code) const {
  if (code.vt == VT_BSTR) return std::hash<std::u16string_view>()(view(code.bstrVal));
  if (isWhole(code.vt)) return std::hash<int64_t>()(wholeNumber(code));
  const double number = realNumber(code);
  return std::isnan(number) ? 0 : std::hash<double>()(number);
}

bool CodedValueDomain::CodeEqual::operator()(const VARIANT& a, const VARIANT& b) const noexcept {
  if (a.vt == VT_BSTR) return view(a.bstrVal) == view(b.bstrVal);
  if (isWhole(a.vt)) return wholeNumber(a) == wholeNumber(b);
  const double x = realNumber(a), y = realNumber(b);
  return x == y || (std::isnan(x) && std::isnan(y));  // a code is found again, also one that is no number
}

// --- Membership ----------------------------------------------------------------------------------------

HRESULT CodedValueDomain::MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept {
  if (!value || !member) return E_POINTER;
  *member = flag(value->vt == VT_NULL || (value->vt == VT_BSTR && view(value->bstrVal).empty()));
  if (*member) return S_OK;
  const CodedValue* found = nullptr;
  const HRESULT result = find(*value, found);
  *member = flag(found);
  return result;
}

// Numbers of different sizes compare as they are.
HRESULT CodedValueDomain::find(const VARIANT& value, const CodedValue*& found) const noexcept {
  if (value.vt == valueType_ || (isWhole(value.vt) && isWhole(valueType_)) ||
      (isRealOrDate(value.vt) && isRealOrDate(valueType_))) {
    found = findCode(value);
    return S_OK;
  }
  Variant code;
  if (failed(VariantToDisplayText(&code, &value, valueType_))) return S_FALSE;
  if (isExact(code, value)) found = findCode(code);
  return S_OK;
}

const CodedValueDomain::CodedValue* CodedValueDomain::findCode(VARIANT code) const noexcept {
  fit(code, fieldType_);
  const auto position = index_.find(code);
  return position != index_.end() ? &codes_[position->second] : findNear(code);
}

// Real numbers that went through a database, a text or a calculation differ in their last bits.
const CodedValueDomain::CodedValue* CodedValueDomain::findNear(const VARIANT& code) const noexcept {
  if (!isRealOrDate(code.vt)) return nullptr;
  const bool single = code.vt == VT_R4 || fieldType_ == vornFieldTypeSingle;
  const double epsilon = single ? std::numeric_limits<float>::epsilon() : std::numeric_limits<double>::epsilon();
  const double value = realNumber(code);
  const auto found = std::ranges::find_if(codes_, [&](const CodedValue& each) {
    const double number = realNumber(each.code);
    return std::abs(number - value) <= ((std::abs(number) + std::abs(value)) * 0.5 + 1) * epsilon;
  });
  return found != codes_.end() ? &*found : nullptr;
}

// --- The list ------------------------------------------------------------------------------------------

HRESULT CodedValueDomain::get_FieldType(vornFieldType* type) noexcept {
  if (!type) return E_POINTER;
  return fieldType_ == kNoFieldType ? E_UNEXPECTED : answer(type, fieldType_);
}

HRESULT CodedValueDomain::put_FieldType(vornFieldType type) noexcept {
  if (type == fieldType_) return S_OK;
  const bool forTexts = type == vornFieldTypeString;
  if (!hasOrderedValues(type) && !forTexts) return E_INVALIDARG;
  if (valueType_ != VT_EMPTY && forTexts != (valueType_ == VT_BSTR))
    return refuse<ICodedValueDomain>(error::CodeFieldTypeMismatch);
  if (type == vornFieldTypeDateOnly || type == vornFieldTypeTimeOnly)
    RETURN_IF_FAILED(guard([&]() -> HRESULT {
      CodedValues codes = codes_;
      for (CodedValue& each : codes) fit(each.code, type);
      return replaceCodes(std::move(codes));
    }));
  return set(fieldType_, type);
}

HRESULT CodedValueDomain::ClearValues() noexcept {
  index_.clear();
  codes_.clear();
  return set(valueType_, VT_EMPTY);
}

HRESULT CodedValueDomain::get_Name(int32_t index, BSTR* name) noexcept {
  if (!name) return E_POINTER;
  return has(index) ? answer(name, codes_[index].name) : E_INVALIDARG;
}

HRESULT CodedValueDomain::get_Value(int32_t index, VARIANT* code) noexcept {
  if (!code) return E_POINTER;
  return has(index) ? answer(code, codes_[index].code) : E_INVALIDARG;
}

HRESULT CodedValueDomain::AddCode(const VARIANT* code, BSTR name) noexcept {
  if (!code) return E_POINTER;
  return guard([&] {
    Variant copy;
    check(VariantCopy(&copy, code));
    return add(std::move(copy), view(name));
  });
}

HRESULT CodedValueDomain::add(Variant code, std::u16string_view name) {
  if (valueType_ != VT_EMPTY && code.vt != valueType_) return refuse<ICodedValueDomain>(error::CodeValueTypesDiffer);
  if (!isWhole(code.vt) && !isRealOrDate(code.vt) && code.vt != VT_BSTR)
    return refuse<ICodedValueDomain>(error::CodeValueTypeMismatch);
  fit(code, fieldType_);
  // Room first: nothing may fail between the index and the list.
  if (codes_.size() == codes_.capacity()) codes_.reserve(codes_.size() * 2 + 8);
  CodedValue added{std::move(code), std::u16string(name)};
  if (!index_.emplace(added.code, codes_.size()).second)
    return refuse<ICodedValueDomain>(error::CodedValueExists, u"domain name: " + name_ + u", code name: " + added.name);
  valueType_ = added.code.vt;
  codes_.push_back(std::move(added));
  dirty_ = true;
  return S_OK;
}

HRESULT CodedValueDomain::replaceCodes(CodedValues codes) {
  CodeIndex index;
  for (const CodedValue& each : codes)
    if (!index.emplace(each.code, index.size()).second) return refuse<ICodedValueDomain>(error::CodedValueExists);
  codes_ = std::move(codes);
  index_ = std::move(index);
  return S_OK;
}

HRESULT CodedValueDomain::DeleteCode(const VARIANT* code) noexcept {
  if (!code) return E_POINTER;
  if (code->vt != valueType_) return S_FALSE;
  VARIANT key = *code;
  fit(key, fieldType_);
  const auto found = index_.find(key);
  if (found == index_.end()) return S_FALSE;
  const size_t position = found->second;
  index_.erase(found);
  codes_.erase(codes_.begin() + static_cast<ptrdiff_t>(position));
  renumber(position);
  dirty_ = true;
  return S_OK;
}

void CodedValueDomain::renumber(size_t first) noexcept {
  for (size_t i = first; i < codes_.size(); ++i) index_.find(codes_[i].code)->second = i;
}

template <class Less>
HRESULT CodedValueDomain::sort(bool descending, Less less) noexcept {
  if (workspace_ && !GdbCatalogUtil::IsCatalogSchema(workspace_))
    return refuse<ICodedValueDomain2>(error::NeedsNewerRelease);
  if (codes_.size() < 2) return S_OK;
  return guard([&] {
    std::ranges::stable_sort(
        codes_, [&](const CodedValue& a, const CodedValue& b) { return descending ? less(b, a) : less(a, b); });
    renumber();
    dirty_ = true;
  });
}

HRESULT CodedValueDomain::SortByName(VARIANT_BOOL descending) noexcept {
  return sort(descending, [](const CodedValue& a, const CodedValue& b) { return a.name < b.name; });
}

HRESULT CodedValueDomain::SortByValue(VARIANT_BOOL descending) noexcept {
  return sort(descending, [](const CodedValue& a, const CodedValue& b) {
    if (a.code.vt == VT_BSTR)
      return Locale::of(LOCALE_USER_DEFAULT).compare(view(a.code.bstrVal), view(b.code.bstrVal), true) < 0;
    return isWhole(a.code.vt) ? wholeNumber(a.code) < wholeNumber(b.code) : realNumber(a.code) < realNumber(b.code);
  });
}

// --- Copy and comparison ---------------------------------------------------------------------------------

HRESULT CodedValueDomain::copyTo(CodedValueDomain& target) const {
  if (&target == this) return S_FALSE;
  RETURN_IF_FAILED(target.replaceCodes(codes_));
  target.valueType_ = valueType_;
  target.fieldType_ = fieldType_;
  copyCommonTo(target);
  return S_OK;
}

// The order doesn't count.
bool CodedValueDomain::isEqual(CodedValueDomain& other) noexcept {
  return isEqualCommon(other) && codes_.size() == other.codes_.size() &&
         std::ranges::all_of(other.codes_, [this](const CodedValue& each) {
           const CodedValue* own = nullptr;
           static_cast<void>(find(each.code, own));
           return own && own->name == each.name;
         });
}

}  // namespace vorn

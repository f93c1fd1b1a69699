/*
 * Keeps the codes of a domain in list order, with a hash index beside the list, and decides
 * whether a value is among them. MemberOf brings a value to the type of the codes and looks it up
 * with find, or uses spells when strings stand for numbers or dates. The codes share one type,
 * valueType_, on which hashing and comparison rely. Methods that change codes_ must keep index_ in
 * step: it maps a code to its position plus firstNumber_.
 */
#include "schema/domains/coded_value_domain.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include <vorn/workspace.h>

#include "core/catalog/catalog.h"
#include "core/schema/field_types.h"
#include "core/schema/stored_values.h"
#include "platform/system/locale.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// The caller must have checked isWhole, since the optional is dereferenced without a test.
int64_t wholeNumber(const VARIANT& code) { return *wholeNumberOf(code); }
// Dates are covered too, because a variant stores them as a double.
double realNumber(const VARIANT& code) { return code.vt == VT_R4 ? code.fltVal : code.dblVal; }

// Cuts a code to whole days or to the time of day if the field type requires it.
void fit(VARIANT& code, vornFieldType type) {
  // Each branch writes the union member that matches the type. A whole number of days has no time
  // of day, so it becomes 0 for a time-only field, and clearing llVal covers the smaller integer
  // members as well.
  if (code.vt == VT_R4)
    code.fltVal = static_cast<float>(dateForField(code.fltVal, type));
  else if (isRealOrDate(code.vt))
    code.dblVal = dateForField(code.dblVal, type);
  else if (isWhole(code.vt) && type == vornFieldTypeTimeOnly)
    code.llVal = 0;
}

}  // namespace

Variant CodedValueDomain::codeAs(VARTYPE type, const VARIANT& code) {
  // Converts only if nothing is lost, and otherwise returns the code as it was. Text is checked by
  // converting back: "5" becomes the number 5, but "05" would return as "5" and therefore stays a
  // string.
  Variant converted, back;
  if (type == VT_EMPTY || type == code.vt || !hasValue(convertValue(&converted, &code, type))) return Variant(code);
  const bool isText = type == VT_BSTR || code.vt == VT_BSTR;
  const bool isSame = isText ? hasValue(convertValue(&back, &converted, code.vt)) && CodeEqual()(back, code)
                             : isExactConversion(converted, code);
  return isSame ? converted : Variant(code);
}

size_t CodedValueDomain::CodeHash::operator()(const VARIANT& code) const {
  if (code.vt == VT_BSTR) return std::hash<std::u16string_view>()(view(code.bstrVal));
  // Whole numbers are hashed as 64-bit values, so a 16-bit 5 finds a 32-bit 5. MemberOf depends on
  // this for smaller types.
  if (isWhole(code.vt)) return std::hash<int64_t>()(wholeNumber(code));
  const double number = realNumber(code);
  // NaN values can differ in their bits, yet CodeEqual treats them as equal, so they need a common
  // hash.
  return std::isnan(number) ? 0 : std::hash<double>()(number);
}

bool CodedValueDomain::CodeEqual::operator()(const VARIANT& a, const VARIANT& b) const noexcept {
  // Only the type of the first code is tested. Both must be strings, both whole numbers, or both
  // real numbers or dates.
  if (a.vt == VT_BSTR) return view(a.bstrVal) == view(b.bstrVal);
  if (isWhole(a.vt)) return wholeNumber(a) == wholeNumber(b);
  const double x = realNumber(a), y = realNumber(b);
  return x == y || (std::isnan(x) && std::isnan(y));  // a NaN code must be found again too
}

// --- Membership ----------------------------------------------------------------------------------------

HRESULT CodedValueDomain::MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept {
  if (!value || !member) return E_POINTER;
  *member = flag(value->vt == VT_NULL || (value->vt == VT_BSTR && view(value->bstrVal).empty()));
  // Null and the empty string belong to the domain whatever its codes are.
  if (*member) return S_OK;
  // Without codes there is no type to compare with, and the value is reported as no member.
  if (valueType_ == VT_EMPTY) return S_OK;
  // Codes are found by value, so a whole number of a smaller type needs no conversion.
  const bool isSmaller = isWhole(value->vt) && isWhole(valueType_) && elementSize(value->vt) < elementSize(valueType_);
  if (value->vt == valueType_ || isSmaller) return answer(member, find(*value) != nullptr);
  Variant code;
  return guard([&] {
    // Here the codes are text but the field holds numbers or dates, so the codes are converted to
    // the type of the value, not the other way round.
    if (valueType_ == VT_BSTR && hasOrderedValues(fieldType_) && (isWhole(value->vt) || isRealOrDate(value->vt)))
      return answer(member, spells(*value));
    // A value that cannot be converted is no member, which is an answer and not an error.
    if (!hasValue(convertValue(&code, value, valueType_))) return S_FALSE;
    // The conversion must be exact, or else 2.5 would be rounded to an integer and could match
    // that code.
    return answer(member, isExactConversion(code, *value) && find(code));
  });
}

// Matches by hash only, without tolerance. Subtracting firstNumber_ turns the stored number into a
// position.
const CodedValueDomain::CodedValue* CodedValueDomain::findExact(const VARIANT& code) const noexcept {
  const auto found = index_.find(code);
  return found == index_.end() ? nullptr : &codes_[found->second - firstNumber_];
}

const CodedValueDomain::CodedValue* CodedValueDomain::find(VARIANT code) const noexcept {
  // The parameter is a shallow copy, so fitting it does not change the caller's value.
  fit(code, fieldType_);
  if (const CodedValue* const exact = findExact(code)) return exact;
  // Strings and whole numbers match exactly or not at all. For real numbers and dates a linear
  // search follows, because a hash cannot find neighbours.
  if (!isRealOrDate(valueType_)) return nullptr;
  const auto near = std::ranges::find_if(codes_, [&](const CodedValue& each) { return isNear(each.code, code); });
  return near == codes_.end() ? nullptr : &*near;
}

// A string can spell a number or a date in several ways, such as "1.5" and "1.50".
bool CodedValueDomain::spells(VARIANT value) const {
  fit(value, fieldType_);
  return std::ranges::any_of(codes_, [&](const CodedValue& each) {
    Variant code;
    if (!hasValue(convertValue(&code, &each.code, value.vt))) return false;
    // The exactness test keeps a code such as "2.5" from matching the whole number it is rounded
    // to.
    if (isWhole(value.vt)) return wholeNumber(code) == wholeNumber(value) && isExactConversion(code, each.code);
    // The value was fitted above, and the code must be cut the same way before the two are
    // compared.
    fit(code, fieldType_);
    return isNear(code, value);
  });
}

// A number or date that was stored, parsed or computed may differ from its code in the last bits. A Single field rounds
// its values, even if the codes are doubles.
bool CodedValueDomain::isNear(const VARIANT& code, const VARIANT& value) const noexcept {
  const bool isSingle = code.vt == VT_R4 || fieldType_ == vornFieldTypeSingle;
  const double epsilon = isSingle ? std::numeric_limits<float>::epsilon() : std::numeric_limits<double>::epsilon();
  const double a = realNumber(code), b = realNumber(value);
  // The tolerance grows with the numbers, and the added 1 keeps it from vanishing near zero. For
  // doubles near 1000 it is about 2.2e-13. Halving before adding avoids an overflow for very large
  // numbers.
  const double tolerance = (std::abs(a) * 0.5 + std::abs(b) * 0.5 + 1) * epsilon;
  // An infinite tolerance would accept any finite difference, so infinities and NaN are left to
  // the exact lookup.
  return std::isfinite(tolerance) && std::abs(a - b) <= tolerance;
}

// --- The list ------------------------------------------------------------------------------------------

HRESULT CodedValueDomain::get_FieldType(vornFieldType* type) noexcept {
  if (!type) return E_POINTER;
  return fieldType_ == kNoFieldType ? E_UNEXPECTED : answer(type, fieldType_);
}

HRESULT CodedValueDomain::put_FieldType(vornFieldType type) noexcept {
  if (type == fieldType_) return S_OK;
  const bool isString = type == vornFieldTypeString;
  if (!hasOrderedValues(type) && !isString) return E_INVALIDARG;
  // Once there are codes, the field type can no longer change between string and the ordered
  // types.
  if (valueType_ != VT_EMPTY && isString != (valueType_ == VT_BSTR))
    return refuse<ICodedValueDomain>(error::CodeFieldTypeMismatch);
  // Cutting can make codes collide: 10.25 and 10.75 both become 10 in a field of whole days. The
  // cut is tried on a copy, so a collision is refused with the codes and the field type unchanged.
  if (isDateType(type))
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
  // Resetting the type lets the next code choose a new one. The field type is kept.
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
  return guard([&] { return add(Variant(*code), view(name)); });
}

HRESULT CodedValueDomain::add(Variant code, std::u16string_view name) {
  // The first code fixes the type, and later ones must match it exactly. Even a 16-bit integer is
  // refused among 32-bit ones.
  if (valueType_ != VT_EMPTY && code.vt != valueType_) return refuse<ICodedValueDomain>(error::CodeValueTypesDiffer);
  if (!isWhole(code.vt) && !isRealOrDate(code.vt) && code.vt != VT_BSTR)
    return refuse<ICodedValueDomain>(error::CodeValueTypeMismatch);
  // The code is cut before the duplicate test, so that codes which differ only in the removed part
  // count as equal.
  fit(code, fieldType_);
  if (index_.contains(code))
    return refuse<ICodedValueDomain>(error::CodedValueExists,
                                     (u"domain name: " + name_ + u", code name: ").append(name));
  codes_.push_back({std::move(code), std::u16string(name)});
  const VARIANT& added = codes_.back().code;
  try {
    // With firstNumber_ 3 and four codes including the new one, its number is 3 + 4 - 1 = 6.
    index_.emplace(added, firstNumber_ + codes_.size() - 1);
  } catch (...) {
    // A code without an index entry would break later lookups, so the list is restored if the
    // index cannot grow.
    codes_.pop_back();
    throw;
  }
  valueType_ = added.vt;
  dirty_ = true;
  return S_OK;
}

HRESULT CodedValueDomain::replaceCodes(CodedValues codes) {
  CodeIndex index;
  // The size before insertion is the position, so numbers run from 0. A duplicate is refused
  // before the members change. valueType_ and dirty_ are left to the caller.
  for (const CodedValue& each : codes)
    if (!index.emplace(each.code, index.size()).second) return refuse<ICodedValueDomain>(error::CodedValueExists);
  codes_ = std::move(codes);
  index_ = std::move(index);
  firstNumber_ = 0;
  return S_OK;
}

HRESULT CodedValueDomain::DeleteCode(const VARIANT* code) noexcept {
  if (!code) return E_POINTER;
  if (code->vt != valueType_) return S_FALSE;
  VARIANT key = *code;
  fit(key, fieldType_);
  const auto found = index_.find(key);
  if (found == index_.end()) return S_FALSE;
  const size_t position = found->second - firstNumber_;
  index_.erase(found);
  codes_.erase(codes_.begin() + static_cast<ptrdiff_t>(position));
  // Renumbers the shorter side. Deleting position 2 of 10 raises firstNumber_ from 0 to 1, so the
  // later codes keep their numbers and only positions 0 and 1 are updated. Deleting position 7
  // instead lowers the numbers of the two codes behind it.
  if (position < codes_.size() / 2) {
    ++firstNumber_;
    renumber(0, position);
  } else {
    renumber(position, codes_.size());
  }
  dirty_ = true;
  return S_OK;
}

void CodedValueDomain::renumber(size_t begin, size_t end) noexcept {
  // The codes in this range must be in the index, because the result of the lookup is dereferenced
  // without a test.
  for (size_t i = begin; i < end; ++i) index_.find(codes_[i].code)->second = firstNumber_ + i;
}

template <class Less>
HRESULT CodedValueDomain::sort(bool descending, Less less) noexcept {
  // A domain that belongs to no workspace can be sorted freely.
  if (workspace_ && !GdbCatalogUtil::IsCatalogSchema(workspace_))
    return refuse<ICodedValueDomain2>(error::NeedsNewerRelease);
  if (codes_.size() < 2) return S_OK;
  return guard([&] {
    // Descending order swaps the arguments instead of reversing the list, so that equal elements
    // keep their relative order both ways.
    std::ranges::stable_sort(
        codes_, [&](const CodedValue& a, const CodedValue& b) { return descending ? less(b, a) : less(a, b); });
    // Sorting moves positions but not codes, so the index keeps its keys and needs only new
    // numbers.
    renumber(0, codes_.size());
    dirty_ = true;
  });
}

HRESULT CodedValueDomain::SortByName(VARIANT_BOOL descending) noexcept {
  return sort(descending, [](const CodedValue& a, const CodedValue& b) { return a.name < b.name; });
}

HRESULT CodedValueDomain::SortByValue(VARIANT_BOOL descending) noexcept {
  return sort(descending, [](const CodedValue& a, const CodedValue& b) {
    // Text codes follow the user's locale, so their order can differ between users. SortByName
    // compares the names directly.
    if (a.code.vt == VT_BSTR)
      return Locale::of(LOCALE_USER_DEFAULT).compare(view(a.code.bstrVal), view(b.code.bstrVal), true) < 0;
    return isWhole(a.code.vt) ? wholeNumber(a.code) < wholeNumber(b.code) : realNumber(a.code) < realNumber(b.code);
  });
}

// --- Copy and comparison ---------------------------------------------------------------------------------

// If this domain has no field type, the target keeps its own.
void CodedValueDomain::copyValuesTo(IDomain& target) const {
  if (CodedValueDomain* own = implementationOf<CodedValueDomain>(&target)) {
    const vornFieldType type = fieldType_ == kNoFieldType ? own->fieldType_ : fieldType_;
    CodedValues codes = codes_;
    for (CodedValue& each : codes) fit(each.code, type);
    // This step can refuse duplicates that arise from cutting. The type members follow it, so the
    // target is still consistent if it throws.
    check(own->replaceCodes(std::move(codes)));
    own->valueType_ = codes_.empty() ? VARTYPE{VT_EMPTY} : valueType_;
    own->fieldType_ = type;
    return;
  }
  check(query<IDomainImpl>(&target)->ClearValues());
  // The result is ignored, so a target that refuses the field type still receives the codes.
  static_cast<void>(target.put_FieldType(fieldType_));
  const auto list = query<ICodedValueDomain>(&target);
  for (const CodedValue& each : codes_) check(list->AddCode(&each.code, BString(each.name)));
}

// Names, and codes of the same type, are compared exactly, and their order is ignored. Codes of another type match if
// they stand for the same value: a document stores the codes in the field's type, whatever type they had before.
bool CodedValueDomain::hasSameValues(IDomain& other) const {
  const auto list = query<ICodedValueDomain>(&other);
  // The counts are compared first, so an additional code on either side is noticed before the
  // lookups.
  if (ask(*list, &ICodedValueDomain::get_CodeCount) != std::ssize(codes_)) return false;
  for (int32_t i = 0; i < std::ssize(codes_); ++i) {
    Variant code;
    BString name;
    check(list->get_Value(i, code.out()));
    check(list->get_Name(i, name.out()));
    const CodedValue* found = nullptr;
    if (code.vt == valueType_) {
      found = findExact(code);
    } else if (fieldType_ != kNoFieldType) {
      // A code of another type is converted only if nothing is lost. With whole-number codes, the
      // string "5" matches 5, while "05" stays a string and makes the domains differ.
      const Variant own = codeAs(valueType_, code);
      if (own.vt == valueType_) found = find(own);
    }
    if (!found || found->name != name.view()) return false;
  }
  return true;
}

}  // namespace vorn

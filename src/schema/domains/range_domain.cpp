#include "schema/domains/range_domain.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "core/schema/stored_values.h"
#include "framework/text/value_text.h"
#include "platform/values/variant.h"

namespace vorn {

// Returns false unless the value has the type of a numeric or date field.
bool RangeDomain::numberOf(const VARIANT& value, Number& number) noexcept {
  return (isWhole(value.vt) || isRealOrDate(value.vt)) &&
         withNumberOrDate(value, value.vt, [&](auto held) { number = held; });
}

// A bound is a double, unless only a 64-bit integer is exact. The 16-bit integer 0 represents an unset one.
Variant RangeDomain::valueOf(const Bound& bound) noexcept {
  if (!bound) return int16_t{0};
  const auto rounded = static_cast<double>(*bound);
  return rounded == *bound || std::isnan(rounded) ? Variant(rounded) : Variant(static_cast<int64_t>(*bound));
}

HRESULT RangeDomain::put_FieldType(vornFieldType type) noexcept {
  if (type == fieldType_) return S_OK;
  if (!hasOrderedValues(type)) return E_INVALIDARG;
  fieldType_ = type;
  dirty_ = true;
  fitBounds();
  exchangeBounds();
  return S_OK;
}

// Cuts the bounds to whole days or to times of day if the field type requires it.
void RangeDomain::fitBounds() noexcept {
  for (Bound* bound : {&min_, &max_})
    if (*bound) *bound = fitted(**bound);
}
RangeDomain::Number RangeDomain::fitted(Number value) const noexcept {
  return isDateType(fieldType_) ? dateForField(static_cast<double>(value), fieldType_) : value;
}

// Days and times in the wrong order count as exchanged. They are exchanged for good when a client reads one of them,
// but not when it is set: clients set one after the other, and the first may be beyond the old value of the second.
bool RangeDomain::areExchanged() const noexcept {
  const bool cut = fieldType_ == vornFieldTypeDateOnly || fieldType_ == vornFieldTypeTimeOnly;
  return cut && min_ && max_ && *min_ > *max_;
}
void RangeDomain::exchangeBounds() noexcept {
  if (areExchanged()) std::swap(min_, max_);
}
const RangeDomain::Bound& RangeDomain::inOrder(Bound RangeDomain::*bound) const noexcept {
  if (!areExchanged()) return this->*bound;
  return bound == &RangeDomain::min_ ? max_ : min_;
}

// Rounds a number the way a field of the domain's type stores it.
RangeDomain::Number RangeDomain::inField(Number value) const noexcept {
  return fieldType_ == vornFieldTypeSingle ? static_cast<float>(value) : fitted(value);
}

HRESULT RangeDomain::MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept {
  if (!value || !member) return E_POINTER;
  *member = VARIANT_TRUE;
  if (value->vt == VT_NULL) return S_OK;
  Number number = 0;
  if (!numberOf(*value, number)) {
    *member = VARIANT_FALSE;
    return E_FAIL;
  }
  // The time of a date before 30 December 1899 counts forward although its number is negative.
  const auto ordered = [&](Number each) {
    each = inField(each);
    return isDateType(fieldType_) && std::isfinite(each) ? daysPassed(static_cast<double>(each)) : each;
  };
  number = ordered(number);
  // The last bits of a date depend on how a client has computed it, and are lost when it is stored.
  const Number tolerance = isDateType(fieldType_) ? std::numeric_limits<double>::epsilon() * (std::abs(number) + 1) : 0;
  *member = flag(!(ordered(inOrder(&RangeDomain::min_).value_or(0)) > number + tolerance ||
                   number - tolerance > ordered(inOrder(&RangeDomain::max_).value_or(0))));
  return S_OK;
}

HRESULT RangeDomain::ClearValues() noexcept {
  if (!min_ && !max_) return S_FALSE;
  min_.reset();
  return set(max_, Bound());
}

HRESULT RangeDomain::get(const Bound& bound, VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  if (!hasOrderedValues(fieldType_)) return S_OK;
  exchangeBounds();
  const Variant held = valueOf(bound);
  if (!isDateType(fieldType_)) return answer(value, held);
  VariantInit(value);
  return succeeded(convertValue(value, &held, VT_DATE)) ? S_OK : S_FALSE;
}

HRESULT RangeDomain::put(Bound& bound, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  Variant converted;
  const HRESULT result = convertValue(&converted, value, value->vt == VT_I8 ? VT_I8 : VT_R8);
  if (failed(result)) return result == E_OUTOFMEMORY ? result : S_FALSE;
  // Beyond 2^53, a double does not hold every whole number.
  if (Variant whole; value->vt == VT_BSTR && std::abs(converted.dblVal) >= 0x1p53) {
    const HRESULT exact = convertValue(&whole, value, VT_I8);
    if (exact == E_OUTOFMEMORY) return exact;
    if (succeeded(exact)) converted = std::move(whole);
  }
  Number number = 0;
  static_cast<void>(numberOf(converted, number));
  return set(bound, fitted(number));
}

// --- Copy, comparison, persisted forms -----------------------------------------------------------------

// If this domain has no field type, the target keeps its own.
void RangeDomain::copyValuesTo(IDomain& target) const {
  if (RangeDomain* own = implementationOf<RangeDomain>(&target)) {
    if (fieldType_ != kNoFieldType) own->fieldType_ = fieldType_;
    own->min_ = min_;
    own->max_ = max_;
    return own->fitBounds();
  }
  static_cast<void>(target.put_FieldType(fieldType_));
  const auto range = query<IRangeDomain>(&target);
  const Variant min = valueOf(inOrder(&RangeDomain::min_)), max = valueOf(inOrder(&RangeDomain::max_));
  check(range->put_MinValue(&min));
  check(range->put_MaxValue(&max));
}

bool RangeDomain::hasSameValues(IDomain& other) {
  if (const RangeDomain* own = implementationOf<RangeDomain>(&other))
    return std::ranges::all_of(std::array{&RangeDomain::min_, &RangeDomain::max_}, [&](Bound RangeDomain::*bound) {
      return inField(inOrder(bound).value_or(0)) == inField(own->inOrder(bound).value_or(0));
    });
  const auto range = query<IRangeDomain>(&other);
  return equalValues(ask(*this, &IRangeDomain::get_MinValue), ask(*range, &IRangeDomain::get_MinValue)) &&
         equalValues(ask(*this, &IRangeDomain::get_MaxValue), ask(*range, &IRangeDomain::get_MaxValue));
}

// Converts a bound to the field's value type, unless that would change it: a range may be wider than its field.
Variant RangeDomain::forDocument(const Bound& bound) const noexcept {
  VARTYPE type = VT_EMPTY;
  const Variant exact = valueOf(bound.value_or(0));
  if (failed(FdaCoreUtil::FieldTypeToVarType(fieldType_, type))) return bound ? exact : Variant();
  Variant value;
  Number number = 0;
  const bool fits = succeeded(convertValue(&value, &exact, type)) && numberOf(value, number);
  return fits && inField(number) == inField(bound.value_or(0)) ? value : exact;
}

StreamForm<RangeDomain>::Item RangeDomain::streamed(Bound RangeDomain::*bound) {
  return {[bound](const RangeDomain& self, IStream* stream) { return write(stream, valueOf(self.inOrder(bound))); },
          [bound](RangeDomain& self, IStream* stream) -> HRESULT {
            Variant value;
            Number number = 0;
            RETURN_IF_FAILED(read(stream, value));
            if (!numberOf(value, number)) return E_FAIL;
            self.*bound = value.vt == VT_I2 && number == 0 ? Bound() : Bound(number);
            return S_OK;
          }};
}

DocumentForm<RangeDomain>::Element RangeDomain::documented(const char16_t* xml, const char16_t* json,
                                                           Bound RangeDomain::*bound) {
  return {xml, json,
          [bound](const RangeDomain& self, const DocumentPlace& place, const ElementName& name) {
            return place.put(name, self.forDocument(self.inOrder(bound)));
          },
          [bound](RangeDomain& self, const DocumentPlace& place, const ElementName& name) {
            Variant value;
            bool found = false;
            RETURN_IF_FAILED(place.get(name, value, found));
            if (place.json() && isDateType(self.fieldType_)) dateFromJson(value);
            if (found) RETURN_IF_FAILED(self.put(self.*bound, &value));
            return S_OK;
          }};
}

const StreamForm<RangeDomain> RangeDomain::streamForm({1},
                                                      {commonBlock(), &RangeDomain::fieldType_,
                                                       streamed(&RangeDomain::min_), streamed(&RangeDomain::max_)});

const DocumentForm<RangeDomain> RangeDomain::documentForm(commonElements(),
                                                          {documented(u"MaxValue", u"maxValue", &RangeDomain::max_),
                                                           documented(u"MinValue", u"minValue", &RangeDomain::min_)});

}  // namespace vorn

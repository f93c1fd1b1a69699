#include "schema/domains/range_domain.h"

#include "framework/text/display_text.h"

namespace vorn {
namespace {

// The number that a value of a field stands for.
bool numberOf(const VARIANT& value, double& number) noexcept {
  switch (value.vt) {
    case VT_I2:
      number = value.iVal;
      return true;
    case VT_I4:
      number = value.lVal;
      return true;
    case VT_I8:
      number = static_cast<double>(value.llVal);
      return true;
    case VT_R4:
      number = value.fltVal;
      return true;
    case VT_R8:
    case VT_DATE:
      number = value.dblVal;
      return true;
    default:
      return false;
  }
}

}  // namespace

HRESULT RangeDomain::put_FieldType(vornFieldType type) noexcept {
  if (type == fieldType_) return S_OK;
  if (!hasOrderedValues(type)) return E_INVALIDARG;
  for (Bound* bound : {&min_, &max_})
    if (*bound) *bound = fitDate(**bound, type);
  fieldType_ = type;
  dirty_ = true;
  putInOrder();
  return S_OK;
}

// A span of days or of times may be cut so that its ends change places.
void RangeDomain::putInOrder() noexcept {
  const bool cut = fieldType_ == vornFieldTypeDateOnly || fieldType_ == vornFieldTypeTimeOnly;
  if (cut && min_ && max_ && *min_ > *max_) std::swap(min_, max_);
}

// The number as a field of the domain's type holds it: 0.1 is another one in single precision.
double RangeDomain::inField(double value) const noexcept {
  return fieldType_ == vornFieldTypeSingle ? static_cast<float>(value) : fitDate(value, fieldType_);
}

HRESULT RangeDomain::MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept {
  if (!value || !member) return E_POINTER;
  *member = VARIANT_TRUE;
  if (value->vt == VT_NULL) return S_OK;
  double number = 0;
  if (!numberOf(*value, number)) {
    *member = VARIANT_FALSE;
    return E_FAIL;
  }
  number = inField(number);
  *member = flag(!(inField(min_.value_or(0)) > number || number > inField(max_.value_or(0))));
  return S_OK;
}

HRESULT RangeDomain::ClearValues() noexcept {
  if (!min_ && !max_) return S_FALSE;
  min_.reset();
  return set(max_, Bound());
}

HRESULT RangeDomain::get(const Bound& bound, VARIANT* value) const noexcept {
  if (!value) return E_POINTER;
  if (!hasOrderedValues(fieldType_)) return S_OK;
  const Variant held = bound ? Variant(*bound) : Variant(int16_t{0});
  if (!isDateType(fieldType_)) return answer(value, held);
  VariantInit(value);
  return succeeded(VariantToDisplayText(value, &held, VT_DATE)) ? S_OK : S_FALSE;
}

HRESULT RangeDomain::store(Bound& bound, const VARIANT& value) noexcept {
  Variant number;
  if (failed(VariantToDisplayText(&number, &value, VT_R8))) return S_FALSE;
  return set(bound, fitDate(number.dblVal, fieldType_));
}

HRESULT RangeDomain::put(Bound& bound, const VARIANT* value) noexcept {
  if (!value) return E_POINTER;
  const HRESULT stored = store(bound, *value);
  putInOrder();
  return stored;
}

// --- Copy, comparison, persisted forms -----------------------------------------------------------------

HRESULT RangeDomain::copyTo(RangeDomain& target) const {
  if (&target == this) return S_FALSE;
  copyCommonTo(target);
  target.fieldType_ = fieldType_;
  target.min_ = min_;
  target.max_ = max_;
  return S_OK;
}

bool RangeDomain::isEqual(RangeDomain& other) noexcept {
  return isEqualCommon(other) && inField(min_.value_or(0)) == inField(other.min_.value_or(0)) &&
         inField(max_.value_or(0)) == inField(other.max_.value_or(0));
}

// As the field's own kind of value, unless that would change it: a range may be wider than its field.
Variant RangeDomain::forDocument(const Bound& bound) const noexcept {
  VARTYPE type = VT_EMPTY;
  const Variant exact(bound.value_or(0));
  if (failed(FdaCoreUtil::FieldTypeToVarType(fieldType_, type))) return bound ? exact : Variant();
  Variant value;
  double number = 0;
  const bool fits = succeeded(VariantToDisplayText(&value, &exact, type)) && numberOf(value, number);
  return fits && inField(number) == inField(exact.dblVal) ? value : exact;
}

StreamForm<RangeDomain>::Item RangeDomain::streamed(Bound RangeDomain::*bound) {
  return {[bound](const RangeDomain& self, IStream* stream) {
            const Bound& held = self.*bound;
            return write(stream, held ? Variant(*held) : Variant(int16_t{0}));
          },
          [bound](RangeDomain& self, IStream* stream) -> HRESULT {
            Variant value;
            double number = 0;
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
            return place.put(name, self.forDocument(self.*bound));
          },
          [bound](RangeDomain& self, const DocumentPlace& place, const ElementName& name) {
            Variant value;
            bool found = false;
            RETURN_IF_FAILED(place.get(name, value, found));
            if (place.json() && isDateType(self.fieldType_)) dateFromJson(value);
            if (found) RETURN_IF_FAILED(self.store(self.*bound, value));
            if (bound == &RangeDomain::min_) self.putInOrder();  // the last of the two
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

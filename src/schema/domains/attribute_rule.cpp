/*
 * Checks one field of a row against the domain that the row's table assigns to it, and words a
 * message when the value is rejected. Validate calls lookUp, which finds the domain for the row's
 * subtype and fetches the value through valueToCheck. The domain itself then decides membership,
 * and describeRange or describeCode explains a rejection. The helpers report errors by throwing,
 * so they have to be called inside the guard in Validate.
 */
#include "schema/domains/attribute_rule.h"

#include <fmt/format.h>

#include <vorn/errors.h>
#include <vorn/rows.h>
#include <vorn/tables.h>

#include "core/errors.h"
#include "core/schema/field_in_row.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"
#include "resources/texts.h"

namespace vorn {
namespace {

constexpr bool isReal(VARTYPE type) { return type == VT_R4 || type == VT_R8; }

// Formats a number for a message. Floating-point numbers are padded to 11 characters, then lose their
// trailing zeros.
std::u16string numberText(const VARIANT& value) {
  std::string text;
  withNumber(value, [&]<class T>(T number) {
    if constexpr (std::is_integral_v<T>) {
      text = std::to_string(number);
    } else {
      // The format writes six decimals, so the decimal point stops the removal of zeros and 100
      // does not shrink to 1. 2.5 becomes "   2.500000" and then "   2.5", and 100 ends as " 100"
      // once the point is dropped.
      text = fmt::format("{:11f}", static_cast<double>(number));
      text.erase(text.find_last_not_of('0') + 1);
      if (text.ends_with('.')) text.pop_back();
    }
  });
  return toUtf16(text);
}

// The row's value in the rule's field, and the field's domain for the row's subtype.
struct ValueAndDomain {
  Variant value;
  Ref<IDomain> domain;  // null if the field has none
};

// Returns null for a field that was never set, or that the table has gained since the row was read. Throws if the row
// was read without the field.
Variant valueToCheck(IRow& row, int32_t field, const std::u16string& fieldName) {
  if (field < 0) return Variant::null();
  Variant value = valueAt(row, field);
  // An empty variant is ambiguous: the field was never set, or it was not read. The change state
  // below tells these cases apart.
  if (value.vt != VT_EMPTY) return value;
  uint32_t state = 0;
  const auto status = query<IRowStatusImpl>(&row);
  if (status && status->get_FieldChangeState(field, &state) == S_FALSE)
    throw Failure(E_FAIL, u"The row was read without the field " + fieldName + u".");
  return Variant::null();
}

ValueAndDomain lookUp(IRow* row, const std::u16string& fieldName) {
  const auto object = query<IObject>(row);
  const auto subtype = query<IRowSubtypes>(row);
  if (!object || !subtype) throw Failure(E_NOINTERFACE);
  Ref<IObjectClass> table;
  int32_t code = 0, index = -1;
  check(object->get_Class(table.out()));
  check(subtype->get_SubtypeCode(&code));
  const BString name(fieldName);
  check(table->FindField(name, &index));
  if (index < 0) throw Failure(E_FAIL);
  const auto subtypes = queryOrThrow<IClassSubtypes>(table);
  ValueAndDomain result;
  // A subtype without a domain may be reported by S_FALSE, which check lets pass. The result is
  // therefore kept and tested separately.
  const HRESULT found = subtypes->get_Domain(code, name, result.domain.out());
  check(found);
  // Returning before the value is fetched means that a row read without the field is no error when
  // there is nothing to check.
  if (found == S_FALSE || !result.domain) return {};
  // The row may hold its fields at other positions than the table, so the table's index is
  // translated first.
  result.value = valueToCheck(*row, indexInRow(*row, *ask(*table, &IClass::get_Fields), index), fieldName);
  return result;
}

}  // namespace

HRESULT AttributeRule::Validate(IRow* row, BSTR* message, VARIANT_BOOL* valid) noexcept {
  // The flag starts as true and keeps that value on early exits such as a null row, so callers
  // must look at the HRESULT before trusting it.
  if (!valid) return E_POINTER;
  *valid = VARIANT_TRUE;
  if (!row) return E_INVALIDARG;
  return guard([&]() -> HRESULT {
    constexpr vornDomainType kAllowsAnyValue{3};
    const auto [value, domain] = lookUp(row, fieldName_);
    if (!domain) return refuse<IValidation>(error::DefaultDomainNotFound);
    vornDomainType type{};
    check(domain->get_Type(&type));
    // This type has to be handled before the next test, which fails for types other than range and
    // coded value.
    if (type == kAllowsAnyValue) return S_OK;
    if (type != vornDTRange && type != vornDTCodedValue) return E_FAIL;
    BString name;
    // For example, a range domain can be assigned to a string field.
    if (const HRESULT result = domain->MemberOf(&value, valid); failed(result)) {
      check(domain->get_Name(name.out()));
      throw Failure(result,
                    u"The domain " + name.str() + u" cannot check the values of the field " + fieldName_ + u".");
    }
    if (*valid) return S_OK;
    // The message is optional. Without it, the rejection is told by the flag and S_FALSE alone.
    if (message) {
      check(domain->get_Name(name.out()));
      check(answer(message, type == vornDTRange ? describeRange(value, domain.get(), name.view())
                                                : describeCode(value, name.view())));
    }
    return S_FALSE;
  });
}

std::u16string AttributeRule::describeCode(const VARIANT& value, std::u16string_view domain) const {
  if (value.vt == VT_BSTR) return formatText(text::ValueNotInDomain, {fieldName_, view(value.bstrVal), domain});
  // Other types, such as dates, get an empty text. Validate still returns S_FALSE for them.
  if (!isWhole(value.vt) && !isReal(value.vt)) return {};
  return formatText(isWhole(value.vt) ? text::IntegerNotInDomain : text::ValueNotInDomain,
                    {fieldName_, numberText(value), domain});
}

std::u16string AttributeRule::describeRange(const VARIANT& value, IDomain* domain,
                                            std::u16string_view domainName) const {
  // Null and dates get texts without bounds and have to leave here, before the numeric path.
  if (value.vt == VT_NULL) return formatText(text::ValueMissing, {fieldName_});
  if (value.vt == VT_DATE) return formatText(text::DateOutOfRange, {fieldName_});
  if (!isWhole(value.vt) && !isReal(value.vt)) return formatText(text::ValueTypeNotSupported, {fieldName_});
  const auto range = queryOrThrow<IRangeDomain>(domain);
  Variant min, max;
  check(range->get_MinValue(min.out()));
  check(range->get_MaxValue(max.out()));
  // The bounds are converted in place to the value's type, so that the three numbers are formatted
  // alike. For an integer value, a bound of 0.0 appears as "0", without the padding of
  // floating-point numbers. If a bound cannot be converted, the text is empty.
  for (Variant* bound : {&min, &max})
    if (!hasValue(convertValue(bound, bound, value.vt))) return {};
  return formatText(isWhole(value.vt) ? text::IntegerOutOfRange : text::ValueOutOfRange,
                    {fieldName_, numberText(value), numberText(min), numberText(max), domainName});
}

}  // namespace vorn

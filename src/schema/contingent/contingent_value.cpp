/*
 * Holds one combination of field contingencies and lets callers read, edit, copy and compare it
 * through COM methods. A value starts without fields, so SetFieldGroup has to size the field list
 * before the methods that take an index can succeed. Each field pairs a kind with a held value:
 * the setters store the value first and then switch the kind, and the readers check the kind
 * before they look at the value. Failures are reported as HRESULTs, and work that may throw runs
 * inside guard or produce.
 */
#include "schema/contingent/contingent_value.h"

#include "framework/text/text.h"
#include "platform/overloaded.h"

namespace vorn {
namespace {

// Copies the string up to its first null character.
SharedString toShared(BSTR text) { return SharedString(text ? text : u""); }

// Returns false for an unsupported VARIANT type.
bool read(const VARIANT& source, FieldContingency::Value& value) {
  // The VARIANT type picks the alternative that is stored, so a VT_I2 of 5 stays an int16_t and
  // does not equal a VT_I4 of 5. For an unsupported type `value` is left untouched, which SetValue
  // relies on.
  switch (source.vt) {
    case VT_I2:
      value = source.iVal;
      return true;
    case VT_I4:
      value = source.lVal;
      return true;
    case VT_I8:
      value = source.llVal;
      return true;
    case VT_R4:
      value = source.fltVal;
      return true;
    case VT_R8:
      value = source.dblVal;
      return true;
    case VT_DATE:
      value = FieldContingency::Date{source.date};
      return true;
    case VT_BSTR:
      value = SharedString(view(source.bstrVal));
      return true;
    default:
      return false;
  }
}

// The range test must come before the cast, because casting a double that does not fit into
// int32_t is undefined. NaN fails the first comparison. For example, 3.0 passes, 3.5 is cast to 3
// and fails, and 3e9 is stopped by the upper bound.
bool isInteger(double number) {
  return number >= INT32_MIN && number <= INT32_MAX && number == static_cast<int32_t>(number);
}

}  // namespace

bool Combination::isOfGroup(std::u16string_view name) const noexcept {
  return MerivalUtil::CompareFoldCase(fieldGroup.view(), name) == 0;
}

// --- Copy and comparison ---------------------------------------------------------------------------

HRESULT ContingentValue::copyTo(ContingentValue& target) {
  // Copying can throw while moving does not, so the copy is made first and a failure leaves the
  // target as it was. The target also takes over the id but keeps its own isReadOnly.
  Combination copy = combination;
  target.combination = std::move(copy);
  return S_OK;
}

HRESULT ContingentValue::Clone(IClone** clone) noexcept {
  return produce(clone, [&] { return make<ContingentValue, IClone>(combination, isReadOnly); });
}

// The id takes part in the comparison, so equal fields under different ids are not equal. Group
// names are compared without regard to case, and isReadOnly is ignored.
bool ContingentValue::isEqual(ContingentValue& other) noexcept {
  const Combination &a = combination, &b = other.combination;
  return a.id == b.id && a.isOfGroup(b.fieldGroup.view()) && a.subtypeCode == b.subtypeCode &&
         a.isRetired == b.isRetired && a.fields == b.fields;
}

// --- Reading -----------------------------------------------------------------------------------------

HRESULT ContingentValue::get_FieldGroupName(BSTR* name) noexcept {
  RETURN_IF_FAILED(clearOut(name));
  const std::u16string_view group = combination.fieldGroup.view();
  return group.empty() ? E_UNEXPECTED : answer(name, group);
}

HRESULT ContingentValue::get_ValueType(int32_t index, vornContingencyType* type) noexcept {
  return has(index) ? answer(type, combination.fields[index].kind) : E_INVALIDARG;
}

HRESULT ContingentValue::GetValue(int32_t index, VARIANT* value) noexcept {
  if (!has(index)) return E_INVALIDARG;
  if (!value) return E_POINTER;
  const FieldContingency& field = combination.fields[index];
  // The kind decides, not the held value: after SetAnyValue an old value is still stored but must
  // not be returned.
  if (field.kind != vornContingencyValue) return E_UNEXPECTED;
  return guard([&] {
    // The generic lambda serves the plain numbers. Dates, strings and ranges have more specific
    // overloads that win over it, and a range gives an empty Variant, which is turned into
    // E_UNEXPECTED below.
    Variant held = std::visit(Overloaded{[](auto number) { return Variant(number); },
                                         [](FieldContingency::Date date) { return Variant::ofDate(date.days); },
                                         [](const SharedString& text) { return Variant(text.view()); },
                                         []<class T>(FieldContingency::Range<T>) { return Variant(); }},
                              field.value);
    if (held.vt == VT_EMPTY) return E_UNEXPECTED;
    *value = held.detach();
    return S_OK;
  });
}

HRESULT ContingentValue::GetRange(int32_t index, double* minimum, double* maximum) noexcept {
  if (!minimum || !maximum) return E_POINTER;
  if (!has(index)) return E_INVALIDARG;
  const FieldContingency& field = combination.fields[index];
  if (field.kind != vornContingencyRange) return E_UNEXPECTED;
  // Integer bounds are widened to double, which represents each int32_t exactly.
  return std::visit(Overloaded{[&]<class T>(const FieldContingency::Range<T>& range) {
                                 *minimum = range.minimum;
                                 *maximum = range.maximum;
                                 return S_OK;
                               },
                               [](const auto&) { return E_UNEXPECTED; }},
                    field.value);
}

// --- Editing -----------------------------------------------------------------------------------------

HRESULT ContingentValue::SetFieldGroup(IFieldGroup* group) noexcept {
  if (!group) return E_INVALIDARG;
  int32_t count = 0;
  RETURN_IF_FAILED(group->get_FieldCount(&count));
  if (count < 1) return E_INVALIDARG;
  BString name;
  static_cast<void>(group->get_Name(name.out()));
  return guard([&] {
    // The name is built before anything is changed, so running out of memory here leaves the value
    // as it was. Resizing keeps the leading fields: going from two fields to three keeps both and
    // adds one of kind any.
    SharedString kept = toShared(name);
    combination.fields.resize(count);
    combination.fieldGroup = std::move(kept);
  });
}

HRESULT ContingentValue::put_ID(int32_t id) noexcept {
  // An id can be assigned once; -1 marks a value that has none yet.
  if (combination.id != -1) return E_UNEXPECTED;
  combination.id = id;
  return S_OK;
}

HRESULT ContingentValue::put_SubtypeCode(int32_t code) noexcept {
  combination.subtypeCode = code;
  return S_OK;
}

HRESULT ContingentValue::setKind(int32_t index, vornContingencyType kind) noexcept {
  if (!has(index)) return E_INVALIDARG;
  combination.fields[index].kind = kind;
  return S_OK;
}

HRESULT ContingentValue::SetValue(int32_t index, const VARIANT* value) noexcept {
  if (!has(index) || !value) return E_INVALIDARG;
  return guard([&] {
    // The kind changes only after the value has been read, so an unsupported type leaves the field
    // as it was.
    return read(*value, combination.fields[index].value) ? setKind(index, vornContingencyValue) : E_INVALIDARG;
  });
}

HRESULT ContingentValue::SetRange(int32_t index, double minimum, double maximum) noexcept {
  if (!has(index)) return E_INVALIDARG;
  FieldContingency::Value& value = combination.fields[index].value;
  // Both bounds must be whole numbers within int32_t to give an integer range: 1 to 10 is stored
  // as Range<int32_t>, but 1 to 10.5 as Range<double>.
  if (isInteger(minimum) && isInteger(maximum))
    value = FieldContingency::Range<int32_t>{static_cast<int32_t>(minimum), static_cast<int32_t>(maximum)};
  else
    value = FieldContingency::Range<double>{minimum, maximum};
  return setKind(index, vornContingencyRange);
}

HRESULT ContingentValue::put_IsRetired(VARIANT_BOOL retired) noexcept {
  combination.isRetired = retired != VARIANT_FALSE;
  return S_OK;
}

HRESULT ContingentValue::put_FieldGroupName(BSTR name) noexcept {
  if (view(name).empty()) return E_INVALIDARG;
  return guard([&] { combination.fieldGroup = toShared(name); });
}

}  // namespace vorn

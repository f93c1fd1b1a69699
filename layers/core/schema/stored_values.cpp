#include "core/schema/stored_values.h"

#include <cmath>

#include <vorn/errors.h>

#include "core/schema/field_types.h"
#include "core/schema/guid_braces.h"
#include "core/sql/sql_values.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"

namespace vorn {

double dateForField(double date, vornFieldType type) noexcept {
  return roundedDate(date, type == vornFieldTypeDateOnly   ? DateParts::Day
                           : type == vornFieldTypeTimeOnly ? DateParts::Time
                                                           : DateParts::All);
}

std::u16string stringOfDate(double date, IField& from) {
  const std::string text = sqlDate(date, ask(from, &IField::get_Type));
  return toUtf16(text.ends_with(" 00:00:00") ? sqlDate(date, vornFieldTypeDateOnly) : text);
}

HRESULT convertToField(const VARIANT& value, vornFieldType type, Variant& converted) noexcept {
  const bool isGuid = type == vornFieldTypeGUID;
  if (value.vt == VT_NULL || value.vt == VT_EMPTY || (isGuid && value.vt == VT_BSTR && view(value.bstrVal).empty())) {
    converted = Variant::null();
    return S_OK;
  }
  VARTYPE wanted = VT_EMPTY;
  RETURN_IF_FAILED(FdaCoreUtil::FieldTypeToVarType(type, wanted));
  VARIANT given = value;
  // A string that relates to a date must have the same time.
  if (value.vt == VT_DATE && wanted == VT_BSTR) given.date = dateForField(value.date, vornFieldTypeDate);
  if (value.vt == wanted) {
    RETURN_IF_FAILED(copyToNew(&converted, value));
  } else if (wanted == VT_UNKNOWN) {
    return E_INVALIDARG;
  } else if (const HRESULT result = convertValue(&converted, &given, wanted); failed(result)) {
    return result == E_OUTOFMEMORY ? result : error::ValueTypeMismatch;
  }
  if (converted.vt == VT_DATE) converted.date = dateForField(converted.date, type);
  if (!isGuid) return S_OK;
  if (!FdaCoreUtil::ValidateGuidFormat(view(converted.bstrVal)))
    RETURN_IF_FAILED(guard([&] { converted = GDBReplicationUtil::EnsureGuidBraces(view(converted.bstrVal)); }));
  if (!FdaCoreUtil::ValidateGuidFormat(view(converted.bstrVal))) return error::FieldError;
  GDBReplicationUtil::makeGuidUpperCase(converted.bstrVal);
  return S_OK;
}

std::u16string detailOfRefusal(HRESULT result, std::u16string_view fieldName) {
  std::u16string detail(fieldName);
  if (result == E_INVALIDARG) detail += u" takes only objects, such as an ITimestampOffset or a stream";
  return detail;
}

Variant convertedToField(const VARIANT& value, vornFieldType type, std::u16string_view fieldName) {
  Variant converted;
  if (const HRESULT result = convertToField(value, type, converted); failed(result))
    throw Failure(result, detailOfRefusal(result, fieldName));
  return converted;
}

bool isExactConversion(const VARIANT& converted, const VARIANT& value) {
  const std::optional<int64_t> whole = wholeNumberOf(converted);
  Variant exact;
  return !whole || (hasValue(convertValue(&exact, &value, VT_R8)) && exact.dblVal == static_cast<double>(*whole));
}

void requireStorable(const VARIANT& value, const FieldLimits& limits) {
  if (value.vt == VT_NULL || value.vt == VT_EMPTY || (value.vt == VT_UNKNOWN && !value.punkVal)) {
    if (!limits.isNullable) throw Failure(error::FieldNotNullable, std::u16string(limits.name));
  } else if ((value.vt == VT_R8 && std::isnan(value.dblVal)) || (value.vt == VT_R4 && std::isnan(value.fltVal))) {
    throw Failure(error::ValueTypeMismatch, u"NaN cannot be stored in the field " + std::u16string(limits.name) + u".");
  } else if (value.vt == VT_BSTR && limits.type == vornFieldTypeString && limits.length > 0 &&
             SysStringLen(value.bstrVal) > static_cast<uint32_t>(limits.length)) {
    throw Failure(error::FieldError, u"The string is longer than the " + toUtf16(std::to_string(limits.length)) +
                                         u" characters of the field " + std::u16string(limits.name) + u".");
  }
}

Variant storableValue(const VARIANT& value, IField& field) {
  const BString name = ask(field, &IField::get_Name);
  const vornFieldType type = ask(field, &IField::get_Type);
  Variant converted = convertedToField(value, type, name.view());
  requireStorable(converted, {.name = name.view(),
                              .type = type,
                              .length = ask(field, &IField::get_Length),
                              .isNullable = ask(field, &IField::get_IsNullable) != VARIANT_FALSE});
  return converted;
}

}  // namespace vorn

#include "core/schema/stored_values.h"

#include <cmath>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {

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

void requireStorable(const VARIANT& value, IField& field) {
  const BString name = ask(field, &IField::get_Name);
  requireStorable(value, {.name = name.view(),
                          .type = ask(field, &IField::get_Type),
                          .length = ask(field, &IField::get_Length),
                          .isNullable = ask(field, &IField::get_IsNullable) != VARIANT_FALSE});
}

}  // namespace vorn

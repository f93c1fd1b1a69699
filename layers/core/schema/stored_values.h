// The values that a field can store.
#pragma once

#include <string>
#include <string_view>

#include <vorn/ref.h>
#include <vorn/schema.h>

namespace vorn {

// Returns the date that a field of this type stores for this one: the day, the time of day or both, rounded as
// `roundedDate` does. It is the same date that is read back from the database.
double dateForField(double date, vornFieldType type) noexcept;

// Returns the string that a String field gets for a date that is copied from this field. The time of a date at midnight
// is omitted; KeyField takes both forms for the same date.
std::u16string stringOfDate(double date, IField& from);

// Converts a value to the form in which a field of the type holds it. Null and an empty GUID become VT_NULL. Returns
// error::ValueTypeMismatch if the value has no such form, error::FieldError if a string is not a GUID, and E_INVALIDARG
// if the field holds objects and the value is none. `converted` must be empty.
[[nodiscard]] HRESULT convertToField(const VARIANT& value, vornFieldType type, Variant& converted) noexcept;
// Returns the detail for such a failure: the field's name, and what it takes if that is unclear.
std::u16string detailOfRefusal(HRESULT result, std::u16string_view fieldName);
// Converts the value in the same way, and throws on a failure.
Variant convertedToField(const VARIANT& value, vornFieldType type, std::u16string_view fieldName);

// Returns false if `converted` is an integer, and the conversion has rounded `value`: 5.4 must not match the code 5.
bool isExactConversion(const VARIANT& converted, const VARIANT& value);

struct FieldLimits {
  std::u16string_view name;
  vornFieldType type;
  int32_t length;  // of a string, in code units; 0 means any length
  bool isNullable;
};

// Throws error::FieldNotNullable for null in a field that is not nullable, error::ValueTypeMismatch for NaN, which the
// database would store as null, and error::FieldError for a string that is longer than the field.
void requireStorable(const VARIANT& value, const FieldLimits& limits);
// Converts the value to the field's type, and then checks it in the same way.
Variant storableValue(const VARIANT& value, IField& field);

}  // namespace vorn

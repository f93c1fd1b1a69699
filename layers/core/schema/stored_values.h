// The values that a field can store.
#pragma once

#include <string_view>

#include <vorn/schema.h>

namespace vorn {

struct FieldLimits {
  std::u16string_view name;
  vornFieldType type;
  int32_t length;  // of a string, in code units; 0 means any length
  bool isNullable;
};

// Throws error::FieldNotNullable for null in a field that is not nullable, error::ValueTypeMismatch for NaN, which the
// database would store as null, and error::FieldError for a string that is longer than the field.
void requireStorable(const VARIANT& value, const FieldLimits& limits);
void requireStorable(const VARIANT& value, IField& field);

}  // namespace vorn

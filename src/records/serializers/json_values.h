// Converts the JSON form of a field's values back to the values of a row.
#pragma once

#include <string>

#include "records/serializers/json_objects.h"

namespace vorn {

class JsonValueReader {
 public:
  // The converter must outlive this object.
  JsonValueReader(IField& field, IJSONConverterGeometry& converter);

  // Throws error::ValueTypeMismatch, with the field's name, if the value is of another kind or out of range.
  Variant read(Variant json) const;

 private:
  // These return VT_EMPTY if the value does not fit the field.
  Variant fromNumber(const Variant& number) const;
  Variant fromString(Variant text) const;
  Variant fromObject(IUnknown* object) const;

  IJSONConverterGeometry& converter_;
  const std::u16string name_;
  const vornFieldType type_;
  const FieldShapes shapes_;
};

}  // namespace vorn

// The fields in which a feature class keeps the length and the area of its shapes.
#pragma once

#include <string>
#include <string_view>

#include <vorn/schema.h>

namespace vorn {

// A name is empty if shapes of the type have no such measure.
struct MeasureFieldNames {
  std::u16string length;  // such as "Shape_Length"
  std::u16string area;
};
MeasureFieldNames measureFieldNames(std::u16string_view shapeField, vornGeometryType type);

namespace MerivalUtil {
// Removes the length and area fields of the shape field from the collection. A field that only has such a name, like
// Shape_Area beside a point field, holds the user's data and stays. Fails with error::FieldNotFound if there is no such
// shape field.
HRESULT DropGeometryAttributes(IFields* fields, std::u16string_view shapeField) noexcept;
}  // namespace MerivalUtil

}  // namespace vorn

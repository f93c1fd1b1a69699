// How a class takes shapes. IFeature::putref_Shape, the edit sessions and the tables that write rows share these, so a
// class stores shapes in the same form, whatever way they take. Only the tables have a type check of their own.
#pragma once

#include <vorn/geometry.h>
#include <vorn/tables.h>

namespace vorn {

bool isZAware(IGeometry* shape) noexcept;
bool isMAware(IGeometry* shape) noexcept;

// Whether such a class takes shapes of any type, with the Z and M values that they have.
constexpr bool takesAnyShape(vornGeometryType classType) noexcept {
  return classType == vornGeometryNull || classType == vornGeometryAny;
}
// Throws error::GeometryTypeUnsupported if the class does not store shapes of this type, and the errors of requireZs.
void requireFits(IGeometry& shape, IFeatureClass& featureClass, bool classHasZ);
// Throws error::GeometryHasNoZ or error::GeometryHasNullZ if the class has Z values and the shape lacks some, and
// error::GeometryMustNotHaveZ if only the shape has them.
void requireZs(IGeometry& shape, bool classHasZ);

// These change the shape in place, and leave one that already fits as it is.

// Projects the shape into the class's spatial reference, and snaps it to the grid. A shape without a reference gets
// that of the class, which may be null.
[[nodiscard]] HRESULT fitToReference(IGeometry& shape, ISpatialReference* reference) noexcept;
// Adds or removes M values as the field has them, and snaps them to the grid of the shape's reference.
[[nodiscard]] HRESULT fitMeasures(IGeometry& shape, IGeometryDef& field) noexcept;

}  // namespace vorn

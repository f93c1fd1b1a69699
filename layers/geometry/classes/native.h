// Gives the classes of this layer access to each other's state. Geometries implemented elsewhere are not
// supported.
#pragma once

#include <vorn/ref.h>

#include "core/tables/owned_geometry.h"
#include "geometry/shapes/shape.h"
#include "platform/failure.h"

namespace vorn::geometry {

struct GeometryCore;

struct INativeGeometry : IOwnedGeometry {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E8FF"};
  virtual GeometryCore& core() noexcept = 0;
};

// The XY tolerance of geometries that have no spatial reference.
inline constexpr double kTolerance = 0.0001;

// The state of a geometry object.
struct GeometryCore {
  explicit GeometryCore(vornGeometryType type) noexcept : shape(type) {}
  Shape shape;
  Ref<ISpatialReference> reference;
  bool modified = false;
};

// Returns the object's state, which is valid as long as the object is. Throws E_POINTER for null, and
// E_NOINTERFACE for an object that this layer did not create.
inline GeometryCore& coreOf(IUnknown* object) {
  if (!object) throw Failure(E_POINTER, u"The geometry is null.");
  const auto native = query<INativeGeometry>(object);
  if (!native) throw Failure(E_NOINTERFACE, u"The object is not a geometry that this library created.");
  return native->core();
}

// Like coreOf, for an argument that must be a non-empty point; throws E_INVALIDARG otherwise.
const Shape& pointShapeOf(IUnknown* point);

// Creates an object of the class that matches the shape's type.
Ref<INativeGeometry> makeGeometry(Shape shape, const Ref<ISpatialReference>& reference);
// Like makeGeometry, but returns the interface I, which that class must implement.
template <class I>
Ref<I> makeGeometryAs(Shape shape, const Ref<ISpatialReference>& reference) {
  Ref<I> result = query<I>(makeGeometry(std::move(shape), reference));
  if (!result) throw Failure(E_NOINTERFACE);
  return result;
}

}  // namespace vorn::geometry

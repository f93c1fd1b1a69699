// How the classes of this layer reach each other's values. An object of anybody else has none.
#pragma once

#include <vorn/ref.h>

#include "geometry/shapes/shape.h"
#include "platform/failure.h"

namespace vorn::geometry {

struct GeometryCore;

struct INativeGeometry : IUnknown {
  static constexpr Guid iid{"7C40D9A2-1E5B-4B8F-9A76-2F0C6D13E8FF"};
  virtual GeometryCore& core() noexcept = 0;
};

// How far apart places without a spatial reference may be and still count as one.
inline constexpr double kTolerance = 0.0001;

// What a geometry object holds.
struct GeometryCore {
  explicit GeometryCore(vornGeometryType type) noexcept : shape(type) {}
  Shape shape;
  Ref<ISpatialReference> reference;
  bool modified = false;
};

// Raises E_POINTER for null and E_NOINTERFACE for a foreign object. It lives as long as the object.
inline GeometryCore& coreOf(IUnknown* object) {
  if (!object) throw Failure(E_POINTER);
  const auto native = query<INativeGeometry>(object);
  if (!native) throw Failure(E_NOINTERFACE);
  return native->core();
}

// A new object of the shape's own class.
Ref<INativeGeometry> makeGeometry(Shape shape, const Ref<ISpatialReference>& reference);
template <class I>
HRESULT handOut(I** out, Shape shape, const Ref<ISpatialReference>& reference) {
  if (!out) return E_POINTER;
  *out = query<I>(makeGeometry(std::move(shape), reference)).detach();
  return *out ? S_OK : E_NOINTERFACE;
}

}  // namespace vorn::geometry

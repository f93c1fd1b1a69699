// The state of a spatial reference object, and this layer's access to it.
#pragma once

#include <vorn/ref.h>

#include "geometry/references/projection.h"

namespace vorn::geometry {

struct Reference {
  explicit Reference(System system = undefinedSystem());

  System system;
  double xyTolerance;
  double zTolerance = 0.001;
  double mTolerance = 0.001;
  double xyResolution = 0;  // 0: derived from the tolerance
  bool highPrecision = true;

  friend bool operator==(const Reference& a, const Reference& b) noexcept;
};

struct INativeReference : IUnknown {
  static constexpr Guid iid{"6B1F2C84-9A0D-4E57-8C31-5D2E7A94B6FF"};
  virtual const Reference& value() noexcept = 0;
};

// Returns the object's state, which is valid as long as the object is. Throws E_POINTER for null, and
// E_NOINTERFACE for an object that this layer did not create.
const Reference& referenceOf(IUnknown* object);
// Creates a spatial reference object. Its interfaces depend on the kind of coordinate system.
Ref<ISpatialReference> makeReference(const Reference& value);

// Returns the spacing of the snapping grid. Unless a resolution was set, it is a power of ten derived from the
// tolerance, so that snapping leaves short decimal numbers unchanged.
double gridStep(const Reference& reference) noexcept;
double gridStepFor(double tolerance) noexcept;
// Rounds the values to the grid, and returns true if any changed. Snapping is idempotent.
bool snap(std::span<double> values, double step) noexcept;

}  // namespace vorn::geometry

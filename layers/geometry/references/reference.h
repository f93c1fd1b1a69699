// A spatial reference's value, and how this layer reaches it within an object.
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
  double xyResolution = 0;  // 0: follows from the tolerance
  bool highPrecision = true;

  friend bool operator==(const Reference& a, const Reference& b) noexcept;
};

struct INativeReference : IUnknown {
  static constexpr Guid iid{"6B1F2C84-9A0D-4E57-8C31-5D2E7A94B6FF"};
  virtual const Reference& value() noexcept = 0;
};

// Raises E_POINTER for null and E_NOINTERFACE for a foreign object. It lives as long as the object.
const Reference& referenceOf(IUnknown* object);
// A new object, of the class that the system's kind has.
Ref<ISpatialReference> makeReference(const Reference& value);

// The distance between grid lines: a power of ten, so that short decimal numbers stay as they are.
double gridStep(const Reference& reference) noexcept;
double gridStepFor(double tolerance) noexcept;
// True when a value moved. A second run moves nothing.
bool snap(std::span<double> values, double step) noexcept;

}  // namespace vorn::geometry

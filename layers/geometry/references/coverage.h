// The area of the earth that a coordinate system can represent.
#pragma once

#include "geometry/references/projection.h"
#include "geometry/references/tracing.h"

namespace vorn::geometry {

// This is much larger than a system's official area of use, which real data often exceeds.
struct Coverage {
  System geographic;  // the system itself, or the one that it is a projection of
  double turn = 360;  // a full circle in the unit of `geographic`
  // The longitudes and latitudes within which the projection is continuous and, if it has an inverse, can be inverted.
  // The box extends up to half a turn from the central meridian, so it may reach beyond the date line. That of a world
  // map with interruptions is the whole earth, although the projection jumps at the gaps.
  WKSEnvelope box;
  // False if the box misses much of the system's area of use, or of the side of the earth that a globe shows.
  bool isComplete = true;
  // For a projection around a pole, in which the two sides of the box meet: that pole's latitude. Otherwise 0.
  double pole = 0;
  // True if the map shows the whole circle and is torn open along one meridian, where the two sides of the box lie.
  bool hasSeam = false;
  // The covered area as a valid polygon in the system's own coordinates. Empty if it is not known, as for a
  // world map with interruptions, or if the projection cannot be inverted.
  Shape outline;
  PointSet outlineVertices;

  // Adds whole turns to a longitude, so that it is as near as possible to another one.
  double nearestLongitude(double longitude, double other) const noexcept;
};

// The system must not be undefined. The first call for a projected system probes it, which takes milliseconds.
std::shared_ptr<const Coverage> coverageOf(const System& system);

}  // namespace vorn::geometry

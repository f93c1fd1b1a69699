// The projection of whole shapes, which a map of the earth may tear apart.
#pragma once

#include "geometry/references/coverage.h"
#include "geometry/references/seam.h"

namespace vorn::geometry {

// Projects X and Y in place, and returns true if any of them changed. Does nothing if either system is undefined. If a
// vertex cannot be projected, or lies many turns beyond the date line, throws E_FAIL and leaves the shape unchanged.
//
// A polyline or polygon that crosses the edge of the target's map is cut there, and a polygon around a pole follows the
// edge of that pole. Apart from these places, no vertex is added. A shape of one part, such as a ring, is not cut.
bool project(Shape& shape, const System& from, const System& to);

// Moves single points whose longitudes lie beyond the date line by whole turns, since PROJ may leave them there. Does
// nothing in a projected system.
void moveToMap(std::span<WKSPoint> points, const System& system);

// Leads from one system to another by way of the longitudes and latitudes that the target is based on.
class GeographicRoute {
 public:
  GeographicRoute(const System& from, const System& to);

  const Coverage& source() const noexcept { return *source_; }
  const Coverage& target() const noexcept { return *target_; }
  bool isSourceGeographic() const noexcept { return isSourceGeographic_; }

  // Among the longitudes that differ by whole turns, returns the one that is nearest to `nearby`.
  WKSPoint placeOf(WKSPoint point, WKSPoint nearby) const;
  WKSPoint imageOf(WKSPoint place) const { return toTarget_(place); }
  WKSPoint placeOfImage(WKSPoint image) const { return toTarget_.inverse(image); }
  // Returns the point of the source system at which the pole of a hemisphere lies, -1 or 1. It may not be finite.
  WKSPoint poleInSource(int hemisphere) const;
  // Returns true if the source's map shows the pole as a straight line, on which every place has a longitude.
  bool isLineInSource(int hemisphere) const noexcept { return hemisphere < 0 ? linePoles_.south : linePoles_.north; }
  // Returns the poles inside a polygon of the source system.
  Poles polesIn(const Shape& shape) const;
  Seam seam(double tolerance) const noexcept;

 private:
  const std::shared_ptr<const Coverage> source_, target_;
  const bool isSourceGeographic_;
  const PointProjection fromSource_, datumShift_, toTarget_;
  Poles linePoles_;
};

}  // namespace vorn::geometry

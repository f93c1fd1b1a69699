// Lengths, areas and the nesting of rings.
#pragma once

#include <algorithm>
#include <cmath>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

inline double distance(WKSPoint a, WKSPoint b) noexcept { return std::hypot(b.X - a.X, b.Y - a.Y); }
// Returns the position on a segment, from 0 to 1, that is nearest to the point.
inline double nearestRatio(WKSPoint a, WKSPoint b, WKSPoint point) noexcept {
  const double dx = b.X - a.X, dy = b.Y - a.Y, square = dx * dx + dy * dy;
  return square > 0 ? std::clamp(((point.X - a.X) * dx + (point.Y - a.Y) * dy) / square, 0.0, 1.0) : 0;
}
double lengthOf(const Shape& shape) noexcept;
double lengthBetween(const Shape& shape, size_t first, size_t last) noexcept;  // between two vertex indexes
double length3DOf(const Shape& shape) noexcept;                                // a missing Z counts as no rise
double areaOf(const Shape& shape);
// Returns twice the signed area, positive for a counterclockwise ring.
double doubleArea(std::span<const WKSPoint> ring);
// Throws E_FAIL for an empty shape.
WKSPoint centroidOf(const Shape& shape);
// Returns a point inside a valid polygon that is not empty. Unlike that of GEOS, it is never on the border because of a
// narrow spike.
WKSPoint pointInside(const Shape& polygon);
// Returns the point at a distance along the shape's parts, clamped to the two ends. Z and M are interpolated.
Shape pointAlong(const Shape& shape, double distance, bool asRatio);

// Returns, for each ring, the index of the outer ring that it is a hole of. An outer ring gets its own index.
std::vector<uint32_t> ringOwners(std::span<const WKSPoint> points, std::span<const uint32_t> breaks);

}  // namespace vorn::geometry

// Follows straight segments through a projection, which bends them.
#pragma once

#include <functional>
#include <unordered_set>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Returns the image of a point, which is not finite if it has none. `nearby` is the image of a neighbouring point,
// or NaN at the start of a part; it selects among longitudes that differ by whole turns.
using PointImage = std::function<WKSPoint(WKSPoint point, WKSPoint nearby)>;
using PointSet = std::unordered_set<WKSPoint, PointHash>;

// Returns the image of each part, with vertices added until it deviates from the true curve by at most `tolerance`,
// or by about a ten-millionth of the shape's size if that is more. Points without an image are left out. The result
// is a polyline, because the image of a ring need not be closed. A short segment between two `settled` points is
// not refined.
Shape traced(const Shape& shape, double tolerance, const PointImage& image, const PointSet& settled = {});

// Turns each part of a polyline into a ring.
Shape closedRings(const Shape& lines);

inline WKSPoint between(WKSPoint a, WKSPoint b, double ratio = 0.5) noexcept {
  return ratio == 1 ? b : WKSPoint{a.X + (b.X - a.X) * ratio, a.Y + (b.Y - a.Y) * ratio};
}

}  // namespace vorn::geometry

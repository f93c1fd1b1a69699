// Cutting lines at places on them and polygons by lines.
#pragma once

#include <vector>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// A place on a line.
struct Location {
  WKSPoint point;
  double along;  // from the start of the whole line, over all parts
  size_t part;
  size_t segment;   // within the part
  double distance;  // from the point that was asked for
};
// Every pass of the line within the tolerance of the point, where it comes nearest, in order.
std::vector<Location> locationsNear(const Shape& line, WKSPoint point, double tolerance);

// Where a part begins since the cut.
struct Cut {
  size_t part;
  size_t segment;
};
// Cuts the line at distances from its start, into parts of their own or, without `newParts`, into
// segments. No part is cut at its ends: those places have no entry.
std::vector<Cut> cutAt(Shape& line, std::vector<double> distances, bool newParts);

// With every longer segment cut into equal ones. Raises E_INVALIDARG when they would be too many.
Shape densified(const Shape& shape, double longestSegment);

// The pieces into which a line cuts a polygon, the largest last; none when it doesn't. Rings that the
// line leaves whole stay with the largest piece. New vertices have no Z and M.
std::vector<Shape> cutBy(const Shape& polygon, const Shape& line);

}  // namespace vorn::geometry

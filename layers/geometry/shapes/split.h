// Splits lines at given positions, and polygons along lines.
#pragma once

#include <optional>
#include <vector>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// A position on a line.
struct LinePosition {
  WKSPoint point;
  double along;  // the distance from the start of the line, over all parts
  size_t part;
  size_t segment;   // within the part
  double distance;  // from the query point
};
// Returns the nearest position for each time that the line passes within the tolerance of the point, in line
// order.
std::vector<LinePosition> locationsNear(const Shape& line, WKSPoint point, double tolerance);

// Where to cut a line.
struct CutPlace {
  double along;                     // the distance from the start of the line, over all parts
  std::optional<WKSPoint> point{};  // the X and Y of the new vertex, if they are not those of the line there
};
// The segment that starts at a cut, numbered as in the line after cutting.
struct Cut {
  size_t part;
  size_t segment;
};
// Cuts the line at these places. A cut starts a new part or, without `newParts`, a new segment. Places at the ends of
// parts are ignored and have no entry in the result. At a vertex of the line, that vertex stays as it is.
std::vector<Cut> cutAt(Shape& line, std::vector<CutPlace> at, bool newParts);

// Divides each longer segment into equal segments. Throws E_INVALIDARG if that would add too many vertices.
Shape densified(const Shape& shape, double longestSegment);

// Returns the pieces into which a line cuts a polygon, the largest last, or none if it does not cut it. Parts that
// the line leaves whole are added to the largest piece. New vertices get an interpolated Z and M. A vertex of the line
// that is within the tolerance of the border counts as being on it.
std::vector<Shape> cutBy(const Shape& polygon, const Shape& line, double tolerance);

}  // namespace vorn::geometry

// Finds the vertices near the sides of a shape, and adds vertices to sides.
#pragma once

#include <functional>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// The place on a segment that is nearest to a point.
struct Nearest {
  WKSPoint place;
  double ratio;  // the position on the segment, from 0 to 1
  double distance;
};
// The result is never farther from the point than either end of the segment, not even by a rounding error.
Nearest nearestOnSegment(WKSPoint a, WKSPoint b, WKSPoint point);

// Calls `visit` for each side and each vertex within the tolerance of it, in the order of the sides. A side has the
// index of the vertex at which it starts.
using VisitNear = std::function<void(size_t side, size_t vertex, const Nearest& nearest)>;
void forEachNearSide(const Shape& shape, std::span<const WKSPoint> vertices, double tolerance, const VisitNear& visit);

// A new vertex on a side, which is numbered as above.
struct AddedVertex {
  size_t side;
  double ratio;  // the position on the side, from 0 to 1
  WKSPoint point;
  Measures measures{};
};
Shape withVertices(const Shape& shape, std::vector<AddedVertex> added);

}  // namespace vorn::geometry

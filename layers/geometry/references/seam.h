// Cuts shapes along the meridian at which a map of the whole earth is torn open.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

struct Seam {
  double west;       // the longitude of the map's western edge
  double turn;       // a full circle: the distance to its eastern edge
  double tolerance;  // a vertex that is this near to an edge lies on it
};
struct Poles {
  bool south, north;
};

inline constexpr uint32_t kOnEdge = UINT32_MAX;
struct SeamCut {
  Shape shape;
  // For each vertex, the index of the given one, which may have moved by whole turns. Vertices on the edges of the
  // map, new ones included, have kOnEdge.
  std::vector<uint32_t> sources;
};

// Takes longitudes and latitudes. They are continuous in each part, so they may run on beyond the edges of the map, and
// a ring around a pole ends a full turn from its start. Returns the pieces that lie on the map. An area follows the
// edges between the cuts, and also that of each pole inside it. Z and M are interpolated at a cut, and are the same on
// both sides. A shape that does not cross the seam keeps its vertices and their order.
SeamCut cutAtSeam(const Shape& shape, bool isArea, const Seam& seam, Poles inside);

}  // namespace vorn::geometry

// Simplification and generalization of shapes, in place. Both return true if the shape changed.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Removes duplicate points from a multipoint and zero-length segments from a line; a line that crosses itself is
// not split. An invalid polygon is rebuilt from its boundary, and parts of a polygon are joined if their borders are
// within the tolerance of each other. Otherwise, a valid polygon does not change. Simplifying is idempotent.
bool simplify(Shape& shape, double tolerance);
// Removes the vertices of a line or polygon whose removal moves it by no more than the offset.
bool generalize(Shape& shape, double offset);

}  // namespace vorn::geometry

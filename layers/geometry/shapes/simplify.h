// Simplification and generalization of shapes, in place. Both return true if the shape changed.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Removes duplicate points from a multipoint and zero-length segments from a line; a line that crosses itself is
// not split. An invalid polygon is rebuilt from its boundary, and parts of a polygon are joined if their borders are
// within the tolerance of each other. Otherwise, a valid polygon does not change. Simplifying is idempotent.
bool simplify(Shape& shape, double tolerance = 0);
// Removes the vertices of a line or polygon whose removal moves it by no more than the offset.
bool generalize(Shape& shape, double offset);
// A shape is simple if simplify would not change it. The reason is 0 if it is simple, and 1 otherwise.
HRESULT isSimple(const Shape& shape, int32_t* reason, VARIANT_BOOL* simple, double tolerance = 0) noexcept;

}  // namespace vorn::geometry

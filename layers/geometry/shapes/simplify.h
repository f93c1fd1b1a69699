// Shapes without what relations and areas stumble over. Each returns whether anything changed.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Multipoints lose points that are there twice, lines their segments of no length, but a line that
// crosses itself stays whole. Polygons that are invalid are built anew from their borders. A second
// run changes nothing.
bool simplify(Shape& shape);
// Lines and polygons without the vertices that move them by no more than the offset.
bool generalize(Shape& shape, double offset);
// Reason 0: simple.
HRESULT isSimple(const Shape& shape, int32_t* reason, VARIANT_BOOL* simple) noexcept;

}  // namespace vorn::geometry

// Shapes without what relations and areas stumble over. Each returns whether anything changed; a
// second run changes nothing.
#pragma once

#include "geometry/shape.h"

namespace vorn::geometry {

// Multipoints lose points that are there twice, lines their segments of no length, but a line that
// crosses itself stays whole. Polygons that are invalid are built anew from their borders.
bool simplify(Shape& shape);
// Reason 0: simple.
HRESULT isSimple(const Shape& shape, int32_t* reason, VARIANT_BOOL* simple) noexcept;

}  // namespace vorn::geometry

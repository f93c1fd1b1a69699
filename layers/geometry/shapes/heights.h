// Z values that are missing, and those that follow from others.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Missing values between two present ones follow the line; before a line's first and behind its last
// one they equal their neighbour. A part without any stays as it is.
bool fillMissingZs(Shape& shape);
bool hasVerticalSegments(const Shape& shape) noexcept;
// The plane that lies nearest to the source's points gives every vertex its Z. False when the
// source's points lie in no plane that has one height everywhere.
bool takeZsFromPlane(Shape& shape, const Shape& source);

}  // namespace vorn::geometry

// Interpolation and inspection of Z values, and of M values at cuts.
#pragma once

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Interpolates missing Z values along each part; at the ends of a line they copy the nearest known value. A part
// without any Z is left unchanged. Returns true if a value was filled in.
bool fillMissingZs(Shape& shape);
bool hasVerticalSegments(const Shape& shape) noexcept;
// Sets every Z from the plane that best fits the source's vertices. Returns false if the source has fewer than
// three vertices with a Z, or if they are collinear in X and Y.
bool takeZsFromPlane(Shape& shape, const Shape& source);

// Gives a Z and an M to the vertices that cutting a polygon has added to its pieces, or that rebuilding it has added
// where its rings cross. On the polygon's boundary, they are interpolated on the segment that was cut, and inside the
// polygon along the cut. A vertex has the same values in every piece.
void interpolateAtCut(std::span<Shape> pieces, const Shape& polygon);

}  // namespace vorn::geometry

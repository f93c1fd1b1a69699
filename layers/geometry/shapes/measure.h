// Lengths, areas and which ring lies in which.
#pragma once

#include <cmath>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

inline double distance(WKSPoint a, WKSPoint b) noexcept { return std::hypot(b.X - a.X, b.Y - a.Y); }
double lengthOf(const Shape& shape) noexcept;
double lengthBetween(const Shape& shape, size_t first, size_t last) noexcept;  // along the vertices
double length3DOf(const Shape& shape) noexcept;                                // a segment without Zs counts flat
double areaOf(const Shape& shape);
// Raises E_FAIL for an empty shape.
WKSPoint centroidOf(const Shape& shape);
// The place at a distance along the shape's parts, with Z and M between its neighbours'; held to both ends.
Shape pointAlong(const Shape& shape, double distance, bool asRatio);

// For every ring the one that it is a hole of, or itself when it is an outer one.
std::vector<uint32_t> ringOwners(std::span<const WKSPoint> points, std::span<const uint32_t> breaks);

}  // namespace vorn::geometry

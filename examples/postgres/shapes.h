// Shapes as well-known binary (WKB), which other programs read too.
#pragma once

#include <vorn/geometry.h>

#include "component.h"

namespace postgres {

// Writes points, polylines and polygons, with their Z and M. All rings of a polygon are written as one WKB polygon.
// This library finds out by itself which rings are holes; for other programs, write several outer rings as a
// MultiPolygon.
std::string toWkb(IGeometry& shape);
Ref<IGeometry> fromWkb(std::string_view bytes);

// A rectangle as a value of the type box.
std::string boxText(const WKSEnvelope& bounds);

}  // namespace postgres

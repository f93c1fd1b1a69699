// Shapes as JSON objects, in the form that vorn/geometry_exchange.h shows.
#pragma once

#include <vorn/serialize.h>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Both raise a failure whose text says what is wrong.
void writeJson(const Shape& shape, IJSONObject& json);
Shape readJson(IJSONObject& json, vornGeometryType type);

}  // namespace vorn::geometry

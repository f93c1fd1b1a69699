// Shapes as JSON objects, in the format that vorn/geometry_exchange.h documents.
#pragma once

#include <vorn/serialize.h>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

// Both throw a Failure whose message says what is wrong.
void writeJson(const Shape& shape, IJSONObject& json);
Shape readJson(IJSONObject& json, vornGeometryType type);

}  // namespace vorn::geometry

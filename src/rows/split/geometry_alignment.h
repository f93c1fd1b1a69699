// Brings a geometry into the spatial reference of another.
#pragma once

#include <vorn/geometry.h>
#include <vorn/ref.h>

namespace vorn {

// Returns `geometry` itself if the two spatial references are equal or both missing. Otherwise returns a copy that is
// projected to the reference of `target`. Throws Failure.
Ref<IGeometry> AlignToSpatialReference(IGeometry& target, IGeometry& geometry);

}  // namespace vorn

// Gives the geometries of a result as many vertices as its reader asked for.
#pragma once

#include <vorn/geometry_exchange.h>

namespace vorn::FdaCoreUtil {

// In place. Only lines and polygons change; a length or an offset that isn't above 0 is not set.
HRESULT ApplyGeometryResultOptions(IGeometry* geometry, IGeometryResultOptions* options) noexcept;

}  // namespace vorn::FdaCoreUtil

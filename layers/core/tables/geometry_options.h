// Generalizes and densifies the geometries of a query result.
#pragma once

#include <vorn/geometry_exchange.h>

namespace vorn::FdaCoreUtil {

// Changes lines and polygons in place, and leaves other geometries alone. A length or offset of 0 or less
// is ignored.
HRESULT ApplyGeometryResultOptions(IGeometry* geometry, IGeometryResultOptions* options) noexcept;

}  // namespace vorn::FdaCoreUtil

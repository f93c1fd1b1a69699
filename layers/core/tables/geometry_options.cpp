#include "core/tables/geometry_options.h"

#include <vorn/geometry_editing.h>

#include "platform/answer.h"

namespace vorn {

// Generalizes first, since that would remove the vertices that densifying adds. The maximum deviation needs
// no handling, because all segments are straight.
HRESULT FdaCoreUtil::ApplyGeometryResultOptions(IGeometry* geometry, IGeometryResultOptions* options) noexcept {
  if (!geometry || !options) return E_POINTER;
  const auto vertices = query<IVertexDensity>(geometry);
  if (!vertices) return S_OK;
  return guard([&] {
    using Options = IGeometryResultOptions;
    const double offset = ask(*options, &Options::get_MaximumAllowableOffset);
    if (ask(*options, &Options::get_GeneralizeGeometries) && offset > 0) check(vertices->Generalize(offset));
    const double length = ask(*options, &Options::get_MaximumSegmentLength);
    if (ask(*options, &Options::get_DensifyGeometries) && length > 0) check(vertices->Densify(length));
  });
}

}  // namespace vorn

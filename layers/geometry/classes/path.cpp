// Paths and rings: the parts of polylines and polygons.
#include "geometry/classes/vertex_class.h"

namespace vorn::geometry {

// The type constant decides where an object fits: PartClass::AddGeometry accepts a
// vornGeometryPath only if its own shape has no rings, and a vornGeometryRing only if it has.
class Path final : public CurveClass<Path, vornGeometryPath, ICurve> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Path, .name = u"Path", .xmlType = u"Path"};
};

class Ring final : public CurveClass<Ring, vornGeometryRing, ICurve, IArea> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Ring, .name = u"Ring", .xmlType = u"Ring"};
  // The area is computed from the current vertices on each call, so no stored value has to be
  // updated after an edit.
  HRESULT get_Area(double* area) noexcept override {
    return produce(area, [&] { return areaOf(core_.shape); });
  }
  HRESULT get_Centroid(IPoint** centroid) noexcept override { return getCentroid(core_, centroid); }
};

}  // namespace vorn::geometry

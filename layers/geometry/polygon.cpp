/*
 * Defines the polygon class, which adds simplification, area and centroid to PartClass, all
 * working on `core_`.
 */
#include "geometry/simplify.h"
#include "geometry/vertex_class.h"

namespace vorn::geometry {

class Polygon final : public PartClass<Polygon, vornGeometryPolygon, IPolygon, IArea> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Polygon, .name = u"Polygon", .xmlType = u"Polygon"};

  HRESULT SimplifyPolygon() noexcept override {
    // The flag is combined with |=, so an earlier change stays recorded when simplify returns
    // false.
    return guard([&] { core_.modified |= simplify(core_.shape); });
  }
  HRESULT get_Area(double* area) noexcept override {
    return guard([&] { return answer(area, areaOf(core_.shape)); });
  }
  HRESULT get_Centroid(IPoint** centroid) noexcept override { return handOutCentroid(core_, centroid); }
};

}  // namespace vorn::geometry

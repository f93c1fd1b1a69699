// A single straight segment.
#include "geometry/classes/vertex_class.h"

namespace vorn::geometry {

// Inherits the curve measures from CurveOperations but sits directly on GeometryClass, so it
// offers no point collection through which vertices could be added.
class Line final
    : public CurveOperations<GeometryClass<Line, vornGeometryLine, ILine, Also<ICurve, ILine>, ILength3D>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Line, .name = u"Line", .xmlType = u"Line"};

  HRESULT PutCoords(IPoint* from, IPoint* to) noexcept override {
    return attempt<ILine>([&] {
      // Both ends are collected in a separate shape first. If the second point is null or empty,
      // pointShapeOf throws before replace runs, and the line keeps its old coordinates.
      Shape next = core_.shape.emptyLike();
      for (IPoint* end : {from, to}) {
        const Shape& point = pointShapeOf(end);
        next.add(point.points[0], point.measuresAt(0));
      }
      replace(std::move(next));
    });
  }
};

}  // namespace vorn::geometry

/*
 * Defines the polyline class, which adds simplification and a test for simplicity to PartClass,
 * both working on `core_.shape`.
 */
#include "geometry/simplify.h"
#include "geometry/vertex_class.h"

namespace vorn::geometry {

class Polyline final
    : public PartClass<Polyline, vornGeometryPolyline, IPolylineSimplify, Also<IPolyline, IPolylineSimplify>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Polyline, .name = u"Polyline", .xmlType = u"Polyline"};

  HRESULT SplitAtPoint(IPoint*, VARIANT_BOOL, VARIANT_BOOL, VARIANT_BOOL*, int32_t*, int32_t*) noexcept override {
    return E_NOTIMPL;
  }
  HRESULT SimplifyLine() noexcept override {
    // With |=, a call that has nothing to simplify does not erase the record of an earlier change.
    return guard([&] { core_.modified |= simplify(core_.shape); });
  }
  // Both methods run the same code.
  HRESULT Simplify() noexcept override { return SimplifyLine(); }
  HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept override {
    return isSimple(core_.shape, reason, simple);
  }
};

}  // namespace vorn::geometry

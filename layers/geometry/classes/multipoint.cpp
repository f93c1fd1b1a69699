/*
 * Provides a collection of points that can be simplified and tested for simplicity. Vertex access
 * comes from VertexClass, while both simplicity queries end in the same isSimple test on the
 * current state.
 */
#include "geometry/classes/vertex_class.h"

namespace vorn::geometry {

class Multipoint final : public VertexClass<Multipoint, vornGeometryMultipoint, IMultipoint, ISimplify,
                                            IMultipointSimplicity, ISimplicity> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Multipoint, .name = u"Multipoint", .xmlType = u"Multipoint"};

  HRESULT Simplify() noexcept override {
    return attempt<ISimplify>([&] { simplify(core_); });
  }
  HRESULT QueryIsSimple(int32_t* reason, VARIANT_BOOL* simple) noexcept override {
    return isSimple(core_, reason, simple);
  }
  HRESULT get_IsSimple(VARIANT_BOOL* simple) noexcept override {
    // Receives the reason that QueryIsSimple reports, which this caller has no parameter for.
    int32_t reason = 0;
    return QueryIsSimple(&reason, simple);
  }
  // Simplicity is not cached, so the hint is ignored.
  HRESULT put_IsKnownSimple(VARIANT_BOOL) noexcept override { return S_OK; }
};

}  // namespace vorn::geometry

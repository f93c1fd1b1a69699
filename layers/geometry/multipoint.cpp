/*
 * Defines the multipoint class by handing its geometry type and interface to the VertexClass
 * template.
 */
#include "geometry/vertex_class.h"

namespace vorn::geometry {

class Multipoint final : public VertexClass<Multipoint, vornGeometryMultipoint, IMultipoint> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Multipoint, .name = u"Multipoint", .xmlType = u"Multipoint"};
};

}  // namespace vorn::geometry

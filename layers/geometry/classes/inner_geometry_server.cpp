// The inner object that the library's geometry server aggregates. It has no interfaces of its own.
#include <vorn/geometry_editing.h>

#include "platform/component.h"

namespace vorn::geometry {

class InnerGeometryServer final : public Implements<InnerGeometryServer> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_InnerGeometryServer, .name = u"InnerGeometryServer"};
};

}  // namespace vorn::geometry

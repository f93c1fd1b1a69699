// The definition of a raster field. It has no properties.
#include <vorn/schema.h>

#include "core/persistence/document_form.h"
#include "core/persistence/stream_form.h"
#include "framework/cloning/cloning.h"

namespace vorn {

class RasterDef final : public Implements<RasterDef, IRasterDef, Cloned, Streamed, Also<IPersist, IPersistStream>,
                                          XmlDocumented, JsonDocumented> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_RasterDef, .name = u"RasterDef", .xmlType = u"RasterDef"};
  static const StreamForm<RasterDef> streamForm;
  static const DocumentForm<RasterDef> documentForm;
  HRESULT copyTo(RasterDef&) noexcept { return S_OK; }
  bool isEqual(RasterDef&) noexcept { return true; }
};

const StreamForm<RasterDef> RasterDef::streamForm({1}, {});
const DocumentForm<RasterDef> RasterDef::documentForm = {};

}  // namespace vorn

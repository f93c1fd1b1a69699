// Aggregates the geometry layer's geometry server and exposes its interfaces.
#include <vorn/class_ids.h>
#include <vorn/geometry_editing.h>
#include <vorn/ref.h>

#include "platform/component.h"

namespace vorn {

class GeometryServer final : public Implements<GeometryServer> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_GeometryServer, .name = u"GeometryServer"};

  HRESULT InternalQueryInterface(const Guid& iid, void** out) noexcept override {
    if (const HRESULT own = Implements::InternalQueryInterface(iid, out); own != E_NOINTERFACE) return own;
    // Created on first use, because the controlling unknown is not known during construction.
    if (!inner_) {
      void* made = nullptr;
      if (failed(QxCreateInstance(CLSID_InnerGeometryServer, controlling(), kAnyContext, IUnknown::iid, &made)))
        return E_NOINTERFACE;
      inner_ = Ref<IUnknown>::adopt(static_cast<IUnknown*>(made));
    }
    return inner_->QueryInterface(iid, out);
  }

 private:
  Ref<IUnknown> inner_;
};

}  // namespace vorn

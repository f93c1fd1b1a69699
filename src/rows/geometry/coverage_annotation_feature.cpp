// A feature that holds an annotation element beside its values.
#include <vorn/feature_geometries.h>

#include "rows/feature/feature.h"

namespace vorn {

// Adds one reference to the behaviour of Feature. The element lives only in this object: no method
// here reads it from a field or writes it to one.
class CoverageAnnotationFeature final
    : public Implements<CoverageAnnotationFeature, ICoverageAnnotationFeature, Extends<Feature>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_CoverageAnnotationFeature,
                                   .name = u"CoverageAnnotationFeature",
                                   .errorSource = Feature::about.errorSource,
                                   .helpFile = Feature::about.helpFile};

  HRESULT get_Element(IUnknown** element) noexcept override { return answer(element, element_); }
  // Shares the caller's object instead of copying it; null lets go of the held element.
  HRESULT putref_Element(IUnknown* element) noexcept override {
    element_ = Ref<IUnknown>(element);
    return S_OK;
  }

 private:
  Ref<IUnknown> element_;
};

}  // namespace vorn

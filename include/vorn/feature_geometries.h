// Enumerating the shapes of features, and features that carry an annotation element.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

struct IGeometry;
struct IQueryFilter;

// Create one with CLSID_EnumFeatureGeometry, and bind it with IEnumGeometryBind. It also implements IClone: a clone
// has the same source and filter, and starts at the first shape.
struct IEnumGeometry : IUnknown {
  static constexpr Guid iid{"BD2503EF-DEA7-11D0-867F-0000F8751720"};
  // Returns S_FALSE at the end, S_OK and null for a feature without a shape, and E_FAIL if no source is bound.
  virtual HRESULT Next(IGeometry** shape) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;  // searches again, unless Next has not been called
  // Counts all features of the source. The filter is NOT applied.
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;
};
struct IEnumGeometryBind : IUnknown {
  static constexpr Guid iid{"3BB37818-5029-11D3-9F44-00C04F6BDD7F"};
  // Searches a feature class or a selection set; anything else gives E_FAIL. The filter may be null. It is kept, not
  // copied.
  virtual HRESULT BindGeometrySource(IQueryFilter* filter, IUnknown* source) noexcept = 0;
  // Each returns S_OK and null if there is none.
  virtual HRESULT get_GeometrySource(IUnknown** source) noexcept = 0;
  virtual HRESULT get_Filter(IQueryFilter** filter) noexcept = 0;
};

// Implemented by CLSID_CoverageAnnotationFeature, which is otherwise an ordinary feature. The element may be any
// object, or null. It is held in memory only.
struct ICoverageAnnotationFeature : IUnknown {
  static constexpr Guid iid{"74793943-D70E-11D2-9F30-00C04F79927C"};
  virtual HRESULT get_Element(IUnknown** element) noexcept = 0;
  virtual HRESULT putref_Element(IUnknown* element) noexcept = 0;
};

}  // namespace vorn

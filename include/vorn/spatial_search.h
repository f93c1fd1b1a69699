// The spatial condition of a search in a feature class.
#pragma once

#include <vorn/geometry.h>

namespace vorn {

// A spatial test (CLSID_SpatialTest) for shapes that are stored in a known spatial reference. The filter geometry
// may be in any system. PassesBytes takes shapes as the class stores them, and fails with E_INVALIDARG only if the
// bytes are damaged. Passes takes a shape in any system, and tests it as the class would store it.
struct IClassSpatialTest : ISpatialTest {
  static constexpr Guid iid{"3E8A51D6-40C7-4C0B-B3E2-9D61F0A7C503"};
  // Like Init. A copy of the filter is projected to `stored` and snapped to its grid, so that a search by the
  // coordinates that were inserted finds their row. The sides of an envelope are followed as the curves that they
  // become, and whatever `stored` cannot represent is cut off. `assumed` is the spatial reference of a filter that
  // has none. Both references may be null.
  virtual HRESULT InitForClass(IGeometry* filter, vornSpatialRelEnum relation, BSTR pattern, ISpatialReference* stored,
                               ISpatialReference* assumed) noexcept = 0;
};

}  // namespace vorn

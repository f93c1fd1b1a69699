// Draws a feature on a host's display.
#pragma once

#include <vorn/feature_edits.h>

#include "rows/feature/feature_entry.h"

namespace vorn {

// Holds no state of its own: the shape comes from the feature's FeatureShape entry, and the redraw
// area is kept by the owner of the row.
class FeatureDraw : public FeatureEntry<FeatureDraw, IFeatureDraw> {
 public:
  HRESULT Draw(int32_t phase, IDisplay* display, IUnknown* symbol, VARIANT_BOOL isSymbolInstalled, IGeometry* geometry,
               int32_t style) noexcept override;
  HRESULT putref_RedrawArea(IRedrawArea* area) noexcept override;
  HRESULT get_RedrawArea(IRedrawArea** area) noexcept override;
};

}  // namespace vorn

// Simplifies geometries for a feature's class, and tests whether they are simple.
#pragma once

#include <vorn/feature_edits.h>

#include "rows/feature/feature_entry.h"

namespace vorn {

class FeatureSimplify : public FeatureEntry<FeatureSimplify, IFeatureSimplify2> {
 public:
  HRESULT SimplifyGeometry(IGeometry* geometry) noexcept override;
  HRESULT CheckSimple(IGeometry* geometry, int32_t* reason, VARIANT_BOOL* simple) noexcept override;
};

}  // namespace vorn

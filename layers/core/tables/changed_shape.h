#pragma once

#include <vorn/geometry.h>
#include <vorn/rows.h>

#include "platform/answer.h"

namespace vorn {

// Whether the row's shape was replaced, or changed in place. It cannot be if the row was fetched without it.
inline bool hasChangedShape(IRowBuffer& row) {
  const auto changes = query<IFeatureChanges>(&row);
  const auto feature = changes ? query<IFeatureBufferImpl>(&row) : nullptr;
  if (!changes || (feature && ask(*feature, &IFeatureBufferImpl::get_ShapeFieldIndex) < 0)) return false;
  return ask(*changes, &IFeatureChanges::get_HasShapeChanged) != VARIANT_FALSE;
}

// Implemented by features. Their table calls it before it writes one whose changes it reports to related objects.
struct IReplacedShape : IUnknown {
  static constexpr Guid iid{"3F6C1A92-7B0E-4D58-A1C4-90E2D75B8F16"};
  // Sets the stored shape, which IFeatureChanges::get_ShapeBeforeChange then returns. The feature may hold an older
  // one, or none if its shape was changed in place. May change `stored`, which may be null.
  virtual HRESULT PutShapeBeforeChange(IGeometry* stored) noexcept = 0;
};

}  // namespace vorn

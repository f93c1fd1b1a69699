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

}  // namespace vorn

// Compares two rows field by field.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowCompare : public FeatureEntry<RowCompare, IRowCompare> {
 public:
  HRESULT IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept override;

  // `equal` disregards the ignored fields, and `same` does not. `ignoredFields` and `same` may be null.
  HRESULT compareValues(IRowBuffer* other, ILongArray* ignoredFields, VARIANT_BOOL* same, VARIANT_BOOL* equal) noexcept;
};

}  // namespace vorn

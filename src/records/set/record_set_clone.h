// Copies a record set with its rows. Two record sets are equal if their fields are.
#pragma once

#include "records/set/record_set_entry.h"

namespace vorn {

class RecordSetClone : public RecordSetEntry<RecordSetClone, IClone> {
 public:
  HRESULT Clone(IClone** clone) noexcept override;
  HRESULT Assign(IClone* source) noexcept override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) noexcept override;
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) noexcept override;
};

}  // namespace vorn

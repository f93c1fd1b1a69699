// A row's subtype code, and the default values that depend on it.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowSubtypes : public FeatureEntry<RowSubtypes, IRowSubtypes> {
 public:
  HRESULT get_SubtypeCode(int32_t* code) noexcept override;
  HRESULT put_SubtypeCode(int32_t code) noexcept override;
  HRESULT InitDefaultValues() noexcept override;
};

}  // namespace vorn

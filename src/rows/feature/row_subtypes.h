// A row's subtype code, and the default values that depend on it.
#pragma once

#include <vorn/tables.h>

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowSubtypes : public FeatureEntry<RowSubtypes, IRowSubtypes> {
 public:
  HRESULT get_SubtypeCode(int32_t* code) noexcept override;
  HRESULT put_SubtypeCode(int32_t code) noexcept override;
  HRESULT InitDefaultValues() noexcept override;

 private:
  // Finds the subtype field in this row's own fields. S_FALSE and -1 if the class has none.
  HRESULT findSubtypeField(IClassSubtypes& subtypes, int32_t& field) noexcept;
};

}  // namespace vorn

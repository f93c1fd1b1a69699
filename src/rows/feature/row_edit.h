// Edits on sets of rows that may belong to several tables.
#pragma once

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowEdit : public FeatureEntry<RowEdit, IRowEdit> {
 public:
  HRESULT DeleteRowSet(ISet* rows) noexcept override;
  HRESULT DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept override;

  // Returns the members of `rows` that belong to this row's table and are not deleted. With `remove`, all
  // members of that table, including the deleted ones, are removed from `rows`.
  HRESULT ExtractRowsOfClass(ISet* rows, ISet** ofClass, bool remove) noexcept;
};

}  // namespace vorn

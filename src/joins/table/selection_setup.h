// The interface that sets up a selection of a joined table.
#pragma once

#include <vorn/joined_tables.h>
#include <vorn/selections.h>

namespace vorn {

struct IRelQueryTableSelectionSetImpl : IUnknown {
  static constexpr Guid iid{"FF40D92F-66E4-4F55-8FF1-A75672ADE567"};
  // `selection` must be a selection of the innermost source table (E_FAIL).
  virtual HRESULT Init(IRelQueryTable* table, ISelectionSet* selection) noexcept = 0;
};

}  // namespace vorn

// Lists the tables that were replaced when a dataset moved to another version of its workspace.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Returns the pairs in the order in which they were added.
struct IEnumTableVersionChanges : IUnknown {
  static constexpr Guid iid{"F7F1308A-8F93-40EF-932C-F3F359C221EE"};
  // Returns S_FALSE and two nulls at the end. A pair that is added later is returned without a Reset.
  virtual HRESULT Next(IUnknown** oldTable, IUnknown** newTable) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// Fills the list. The same object implements IEnumTableVersionChanges.
struct ICollectionTableVersionChanges : IUnknown {
  static constexpr Guid iid{"E1E2702E-8B9E-4322-A332-CAAE8770D657"};
  virtual HRESULT Add(IUnknown* oldTable, IUnknown* newTable) noexcept = 0;  // either may be null
  virtual HRESULT RemoveAll() noexcept = 0;                                  // also resets the enumeration
};

}  // namespace vorn

// Searches and their cursors.
#include "storage/table.h"

namespace vorn::storage {
namespace {

// Clears the caller's pointer before failing, so that no stale value is taken for a cursor. `I` is
// the interface in whose name the error is raised.
template <class I, class T>
HRESULT notYet(T** out) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  return fail<I>(E_NOTIMPL);
}

}  // namespace

// A null `count` takes precedence over E_NOTIMPL; otherwise the number is left untouched.
HRESULT Table::RowCount(IQueryFilter*, int64_t* count) noexcept { return count ? fail<ITable>(E_NOTIMPL) : E_POINTER; }
HRESULT Table::Search(IQueryFilter*, VARIANT_BOOL, ICursor** cursor) noexcept { return notYet<ITable>(cursor); }
HRESULT Table::Update(IQueryFilter*, VARIANT_BOOL, ICursor** cursor) noexcept { return notYet<ITable>(cursor); }
HRESULT Table::Insert(VARIANT_BOOL, ICursor** cursor) noexcept { return notYet<ITable>(cursor); }
HRESULT Table::Select(IQueryFilter*, int32_t, int32_t, IWorkspace*, ISelectionSet** selection) noexcept {
  if (!selection) return E_POINTER;
  *selection = nullptr;
  return fail<ITable>(E_NOTIMPL);
}

// The overloads from here on differ from those above in the cursor type, and raise their errors
// for IFeatureClass instead of ITable.
HRESULT Table::Search(IQueryFilter*, VARIANT_BOOL, IFeatureCursor** cursor) noexcept {
  return notYet<IFeatureClass>(cursor);
}
HRESULT Table::Update(IQueryFilter*, VARIANT_BOOL, IFeatureCursor** cursor) noexcept {
  return notYet<IFeatureClass>(cursor);
}
HRESULT Table::Insert(VARIANT_BOOL, IFeatureCursor** cursor) noexcept { return notYet<IFeatureClass>(cursor); }

}  // namespace vorn::storage

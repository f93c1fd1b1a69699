// Single rows, and edits of many at once.
#include "storage/table.h"

namespace vorn::storage {
namespace {

template <class I, class T>
HRESULT notYet(T** out) noexcept {
  if (!out) return E_POINTER;
  *out = nullptr;
  return fail<I>(E_NOTIMPL);
}

}  // namespace

HRESULT Table::CreateRow(IRow** row) noexcept { return notYet<ITable>(row); }
HRESULT Table::GetRow(int64_t, IRow** row) noexcept { return notYet<ITable>(row); }
HRESULT Table::GetRows(VARIANT, VARIANT_BOOL, ICursor** cursor) noexcept { return notYet<ITable>(cursor); }
HRESULT Table::CreateRowBuffer(IRowBuffer** buffer) noexcept { return notYet<ITable>(buffer); }
HRESULT Table::UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept { return fail<ITable>(E_NOTIMPL); }
HRESULT Table::DeleteSearchedRows(IQueryFilter*) noexcept { return fail<ITable>(E_NOTIMPL); }

HRESULT Table::CreateFeature(IFeature** feature) noexcept { return notYet<IFeatureClass>(feature); }
HRESULT Table::GetFeature(int64_t, IFeature** feature) noexcept { return notYet<IFeatureClass>(feature); }
HRESULT Table::GetFeatures(VARIANT, VARIANT_BOOL, IFeatureCursor** cursor) noexcept {
  return notYet<IFeatureClass>(cursor);
}
HRESULT Table::CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept { return notYet<IFeatureClass>(buffer); }

}  // namespace vorn::storage

#include "catalog/dataset/internals.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogInternals::GetRelatedItemsOfType(const Guid&, vornRelationshipDirection, const Guid&, const Guid&,
                                                IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::SearchItems(IQueryFilter*, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetChildItems(const Guid&, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetItemsOfType(const Guid&, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetRelatedItemByName(const Guid&, const Guid&, const Guid&, BSTR, ICatalogItem**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetChildItemsWithFields(const Guid&, BSTR, VARIANT_BOOL, IResultPortionInfo*,
                                                  ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetRelationshipsOfItem(const Guid&, vornRelationshipDirection, IResultPortionInfo*,
                                                 ICatalogRelationshipsResultPortion**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetRelatedObjectIDs(const Guid&, vornRelationshipDirection, const Guid&, const Guid&,
                                              ILongArray**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetItemKeys(const Guid&, BSTR, int32_t*, Guid*, Guid*) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetExtensionDatasetTypes(ILongArray**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetRelatedOriginName(BSTR, const Guid&, const Guid&, BSTR*) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetNameCondition(BSTR, BSTR*) noexcept { return refuse<ICatalogDatasetImpl>(E_NOTIMPL); }
HRESULT CatalogInternals::GetTableItemUUID(BSTR, Guid*) noexcept { return refuse<ICatalogDatasetImpl>(E_NOTIMPL); }
HRESULT CatalogInternals::GetTableItemName(const Guid&, BSTR*) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetContingentValues(BSTR, IByteBufferStream**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::SetContingentValues(BSTR, const VARIANT*) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}
HRESULT CatalogInternals::GetVisibleObjectIDsOfType(const Guid&, ILongArray**) noexcept {
  return refuse<ICatalogDatasetImpl>(E_NOTIMPL);
}

}  // namespace vorn::catalog

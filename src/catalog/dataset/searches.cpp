#include "catalog/dataset/searches.h"

#include "catalog/dataset/catalog_dataset.h"
#include "platform/answer.h"

namespace vorn::catalog {

HRESULT CatalogSearches::GetItem(const Guid&, ICatalogItem**) noexcept { return refuse<ICatalogSearch>(E_NOTIMPL); }
HRESULT CatalogSearches::GetRelationship(const Guid&, ICatalogRelationship**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemByObjectID(int32_t, ICatalogItem**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemByName(const Guid&, BSTR, ICatalogItem**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemByPhysicalName(const Guid&, BSTR, ICatalogItem**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemByPath(const Guid&, BSTR, ICatalogItem**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemsOfType(const Guid&, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelationshipsOfItem(const Guid&, vornRelationshipDirection, IResultPortionInfo*,
                                                ICatalogRelationshipsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelatedItems(const Guid&, vornRelationshipDirection, const Guid&, IResultPortionInfo*,
                                         ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelatedItemsOfType(const Guid&, vornRelationshipDirection, const Guid&, const Guid&,
                                               IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelationshipsOfType(const Guid&, IResultPortionInfo*,
                                                ICatalogRelationshipsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::SearchItems(IQueryFilter*, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetNextItemsPortion(IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetChildItems(const Guid&, IResultPortionInfo*, ICatalogItemsResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemTree(const Guid&, INode**) noexcept { return refuse<ICatalogSearch>(E_NOTIMPL); }
HRESULT CatalogSearches::GetItemType(const Guid&, ICatalogItemType**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelationshipType(const Guid&, ICatalogRelationshipType**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemTypeByName(BSTR, ICatalogItemType**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRelationshipTypeByName(BSTR, ICatalogRelationshipType**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetItemTypeTree(INode**) noexcept { return refuse<ICatalogSearch>(E_NOTIMPL); }
HRESULT CatalogSearches::GetAllRelationshipTypes(ICatalogRelationshipTypes**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetChildItemTypes(const Guid&, IResultPortionInfo*,
                                           ICatalogItemTypesResultPortion**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}
HRESULT CatalogSearches::GetRootFolder(ICatalogItem**) noexcept { return refuse<ICatalogSearch>(E_NOTIMPL); }
HRESULT CatalogSearches::GetRelationshipByEnds(const Guid&, const Guid&, const Guid&, ICatalogRelationship**) noexcept {
  return refuse<ICatalogSearch>(E_NOTIMPL);
}

}  // namespace vorn::catalog

// The catalog as the workspace, the upgrader and the library's other classes use it.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

class CatalogInternals : public CatalogEntry<CatalogInternals, ICatalogDatasetImpl> {
 public:
  HRESULT PopulateBuiltinTypes(VARIANT_BOOL all) noexcept override;
  HRESULT CreateDefaultCategories() noexcept override;
  HRESULT CreateRootFolder(int32_t objectId) noexcept override;
  HRESULT Create(IWorkspace* workspace, BSTR name, int32_t allTypes, ISpatialReference* reference) noexcept override;
  HRESULT TruncateTables() noexcept override;
  HRESULT Init(IWorkspace* workspace, BSTR name) noexcept override;
  HRESULT AddDataElement(IUnknown* element, const Guid& container, ICatalogItem** added) noexcept override;
  HRESULT AddItemKeepingIds(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept override;
  HRESULT AddItemKeepingUUID(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept override;
  HRESULT GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                                const Guid& itemType, IResultPortionInfo* portion,
                                ICatalogItemsResultPortion** items) noexcept override;
  HRESULT SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                      ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetChildItems(const Guid& container, IResultPortionInfo* portion,
                        ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                         ICatalogItemsResultPortion** items) noexcept override;
  HRESULT TruncateTypeTables() noexcept override;
  HRESULT TruncateItemTables() noexcept override;
  HRESULT GetRelatedItemByName(const Guid& origin, const Guid& relationshipType, const Guid& itemType, BSTR name,
                               ICatalogItem** item) noexcept override;
  HRESULT ResetFieldLocations() noexcept override;
  HRESULT GetChildItemsWithFields(const Guid& container, BSTR fields, VARIANT_BOOL visibleOnly,
                                  IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction, IResultPortionInfo* portion,
                                 ICatalogRelationshipsResultPortion** relationships) noexcept override;
  HRESULT HoldTables(VARIANT_BOOL hold) noexcept override;
  HRESULT GetRelatedObjectIDs(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                              const Guid& itemType, ILongArray** ids) noexcept override;
  HRESULT GetItemKeys(const Guid& itemType, BSTR name, int32_t* objectId, Guid* uuid, Guid* type) noexcept override;
  HRESULT GetExtensionDatasetTypes(ILongArray** types) noexcept override;
  HRESULT GetRelatedOriginName(BSTR name, const Guid& itemType, const Guid& relationshipType,
                               BSTR* origin) noexcept override;
  HRESULT GetNameCondition(BSTR name, BSTR* condition) noexcept override;
  HRESULT GetTableItemUUID(BSTR table, Guid* uuid) noexcept override;
  HRESULT GetTableItemName(const Guid& uuid, BSTR* table) noexcept override;
  HRESULT GetContingentValues(BSTR table, IByteBufferStream** values) noexcept override;
  HRESULT SetContingentValues(BSTR table, const VARIANT* values) noexcept override;
  HRESULT InitFromCatalog(ICatalogDatasetImpl* other, IWorkspace* workspace, BSTR name) noexcept override;
  HRESULT GetVisibleObjectIDsOfType(const Guid& type, ILongArray** ids) noexcept override;
};

}  // namespace vorn::catalog

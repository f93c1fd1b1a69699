// Reads the catalog, from its cache or from its tables.
#pragma once

#include "catalog/dataset/catalog_entry.h"

namespace vorn::catalog {

// Declares the read side of the catalog behind ICatalogSearch: lookups of single items and
// relationships, queries with longer results, and access to the type definitions and trees. Every
// method is noexcept, returns an HRESULT and hands its result out through the last parameter, so
// an implementation must turn exceptions into error codes itself; one that escaped would end the
// process. Results that may be long come in portions, governed by the IResultPortionInfo the
// caller passes. The class gives itself to CatalogEntry as a template argument, so the base knows
// the derived type at compile time.
class CatalogSearches : public CatalogEntry<CatalogSearches, ICatalogSearch> {
 public:
  HRESULT GetItem(const Guid& uuid, ICatalogItem** item) noexcept override;
  HRESULT GetRelationship(const Guid& uuid, ICatalogRelationship** relationship) noexcept override;
  HRESULT GetItemByObjectID(int32_t id, ICatalogItem** item) noexcept override;
  // The lookups by name, physical name and path have the same parameters, so calling the wrong one
  // still compiles.
  HRESULT GetItemByName(const Guid& type, BSTR name, ICatalogItem** item) noexcept override;
  HRESULT GetItemByPhysicalName(const Guid& type, BSTR name, ICatalogItem** item) noexcept override;
  HRESULT GetItemByPath(const Guid& type, BSTR path, ICatalogItem** item) noexcept override;
  HRESULT GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                         ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction, IResultPortionInfo* portion,
                                 ICatalogRelationshipsResultPortion** relationships) noexcept override;
  HRESULT GetRelatedItems(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                          IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                                const Guid& itemType, IResultPortionInfo* portion,
                                ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetRelationshipsOfType(const Guid& type, IResultPortionInfo* portion,
                                 ICatalogRelationshipsResultPortion** relationships) noexcept override;
  HRESULT SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                      ICatalogItemsResultPortion** items) noexcept override;
  // No query is passed here, so what is to be continued has to come from the portion info or from
  // state that an earlier search left.
  HRESULT GetNextItemsPortion(IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetChildItems(const Guid& container, IResultPortionInfo* portion,
                        ICatalogItemsResultPortion** items) noexcept override;
  HRESULT GetItemTree(const Guid& item, INode** root) noexcept override;
  HRESULT GetItemType(const Guid& type, ICatalogItemType** itemType) noexcept override;
  HRESULT GetRelationshipType(const Guid& type, ICatalogRelationshipType** relationshipType) noexcept override;
  HRESULT GetItemTypeByName(BSTR name, ICatalogItemType** type) noexcept override;
  HRESULT GetRelationshipTypeByName(BSTR name, ICatalogRelationshipType** type) noexcept override;
  HRESULT GetItemTypeTree(INode** root) noexcept override;
  HRESULT GetAllRelationshipTypes(ICatalogRelationshipTypes** types) noexcept override;
  HRESULT GetChildItemTypes(const Guid& type, IResultPortionInfo* portion,
                            ICatalogItemTypesResultPortion** types) noexcept override;
  HRESULT GetRootFolder(ICatalogItem** folder) noexcept override;
  // The three UUIDs have the same type, so the compiler does not notice swapped ends.
  HRESULT GetRelationshipByEnds(const Guid& type, const Guid& origin, const Guid& destination,
                                ICatalogRelationship** relationship) noexcept override;
};

}  // namespace vorn::catalog

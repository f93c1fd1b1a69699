// The searches that return lists, for all interfaces of a catalog. They read the cache or the tables, and throw on a
// failure.
#pragma once

#include <optional>
#include <string_view>

#include "catalog/dataset/catalog_state.h"

namespace vorn::catalog {

struct ListOptions {
  IResultPortionInfo* portion = nullptr;  // null for the whole list
  bool withHidden = false;
  std::u16string_view fields{};  // the columns that the items have, separated by commas; empty for all
};

Ref<ICatalogItemsResultPortion> itemsOfType(CatalogState& catalog, const Guid& type, const ListOptions& options);
Ref<ICatalogItemsResultPortion> childItems(CatalogState& catalog, const Guid& container, const ListOptions& options);
// Without an item type, the related items may be of any type.
Ref<ICatalogItemsResultPortion> relatedItems(CatalogState& catalog, const Guid& item,
                                             vornRelationshipDirection direction, const Guid& relationshipType,
                                             std::optional<Guid> itemType, const ListOptions& options);
Ref<ICatalogItemsResultPortion> matchingItems(CatalogState& catalog, IQueryFilter* filter, const ListOptions& options);
// Returns null if no search was started in pages, or if the first page had the whole list.
Ref<ICatalogItemsResultPortion> nextItems(CatalogState& catalog, IResultPortionInfo* portion);

Ref<ICatalogRelationshipsResultPortion> relationshipsOfItem(CatalogState& catalog, const Guid& item,
                                                            vornRelationshipDirection direction,
                                                            const ListOptions& options);
Ref<ICatalogRelationshipsResultPortion> relationshipsOfType(CatalogState& catalog, const Guid& type,
                                                            const ListOptions& options);

Ref<ICatalogItemTypesResultPortion> childItemTypes(CatalogState& catalog, const Guid& type, const ListOptions& options);

}  // namespace vorn::catalog

// Creates the values that the catalog's tables return. All functions throw on a failure.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/geometry.h>
#include <vorn/names.h>
#include <vorn/ref.h>

#include "catalog/values/item_columns.h"

namespace vorn::catalog {

struct ItemValues {
  int32_t objectId = -1;
  Guid uuid{}, type{};
  std::u16string name{}, physicalName{}, path{}, url{}, info1{}, info2{};
  int32_t subtype1 = -1, subtype2 = -1;
  std::shared_ptr<const Variant> definition{};  // VT_ARRAY | VT_UI1, or null; shared because it is large
  Variant itemInfo{}, documentation{};          // VT_ARRAY | VT_UI1, VT_NULL for none, VT_EMPTY if it was never read
  Ref<IGeometry> shape{};
  bool isVisible = true;
  uint32_t known = 0;        // the ItemColumns that were read
  Ref<IName> workspace{};    // opened to read the remaining columns on demand
  std::u16string catalog{};  // the name of the catalog that holds the item
};
Ref<ICatalogItem> newItem(ItemValues values);

struct ItemTypeValues {
  Guid uuid{}, parent{};
  std::u16string name{};
};
Ref<ICatalogItemType> newItemType(ItemTypeValues values);

struct RelationshipValues {
  int32_t objectId = -1;
  Guid uuid{}, type{}, origin{}, destination{};
  Variant attributes{};  // VT_ARRAY | VT_UI1, or empty
  bool isVisible = true;
};
Ref<ICatalogRelationship> newRelationship(RelationshipValues values);

struct RelationshipTypeValues {
  Guid uuid{}, originType{}, destinationType{};
  std::u16string name{}, forwardLabel{}, backwardLabel{};
  bool isContainment = false;
};
Ref<ICatalogRelationshipType> newRelationshipType(RelationshipTypeValues values);

Ref<ICatalogItems> collectionOf(const std::vector<Ref<ICatalogItem>>& items);
Ref<ICatalogItemTypes> collectionOf(const std::vector<Ref<ICatalogItemType>>& types);
Ref<ICatalogRelationships> collectionOf(const std::vector<Ref<ICatalogRelationship>>& relationships);
Ref<ICatalogRelationshipTypes> collectionOf(const std::vector<Ref<ICatalogRelationshipType>>& types);

Ref<ICatalogItemsResultPortion> portionOf(const Ref<ICatalogItems>& items);
Ref<ICatalogItemTypesResultPortion> portionOf(const Ref<ICatalogItemTypes>& types);
Ref<ICatalogRelationshipsResultPortion> portionOf(const Ref<ICatalogRelationships>& relationships);

// `object` must implement IXMLSerialize.
Ref<INode> newNode(IUnknown* object, const std::vector<Ref<INode>>& children);

}  // namespace vorn::catalog

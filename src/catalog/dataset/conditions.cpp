/*
 * Builds the SQL conditions with which the catalog searches its tables when the cache cannot
 * answer. Tests on relationships become subqueries that name the tables of this catalog, and the
 * type tests first expand a type to its subtypes. The functions return text and run no search,
 * except that expanding a type may read the item types.
 */
#include "catalog/dataset/conditions.h"

#include "catalog/trees/parent_index.h"
#include "core/catalog/catalog_tables.h"
#include "core/sql/sql.h"
#include "framework/text/upper_case.h"
#include "platform/answer.h"

namespace vorn::catalog {
namespace {

// Selects the items that are at this end of the relationships.
std::u16string isAtEnd(const CatalogState& catalog, const char16_t* end, const std::u16string& relationships) {
  std::u16string condition = c_fnCatalogItemsUUID;
  condition.append(u" IN (SELECT ").append(end).append(u" FROM ").append(sqlName(catalog.relationships.name()));
  return condition.append(u" WHERE ").append(relationships).append(u")");
}

}  // namespace

// Asks the cache first. Otherwise it reads all item types, records the parent of each, and walks
// down from the given type.
std::vector<Guid> withSubtypes(CatalogState& catalog, const Guid& type) {
  if (auto cached = catalog.cache.CollectTypeAndSubtypes(type)) return std::move(*cached);
  ParentIndex types;
  for (const auto& each : catalog.itemTypes.select(*catalog.workspace(), {}))
    types.add(ask(*each, &ICatalogItemType::get_UUID), ask(*each, &ICatalogItemType::get_ParentTypeID));
  return types.walk(type);
}

std::u16string isNamed(std::u16string_view name) {
  // The name is put in upper case before it is compared, so Roads and ROADS give the same
  // condition.
  return c_fnCatalogItemsPhysicalName + (u" = " + sqlText(MerivalUtil::ToUpperIcu(name)));
}

std::u16string hasPath(std::u16string_view path) { return c_fnCatalogItemsPath + (u" = " + sqlText(path)); }

std::u16string isOfType(CatalogState& catalog, const Guid& type) {
  return isIn(c_fnCatalogItemsType, withSubtypes(catalog, type));
}

std::u16string isContainedIn(const CatalogState& catalog, const std::vector<Guid>& containers) {
  // The containers are the origins of the relationships, and the items sought are their
  // destinations. isContainerOf swaps the two ends.
  return isAtEnd(catalog, c_fnCatalogRelationshipsDestID,
                 isIn(c_fnCatalogRelationshipsOriginID, containers) + u" AND " + isContainment(catalog));
}

std::u16string isContainerOf(const CatalogState& catalog, const Guid& item) {
  return isAtEnd(catalog, c_fnCatalogRelationshipsOriginID,
                 equals(c_fnCatalogRelationshipsDestID, item) + u" AND " + isContainment(catalog));
}

std::u16string isDestination(const CatalogState& catalog, const std::u16string& relationship) {
  std::u16string condition = u"EXISTS (SELECT 1 FROM " + sqlName(catalog.relationships.name()) + u" WHERE ";
  // The item's column is qualified with its table name because the subquery refers to the row of
  // the outer query. That query must therefore select from the items table under this name.
  condition.append(c_fnCatalogRelationshipsDestID).append(u" = ").append(sqlName(catalog.items.name()));
  return condition.append(u".").append(c_fnCatalogItemsUUID).append(u" AND ").append(relationship).append(u")");
}

std::u16string isContainment(const CatalogState& catalog) {
  std::u16string condition = c_fnCatalogRelationshipsType;
  condition.append(u" IN (SELECT ").append(c_fnCatalogRelationshipTypesUUID).append(u" FROM ");
  condition.append(sqlName(catalog.relationshipTypes.name())).append(u" WHERE ");
  return condition.append(equals(c_fnCatalogRelationshipTypesIsContainment, 1)).append(u")");
}

std::u16string isRelatedTo(const CatalogState& catalog, const Guid& item, vornRelationshipDirection direction,
                           const Guid& relationshipType) {
  const auto isRelated = [&](const char16_t* given, const char16_t* sought) {
    return isAtEnd(catalog, sought,
                   equals(given, item) + u" AND " + equals(c_fnCatalogRelationshipsType, relationshipType));
  };
  // The given item is at the origin, so the destinations are selected. This branch also ends the
  // call that the last line makes to this function.
  if (direction == vornFromOrigin) return isRelated(c_fnCatalogRelationshipsOriginID, c_fnCatalogRelationshipsDestID);
  const std::u16string backward = isRelated(c_fnCatalogRelationshipsDestID, c_fnCatalogRelationshipsOriginID);
  if (direction != vornFromEitherEnd) return backward;
  // The parentheses keep the OR together when the condition is joined to others with AND.
  return u"(" + backward + u" OR " + isRelatedTo(catalog, item, vornFromOrigin, relationshipType) + u")";
}

}  // namespace vorn::catalog

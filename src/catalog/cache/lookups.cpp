// The lookups of the cache, and the rules by which it answers.
#include <map>

#include "catalog/cache/catalog_cache.h"
#include "catalog/cache/uncached_types.h"
#include "catalog/dataset/catalog_state.h"
#include "core/workspace/atomic_change.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

// Objects found in a cache table are gathered here when the result needs an order: the map sorts
// them by UUID, as an ORDER BY in SQL would, whatever the order of the table they came from.
template <class I>
using SortedObjects = std::map<Guid, Ref<I>, UuidOrder>;

// Callers get copies, because they may change them without storing that. Null stays null.
template <class Impl, class I>
Ref<I> copyAs(const Ref<I>& object) {
  // The clone is made through the implementation class, so queryOrThrow throws for an object that
  // does not offer Impl, and the cached object itself is not handed out instead.
  return object ? ask(*queryOrThrow<Impl>(object), &Impl::Clone) : nullptr;
}
// The copyOf overloads pick the implementation class from the interface, so templates such as
// listOf can copy an object without naming its class.
Ref<ICatalogItem> copyOf(const Ref<ICatalogItem>& item) { return copyAs<ICatalogItemImpl>(item); }
Ref<ICatalogRelationship> copyOf(const Ref<ICatalogRelationship>& relationship) {
  return copyAs<ICatalogRelationshipImpl>(relationship);
}
Ref<ICatalogItemType> copyOf(const Ref<ICatalogItemType>& type) { return copyAs<ICatalogItemTypeImpl>(type); }
Ref<ICatalogRelationshipType> copyOf(const Ref<ICatalogRelationshipType>& type) {
  return copyAs<ICatalogRelationshipTypeImpl>(type);
}

template <class I>
std::vector<Ref<I>> listOf(const SortedObjects<I>& objects) {
  std::vector<Ref<I>> list;
  // The copies are made only here, so a map passed in may hold the cached objects themselves. The
  // list keeps the map's order by UUID.
  for (const auto& [uuid, object] : objects) list.push_back(copyOf(object));
  return list;
}

bool isOneEnd(vornRelationshipDirection direction) {
  return direction == vornFromOrigin || direction == vornFromDestination;
}

}  // namespace

// --- What the cache can answer -----------------------------------------------------------------------

bool CatalogCache::prepareTypes() {
  // This call comes before the tables are tested, because workspace() empties the cache if the
  // workspace has rolled anything back.
  const auto workspace = catalog_.workspace();
  // While the cache is disabled or the workspace is changing, load() is called each time, even if
  // both tables are there. Type lookups can therefore still be answered in those states, while
  // prepareItems refuses.
  if (!itemTypes_ || !relationshipTypes_ || !isEnabled_ || isChanging(workspace.get())) load(*workspace, kTypeTables);
  return itemTypes_ && relationshipTypes_;
}

bool CatalogCache::prepareItems() {
  // Items and relationships are not answered while the cache is disabled or the workspace is
  // changing. Both are ruled out before prepareTypes runs, so there it loads the type tables just
  // when one of them is absent.
  if (!isEnabled_ || isChanging(catalog_.workspace().get()) || !prepareTypes()) return false;
  if (!hasItems()) load(*catalog_.workspace(), kAllTables);
  // All three are tested again, since the workspace() call for the second load can empty the cache
  // after prepareTypes has succeeded.
  return itemTypes_ && relationshipTypes_ && hasItems();
}

// The order matters: holdsItemsOfType reads the item types without a null test, and prepareItems
// makes sure that they are loaded.
bool CatalogCache::prepareItemsOfType(const Guid& itemType) { return prepareItems() && holdsItemsOfType(itemType); }

bool CatalogCache::prepareRelationshipsOfType(const Guid& relationshipType) {
  return prepareItems() && !isIn(uncachedRelationshipTypes, relationshipType);
}

// The walk covers the type and everything below it. One uncached subtype is enough for false: a
// search for a parent of kReplicaItemType would otherwise leave out the replicas without a sign.
// Needs loaded item types.
bool CatalogCache::holdsItemsOfType(const Guid& itemType) const {
  return std::ranges::none_of(itemTypes_->subtypes.walk(itemType),
                              [](const Guid& type) { return isIn(uncachedItemTypes, type); });
}

// Tells whether the items at the far end can all be in the cache, for callers that name no item
// type. The type of the start item and the type that the relationship type declares for the other
// end must both be held. An unknown start item or relationship type gives false, so the caller
// does not answer.
bool CatalogCache::holdsRelatedItems(const Guid& item, vornRelationshipDirection direction,
                                     const Guid& relationshipType) const {
  const CachedItem* start = items_->find(item);
  const auto type = relationshipTypes_->find(relationshipType);
  if (!start || !type) return false;
  // These two relationship types are accepted before the item types at their ends are looked at.
  if (relationshipType == kDomainInDataset || relationshipType == kDatasetsRelatedThrough) return true;
  // Seen from the origin, the other end is the destination; otherwise it is the origin.
  const auto otherType = direction == vornFromOrigin ? &ICatalogRelationshipType::get_DestItemTypeID
                                                     : &ICatalogRelationshipType::get_OriginItemTypeID;
  return holdsItemsOfType(start->type) && holdsItemsOfType(ask(*type, otherType));
}

// A relationship whose type is not in the table counts as no containment. The flag is compared
// with VARIANT_FALSE because a true VARIANT_BOOL is -1, not 1.
bool CatalogCache::isContainment(const CachedRelationship& relationship) const {
  const auto type = relationshipTypes_->find(relationship.type);
  return type && ask(*type, &ICatalogRelationshipType::get_IsContainment) != VARIANT_FALSE;
}

// Turns the walk into a set, because callers test one item after another against it.
std::unordered_set<Guid> CatalogCache::withSubtypes(const Guid& itemType) const {
  const auto types = itemTypes_->subtypes.walk(itemType);
  return {types.begin(), types.end()};
}

// --- Types -------------------------------------------------------------------------------------------

CatalogCache::Answer<Ref<ICatalogItemType>> CatalogCache::FindItemType(const Guid& uuid) {
  // In all lookups, nullopt means that the cache cannot tell and the caller must search the
  // tables, while an answer that holds null means that there is no such object. Once the types are
  // loaded, an unknown type UUID therefore gives null, not nullopt.
  if (!prepareTypes()) return std::nullopt;
  return copyOf(itemTypes_->find(uuid));
}

CatalogCache::Answer<Ref<ICatalogItemType>> CatalogCache::FindItemTypeByName(std::u16string_view name) {
  if (!prepareTypes()) return std::nullopt;
  return copyOf(itemTypes_->findByName(name));
}

CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindRelationshipType(const Guid& uuid) {
  if (!prepareTypes()) return std::nullopt;
  return copyOf(relationshipTypes_->find(uuid));
}

CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindRelationshipTypeByName(std::u16string_view name) {
  if (!prepareTypes()) return std::nullopt;
  return copyOf(relationshipTypes_->findByName(name));
}

CatalogCache::Answer<Ref<ICatalogRelationshipType>> CatalogCache::FindContainmentType(const Guid& containerType,
                                                                                      const Guid& itemType) {
  if (!prepareTypes()) return std::nullopt;
  return copyOf(relationshipTypes_->findContainment(*itemTypes_, containerType, itemType));
}

CatalogCache::Answer<std::vector<Ref<ICatalogRelationshipType>>> CatalogCache::GetAllRelationshipTypes() {
  if (!prepareTypes()) return std::nullopt;
  return listOf(relationshipTypes_->all());
}

CatalogCache::Answer<std::vector<Ref<ICatalogItemType>>> CatalogCache::GetChildItemTypes(const Guid& parent) {
  if (!prepareTypes()) return std::nullopt;
  std::vector<Ref<ICatalogItemType>> children;
  // Finds direct children only, by comparing each type's parent. For a chain A, B, C, asking for A
  // returns B but not C; CollectTypeAndSubtypes returns all three.
  for (const auto& [uuid, type] : itemTypes_->all())
    if (ask(*type, &ICatalogItemType::get_ParentTypeID) == parent) children.push_back(copyOf(type));
  return children;
}

CatalogCache::Answer<std::vector<Guid>> CatalogCache::CollectTypeAndSubtypes(const Guid& type) {
  if (!prepareTypes()) return std::nullopt;
  return itemTypes_->subtypes.walk(type);
}

CatalogCache::Answer<Ref<INode>> CatalogCache::BuildItemTypeNode(const Guid& type) {
  if (!prepareTypes()) return std::nullopt;
  // The subtype index supplies the shape of the tree, and the callback supplies a copy of the type
  // for each UUID in it.
  return itemTypes_->subtypes.nodes(type,
                                    [&](const Guid& uuid) -> Ref<IUnknown> { return copyOf(itemTypes_->find(uuid)); });
}

// --- Items -------------------------------------------------------------------------------------------

CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItem(const Guid& uuid) {
  // An item that is not found gives nullopt rather than null, because it may be of a type that is
  // never cached. The conditional also keeps items_ untouched when prepareItems fails.
  const CachedItem* found = prepareItems() ? items_->find(uuid) : nullptr;
  if (!found) return std::nullopt;
  return copyOf(found->item);
}

CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItemByObjectID(int32_t id) {
  const CachedItem* found = prepareItems() ? items_->findByObjectId(id) : nullptr;
  if (!found) return std::nullopt;
  return copyOf(found->item);
}

CatalogCache::Answer<CatalogCache::Items> CatalogCache::FindItemsByObjectID(const std::vector<int32_t>& ids) {
  if (!prepareItems()) return std::nullopt;
  Items found;
  for (const int32_t id : ids) {
    const CachedItem* item = items_->findByObjectId(id);
    // The result has one entry for each id, in the same order, with null for an id that is not
    // cached. If only 7 is cached, the ids 7, 9, 7 give an item, null and a second copy of the
    // item.
    found.push_back(item ? copyOf(item->item) : nullptr);
  }
  return found;
}

CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindItemByName(const Guid& type, std::u16string_view name) {
  if (!prepareItemsOfType(type)) return std::nullopt;
  const auto types = withSubtypes(type);
  for (const CachedItem* item : items_->named(name))
    if (types.contains(item->type)) return copyOf(item->item);
  // Null is a definite answer here, unlike in FindItem: prepareItemsOfType has ruled out that the
  // type or a subtype is uncached.
  return nullptr;
}

CatalogCache::Answer<CatalogCache::Items> CatalogCache::FindContainedItems(const std::vector<Guid>& containers,
                                                                           std::u16string_view name,
                                                                           const Guid& soughtType) {
  // The sought type decides only whether the cache may answer. The items found are not filtered by
  // it.
  if (!prepareItemsOfType(soughtType)) return std::nullopt;
  Items found;
  // Starts from the items with this name and then looks for a container of each. Because any_of
  // stops at the first match, an item that lies in two of the containers is still added once for
  // its entry in the name list.
  for (const CachedItem* item : items_->named(name))
    if (std::ranges::any_of(containers, [&](const Guid& container) {
          return std::ranges::any_of(relationships_->between(container, item->uuid),
                                     [&](const CachedRelationship* each) { return isContainment(*each); });
        }))
      found.push_back(copyOf(item->item));
  return found;
}

CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetItemsOfType(const Guid& type, bool visibleOnly) {
  if (!prepareItemsOfType(type)) return std::nullopt;
  const auto types = withSubtypes(type);
  SortedObjects<ICatalogItem> found;
  // Gathers the cached objects by UUID first; listOf then copies just those that passed the type
  // and visibility tests.
  for (const auto& [uuid, item] : items_->all())
    if (types.contains(item.type) && (item.isVisible || !visibleOnly)) found.emplace(uuid, item.item);
  return listOf(found);
}

CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetContainedItems(const Guid& container, bool visibleOnly) {
  // A container that is not cached may be of an uncached type, so an empty list would be a false
  // answer.
  if (!prepareItems() || !items_->find(container)) return std::nullopt;
  Items found;
  std::unordered_set<Guid> seen;
  for (const CachedRelationship* relationship : relationships_->of(container, vornFromOrigin)) {
    if (!isContainment(*relationship)) continue;
    const CachedItem* item = items_->find(relationship->destination);
    // A contained item that is not cached makes the list incomplete, so the whole answer is given
    // up and the caller has to search the tables.
    if (!item) return std::nullopt;
    // The insertion into the set comes last, so it takes place just for items that pass the
    // visibility test. An item contained through two relationships is listed once.
    if ((item->isVisible || !visibleOnly) && seen.insert(item->uuid).second) found.push_back(copyOf(item->item));
  }
  return found;
}

CatalogCache::Answer<Ref<INode>> CatalogCache::BuildContainmentNode(const Guid& root) {
  const CachedItem* rootItem = prepareItems() ? items_->find(root) : nullptr;
  if (!rootItem) return std::nullopt;
  // A hidden root is a definite answer without a tree, not a reason to search the tables.
  if (!rootItem->isVisible) return nullptr;
  ParentIndex tree;
  std::vector<Guid> containers{root};
  std::unordered_set<Guid> seen{root};
  // Walks the containment breadth first, with the growing vector as its queue. The loop uses an
  // index, and the UUID is copied, because push_back can move the elements.
  for (size_t i = 0; i < containers.size(); ++i) {
    const Guid container = containers[i];
    for (const CachedRelationship* relationship : relationships_->of(container, vornFromOrigin)) {
      if (!relationship->isVisible || !isContainment(*relationship)) continue;
      const CachedItem* item = items_->find(relationship->destination);
      if (!item) return std::nullopt;
      if (!item->isVisible) continue;
      // The parent is recorded for each relationship, but an item is queued only once. If A
      // contains B and C, and both contain D, then D is added under both and its contents are read
      // once. The set also ends the loop if containment runs in a circle.
      tree.add(item->uuid, container);
      if (seen.insert(item->uuid).second) containers.push_back(item->uuid);
    }
  }
  // The result of find needs no null test: the root and each item added to the tree were found
  // above.
  return tree.nodes(root, [&](const Guid& uuid) -> Ref<IUnknown> { return copyOf(items_->find(uuid)->item); });
}

CatalogCache::Answer<CatalogCache::Items> CatalogCache::GetRelatedItems(const Guid& item,
                                                                        vornRelationshipDirection direction,
                                                                        const Guid& relationshipType,
                                                                        std::optional<Guid> itemType,
                                                                        bool visibleOnly) {
  // A search from either end is left to the caller. The relationship type is prepared first,
  // because the tests below read tables that this loads.
  if (!isOneEnd(direction) || !prepareRelationshipsOfType(relationshipType)) return std::nullopt;
  // A given item type limits the result, so it is enough that this type is held. Without one, the
  // types at both ends of the relationship decide.
  if (!(itemType ? holdsItemsOfType(*itemType) : holdsRelatedItems(item, direction, relationshipType)))
    return std::nullopt;
  const auto types = itemType ? withSubtypes(*itemType) : std::unordered_set<Guid>();
  Items found;
  std::unordered_set<Guid> seen;
  for (const CachedRelationship* relationship : relationships_->of(item, direction)) {
    if (relationship->type != relationshipType) continue;
    const CachedItem* related =
        items_->find(direction == vornFromOrigin ? relationship->destination : relationship->origin);
    // An item at the far end that is not cached is skipped here, not taken as a reason to give up,
    // since the tests above have already settled whether the cache may answer.
    if (related && (related->isVisible || !visibleOnly) && (!itemType || types.contains(related->type)) &&
        seen.insert(related->uuid).second)
      found.push_back(copyOf(related->item));
  }
  return found;
}

CatalogCache::Answer<Ref<ICatalogItem>> CatalogCache::FindRelatedItemByName(const Guid& origin,
                                                                            const Guid& relationshipType,
                                                                            const Guid& itemType,
                                                                            std::u16string_view name) {
  // The preparation must come first, as holdsItemsOfType needs the loaded item types.
  if (!prepareRelationshipsOfType(relationshipType) || !holdsItemsOfType(itemType)) return std::nullopt;
  const auto types = withSubtypes(itemType);
  // Several items can share the name, so the search goes on until one has a fitting type and is
  // the destination of such a relationship from the origin.
  for (const CachedItem* item : items_->named(name)) {
    if (!types.contains(item->type)) continue;
    for (const CachedRelationship* relationship : relationships_->between(origin, item->uuid))
      if (relationship->type == relationshipType) return copyOf(item->item);
  }
  return nullptr;
}

// --- Relationships -----------------------------------------------------------------------------------

CatalogCache::Answer<Ref<ICatalogRelationship>> CatalogCache::FindRelationship(const Guid& uuid) {
  // As with items, a relationship that is not found gives nullopt, because the rows of some
  // relationship types are never cached.
  const CachedRelationship* found = prepareItems() ? relationships_->find(uuid) : nullptr;
  if (!found) return std::nullopt;
  return copyOf(found->relationship);
}

CatalogCache::Answer<Ref<ICatalogRelationship>> CatalogCache::FindRelationshipByEnds(const Guid& type,
                                                                                     const Guid& origin,
                                                                                     const Guid& destination) {
  if (!prepareRelationshipsOfType(type)) return std::nullopt;
  // The ends are not interchangeable: a relationship from destination to origin does not match.
  // Null afterwards is definite, since this type is known to be cached.
  for (const CachedRelationship* relationship : relationships_->between(origin, destination))
    if (relationship->type == type) return copyOf(relationship->relationship);
  return nullptr;
}

CatalogCache::Answer<CatalogCache::Relationships> CatalogCache::GetRelationshipsOfType(const Guid& type) {
  if (!prepareRelationshipsOfType(type)) return std::nullopt;
  SortedObjects<ICatalogRelationship> found;
  // Hidden relationships are left out, and the map puts the rest in order of UUID.
  for (const auto& [uuid, relationship] : relationships_->all())
    if (relationship.isVisible && relationship.type == type) found.emplace(uuid, relationship.relationship);
  return listOf(found);
}

}  // namespace vorn::catalog

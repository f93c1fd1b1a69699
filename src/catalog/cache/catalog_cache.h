// The catalog's tables in memory: the types at all times, and the items and relationships while the cache is enabled.
// Only then, the copies may lack what other connections have changed since the last refresh. So while the workspace is
// changing (see IWorkspaceAtomicChanges), the tables are read instead: an edit that relied on an old copy would write
// its values back.
//
//   if (auto type = catalog().cache.FindItemType(uuid)) return *type;  // null if there is no such type
//   return catalog().itemTypes.first(*workspace, equals(u"UUID", uuid));
//
// An Answer without a value means that the cache cannot tell, and that the caller has to read the tables. The cache
// decides that itself: it never holds replicas, historical markers and their relationships, because these change
// without the catalog. Any other Answer is final.
//
// Lookups find the same as a search of the tables, only that lists are sorted by UUID. Each returns new objects.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/ref.h>

#include "catalog/cache/cache_timestamp.h"
#include "catalog/cache/cached_items.h"
#include "catalog/cache/cached_types.h"

namespace vorn::catalog {

class CatalogState;

class CatalogCache {
 public:
  template <class T>
  using Answer = std::optional<T>;
  using Items = std::vector<Ref<ICatalogItem>>;
  using Relationships = std::vector<Ref<ICatalogRelationship>>;

  explicit CatalogCache(CatalogState& catalog);
  ~CatalogCache();
  CatalogCache(const CatalogCache&) = delete;
  CatalogCache& operator=(const CatalogCache&) = delete;

  // --- Types -----------------------------------------------------------------------------------------

  Answer<Ref<ICatalogItemType>> FindItemType(const Guid& uuid);
  Answer<Ref<ICatalogItemType>> FindItemTypeByName(std::u16string_view name);
  Answer<Ref<ICatalogRelationshipType>> FindRelationshipType(const Guid& uuid);
  Answer<Ref<ICatalogRelationshipType>> FindRelationshipTypeByName(std::u16string_view name);
  // The containment type for items of this type in such a container; null if it cannot hold them.
  Answer<Ref<ICatalogRelationshipType>> FindContainmentType(const Guid& containerType, const Guid& itemType);
  Answer<std::vector<Ref<ICatalogRelationshipType>>> GetAllRelationshipTypes();
  Answer<std::vector<Ref<ICatalogItemType>>> GetChildItemTypes(const Guid& parent);
  Answer<std::vector<Guid>> CollectTypeAndSubtypes(const Guid& type);  // each type is followed by its own subtypes
  Answer<Ref<INode>> BuildItemTypeNode(const Guid& type);              // the tree below the type

  // --- Items -----------------------------------------------------------------------------------------
  // Unless there is a flag, hidden items are included. An item type includes its subtypes, and names are physical
  // names. Of several items with a name, the one with the lowest ObjectID is found.

  Answer<Ref<ICatalogItem>> FindItem(const Guid& uuid);                // never null
  Answer<Ref<ICatalogItem>> FindItemByObjectID(int32_t id);            // never null
  Answer<Items> FindItemsByObjectID(const std::vector<int32_t>& ids);  // in this order; null for one that is not cached
  Answer<Ref<ICatalogItem>> FindItemByName(const Guid& type, std::u16string_view name);
  // One step along a path: the items with this name, of any type, in these containers. `soughtType` is that of the item
  // at the end of the path.
  Answer<Items> FindContainedItems(const std::vector<Guid>& containers, std::u16string_view name,
                                   const Guid& soughtType);
  Answer<Items> GetItemsOfType(const Guid& type, bool visibleOnly);
  Answer<Items> GetContainedItems(const Guid& container, bool visibleOnly);
  // The visible items below an item. A null node stands for a hidden item.
  Answer<Ref<INode>> BuildContainmentNode(const Guid& item);
  // Without an item type, the related items may be of any type.
  Answer<Items> GetRelatedItems(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                                std::optional<Guid> itemType, bool visibleOnly);
  Answer<Ref<ICatalogItem>> FindRelatedItemByName(const Guid& origin, const Guid& relationshipType,
                                                  const Guid& itemType, std::u16string_view name);

  // --- Relationships ---------------------------------------------------------------------------------

  Answer<Ref<ICatalogRelationship>> FindRelationship(const Guid& uuid);  // never null
  Answer<Ref<ICatalogRelationship>> FindRelationshipByEnds(const Guid& type, const Guid& origin,
                                                           const Guid& destination);
  Answer<Relationships> GetRelationshipsOfType(const Guid& type);  // only visible ones

  // --- Edits -----------------------------------------------------------------------------------------
  // Call these when the rows have been written and the CatalogChange has been committed. None of them fails: whatever
  // the cache cannot read now, it reads before the next lookup.

  void ReplaceItem(const Guid& uuid) noexcept;                      // after an insertion or an update
  void ReplaceRelationship(const Guid& uuid) noexcept;              // the same
  void RemoveItemsByUUID(const std::vector<Guid>& uuids) noexcept;  // and their relationships
  void RemoveRelationshipByUUID(const Guid& uuid) noexcept;
  void typesChanged() noexcept;  // an item type or relationship type was added or deleted
  // Many rows have changed, as when a table was truncated or an item type was deleted. Also clears the catalog's
  // TableNames.
  void reset() noexcept;

  // --- For ICatalogDatasetSchemaCache ----------------------------------------------------------------

  void enable();
  void disable() noexcept;
  void disablePermanently() noexcept { isSuppressed_ = true; }
  bool canBeEnabled() const noexcept { return !isSuppressed_; }
  bool hasItems() const noexcept { return items_ && relationships_; }
  void refresh();  // loads the tables that have changed since they were read, and clears the catalog's TableNames
  bool isStale();
  void release() noexcept;  // the next lookup loads the tables again

  // --- For CatalogState and CatalogChange ------------------------------------------------------------

  // Calls reset if the workspace has rolled anything back since the last call.
  void checkForRollbacks(IWorkspace& workspace);
  // Grows with every item or relationship that is read or removed, and when types have changed.
  uint64_t version() const noexcept { return version_; }
  // Whether the cache still has this version, and nothing has been rolled back since the last check.
  bool isAt(uint64_t version, IWorkspace& workspace) const noexcept;
  // Call this after a rollback that took back nothing that the cache has read.
  void ignoreRollbacks(IWorkspace& workspace) noexcept;

 private:
  enum Table : size_t { ItemTypes, RelationshipTypes, ItemRows, RelationshipRows };
  static constexpr size_t kTypeTables = 2, kAllTables = 4;

  // Every lookup starts with one of these, and may then use the copies. They drop what a rollback has made invalid,
  // load what is missing or must be current, and return false if the cache cannot answer.
  bool prepareTypes();
  bool prepareItems();
  bool prepareItemsOfType(const Guid& itemType);  // false if the cache does not hold all of them
  bool prepareRelationshipsOfType(const Guid& relationshipType);

  bool holdsItemsOfType(const Guid& itemType) const;
  bool holdsRelatedItems(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType) const;
  bool isContainment(const CachedRelationship& relationship) const;
  std::unordered_set<Guid> withSubtypes(const Guid& itemType) const;

  void load(IWorkspace& workspace, size_t tableCount);
  void reload(Table table);
  void drop(Table table) noexcept;
  template <class Edit>
  void edit(Edit&& edit) noexcept;

  CatalogState& catalog_;
  bool isEnabled_ = false;
  bool isSuppressed_ = false;
  bool haveTypesChanged_ = false;  // since they were last loaded
  uint64_t version_ = 0;
  uint64_t rollbacks_ = 0;  // of the workspace, at the last check
  // The copies of the tables. Each has a timestamp object from the first attempt to load it until it is dropped.
  std::optional<CachedItemTypes> itemTypes_;
  std::optional<CachedRelationshipTypes> relationshipTypes_;
  std::optional<CachedItems> items_;
  std::optional<CachedRelationships> relationships_;
  std::array<Ref<CacheTimestamp>, kAllTables> timestamps_;
};

}  // namespace vorn::catalog

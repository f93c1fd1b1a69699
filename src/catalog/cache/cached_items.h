// Copies of the tables of items and relationships, with the indexes that the cache's lookups need.
#pragma once

#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/ref.h>

#include "catalog/cache/uuid_order.h"

namespace vorn::catalog {

struct CachedItem {
  explicit CachedItem(const Ref<ICatalogItem>& item);

  Ref<ICatalogItem> item;
  Guid uuid, type;
  int32_t objectId;
  std::u16string physicalName;
  bool isVisible;
};

class CachedItems {
 public:
  using List = std::vector<const CachedItem*>;

  explicit CachedItems(const std::vector<Ref<ICatalogItem>>& rows);

  void put(const Ref<ICatalogItem>& item);  // replaces the one with the same UUID
  void remove(const Guid& uuid);

  const std::unordered_map<Guid, CachedItem>& all() const noexcept { return items_; }
  const CachedItem* find(const Guid& uuid) const;  // null if there is none
  const CachedItem* findByObjectId(int32_t id) const;
  const List& named(std::u16string_view physicalName) const;  // case-insensitive; by ascending ObjectID

 private:
  std::unordered_map<Guid, CachedItem> items_;
  std::unordered_map<int32_t, const CachedItem*> byObjectId_;
  std::unordered_map<std::u16string, List> byName_;  // by the physical name in upper case
};

struct CachedRelationship {
  explicit CachedRelationship(const Ref<ICatalogRelationship>& relationship);

  Ref<ICatalogRelationship> relationship;
  Guid uuid, type, origin, destination;
  bool isVisible;
};

class CachedRelationships {
 public:
  using List = std::vector<const CachedRelationship*>;

  explicit CachedRelationships(const std::vector<Ref<ICatalogRelationship>>& rows);

  void put(const Ref<ICatalogRelationship>& relationship);
  void remove(const Guid& uuid);

  const std::unordered_map<Guid, CachedRelationship>& all() const noexcept { return relationships_; }
  const CachedRelationship* find(const Guid& uuid) const;
  List of(const Guid& item, vornRelationshipDirection direction) const;  // sorted by UUID
  List between(const Guid& origin, const Guid& destination) const;

 private:
  // Finds the relationships with the same first end, and those with the same two ends.
  template <Guid CachedRelationship::*First, Guid CachedRelationship::*Second>
  struct EndsOrder {
    using is_transparent = void;
    using Pointer = const CachedRelationship*;
    using Ends = std::pair<Guid, Guid>;
    static Ends endsOf(Pointer relationship) { return {relationship->*First, relationship->*Second}; }
    bool operator()(Pointer a, Pointer b) const {
      return std::pair(endsOf(a), a->uuid) < std::pair(endsOf(b), b->uuid);
    }
    bool operator()(Pointer a, const Ends& b) const { return endsOf(a) < b; }
    bool operator()(const Ends& a, Pointer b) const { return a < endsOf(b); }
    bool operator()(Pointer a, const Guid& b) const { return a->*First < b; }
    bool operator()(const Guid& a, Pointer b) const { return a < b->*First; }
  };

  std::unordered_map<Guid, CachedRelationship> relationships_;
  std::set<const CachedRelationship*, EndsOrder<&CachedRelationship::origin, &CachedRelationship::destination>>
      byOrigin_;
  std::set<const CachedRelationship*, EndsOrder<&CachedRelationship::destination, &CachedRelationship::origin>>
      byDestination_;
};

}  // namespace vorn::catalog

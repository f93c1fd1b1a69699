// Copies of the tables of item types and relationship types. They are small, so they are always replaced as a whole.
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include <vorn/catalog.h>
#include <vorn/ref.h>

#include "catalog/cache/uuid_order.h"
#include "catalog/trees/parent_index.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn::catalog {

// By UUID and by name. Of several types with one name, the first by UUID is found.
template <class I>
class CachedTypes {
 public:
  explicit CachedTypes(const std::vector<Ref<I>>& rows) {
    for (const auto& type : rows) types_.insert_or_assign(ask(*type, &I::get_UUID), type);
    for (const auto& [uuid, type] : types_) byName_.emplace(ask(*type, &I::get_Name).view(), type);
  }

  const std::map<Guid, Ref<I>, UuidOrder>& all() const noexcept { return types_; }
  Ref<I> find(const Guid& uuid) const { return valueAt(types_, uuid); }  // null if there is none
  Ref<I> findByName(std::u16string_view name) const { return valueAt(byName_, name); }

 protected:
  template <class Map, class Key>
  static Ref<I> valueAt(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : found->second;
  }

 private:
  std::map<Guid, Ref<I>, UuidOrder> types_;
  std::unordered_map<std::u16string, Ref<I>, FoldCaseHash, FoldCaseEqual> byName_;
};

struct CachedItemTypes : CachedTypes<ICatalogItemType> {
  explicit CachedItemTypes(const std::vector<Ref<ICatalogItemType>>& rows) : CachedTypes(rows) {
    for (const auto& [uuid, type] : all()) subtypes.add(uuid, ask(*type, &ICatalogItemType::get_ParentTypeID));
  }

  // The type and those above it, the nearest first. Empty for an unknown type.
  std::vector<Guid> withAncestors(Guid type) const {
    std::vector<Guid> found;
    for (auto each = find(type); each && !std::ranges::count(found, type); each = find(type)) {  // there may be a cycle
      found.push_back(type);
      type = ask(*each, &ICatalogItemType::get_ParentTypeID);
    }
    return found;
  }

  ParentIndex subtypes;
};

struct CachedRelationshipTypes : CachedTypes<ICatalogRelationshipType> {
  using Type = ICatalogRelationshipType;
  explicit CachedRelationshipTypes(const std::vector<Ref<Type>>& rows) : CachedTypes(rows) {
    for (const auto& [uuid, type] : all())
      if (ask(*type, &Type::get_IsContainment) != VARIANT_FALSE)
        containments_.emplace(std::pair(ask(*type, &Type::get_OriginItemTypeID), ask(*type, &Type::get_DestItemTypeID)),
                              type);
  }

  // The containment type for items of a type in a container of the other one, or for the nearest types above them. Null
  // if there is none. Of several between the same types, the first by UUID is found.
  Ref<Type> findContainment(const CachedItemTypes& types, const Guid& containerType, const Guid& itemType) const {
    const std::vector<Guid> destinations = types.withAncestors(itemType);
    for (const Guid& origin : types.withAncestors(containerType))
      for (const Guid& destination : destinations)
        if (const auto found = valueAt(containments_, std::pair(origin, destination))) return found;
    return nullptr;
  }

 private:
  std::map<std::pair<Guid, Guid>, Ref<Type>> containments_;
};

}  // namespace vorn::catalog

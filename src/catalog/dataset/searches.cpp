#include "catalog/dataset/searches.h"

#include <algorithm>
#include <optional>
#include <span>
#include <unordered_map>

#include <vorn/errors.h>

#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "catalog/dataset/list_searches.h"
#include "catalog/trees/parent_index.h"
#include "catalog/values/new_values.h"
#include "core/catalog/catalog_path.h"
#include "core/catalog/catalog_tables.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/values/guid_text.h"

namespace vorn::catalog {
namespace {

template <class I>
Ref<I> required(Ref<I> found, std::u16string_view sought = {}) {
  if (!found) throw Failure(error::ItemNotFound, std::u16string(sought));
  return found;
}

// There is no index for this.
std::u16string isNameEqualTo(std::u16string_view name) { return u"UPPER(Name) = UPPER(" + sqlText(name) + u")"; }

// The names in a path, from the outermost container to the item.
std::vector<std::u16string> namesIn(std::u16string_view path) {
  std::vector<std::u16string> names;
  for (GPCatalogPath rest(path); !rest.GetFile().empty(); rest = GPCatalogPath(rest.GetPath()))
    names.emplace_back(rest.GetFile());
  std::ranges::reverse(names);
  return names;
}

// Follows the path from the root folder, one level in each search. Ignores letter case, and finds an item in each of
// its containers.
Ref<ICatalogItem> findByPhysicalNames(CatalogState& catalog, const Guid& root, const Guid& type,
                                      std::u16string_view path) {
  const std::vector<std::u16string> names = namesIn(path);
  if (names.empty()) return nullptr;
  std::vector<Guid> containers{root};
  const auto findNext = [&](const std::u16string& name) {
    if (auto cached = catalog.cache.FindContainedItems(containers, name, type)) return *std::move(cached);
    const std::u16string isInContainer =
        isIn(c_fnCatalogRelationshipsOriginID, containers) + u" AND " + isContainment(catalog);
    return catalog.items.select(*catalog.workspace(), isNamed(name) + u" AND " + isDestination(catalog, isInContainer));
  };
  for (const std::u16string& name : std::span(names).first(names.size() - 1)) {
    const auto found = findNext(name);
    if (found.empty()) throw Failure(error::InvalidCatalogPath, std::u16string(path));
    containers.clear();
    for (const auto& container : found) containers.push_back(ask(*container, &ICatalogItem::get_UUID));
  }
  const std::vector<Guid> types = withSubtypes(catalog, type);
  for (const auto& item : findNext(names.back()))
    if (std::ranges::count(types, ask(*item, &ICatalogItem::get_Type))) return item;
  return nullptr;
}

std::unordered_map<Guid, Ref<IUnknown>> readVisibleItems(CatalogState& catalog, const std::vector<Guid>& uuids) {
  const Ref<IWorkspace> workspace = catalog.workspace();
  std::unordered_map<Guid, Ref<IUnknown>> items;
  for (size_t next = 0; next < uuids.size();) {
    const std::vector<Guid> batch = batchAt(uuids, next);
    next += batch.size();
    for (const auto& item : catalog.items.select(*workspace, isIn(c_fnCatalogItemsUUID, batch) + u" AND " + kIsVisible))
      items.emplace(ask(*item, &ICatalogItem::get_UUID), item);
  }
  return items;
}

}  // namespace

// --- Single objects ---------------------------------------------------------------------------------

HRESULT CatalogSearches::GetItem(const Guid& uuid, ICatalogItem** item) noexcept {
  return produce<ICatalogSearch>(item, [&] { return required(catalog().findItem(uuid)); });
}

HRESULT CatalogSearches::GetRelationship(const Guid& uuid, ICatalogRelationship** relationship) noexcept {
  return produce<ICatalogSearch>(relationship, [&] {
    if (auto cached = catalog().cache.FindRelationship(uuid)) return *cached;
    return required(catalog().relationships.first(*catalog().workspace(), equals(c_fnCatalogRelationshipsUUID, uuid)));
  });
}

HRESULT CatalogSearches::GetItemByObjectID(int32_t id, ICatalogItem** item) noexcept {
  return produce<ICatalogSearch>(item, [&] {
    if (auto cached = catalog().cache.FindItemByObjectID(id)) return *cached;
    return required(catalog().items.first(*catalog().workspace(), equals(c_fnCatalogItemsObjectID, id)));
  });
}

HRESULT CatalogSearches::GetItemByName(const Guid& type, BSTR name, ICatalogItem** item) noexcept {
  return produce<ICatalogSearch>(item, [&] {
    if (view(name).empty()) throw Failure(E_INVALIDARG);
    return required(catalog().items.first(*catalog().workspace(),
                                          isOfType(catalog(), type) + u" AND " + isNameEqualTo(view(name))));
  });
}

HRESULT CatalogSearches::GetItemByPhysicalName(const Guid& type, BSTR name, ICatalogItem** item) noexcept {
  return produce<ICatalogSearch>(item, [&] {
    if (view(name).empty()) throw Failure(E_INVALIDARG);
    if (auto cached = catalog().cache.FindItemByName(type, view(name))) return required(*cached);
    return required(
        catalog().items.first(*catalog().workspace(), isNamed(view(name)) + u" AND " + isOfType(catalog(), type)));
  });
}

HRESULT CatalogSearches::GetItemByPath(const Guid& type, BSTR path, ICatalogItem** item) noexcept {
  return produce<ICatalogSearch>(item, [&] {
    if (view(path).empty()) throw Failure(E_INVALIDARG);
    const Ref<ICatalogItem> root = required(catalog().rootFolder(), view(path));
    if (FoldCaseEqual()(ask(*root, &ICatalogItem::get_Path).view(), view(path))) return root;
    // A host may have given the item, or a container, a physical name that differs from the one in the path.
    if (auto item =
            catalog().items.first(*catalog().workspace(), hasPath(view(path)) + u" AND " + isOfType(catalog(), type)))
      return item;
    return required(findByPhysicalNames(catalog(), ask(*root, &ICatalogItem::get_UUID), type, view(path)));
  });
}

HRESULT CatalogSearches::GetItemType(const Guid& type, ICatalogItemType** itemType) noexcept {
  return produce<ICatalogSearch>(itemType, [&] {
    const auto cached = catalog().cache.FindItemType(type);
    const auto found =
        cached ? *cached : catalog().itemTypes.first(*catalog().workspace(), equals(c_fnCatalogItemTypesUUID, type));
    return found ? found : throw Failure(error::ItemNotFound, u"ItemType: " + FormatGuidString(type));
  });
}

HRESULT CatalogSearches::GetRelationshipType(const Guid& type, ICatalogRelationshipType** relationshipType) noexcept {
  return produce<ICatalogSearch>(relationshipType, [&] {
    const auto cached = catalog().cache.FindRelationshipType(type);
    const auto found = cached ? *cached
                              : catalog().relationshipTypes.first(*catalog().workspace(),
                                                                  equals(c_fnCatalogRelationshipTypesUUID, type));
    return found ? found : throw Failure(error::ItemNotFound, u"RelationshipType: " + FormatGuidString(type));
  });
}

HRESULT CatalogSearches::GetItemTypeByName(BSTR name, ICatalogItemType** type) noexcept {
  if (view(name).empty()) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(type, [&] {
    const auto cached = catalog().cache.FindItemTypeByName(view(name));
    const auto found = cached ? *cached : catalog().itemTypes.first(*catalog().workspace(), isNameEqualTo(view(name)));
    return found ? found : throw Failure(error::ItemNotFound, u"ItemType: " + std::u16string(view(name)));
  });
}

HRESULT CatalogSearches::GetRelationshipTypeByName(BSTR name, ICatalogRelationshipType** type) noexcept {
  if (view(name).empty()) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(type, [&] {
    const auto cached = catalog().cache.FindRelationshipTypeByName(view(name));
    const auto found =
        cached ? *cached : catalog().relationshipTypes.first(*catalog().workspace(), isNameEqualTo(view(name)));
    return found ? found : throw Failure(error::ItemNotFound, u"RelationshipType: " + std::u16string(view(name)));
  });
}

HRESULT CatalogSearches::GetRootFolder(ICatalogItem** folder) noexcept {
  return produce<ICatalogSearch>(folder, [&] { return required(catalog().rootFolder()); });
}

HRESULT CatalogSearches::GetRelationshipByEnds(const Guid& type, const Guid& origin, const Guid& destination,
                                               ICatalogRelationship** relationship) noexcept {
  return produce<ICatalogSearch>(relationship, [&] {
    if (auto cached = catalog().cache.FindRelationshipByEnds(type, origin, destination)) return required(*cached);
    return required(catalog().relationships.first(*catalog().workspace(),
                                                  equals(c_fnCatalogRelationshipsType, type) + u" AND " +
                                                      equals(c_fnCatalogRelationshipsOriginID, origin) + u" AND " +
                                                      equals(c_fnCatalogRelationshipsDestID, destination)));
  });
}

// --- Lists ------------------------------------------------------------------------------------------

HRESULT CatalogSearches::GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                                        ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogSearch>(items, [&] { return itemsOfType(catalog(), type, {.portion = portion}); });
}

HRESULT CatalogSearches::GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction,
                                                IResultPortionInfo* portion,
                                                ICatalogRelationshipsResultPortion** relationships) noexcept {
  return produce<ICatalogSearch>(relationships,
                                 [&] { return relationshipsOfItem(catalog(), item, direction, {.portion = portion}); });
}

HRESULT CatalogSearches::GetRelatedItems(const Guid& item, vornRelationshipDirection direction,
                                         const Guid& relationshipType, IResultPortionInfo* portion,
                                         ICatalogItemsResultPortion** items) noexcept {
  if (direction == vornFromEitherEnd) return refuse<ICatalogSearch>(items, E_NOTIMPL);
  return produce<ICatalogSearch>(items, [&] {
    return relatedItems(catalog(), item, direction, relationshipType, std::nullopt, {.portion = portion});
  });
}

HRESULT CatalogSearches::GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction,
                                               const Guid& relationshipType, const Guid& itemType,
                                               IResultPortionInfo* portion,
                                               ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogSearch>(items, [&] {
    return relatedItems(catalog(), item, direction, relationshipType, itemType, {.portion = portion});
  });
}

HRESULT CatalogSearches::GetRelationshipsOfType(const Guid& type, IResultPortionInfo* portion,
                                                ICatalogRelationshipsResultPortion** relationships) noexcept {
  return produce<ICatalogSearch>(relationships,
                                 [&] { return relationshipsOfType(catalog(), type, {.portion = portion}); });
}

HRESULT CatalogSearches::SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                                     ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogSearch>(items, [&] { return matchingItems(catalog(), filter, {.portion = portion}); });
}

HRESULT CatalogSearches::GetNextItemsPortion(IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogSearch>(items, [&] { return nextItems(catalog(), portion); });
}

HRESULT CatalogSearches::GetChildItems(const Guid& container, IResultPortionInfo* portion,
                                       ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogSearch>(items, [&] { return childItems(catalog(), container, {.portion = portion}); });
}

HRESULT CatalogSearches::GetAllRelationshipTypes(ICatalogRelationshipTypes** types) noexcept {
  return produce<ICatalogSearch>(types, [&] {
    if (const auto cached = catalog().cache.GetAllRelationshipTypes()) return collectionOf(*cached);
    return collectionOf(catalog().relationshipTypes.select(*catalog().workspace(), {}));
  });
}

HRESULT CatalogSearches::GetChildItemTypes(const Guid& type, IResultPortionInfo* portion,
                                           ICatalogItemTypesResultPortion** types) noexcept {
  return produce<ICatalogSearch>(types, [&] { return childItemTypes(catalog(), type, {.portion = portion}); });
}

// --- Trees ------------------------------------------------------------------------------------------

HRESULT CatalogSearches::GetItemTree(const Guid& item, INode** root) noexcept {
  return produce<ICatalogSearch>(root, [&]() -> std::optional<Ref<INode>> {
    const auto unlessHidden = [](Ref<INode> node) { return node ? std::optional(std::move(node)) : std::nullopt; };
    if (auto cached = catalog().cache.BuildContainmentNode(item)) return unlessHidden(std::move(*cached));
    const Ref<IWorkspace> workspace = catalog().workspace();
    if (!catalog().items.first(*workspace, equals(c_fnCatalogItemsUUID, item)))
      throw Failure(E_FAIL, u"There is no item with this id.");
    ParentIndex tree;
    for (const auto& relationship :
         catalog().relationships.select(*workspace, isContainment(catalog()) + u" AND " + kIsVisible))
      tree.add(ask(*relationship, &ICatalogRelationship::get_DestID),
               ask(*relationship, &ICatalogRelationship::get_OriginID));
    const auto items = readVisibleItems(catalog(), tree.walk(item));
    return unlessHidden(tree.nodes(item, [&](const Guid& key) {
      const auto found = items.find(key);
      return found == items.end() ? nullptr : found->second;
    }));
  });
}

HRESULT CatalogSearches::GetItemTypeTree(INode** root) noexcept {
  return produce<ICatalogSearch>(root, [&] {
    Ref<ICatalogItemType> rootType;
    check(GetItemTypeByName(BString(u"Item"), rootType.out()));
    const Guid rootId = ask(*rootType, &ICatalogItemType::get_UUID);
    if (auto cached = catalog().cache.BuildItemTypeNode(rootId)) return *cached;
    ParentIndex tree;
    std::unordered_map<Guid, Ref<IUnknown>> types;
    for (const auto& type : catalog().itemTypes.select(*catalog().workspace(), {})) {
      const Guid id = ask(*type, &ICatalogItemType::get_UUID);
      tree.add(id, ask(*type, &ICatalogItemType::get_ParentTypeID));
      types.emplace(id, type);
    }
    return tree.nodes(rootId, [&](const Guid& key) { return types[key]; });
  });
}

}  // namespace vorn::catalog

#include "catalog/dataset/edits.h"

#include <algorithm>
#include <optional>
#include <span>
#include <unordered_set>

#include <vorn/data_elements.h>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/values/new_values.h"
#include "core/sql/sql.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

constexpr size_t kItemsPerStatement = 1000;

bool isReplicatedDataset(const Guid& type) noexcept {
  return type == kReplicaDatasetItemType || type == kSyncDatasetItemType;
}

// Datasets of the same name in one replica are told apart by this id.
std::optional<int32_t> replicatedDatasetOf(ICatalogItem& item) {
  Ref<IUnknown> element;
  const HRESULT result = item.get_DataElement(element.out());
  if (result == error::ItemHasNoDefinition || result == error::XmlNotParsed) return std::nullopt;
  check(result);
  const auto dataset = query<IReplicaDatasetElement>(element);
  return dataset ? std::optional(ask(*dataset, &IReplicaDatasetElement::get_DatasetID)) : std::nullopt;
}
bool describeSameDataset(ICatalogItem& item, ICatalogItem& other) {
  const auto dataset = replicatedDatasetOf(item);
  return dataset && dataset == replicatedDatasetOf(other);
}

std::u16string pathIn(std::u16string_view container, std::u16string_view name) {
  std::u16string path(container);
  if (!path.ends_with(u'\\')) path += u'\\';
  return path += name;
}

}  // namespace

// --- Adding ----------------------------------------------------------------------------------------

// Returns the type of the relationship from a container to an item in it.
Guid CatalogEdits::containmentType(IWorkspace& workspace, const Guid& containerType, Guid itemType) {
  std::vector<Guid> tried;  // a damaged type may be its own ancestor
  while (itemType != Guid{} && std::ranges::find(tried, itemType) == tried.end()) {
    const auto cached = catalog().cache.FindContainmentType(containerType, itemType);
    const auto found = cached ? *cached
                              : catalog().relationshipTypes.first(
                                    workspace, equals(u"OriginItemTypeID", containerType) + u" AND " +
                                                   equals(u"DestItemTypeID", itemType) + u" AND IsContainment = 1");
    if (found) return ask(*found, &ICatalogRelationshipType::get_UUID);
    tried.push_back(itemType);
    Ref<ICatalogItemType> type;
    check(catalog().GetItemType(itemType, type.out()));
    itemType = ask(*type, &ICatalogItemType::get_ParentTypeID);
  }
  throw Failure(error::ItemNotFound, u"The container cannot hold items of this type.");
}

// `place` is the item's relationship to its container; null if it has none.
void CatalogEdits::requireNoNamesake(IWorkspace& workspace, ICatalogItem& item, ICatalogRelationship* place) {
  const BString name = ask(item, &ICatalogItem::get_Name);
  Guid type = ask(item, &ICatalogItem::get_Type);
  std::u16string isNamesake = isNamed(name.view());
  if (place) {
    isNamesake += u" AND " + isRelatedTo(catalog(), ask(*place, &ICatalogRelationship::get_OriginID), vornFromOrigin,
                                         ask(*place, &ICatalogRelationship::get_Type));
  } else {
    if (name.empty()) return;
    if (type == kRangeDomainItemType || type == kCodedValueDomainItemType) type = kDomainItemType;
  }
  for (const auto& namesake : catalog().items.select(workspace, isNamesake + u" AND " + isOfType(catalog(), type)))
    if (!place || !isReplicatedDataset(type) || describeSameDataset(item, *namesake))
      throw Failure(error::ItemPathExists, name.str());
}

Ref<ICatalogItem> CatalogEdits::add(ICatalogItem& source, const Guid& container, Keeping kept) {
  CatalogChange change(catalog());
  IWorkspace& workspace = change.workspace();
  ask(source, &ICatalogItem::get_Documentation);  // read it now, because the copy gets another UUID
  const auto original = queryOrThrow<ICatalogItemImpl>(&source);
  const Ref<ICatalogItem> item = ask(*original, &ICatalogItemImpl::Clone);

  Ref<ICatalogRelationship> relationship;
  if (container != kNoContainer) {
    Ref<ICatalogItem> holder;
    check(container == Guid{} ? catalog().GetRootFolder(holder.out()) : catalog().GetItem(container, holder.out()));
    const BString path = ask(*holder, &ICatalogItem::get_Path), name = ask(*item, &ICatalogItem::get_Name);
    check(item->put_Path(BString(pathIn(path.view(), name.view()))));
    relationship = newRelationship(
        {.type = containmentType(workspace, ask(*holder, &ICatalogItem::get_Type), ask(*item, &ICatalogItem::get_Type)),
         .origin = ask(*holder, &ICatalogItem::get_UUID),
         .isVisible = ask(*item, &ICatalogItem::get_Visible) != VARIANT_FALSE});
  }
  requireNoNamesake(workspace, *item, relationship.get());

  StoredIds ids;
  if (kept == Keeping::BothIds) ids.objectId = ask(source, &ICatalogItem::get_ObjectID);
  if (kept != Keeping::Nothing) ids.uuid = ask(source, &ICatalogItem::get_UUID);
  ids = catalog().items.insert(workspace, *item, ids);
  if (relationship) {
    check(relationship->put_DestID(ids.uuid));
    catalog().relationships.insert(workspace, *relationship);
  }
  change.commit();

  catalog().tableNames.forget(ask(*item, &ICatalogItem::get_Name).view());
  catalog().cache.ReplaceItem(ids.uuid);
  if (relationship) catalog().cache.ReplaceRelationship(ask(*relationship, &ICatalogRelationship::get_UUID));
  return item;
}

HRESULT CatalogEdits::AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] { return add(*item, container, Keeping::Nothing); });
}

// Requires both ends to exist, and to have no other relationship in this direction.
void CatalogEdits::requireNewPair(IWorkspace& workspace, ICatalogRelationship& relationship) {
  const Guid origin = ask(relationship, &ICatalogRelationship::get_OriginID);
  const Guid destination = ask(relationship, &ICatalogRelationship::get_DestID);
  const auto other =
      catalog().relationships.first(workspace, equals(u"OriginID", origin) + u" AND " + equals(u"DestID", destination));
  if (other && ask(*other, &ICatalogRelationship::get_UUID) != ask(relationship, &ICatalogRelationship::get_UUID))
    throw Failure(error::ItemRelationshipExists);
  for (const Guid& end : {origin, destination}) {
    Ref<ICatalogItem> item;
    check(catalog().GetItem(end, item.out()));
  }
}

HRESULT CatalogEdits::AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept {
  if (!relationship) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] {
    const Ref<ICatalogRelationship> copy =
        ask(*queryOrThrow<ICatalogRelationshipImpl>(relationship), &ICatalogRelationshipImpl::Clone);
    CatalogChange change(catalog());
    requireNewPair(change.workspace(), *copy);
    const Guid uuid = catalog().relationships.insert(change.workspace(), *copy).uuid;
    change.commit();
    catalog().cache.ReplaceRelationship(uuid);
    return copy;
  });
}

// --- Updating --------------------------------------------------------------------------------------

HRESULT CatalogEdits::UpdateItem(ICatalogItem* item) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*item, &ICatalogItem::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The item is not stored.");
    CatalogChange change(catalog());
    if (!catalog().items.update(change.workspace(), uuid, *item)) return;
    change.commit();
    catalog().tableNames.forget(uuid);
    catalog().tableNames.forget(ask(*item, &ICatalogItem::get_Name).view());
    catalog().cache.ReplaceItem(uuid);
  });
}

HRESULT CatalogEdits::UpdateRelationship(ICatalogRelationship* relationship) noexcept {
  if (!relationship) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*relationship, &ICatalogRelationship::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The relationship is not stored.");
    CatalogChange change(catalog());
    requireNewPair(change.workspace(), *relationship);
    if (!catalog().relationships.update(change.workspace(), uuid, *relationship)) return;
    change.commit();
    catalog().cache.ReplaceRelationship(uuid);
  });
}

// --- Deleting --------------------------------------------------------------------------------------

// Returns the item and everything that it contains, directly or not. Containers may contain each other.
std::vector<Guid> CatalogEdits::withContents(IWorkspace& workspace, const Guid& item) {
  std::vector<Guid> found{item};
  std::unordered_set<Guid> known{item};
  for (size_t next = 0; next < found.size();) {
    const std::vector<Guid> containers = batchAt(found, next);
    next += containers.size();
    catalog().relationships.read(workspace, isIn(u"OriginID", containers) + isContainment, u"DestID", [&](IRow& row) {
      const Guid contained = guidIn(row, 0);
      if (known.insert(contained).second) found.push_back(contained);
    });
  }
  return found;
}

HRESULT CatalogEdits::DeleteItem(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    const std::vector<Guid> items = withContents(change.workspace(), uuid);
    for (size_t next = 0; next < items.size(); next += kItemsPerStatement) {
      const std::vector<Guid> batch = batchAt(items, next);
      catalog().items.remove(change.workspace(), isIn(u"UUID", batch));
      catalog().relationships.remove(change.workspace(), isIn(u"OriginID", batch) + u" OR " + isIn(u"DestID", batch));
    }
    change.commit();
    for (const Guid& item : items) catalog().tableNames.forget(item);
    catalog().cache.RemoveItemsByUUID(items);
  });
}

HRESULT CatalogEdits::DeleteRelationship(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    catalog().relationships.remove(change.workspace(), equals(u"UUID", uuid));
    change.commit();
    catalog().cache.RemoveRelationshipByUUID(uuid);
  });
}

}  // namespace vorn::catalog

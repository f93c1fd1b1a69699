#include "catalog/dataset/edits.h"

#include <algorithm>
#include <optional>
#include <span>
#include <unordered_set>

#include <vorn/data_elements.h>
#include <vorn/errors.h>
#include <vorn/replicas.h>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "catalog/values/new_values.h"
#include "core/workspace/catalog.h"
#include "core/workspace/catalog_path.h"
#include "core/workspace/catalog_tables.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

constexpr size_t kItemsPerStatement = 1000;

bool isReplicatedDataset(const Guid& type) noexcept {
  return type == kReplicaDatasetItemType || type == kSyncDatasetItemType;
}

// Replicas may share a name, and so may the datasets in one. They are told apart by this id.
std::optional<int32_t> replicationIdOf(ICatalogItem& item) {
  Ref<IUnknown> element;
  const HRESULT result = item.get_DataElement(element.out());
  if (result == error::ItemHasNoDefinition || result == error::XmlNotParsed) return std::nullopt;
  check(result);
  if (const auto dataset = query<IReplicaDatasetElement>(element))
    return ask(*dataset, &IReplicaDatasetElement::get_DatasetID);
  const auto replica = query<IReplicaElement>(element);
  const auto record = replica ? ask(*replica, &IReplicaElement::get_Record) : nullptr;
  return record ? std::optional(ask(*record, &IReplicaRecord::get_ReplicaID)) : std::nullopt;
}
bool haveSameReplicationId(ICatalogItem& item, ICatalogItem& other) {
  const auto id = replicationIdOf(item);
  return id && id == replicationIdOf(other);
}

std::vector<Guid> batchAt(const std::vector<Guid>& items, size_t start) {
  const auto batch = std::span(items).subspan(start, std::min(kItemsPerStatement, items.size() - start));
  return {batch.begin(), batch.end()};
}

// The item has the same relationship to the same container.
std::u16string isPlacedLike(const CatalogState& catalog, ICatalogRelationship& place) {
  const Guid container = ask(place, &ICatalogRelationship::get_OriginID);
  const Guid type = ask(place, &ICatalogRelationship::get_Type);
  return isDestination(catalog, equals(c_fnCatalogRelationshipsOriginID, container) + u" AND " +
                                    equals(c_fnCatalogRelationshipsType, type));
}

}  // namespace

// --- Adding ----------------------------------------------------------------------------------------

// Returns the type of the relationship from a container to an item in it.
Guid CatalogEdits::containmentType(const Guid& containerType, Guid itemType) {
  std::vector<Guid> tried;  // a damaged type may be its own ancestor
  while (itemType != Guid{} && std::ranges::find(tried, itemType) == tried.end()) {
    const auto cached = catalog().cache.FindContainmentType(containerType, itemType);
    const auto found = cached ? *cached
                              : catalog().relationshipTypes.first(
                                    *catalog().workspace(),
                                    equals(c_fnCatalogRelationshipTypesOriginItemTypeID, containerType) + u" AND " +
                                        equals(c_fnCatalogRelationshipTypesDestItemTypeID, itemType) + u" AND " +
                                        equals(c_fnCatalogRelationshipTypesIsContainment, 1));
    if (found) return ask(*found, &ICatalogRelationshipType::get_UUID);
    tried.push_back(itemType);
    Ref<ICatalogItemType> type;
    check(catalog().GetItemType(itemType, type.out()));
    itemType = ask(*type, &ICatalogItemType::get_ParentTypeID);
  }
  throw Failure(error::ItemNotFound, u"The container cannot hold items of this type.");
}

// `place` is the item's relationship to its container; null if it has none.
void CatalogEdits::requireNoNamesake(ICatalogItem& item, ICatalogRelationship* place) {
  const BString name = ask(item, &ICatalogItem::get_Name);
  if (!place && name.empty()) return;
  const auto workspace = catalog().workspace();
  std::u16string isNamesake = isNamed(name.view());
  if (!catalog().items.first(*workspace, isNamesake)) return;  // a faster search, which usually finds nothing

  Guid type = ask(item, &ICatalogItem::get_Type);
  if (place)
    isNamesake += u" AND " + isPlacedLike(catalog(), *place);
  else if (type == kRangeDomainItemType || type == kCodedValueDomainItemType)
    type = kDomainItemType;
  const bool mayShareName = place ? isReplicatedDataset(type) : type == kReplicaItemType;
  for (const auto& namesake : catalog().items.select(*workspace, isNamesake + u" AND " + isOfType(catalog(), type)))
    if (!mayShareName || haveSameReplicationId(item, *namesake)) throw Failure(error::ItemPathExists, name.str());
}

// Returns the relationship that places the item into a container, and sets the item's path.
Ref<ICatalogRelationship> CatalogEdits::placeIn(const Guid& container, ICatalogItem& item) {
  const Ref<ICatalogItem> holder = container == Guid{} ? catalog().rootFolder() : catalog().findItem(container);
  if (!holder) throw Failure(error::ItemNotFound, u"The container does not exist.");
  const BString path = ask(*holder, &ICatalogItem::get_Path), name = ask(item, &ICatalogItem::get_Name);
  check(item.put_Path(
      BString(MerivalUtil::MakePath(path.empty() ? GdbCatalogUtil::GetRootFolderPath() : path.view(), name.view()))));
  return newRelationship(
      {.type = containmentType(ask(*holder, &ICatalogItem::get_Type), ask(item, &ICatalogItem::get_Type)),
       .origin = ask(*holder, &ICatalogItem::get_UUID),
       .isVisible = ask(item, &ICatalogItem::get_Visible) != VARIANT_FALSE});
}

Ref<ICatalogItem> CatalogEdits::add(ICatalogItem& source, const Guid& container, Keeping kept) {
  CatalogChange change(catalog());
  const auto original = queryOrThrow<ICatalogItemImpl>(&source, E_INVALIDARG);
  ask(source, &ICatalogItem::get_Documentation);  // read it now: the source gets another UUID below
  const Ref<ICatalogItem> item = ask(*original, &ICatalogItemImpl::Clone);
  const Ref<ICatalogRelationship> place = container == kNoContainer ? nullptr : placeIn(container, *item);
  requireNoNamesake(*item, place.get());

  StoredIds ids;
  if (kept == Keeping::BothIds) ids.objectId = ask(source, &ICatalogItem::get_ObjectID);
  if (kept != Keeping::Nothing) ids.uuid = ask(source, &ICatalogItem::get_UUID);
  ids = catalog().items.insert(change.workspace(), *item, ids);
  if (place) {
    check(place->put_DestID(ids.uuid));
    catalog().relationships.insert(change.workspace(), *place);
  }
  const BString name = ask(*item, &ICatalogItem::get_Name);
  check(source.put_Path(ask(*item, &ICatalogItem::get_Path)));
  change.commit();

  catalog().tableNames.forget(name.view());
  catalog().cache.ReplaceItem(ids.uuid);
  if (place) catalog().cache.ReplaceRelationship(ask(*place, &ICatalogRelationship::get_UUID));
  check(original->put_UUID(ids.uuid));
  check(original->put_ObjectID(ids.objectId));
  return item;
}

HRESULT CatalogEdits::AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] { return add(*item, container, Keeping::Nothing); });
}

// Requires both ends to exist, and to have no other relationship in this direction.
void CatalogEdits::requireNewPair(ICatalogRelationship& relationship, const Guid& uuid) {
  const Guid origin = ask(relationship, &ICatalogRelationship::get_OriginID);
  const Guid destination = ask(relationship, &ICatalogRelationship::get_DestID);
  const auto other = catalog().relationships.first(*catalog().workspace(),
                                                   equals(c_fnCatalogRelationshipsOriginID, origin) + u" AND " +
                                                       equals(c_fnCatalogRelationshipsDestID, destination));
  if (other && ask(*other, &ICatalogRelationship::get_UUID) != uuid) throw Failure(error::ItemRelationshipExists);
  for (const Guid& end : {origin, destination})
    if (!catalog().findItem(end)) throw Failure(error::ItemNotFound, u"An end of the relationship does not exist.");
}

HRESULT CatalogEdits::AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept {
  if (!relationship) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] {
    const auto details = queryOrThrow<ICatalogRelationshipImpl>(relationship, E_INVALIDARG);
    CatalogChange change(catalog());
    requireNewPair(*relationship, {});
    const Guid uuid = catalog().relationships.insert(change.workspace(), *relationship).uuid;
    auto stored = ask(*details, &ICatalogRelationshipImpl::Clone);
    change.commit();
    catalog().cache.ReplaceRelationship(uuid);
    return stored;
  });
}

// --- Updating --------------------------------------------------------------------------------------

HRESULT CatalogEdits::UpdateItem(ICatalogItem* item) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*item, &ICatalogItem::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The item is not stored.");
    CatalogChange change(catalog());
    const bool exists = catalog().items.update(change.workspace(), uuid, *item);
    const BString name = ask(*item, &ICatalogItem::get_Name);
    change.commit();
    if (!exists) return;
    catalog().tableNames.forget(uuid);
    catalog().tableNames.forget(name.view());
    catalog().cache.ReplaceItem(uuid);
  });
}

HRESULT CatalogEdits::UpdateRelationship(ICatalogRelationship* relationship) noexcept {
  if (!relationship) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*relationship, &ICatalogRelationship::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The relationship is not stored.");
    CatalogChange change(catalog());
    requireNewPair(*relationship, uuid);
    const bool exists = catalog().relationships.update(change.workspace(), uuid, *relationship);
    change.commit();
    if (exists) catalog().cache.ReplaceRelationship(uuid);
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
    catalog().items.read(workspace, isContainedIn(catalog(), containers), c_fnCatalogItemsUUID, [&](IRow& row) {
      const auto contained = query<ICatalogItem>(catalog().items.valueOf(workspace, row));
      if (const Guid uuid = ask(*contained, &ICatalogItem::get_UUID); known.insert(uuid).second) found.push_back(uuid);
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
      catalog().items.remove(change.workspace(), isIn(c_fnCatalogItemsUUID, batch));
      catalog().relationships.remove(change.workspace(), isIn(c_fnCatalogRelationshipsOriginID, batch) + u" OR " +
                                                             isIn(c_fnCatalogRelationshipsDestID, batch));
    }
    change.commit();
    for (const Guid& item : items) catalog().tableNames.forget(item);
    catalog().cache.RemoveItemsByUUID(items);
  });
}

HRESULT CatalogEdits::DeleteRelationship(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    catalog().relationships.remove(change.workspace(), equals(c_fnCatalogRelationshipsUUID, uuid));
    change.commit();
    catalog().cache.RemoveRelationshipByUUID(uuid);
  });
}

}  // namespace vorn::catalog

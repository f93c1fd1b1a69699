#include "catalog/dataset/edits.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include <vorn/data_elements.h>
#include <vorn/errors.h>
#include <vorn/replicas.h>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "catalog/values/item_columns.h"
#include "catalog/values/new_values.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_path.h"
#include "core/catalog/catalog_tables.h"
#include "core/errors.h"
#include "framework/text/text.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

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

std::u16string pathIn(const BString& container, const BString& name) {
  return MerivalUtil::MakePath(container.empty() ? GdbCatalogUtil::GetRootFolderPath() : container.view(), name.view());
}

// A search by path must find the item. Replicated datasets are not below the root folder.
void requirePathName(ICatalogItem& item) {
  const BString name = ask(item, &ICatalogItem::get_Name);
  if (isReplicatedDataset(ask(item, &ICatalogItem::get_Type))) return;
  if (name.empty()) throw Failure(error::InvalidName, u"The item has no name.");
  if (name.view().find(u'\\') != std::u16string_view::npos)
    throw Failure(error::InvalidName, u"The name of an item must not contain a backslash: " + name.str());
}

uint32_t changedColumnsOf(ICatalogItem& item) {
  const auto columns = query<ICatalogItemColumns>(&item);
  return columns ? ask(*columns, &ICatalogItemColumns::get_ChangedColumns) : ~0u;
}

// An item that was renamed without its physical name gets the one that it would have got with it.
void completePhysicalName(ICatalogItem& item, ICatalogItem& stored) {
  const uint32_t changed = changedColumnsOf(item);
  if (!(changed & NameColumn) || (changed & PhysicalNameColumn)) return;
  check(stored.put_Name(ask(item, &ICatalogItem::get_Name)));
  check(item.put_PhysicalName(ask(stored, &ICatalogItem::get_PhysicalName)));
}

// Gives the item a path. Its definition repeats the path and the name: this path is `former` or the item's present one.
// The definition of a link has those of another dataset. Returns the definition if it has been changed.
Ref<IDataElement> setPath(ICatalogItem& item, std::u16string_view former, std::u16string_view path) {
  const BString present = ask(item, &ICatalogItem::get_Path);
  check(item.put_Path(BString(path)));
  Ref<IUnknown> definition;
  if (!hasValue(item.get_DataElement(definition.out()))) {
    check(SetErrorInfo(0, nullptr));
    return nullptr;
  }
  const auto element = query<IDataElement>(definition);
  const BString described = element ? ask(*element, &IDataElement::get_CatalogPath) : BString();
  const FoldCaseEqual isSame;
  if (described.empty() || !(isSame(described.view(), former) || isSame(described.view(), present.view())))
    return nullptr;
  check(element->put_Name(ask(item, &ICatalogItem::get_Name)));
  check(element->put_CatalogPath(BString(path)));
  return element;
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
Guid CatalogEdits::containmentType(const Guid& containerType, const Guid& itemType) {
  auto found = catalog().cache.FindContainmentType(containerType, itemType);
  if (!found) {
    const auto workspace = catalog().workspace();
    found = CachedRelationshipTypes(catalog().relationshipTypes.select(*workspace, {}))
                .findContainment(CachedItemTypes(catalog().itemTypes.select(*workspace, {})), containerType, itemType);
  }
  if (!*found) throw Failure(error::ItemNotFound, u"The container cannot hold items of this type.");
  return ask(**found, &ICatalogRelationshipType::get_UUID);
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
  requirePathName(item);
  check(item.put_Path(BString(pathIn(ask(*holder, &ICatalogItem::get_Path), ask(item, &ICatalogItem::get_Name)))));
  return newRelationship(
      {.type = containmentType(ask(*holder, &ICatalogItem::get_Type), ask(item, &ICatalogItem::get_Type)),
       .origin = ask(*holder, &ICatalogItem::get_UUID),
       .isVisible = ask(item, &ICatalogItem::get_Visible) != VARIANT_FALSE});
}

Ref<ICatalogItem> CatalogEdits::add(ICatalogItem& source, const Guid& container, Keeping kept) {
  CatalogChange change(catalog());
  const auto original = queryOrThrow<ICatalogItemImpl>(&source, E_INVALIDARG);
  const Ref<ICatalogItem> item = ask(*original, &ICatalogItemImpl::Clone);
  if (const auto columns = query<ICatalogItemColumns>(item)) check(columns->ReadLateColumns());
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
  check(source.put_PhysicalName(ask(*item, &ICatalogItem::get_PhysicalName)));
  const StoredRow::Origin& origin = catalog().items.origin(change.workspace());
  change.commit();

  catalog().tableNames.forget(name.view());
  catalog().cache.ReplaceItem(ids.uuid);
  if (place) catalog().cache.ReplaceRelationship(ask(*place, &ICatalogRelationship::get_UUID));
  check(original->put_UUID(ids.uuid));
  check(original->put_ObjectID(ids.objectId));
  // The item is added by now, so a failure does not matter.
  if (const auto columns = query<ICatalogItemColumns>(&source))
    static_cast<void>(columns->StandForCopy(item.get(), origin.workspace.get(), origin.catalog));
  return item;
}

HRESULT CatalogEdits::AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return produce<ICatalogSearch>(added, [&] {
    Ref<ICatalogItem> copy = add(*item, container, Keeping::Nothing);
    // Unlike the copy, an item that is read from the catalog gets its documentation at first use. The copy is added by
    // now, so a failure does not matter.
    static_cast<void>(guard([&] {
      if (const auto stored = catalog().findItem(ask(*copy, &ICatalogItem::get_UUID))) copy = stored;
    }));
    return copy;
  });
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
    const std::vector<Guid> moved = updatePathsAfter(change.workspace(), nullptr, relationship);
    change.commit();
    catalog().cache.ReplaceRelationship(uuid);
    for (const Guid& item : moved) catalog().cache.ReplaceItem(item);
    return stored;
  });
}

// --- Paths -----------------------------------------------------------------------------------------

// Returns the path that the item has through one of its containers, if possible the present one. Returns nothing if it
// has no container.
std::optional<std::u16string> CatalogEdits::pathOf(IWorkspace& workspace, ICatalogItem& item) {
  const BString present = ask(item, &ICatalogItem::get_Path), name = ask(item, &ICatalogItem::get_Name);
  std::vector<std::u16string> paths;
  catalog().items.read(workspace, isContainerOf(catalog(), ask(item, &ICatalogItem::get_UUID)), c_fnCatalogItemsPath,
                       [&](IRow& row) {
                         const auto container = catalog().items.valueOf(workspace, row);
                         paths.push_back(pathIn(ask(*container, &ICatalogItem::get_Path), name));
                       });
  if (paths.empty()) return std::nullopt;
  return std::ranges::count(paths, present.view()) ? present.str() : paths.front();
}

// Calls `use` for each containment that has one of the items in the column `end`. `use` may append to `items`: the
// containments of the new items follow.
void CatalogEdits::forEachContainment(IWorkspace& workspace, const char16_t* end, const std::vector<Guid>& items,
                                      const std::function<void(const Guid& container, const Guid& content)>& use) {
  for (size_t next = 0; next < items.size();) {
    const std::vector<Guid> batch = batchAt(items, next);
    next += batch.size();
    catalog().relationships.read(
        workspace, isIn(end, batch) + u" AND " + isContainment(catalog()), u"OriginID,DestID", [&](IRow& row) {
          const auto link = catalog().relationships.valueOf(workspace, row);
          use(ask(*link, &ICatalogRelationship::get_OriginID), ask(*link, &ICatalogRelationship::get_DestID));
        });
  }
}

// Returns the items and everything in them, directly or not. Containers come before their contents, unless another
// program has made them contain each other.
std::vector<Guid> CatalogEdits::withContents(IWorkspace& workspace, const std::vector<Guid>& items) {
  std::vector<Guid> found, ordered;
  std::unordered_map<Guid, std::vector<Guid>> contents;
  std::unordered_map<Guid, size_t> missing;  // the number of an item's containers that are not in `ordered` yet
  const auto add = [&](const Guid& item) {
    if (missing.emplace(item, 0).second) found.push_back(item);
  };
  std::ranges::for_each(items, add);
  forEachContainment(workspace, c_fnCatalogRelationshipsOriginID, found,
                     [&](const Guid& container, const Guid& content) {
                       add(content);
                       contents[container].push_back(content);
                       ++missing[content];
                     });

  std::ranges::copy_if(found, std::back_inserter(ordered), [&](const Guid& item) { return missing[item] == 0; });
  for (size_t next = 0; next < ordered.size(); ++next)
    for (const Guid& content : contents[ordered[next]])
      if (--missing[content] == 0) ordered.push_back(content);
  std::ranges::copy_if(found, std::back_inserter(ordered), [&](const Guid& item) { return missing[item] != 0; });
  return ordered;
}

void CatalogEdits::requireNotInItself(IWorkspace& workspace, const Guid& item) {
  std::vector<Guid> containers{item};
  std::unordered_set<Guid> known;
  forEachContainment(workspace, c_fnCatalogRelationshipsDestID, containers, [&](const Guid& container, const Guid&) {
    if (container == item) throw Failure(E_INVALIDARG, u"An item cannot be in itself or in an item that it contains.");
    if (known.insert(container).second) containers.push_back(container);
  });
}

// Call this when items have been renamed or have got other containers. Updates their paths and those of everything in
// them, and returns the changed items. `former` is the path of the only item before a client replaced it.
std::vector<Guid> CatalogEdits::updatePaths(IWorkspace& workspace, const std::vector<Guid>& items,
                                            const BString* former) {
  std::vector<Guid> changed;
  bool areMoved = false;
  const auto update = [&](const Guid& uuid, bool isGiven) {
    const auto item = catalog().items.first(workspace, equals(c_fnCatalogItemsUUID, uuid));
    if (!item) return;
    const BString present = ask(*item, &ICatalogItem::get_Path), previous = isGiven && former ? *former : present;
    const std::optional<std::u16string> placed = pathOf(workspace, *item);
    const std::u16string path = placed.value_or(present.str());
    if (path == previous.view() && path == present.view()) return;
    if (isGiven && placed) requirePathName(*item);
    areMoved |= path != previous.view();
    if (const auto definition = setPath(*item, previous.view(), path))
      check(item->putref_DataElement(definition.get()));
    catalog().items.update(workspace, uuid, *item);
    changed.push_back(uuid);
  };
  for (const Guid& uuid : items) update(uuid, true);
  if (areMoved)
    for (const Guid& uuid : withContents(workspace, items)) update(uuid, false);
  return changed;
}

// The same for a relationship that was added, changed or deleted. `previous` or `present` may be null.
std::vector<Guid> CatalogEdits::updatePathsAfter(IWorkspace& workspace, ICatalogRelationship* previous,
                                                 ICatalogRelationship* present) {
  std::vector<Guid> items;
  for (ICatalogRelationship* relationship : {previous, present}) {
    if (!relationship) continue;
    Ref<ICatalogRelationshipType> type;
    // The type may have been deleted.
    checkExcept<error::ItemNotFound>(
        catalog().GetRelationshipType(ask(*relationship, &ICatalogRelationship::get_Type), type.out()));
    if (!type || !ask(*type, &ICatalogRelationshipType::get_IsContainment)) continue;
    items.push_back(ask(*relationship, &ICatalogRelationship::get_DestID));
    if (relationship == present) requireNotInItself(workspace, items.back());
  }
  return updatePaths(workspace, items);
}

// --- Updating --------------------------------------------------------------------------------------

namespace {

// Whether a transaction, an edit session or a change of several steps is open.
bool canRollBack(IWorkspace& workspace) {
  const auto transactions = query<ITransactions>(&workspace);
  return isChanging(&workspace) || (transactions && ask(*transactions, &ITransactions::get_InTransaction));
}

}  // namespace

HRESULT CatalogEdits::UpdateItem(ICatalogItem* item) noexcept {
  if (!item) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*item, &ICatalogItem::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The item is not stored.");
    CatalogChange change(catalog());
    const std::u16string isItem = equals(c_fnCatalogItemsUUID, uuid);
    const auto stored = catalog().items.first(change.workspace(), isItem);
    if (!stored) return change.commit();
    const BString former = ask(*stored, &ICatalogItem::get_Path);
    completePhysicalName(*item, *stored);
    catalog().items.update(change.workspace(), uuid, *item);
    const std::vector<Guid> moved = updatePaths(change.workspace(), {uuid}, &former);
    if (!moved.empty()) {
      const BString path = ask(*catalog().items.first(change.workspace(), isItem), &ICatalogItem::get_Path);
      const auto definition = setPath(*item, former.view(), path.view());
      if (definition && changedColumnsOf(*item) & DefinitionColumn) check(item->putref_DataElement(definition.get()));
    }
    const BString name = ask(*item, &ICatalogItem::get_Name);
    change.commit();
    // Setting the UUID marks all columns as unchanged. They stay changed if this update may still be rolled back, so
    // that the next one writes them again.
    if (const auto own = query<ICatalogItemImpl>(item); own && !canRollBack(change.workspace()))
      static_cast<void>(own->put_UUID(uuid));
    catalog().tableNames.forget(uuid);
    catalog().tableNames.forget(name.view());
    catalog().cache.ReplaceItem(uuid);
    for (const Guid& other : moved) catalog().cache.ReplaceItem(other);
  });
}

HRESULT CatalogEdits::UpdateRelationship(ICatalogRelationship* relationship) noexcept {
  if (!relationship) return refuse<ICatalogSearch>(E_INVALIDARG);
  return attempt<ICatalogSearch>([&] {
    const Guid uuid = ask(*relationship, &ICatalogRelationship::get_UUID);
    if (uuid == Guid{}) throw Failure(E_FAIL, u"The relationship is not stored.");
    CatalogChange change(catalog());
    requireNewPair(*relationship, uuid);
    const auto previous = catalog().relationships.first(change.workspace(), equals(c_fnCatalogRelationshipsUUID, uuid));
    if (!previous) return change.commit();
    catalog().relationships.update(change.workspace(), uuid, *relationship);
    const std::vector<Guid> moved = updatePathsAfter(change.workspace(), previous.get(), relationship);
    change.commit();
    catalog().cache.ReplaceRelationship(uuid);
    for (const Guid& item : moved) catalog().cache.ReplaceItem(item);
  });
}

// --- Deleting --------------------------------------------------------------------------------------

HRESULT CatalogEdits::DeleteItem(const Guid& uuid) noexcept {
  return attempt<ICatalogSearch>([&] {
    CatalogChange change(catalog());
    const std::vector<Guid> items = withContents(change.workspace(), {uuid});
    const auto ofWorkspace =
        catalog().items.first(change.workspace(), equals(c_fnCatalogItemsType, kWorkspaceItemType));
    for (const Ref<ICatalogItem>& needed : {catalog().rootFolder(), ofWorkspace})
      if (needed && std::ranges::count(items, ask(*needed, &ICatalogItem::get_UUID)))
        throw Failure(E_INVALIDARG, u"The root folder and the item of the workspace itself cannot be deleted.");
    for (size_t next = 0; next < items.size();) {
      const std::vector<Guid> batch = batchAt(items, next);
      next += batch.size();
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
    const std::u16string isSought = equals(c_fnCatalogRelationshipsUUID, uuid);
    const auto previous = catalog().relationships.first(change.workspace(), isSought);
    if (!previous) return change.commit();
    catalog().relationships.remove(change.workspace(), isSought);
    const std::vector<Guid> moved = updatePathsAfter(change.workspace(), previous.get(), nullptr);
    change.commit();
    catalog().cache.RemoveRelationshipByUUID(uuid);
    for (const Guid& item : moved) catalog().cache.ReplaceItem(item);
  });
}

}  // namespace vorn::catalog

// The queries of CatalogInternals.
#include <algorithm>
#include <optional>

#include <vorn/collections.h>
#include <vorn/errors.h>
#include <vorn/streams.h>
#include <vorn/table_naming.h>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/dataset/conditions.h"
#include "catalog/dataset/list_searches.h"
#include "catalog/tables/table_forms.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "core/schema/required_fields.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/workspaces.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn::catalog {
namespace {

constexpr size_t kMostIdsInList = 40;

// Calls `use` for the first matching item, and reads only this column. Returns false if there is none.
bool readFirst(CatalogState& catalog, std::u16string_view where, const char16_t* column,
               const std::function<void(IRow&)>& use) {
  const Ref<IQueryFilter> filter = newFilter(column, where);
  check(queryOrThrow<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(0, 1));
  bool isFound = false;
  catalog.items.read(*catalog.workspace(), filter.get(), [&](IRow& row) {
    isFound = true;
    use(row);
  });
  return isFound;
}

// Returns the first matching item, with only these columns. Null if there is none.
Ref<ICatalogItem> firstItem(CatalogState& catalog, std::u16string_view where, const char16_t* columns) {
  Ref<ICatalogItem> item;
  readFirst(catalog, where, columns, [&](IRow& row) { item = catalog.items.valueOf(*catalog.workspace(), row); });
  return item;
}

Ref<ICatalogItem> namedItem(CatalogState& catalog, const Guid& type, std::u16string_view name,
                            const char16_t* columns) {
  if (const auto recorded = catalog.itemOfDataset(type, name)) {
    if (auto cached = catalog.cache.FindItem(*recorded)) return *cached;
    return firstItem(catalog, equals(c_fnCatalogItemsUUID, *recorded), columns);
  }
  if (auto cached = catalog.cache.FindItemByName(type, name)) return *cached;
  return firstItem(catalog, isNamed(name) + u" AND " + isOfType(catalog, type), columns);
}

// Personal databases cannot join tables while these are being edited.
bool joinsInMemory(CatalogState& catalog) {
  const Ref<IWorkspace> workspace = catalog.workspace();
  const auto state = query<IWorkspaceEditState>(workspace);
  return state && ask(*state, &IWorkspaceEditState::get_IsBeingEdited) &&
         MerivalUtil::factoryClassOf(workspace.get()) == CLSID_PersonalWorkspaceFactory &&
         MerivalUtil::isBeingEdited(catalog.items.open(*workspace).get());
}

std::vector<int64_t> idsOfVisibleItems(CatalogState& catalog, std::u16string where) {
  std::vector<int64_t> ids;
  catalog.items.read(*catalog.workspace(), where.append(u" AND ").append(kIsVisible), c_fnCatalogItemsObjectID,
                     [&](IRow& row) { ids.push_back(selections::objectIdOf(row)); });
  return ids;
}

std::vector<int64_t> idsOf(const CatalogCache::Items& items) {
  std::vector<int64_t> ids;
  for (const auto& item : items) ids.push_back(ask(*item, &ICatalogItem::get_ObjectID));
  return ids;
}

void addIds(ILongArray& array, const std::vector<int64_t>& ids) {
  for (const int64_t id : ids) check(array.Add(shortId(id)));
}

// The same as a query with isRelatedTo.
std::vector<int64_t> joinInMemory(CatalogState& catalog, const Guid& item, vornRelationshipDirection direction,
                                  const Guid& relationshipType, const std::u16string& itemCondition) {
  if (direction == vornFromEitherEnd)
    throw Failure(E_NOTIMPL, u"While the database is being edited, relationships are followed in one direction.");
  const bool isForward = direction == vornFromOrigin;
  std::vector<Guid> related;
  for (const auto& relationship : catalog.relationships.select(
           *catalog.workspace(),
           equals(isForward ? c_fnCatalogRelationshipsOriginID : c_fnCatalogRelationshipsDestID, item) + u" AND " +
               equals(c_fnCatalogRelationshipsType, relationshipType)))
    related.push_back(
        ask(*relationship, isForward ? &ICatalogRelationship::get_DestID : &ICatalogRelationship::get_OriginID));
  std::vector<int64_t> ids;
  for (size_t next = 0; next < related.size(); next += kMostIdsInList) {
    const std::u16string isRelated = isIn(c_fnCatalogItemsUUID, batchAt(related, next, kMostIdsInList));
    const auto found = idsOfVisibleItems(catalog, isRelated + u" AND " + itemCondition);
    ids.insert(ids.end(), found.begin(), found.end());
  }
  std::ranges::sort(ids);
  return ids;
}

// Remembers a table that was looked up.
void remember(TableNames& tables, std::u16string_view name, const Guid& uuid) {
  tables.uuids.insert_or_assign(std::u16string(name), uuid);
  tables.names.insert_or_assign(uuid, std::u16string(name));
}

// Tables, and the relationship classes that have one.
std::u16string canHaveContingentValues(CatalogState& catalog, std::u16string_view name) {
  if (const auto recorded = catalog.itemOfDataset(kAbstractTableItemType, name))
    return equals(c_fnCatalogItemsUUID, *recorded);
  return isNamed(name) + u" AND (" + isOfType(catalog, kAbstractTableItemType) + u" OR " +
         equals(c_fnCatalogItemsType, kRelationshipClassItemType) + u" AND " +
         equals(c_fnCatalogItemsDatasetSubtype2, 1) + u")";
}

int32_t fieldIndex(ITable& table, const char16_t* name) {
  int32_t index = -1;
  check(table.FindField(BString(name), &index));
  return index;
}

}  // namespace

// --- The searches of ICatalogSearch, with hidden items ----------------------------------------------

HRESULT CatalogInternals::GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction,
                                                const Guid& relationshipType, const Guid& itemType,
                                                IResultPortionInfo* portion,
                                                ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogDatasetImpl>(items, [&] {
    return relatedItems(catalog(), item, direction, relationshipType, itemType,
                        {.portion = portion, .withHidden = true});
  });
}

HRESULT CatalogInternals::SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                                      ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogDatasetImpl>(
      items, [&] { return matchingItems(catalog(), filter, {.portion = portion, .withHidden = true}); });
}

HRESULT CatalogInternals::GetChildItems(const Guid& container, IResultPortionInfo* portion,
                                        ICatalogItemsResultPortion** items) noexcept {
  return GetChildItemsWithFields(container, nullptr, VARIANT_FALSE, portion, items);
}

HRESULT CatalogInternals::GetChildItemsWithFields(const Guid& container, BSTR fields, VARIANT_BOOL visibleOnly,
                                                  IResultPortionInfo* portion,
                                                  ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogDatasetImpl>(items, [&] {
    return childItems(catalog(), container,
                      {.portion = portion, .withHidden = visibleOnly == VARIANT_FALSE, .fields = view(fields)});
  });
}

HRESULT CatalogInternals::GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                                         ICatalogItemsResultPortion** items) noexcept {
  return produce<ICatalogDatasetImpl>(
      items, [&] { return itemsOfType(catalog(), type, {.portion = portion, .withHidden = true}); });
}

HRESULT CatalogInternals::GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction,
                                                 IResultPortionInfo* portion,
                                                 ICatalogRelationshipsResultPortion** relationships) noexcept {
  return produce<ICatalogDatasetImpl>(relationships, [&] {
    return relationshipsOfItem(catalog(), item, direction, {.portion = portion, .withHidden = true});
  });
}

// --- Related items and ids --------------------------------------------------------------------------

HRESULT CatalogInternals::GetRelatedItemByName(const Guid& origin, const Guid& relationshipType, const Guid& itemType,
                                               BSTR name, ICatalogItem** item) noexcept {
  return produce<ICatalogDatasetImpl>(item, [&] {
    auto cached = catalog().cache.FindRelatedItemByName(origin, relationshipType, itemType, view(name));
    const Ref<ICatalogItem> found =
        cached ? *cached
               : catalog().items.first(*catalog().workspace(),
                                       isRelatedTo(catalog(), origin, vornFromOrigin, relationshipType) + u" AND " +
                                           isNamed(view(name)) + u" AND " + isOfType(catalog(), itemType));
    return found ? found : throw Failure(error::ItemNotFound);
  });
}

HRESULT CatalogInternals::GetRelatedObjectIDs(const Guid& item, vornRelationshipDirection direction,
                                              const Guid& relationshipType, const Guid& itemType,
                                              ILongArray** ids) noexcept {
  RETURN_IF_FAILED(clearOut(ids));
  return attempt<ICatalogDatasetImpl>([&] {
    const auto found = createOrThrow<ILongArray>(CLSID_LongArray);
    check(answer(ids, found));
    if (const auto cached = catalog().cache.GetRelatedItems(item, direction, relationshipType, itemType, true))
      return addIds(*found, idsOf(*cached));
    const std::u16string ofType = isOfType(catalog(), itemType);
    addIds(*found, joinsInMemory(catalog())
                       ? joinInMemory(catalog(), item, direction, relationshipType, ofType)
                       : idsOfVisibleItems(
                             catalog(), isRelatedTo(catalog(), item, direction, relationshipType) + u" AND " + ofType));
  });
}

HRESULT CatalogInternals::GetVisibleObjectIDsOfType(const Guid& type, ILongArray** ids) noexcept {
  return produce<ICatalogDatasetImpl>(ids, [&] {
    const auto found = createOrThrow<ILongArray>(CLSID_LongArray);
    const auto cached = catalog().cache.GetItemsOfType(type, true);
    addIds(*found, cached ? idsOf(*cached) : idsOfVisibleItems(catalog(), isOfType(catalog(), type)));
    return found;
  });
}

HRESULT CatalogInternals::GetRelatedOriginName(BSTR name, const Guid& itemType, const Guid& relationshipType,
                                               BSTR* origin) noexcept {
  return produce<ICatalogDatasetImpl>(origin, [&]() -> std::optional<BString> {
    if (const auto item = catalog().cache.FindItemByName(itemType, view(name))) {
      if (!*item) return std::nullopt;
      const Guid uuid = ask(**item, &ICatalogItem::get_UUID);
      if (const auto origins =
              catalog().cache.GetRelatedItems(uuid, vornFromDestination, relationshipType, std::nullopt, false);
          origins && !origins->empty())
        return ask(*origins->front(), &ICatalogItem::get_Name);
    }
    const std::u16string isSought = isNamed(view(name)) + u" AND " + isOfType(catalog(), itemType);
    for (const auto& item : catalog().items.select(*catalog().workspace(), isSought)) {
      const Guid uuid = ask(*item, &ICatalogItem::get_UUID);
      if (const auto found = firstItem(catalog(), isRelatedTo(catalog(), uuid, vornFromDestination, relationshipType),
                                       c_fnCatalogItemsName))
        return ask(*found, &ICatalogItem::get_Name);
    }
    return std::nullopt;
  });
}

// --- Items by name ----------------------------------------------------------------------------------

HRESULT CatalogInternals::GetNameCondition(BSTR name, BSTR* condition) noexcept {
  return produce<ICatalogDatasetImpl>(condition, [&] { return isNamed(view(name)); });
}

HRESULT CatalogInternals::GetItemKeys(const Guid& itemType, BSTR name, int32_t* objectId, Guid* uuid,
                                      Guid* type) noexcept {
  if (view(name).empty()) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  if (objectId) *objectId = -1;
  if (uuid) *uuid = {};
  if (type) *type = {};
  return attempt<ICatalogDatasetImpl>([&] {
    const auto item = namedItem(catalog(), itemType, view(name), u"ObjectID,UUID,Type");
    if (!item) throw Failure(error::ItemNotFound);
    if (objectId) check(item->get_ObjectID(objectId));
    if (uuid) check(item->get_UUID(uuid));
    if (type) check(item->get_Type(type));
  });
}

HRESULT CatalogInternals::GetTableItemUUID(BSTR table, Guid* uuid) noexcept {
  if (view(table).empty()) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  return produce<ICatalogDatasetImpl>(uuid, [&] {
    const Ref<IWorkspace> workspace = catalog().workspace();  // forgets the names after a rollback
    BString name;
    check(queryOrThrow<IWorkspaceTableNaming>(workspace)->QualifyDatasetName(table, name.out()));
    TableNames& known = catalog().tableNames;
    if (const auto found = known.uuids.find(name.str()); found != known.uuids.end()) return found->second;
    const auto item = namedItem(catalog(), kAbstractTableItemType, name.view(), u"UUID,Name");
    if (!item) throw Failure(error::ItemNotFound, name.str());
    const Guid found = ask(*item, &ICatalogItem::get_UUID);
    remember(known, ask(*item, &ICatalogItem::get_Name).view(), found);
    return found;
  });
}

HRESULT CatalogInternals::GetTableItemName(const Guid& uuid, BSTR* table) noexcept {
  return produce<ICatalogDatasetImpl>(table, [&] {
    static_cast<void>(catalog().workspace());  // forgets the names after a rollback
    TableNames& known = catalog().tableNames;
    if (const auto found = known.names.find(uuid); found != known.names.end()) return BString(found->second);
    const auto cached = catalog().cache.FindItem(uuid);
    const auto item = cached ? *cached : firstItem(catalog(), equals(c_fnCatalogItemsUUID, uuid), u"Name,Type");
    if (!item) throw Failure(error::ItemNotFound);
    const BString name = ask(*item, &ICatalogItem::get_Name);
    // Other items have names too, but GetTableItemUUID must not find them.
    const std::vector<Guid> tableTypes = withSubtypes(catalog(), kAbstractTableItemType);
    if (std::ranges::count(tableTypes, ask(*item, &ICatalogItem::get_Type))) remember(known, name.view(), uuid);
    return name;
  });
}

// --- Extension datasets and contingent values -------------------------------------------------------

HRESULT CatalogInternals::GetExtensionDatasetTypes(ILongArray** types) noexcept {
  return produce<ICatalogDatasetImpl>(types, [&] {
    std::vector<Ref<ICatalogItem>> items;
    if (auto cached = catalog().cache.GetItemsOfType(kExtensionDatasetItemType, false)) items = std::move(*cached);
    if (items.empty()) {
      const Ref<IWorkspace> workspace = catalog().workspace();
      std::vector<Guid> itemTypes;
      for (const auto& type :
           catalog().itemTypes.select(*workspace, equals(c_fnCatalogItemTypesParentTypeID, kExtensionDatasetItemType)))
        itemTypes.push_back(ask(*type, &ICatalogItemType::get_UUID));
      catalog().items.read(*workspace, isIn(c_fnCatalogItemsType, itemTypes), c_fnCatalogItemsType,
                           [&](IRow& row) { items.push_back(catalog().items.valueOf(*workspace, row)); });
    }
    const auto found = createOrThrow<ILongArray>(CLSID_LongArray);
    std::vector<vornDatasetType> known;
    for (const auto& item : items) {
      const auto type = GdbCatalogUtil::DatasetTypeFromCatalogType(ask(*item, &ICatalogItem::get_Type));
      if (!type || std::ranges::count(known, *type)) continue;
      known.push_back(*type);
      check(found->Add(*type));
    }
    return found;
  });
}

HRESULT CatalogInternals::GetContingentValues(BSTR table, IByteBufferStream** values) noexcept {
  if (view(table).empty() || !values) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  return produce<ICatalogDatasetImpl>(values, [&]() -> std::optional<Ref<IByteBufferStream>> {
    const int32_t column =
        fieldIndex(*catalog().items.open(*catalog().workspace()), c_fnCatalogItemsItemContingentValues);
    if (column < 0) return nullptr;  // the catalog of an older release
    Variant stored;
    if (!readFirst(catalog(), canHaveContingentValues(catalog(), view(table)), c_fnCatalogItemsItemContingentValues,
                   [&](IRow& row) { check(row.get_Value(column, stored.out())); }))
      throw Failure(error::ItemNotFound, std::u16string(view(table)));
    auto stream = objectIn<IByteBufferStream>(stored);
    return stream ? std::optional(std::move(stream)) : std::nullopt;
  });
}

HRESULT CatalogInternals::SetContingentValues(BSTR table, const VARIANT* values) noexcept {
  if (view(table).empty() || !values) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  return attempt<ICatalogDatasetImpl>([&] {
    CatalogChange change(catalog());
    const std::u16string isSought = canHaveContingentValues(catalog(), view(table));
    if (!firstItem(catalog(), isSought, c_fnCatalogItemsUUID))
      throw Failure(error::ItemNotFound, std::u16string(view(table)));
    IWorkspace& workspace = change.workspace();
    const Ref<ITable> items = catalog().items.open(workspace);
    int32_t column = fieldIndex(*items, c_fnCatalogItemsItemContingentValues);
    if (column < 0) {
      if (ask(workspace, &IWorkspace::get_Type) != vornLocalDatabaseWorkspace ||
          !hasValue(items->AddField(newField(c_fnCatalogItemsItemContingentValues, vornFieldTypeBlob).get())))
        throw Failure(error::NotSupported, u"The catalog has no column for contingent values.");
      column = fieldIndex(*items, c_fnCatalogItemsItemContingentValues);
    }
    const Ref<IRowBuffer> row = ask(*items, &ITable::CreateRowBuffer);
    check(row->put_Value(column, values));
    check(
        items->UpdateSearchedRows(newFilterForChange(c_fnCatalogItemsItemContingentValues, isSought).get(), row.get()));
    change.commit();
  });
}

}  // namespace vorn::catalog

#include "catalog/dataset/list_searches.h"

#include <algorithm>
#include <span>
#include <utility>

#include <vorn/dataset_registration.h>
#include <vorn/errors.h>
#include <vorn/spatial_reference.h>

#include "catalog/dataset/conditions.h"
#include "catalog/values/new_values.h"
#include "core/catalog/catalog_tables.h"
#include "core/sql/sql.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/guid_text.h"

namespace vorn::catalog {
namespace {

// Reads the rows with these ObjectIDs, in this order. Those that were deleted meanwhile are left out.
template <class I>
std::vector<Ref<I>> readByIds(IWorkspace& workspace, const CatalogTable<I>& table, IQueryFilter* form,
                              std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  const Ref<IQueryFilter> filter = selections::copyOfFilter(form);
  check(queryOrThrow<IQueryFilterFIDSet>(filter)->putref_FIDSet(selections::idSetOf(ids).get()));
  std::unordered_map<int64_t, Ref<I>> found;
  table.read(workspace, filter.get(),
             [&](IRow& row) { found.emplace(selections::objectIdOf(row), table.valueOf(workspace, row)); });
  std::vector<Ref<I>> values;
  for (const int64_t id : ids)
    if (const auto value = found.find(id); value != found.end()) values.push_back(value->second);
  return values;
}

std::vector<int64_t> readIds(IWorkspace& workspace, const CatalogTableBase& table, IQueryFilter* filter) {
  const Ref<IQueryFilter> onlyIds = selections::copyOfFilter(filter);
  check(onlyIds->put_SubFields(BString(c_fnCatalogItemsObjectID)));
  std::vector<int64_t> ids;
  table.read(workspace, onlyIds.get(), [&](IRow& row) { ids.push_back(selections::objectIdOf(row)); });
  return ids;
}

template <class I>
std::vector<Ref<I>> readPage(IWorkspace& workspace, const CatalogTable<I>& table, const PagedSearch& search,
                             IResultPortionInfo& portion) {
  const int32_t start = ask(portion, &IResultPortionInfo::get_Start);
  const int32_t count = ask(portion, &IResultPortionInfo::get_Count);
  if (start < 0 || count < 0) throw Failure(E_INVALIDARG, u"The start and the count of a page cannot be negative.");
  std::span<const int64_t> ids(search.results);
  ids = ids.subspan(std::min<size_t>(start, ids.size()));
  return readByIds(workspace, table, search.form.get(), ids.first(std::min<size_t>(count, ids.size())));
}

// Returns a filter that only selects columns and the spatial reference of the shapes, as the given one does.
Ref<IQueryFilter> formOf(IQueryFilter& filter) {
  const Ref<IQueryFilter> form = newFilter(ask(filter, &IQueryFilter::get_SubFields).view());
  const BString shape(c_fnCatalogItemsShape);
  Ref<ISpatialReference> reference;
  check(filter.get_OutputSpatialReference(shape, reference.out()));
  if (reference) check(form->putref_OutputSpatialReference(shape, reference.get()));
  return form;
}

// Returns the whole result in a defined order, or its first page. The filter belongs to the search.
template <class I>
std::vector<Ref<I>> find(CatalogState& catalog, const CatalogTable<I>& table, IQueryFilter& filter,
                         IResultPortionInfo* portion) {
  constexpr bool findsItems = std::is_same_v<I, ICatalogItem>;
  const Ref<IWorkspace> workspace = catalog.workspace();
  if (!selections::FilterUse(filter).spansResult)
    check(queryOrThrow<IQueryFilterDefinition>(&filter)->put_PostfixClause(BString(u"ORDER BY ObjectID")));
  if (!portion) {
    std::vector<Ref<I>> values;
    table.read(*workspace, &filter, [&](IRow& row) { values.push_back(table.valueOf(*workspace, row)); });
    return values;
  }

  PagedSearch paged{readIds(*workspace, table, &filter), formOf(filter), findsItems};
  std::vector<Ref<I>> page = readPage(*workspace, table, paged, *portion);
  if (!findsItems) paged = {};
  Guid id;
  check(CoCreateGuid(&id));
  const std::u16string queryId = FormatGuidString(id);
  check(portion->put_QueryID(BString(queryId)));
  catalog.pagedSearches.add(queryId, std::move(paged));
  return page;
}

template <class I>
auto list(CatalogState& catalog, const CatalogTable<I>& table, std::u16string_view where, const ListOptions& options) {
  return portionOf(collectionOf(find(catalog, table, *newFilter(options.fields, where), options.portion)));
}

// The cache returns everything from the start of the page on, so a client that asks for the next page gets none.
template <class I>
auto wholeList(std::vector<Ref<I>> values, const ListOptions& options) {
  if (options.portion) {
    const int32_t start = std::max(ask(*options.portion, &IResultPortionInfo::get_Start), 0);
    values.erase(values.begin(), values.begin() + std::min<ptrdiff_t>(start, std::ssize(values)));
    check(options.portion->put_QueryID(nullptr));
  }
  return portionOf(collectionOf(values));
}

// Returns the items in the order of the ids, and null for those that are not cached.
std::vector<Ref<ICatalogItem>> cachedItems(CatalogState& catalog, const std::vector<int64_t>& ids) {
  std::vector<int32_t> narrow;
  for (const int64_t id : ids) narrow.push_back(std::in_range<int32_t>(id) ? static_cast<int32_t>(id) : -1);
  return catalog.cache.FindItemsByObjectID(narrow).value_or(CatalogCache::Items(ids.size()));
}

std::u16string_view visibility(const ListOptions& options) { return options.withHidden ? u"" : kIsVisible; }

// Searches in any other direction have no condition.
bool isKnown(vornRelationshipDirection direction) {
  return direction == vornFromOrigin || direction == vornFromDestination || direction == vornFromEitherEnd;
}

// The XML columns hold bytes, which LIKE never matches and which equal no string.
std::u16string withXmlAsText(std::u16string_view where) {
  const SqlClause clause(where);
  return clause.print([&](size_t index) {
    const std::u16string& column = clause.columns()[index];
    const std::u16string name = withoutSqlQuotes(column);
    const bool isXml = std::ranges::any_of(s_tblCatalogItems.columns, [&](const ColumnDef& each) {
      return each.type == vornFieldTypeXML && FoldCaseEqual()(each.name, name.substr(name.rfind(u'.') + 1));
    });
    return isXml ? u"CAST(" + column + u" AS TEXT)" : std::u16string();
  });
}

// While another process is writing, the search uses the footprints as they are.
void updateFootprints(IWorkspace& workspace) noexcept {
  const auto registration = query<IWorkspaceItemRegistration>(&workspace);
  if (registration && failed(registration->UpdateExtents())) static_cast<void>(SetErrorInfo(0, nullptr));
}

}  // namespace

Ref<ICatalogItemsResultPortion> itemsOfType(CatalogState& catalog, const Guid& type, const ListOptions& options) {
  if (const auto cached = catalog.cache.GetItemsOfType(type, !options.withHidden)) return wholeList(*cached, options);
  return list(catalog, catalog.items, bothClauses(isOfType(catalog, type), visibility(options)), options);
}

Ref<ICatalogItemsResultPortion> childItems(CatalogState& catalog, const Guid& container, const ListOptions& options) {
  if (const auto cached = catalog.cache.GetContainedItems(container, !options.withHidden))
    return wholeList(*cached, options);
  return list(catalog, catalog.items, bothClauses(isContainedIn(catalog, {container}), visibility(options)), options);
}

Ref<ICatalogItemsResultPortion> relatedItems(CatalogState& catalog, const Guid& item,
                                             vornRelationshipDirection direction, const Guid& relationshipType,
                                             std::optional<Guid> itemType, const ListOptions& options) {
  if (const auto cached =
          catalog.cache.GetRelatedItems(item, direction, relationshipType, itemType, !options.withHidden))
    return wholeList(*cached, options);
  std::u16string where;
  if (isKnown(direction)) where = isRelatedTo(catalog, item, direction, relationshipType);
  if (isKnown(direction) && itemType) where = bothClauses(where, isOfType(catalog, *itemType));
  return list(catalog, catalog.items, bothClauses(where, visibility(options)), options);
}

Ref<ICatalogItemsResultPortion> matchingItems(CatalogState& catalog, IQueryFilter* filter, const ListOptions& options) {
  const Ref<IQueryFilter> own = selections::copyOfFilter(filter);
  const BString where = ask(*own, &IQueryFilter::get_WhereClause);
  check(own->put_WhereClause(BString(bothClauses(withXmlAsText(where.view()), visibility(options)))));
  if (selections::FilterUse(*own).testsShape) updateFootprints(*catalog.workspace());
  if (!catalog.cache.FindItemsByObjectID({}))
    return portionOf(collectionOf(find(catalog, catalog.items, *own, options.portion)));

  // The table finds the items, and the cache has most of them.
  const Ref<IWorkspace> workspace = catalog.workspace();
  const std::vector<int64_t> ids = readIds(*workspace, catalog.items, own.get());
  std::vector<Ref<ICatalogItem>> items = cachedItems(catalog, ids);
  std::vector<int64_t> missing;
  for (size_t i = 0; i < ids.size(); ++i)
    if (!items[i]) missing.push_back(ids[i]);
  std::erase(items, nullptr);
  const auto others = readByIds(*workspace, catalog.items, formOf(*own).get(), missing);
  items.insert(items.end(), others.begin(), others.end());
  return wholeList(items, options);
}

Ref<ICatalogItemsResultPortion> nextItems(CatalogState& catalog, IResultPortionInfo* portion) {
  if (catalog.pagedSearches.empty()) return nullptr;
  if (!portion) throw Failure(E_INVALIDARG);
  const BString id = ask(*portion, &IResultPortionInfo::get_QueryID);
  if (id.empty()) return nullptr;
  const PagedSearch* search = catalog.pagedSearches.find(id.view());
  if (!search) throw Failure(error::ItemNotFound, u"There is no search with this id.");
  if (!search->findsItems) throw Failure(E_INVALIDARG, u"The search does not find items.");
  return portionOf(collectionOf(readPage(*catalog.workspace(), catalog.items, *search, *portion)));
}

Ref<ICatalogRelationshipsResultPortion> relationshipsOfItem(CatalogState& catalog, const Guid& item,
                                                            vornRelationshipDirection direction,
                                                            const ListOptions& options) {
  // The cache is not asked, because it lacks the relationships to replicated datasets.
  const std::u16string fromOrigin = equals(c_fnCatalogRelationshipsOriginID, item);
  const std::u16string fromDestination = equals(c_fnCatalogRelationshipsDestID, item);
  std::u16string where;
  if (direction == vornFromOrigin) where = fromOrigin;
  if (direction == vornFromDestination) where = fromDestination;
  if (direction == vornFromEitherEnd) where = fromOrigin + u" OR " + fromDestination;
  return list(catalog, catalog.relationships, bothClauses(where, visibility(options)), options);
}

Ref<ICatalogRelationshipsResultPortion> relationshipsOfType(CatalogState& catalog, const Guid& type,
                                                            const ListOptions& options) {
  if (!options.withHidden)
    if (const auto cached = catalog.cache.GetRelationshipsOfType(type)) return wholeList(*cached, options);
  const std::u16string where = equals(c_fnCatalogRelationshipsType, type);
  return list(catalog, catalog.relationships, bothClauses(where, visibility(options)), options);
}

Ref<ICatalogItemTypesResultPortion> childItemTypes(CatalogState& catalog, const Guid& type,
                                                   const ListOptions& options) {
  if (const auto cached = catalog.cache.GetChildItemTypes(type)) return wholeList(*cached, options);
  return list(catalog, catalog.itemTypes, equals(c_fnCatalogItemTypesParentTypeID, type), options);
}

}  // namespace vorn::catalog

/*
 * Ties a catalog to its workspace and finds single items in it. Lookups ask the cache first and
 * read the tables if it cannot answer. Access goes through workspace(), which also lets the cache
 * notice rollbacks.
 */
#include "catalog/dataset/catalog_state.h"

#include <algorithm>

#include <vorn/dataset_registration.h>

#include "catalog/dataset/conditions.h"
#include "core/catalog/catalog.h"
#include "core/catalog/catalog_tables.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::catalog {

// The tables are built from the member name, so name must stay declared before them.
CatalogPlace::CatalogPlace(Ref<IWorkspaceHelper> workspace, std::u16string_view catalog)
    : helper(std::move(workspace)),
      name(catalog),
      items(itemsForm, name),
      itemTypes(itemTypesForm, name),
      relationships(relationshipsForm, name),
      relationshipTypes(relationshipTypesForm, name) {}

Ref<IWorkspace> CatalogState::workspace() {
  if (!helper) throw Failure(E_UNEXPECTED, u"The catalog has not been initialized.");
  auto found = query<IWorkspace>(ask(*helper, &IWorkspaceHelper::get_Object));
  if (!found) throw Failure(E_UNEXPECTED, u"The workspace of the catalog is closed.");
  cache.checkForRollbacks(*found);
  return found;
}

void CatalogState::attach(IWorkspace& workspace, std::u16string_view catalog, const std::function<void()>& initialize) {
  CatalogPlace place(ask(*queryOrThrow<IWorkspaceHelperSource>(&workspace), &IWorkspaceHelperSource::get_Helper),
                     catalog);
  // After this, place holds the former state, and initialize already sees the new one. If it
  // throws, a second exchange puts the former state back.
  exchangePlace(place);
  try {
    initialize();
  } catch (...) {
    exchangePlace(place);
    throw;
  }
}

void CatalogState::exchangePlace(CatalogPlace& place) noexcept {
  // The explicit template argument swaps just the CatalogPlace part. The searches and the cache
  // were filled at the other place, so they are dropped.
  std::swap<CatalogPlace>(*this, place);
  pagedSearches.clear();
  cache.reset();
}

Ref<ICatalogItem> CatalogState::findItem(const Guid& uuid) {
  if (auto cached = cache.FindItem(uuid)) return std::move(*cached);
  return items.first(*workspace(), equals(c_fnCatalogItemsUUID, uuid));
}

// The folder that was found before may have been deleted, or its creation rolled back.
Ref<ICatalogItem> CatalogState::rootFolder() {
  // A zero UUID means that no root folder is known yet.
  Ref<ICatalogItem> folder = rootFolderId == Guid{} ? nullptr : findItem(rootFolderId);
  if (folder) return folder;
  folder = items.first(*workspace(), equals(c_fnCatalogItemsType, kFolderItemType) + u" AND NOT " +
                                         isDestination(*this, isContainment(*this)));
  rootFolderId = folder ? ask(*folder, &ICatalogItem::get_UUID) : Guid{};
  return folder;
}

std::optional<Guid> CatalogState::itemOfDataset(const Guid& type, std::u16string_view dataset) {
  const auto datasetType =
      type == kAbstractTableItemType ? vornDTTable : GdbCatalogUtil::DatasetTypeFromCatalogType(type);
  const auto registration = query<IWorkspaceItemRegistration>(workspace());
  if (!datasetType || !registration || name != kWorkspaceCatalog) return std::nullopt;
  Guid uuid{};
  const HRESULT result = registration->GetItemUUIDByName(*datasetType, BString(dataset), &uuid);
  check(result);
  // check() lets success codes other than S_OK pass, so they are handled here as no such dataset.
  if (result != S_OK) return std::nullopt;
  // Zero is passed on as an answer: the dataset exists but has no item.
  if (uuid == Guid{}) return uuid;
  const auto item = findItem(uuid);
  const bool isSought = item && std::ranges::count(withSubtypes(*this, type), ask(*item, &ICatalogItem::get_Type)) != 0;
  return isSought ? std::optional(uuid) : std::nullopt;
}

}  // namespace vorn::catalog

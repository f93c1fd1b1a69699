#include <algorithm>

#include "catalog/cache/catalog_change.h"
#include "catalog/dataset/catalog_dataset.h"
#include "catalog/tables/builtin_types.h"
#include "catalog/values/new_values.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn::catalog {
namespace {

template <class Value, class Make>
auto valuesOf(std::vector<Value> described, Make make) {
  std::vector<decltype(make(std::move(described.front())))> values;
  for (Value& each : described) values.push_back(make(std::move(each)));
  return values;
}

// Returns the types that the table lacks.
template <class I, class Value>
std::vector<Value> missingIn(const CatalogTable<I>& table, IWorkspace& workspace, std::vector<Value> wanted) {
  std::vector<Guid> uuids;
  for (const Value& each : wanted) uuids.push_back(each.uuid);
  for (const auto& stored : table.select(workspace, isIn(u"UUID", uuids)))
    std::erase_if(wanted, [uuid = ask(*stored, &I::get_UUID)](const Value& each) { return each.uuid == uuid; });
  return wanted;
}

void addBuiltinTypes(CatalogState& catalog, BuiltinTypes wanted) {
  CatalogChange change(catalog);
  IWorkspace& workspace = change.workspace();
  catalog.itemTypes.insertAll(workspace,
                              valuesOf(missingIn(catalog.itemTypes, workspace, builtinItemTypes(wanted)), newItemType));
  catalog.relationshipTypes.insertAll(
      workspace,
      valuesOf(missingIn(catalog.relationshipTypes, workspace, builtinRelationshipTypes(wanted)), newRelationshipType));
  change.commit();
  catalog.cache.typesChanged();
}

// A catalog that cannot be written now is used as it is. The last three codes come from workspaces of other makers.
bool isTolerated(HRESULT result) noexcept {
  constexpr HRESULT kTolerated[] = {E_FAIL,
                                    E_ACCESSDENIED,
                                    error::ReadOnly,
                                    error::LockRefused,
                                    static_cast<HRESULT>(0x8004612E),
                                    static_cast<HRESULT>(0x80041538),
                                    static_cast<HRESULT>(0x80046286)};
  return std::ranges::count(kTolerated, result) != 0;
}

// Most catalogs have the newer types, and are opened without locking the workspace.
void addNewerTypes(CatalogState& catalog) {
  const auto workspace = catalog.workspace();
  if (missingIn(catalog.itemTypes, *workspace, builtinItemTypes(BuiltinTypes::Newer)).empty() &&
      missingIn(catalog.relationshipTypes, *workspace, builtinRelationshipTypes(BuiltinTypes::Newer)).empty())
    return;
  const HRESULT result = guard([&] { addBuiltinTypes(catalog, BuiltinTypes::Newer); });
  check(isTolerated(result) ? SetErrorInfo(0, nullptr) : result);
}

// Every table is tried. A table that does not exist is empty already.
HRESULT emptyTables(CatalogState& catalog, std::initializer_list<const CatalogTableBase*> tables) noexcept {
  HRESULT result = S_OK;
  for (const CatalogTableBase* table : tables) {
    const HRESULT emptied = attempt<ICatalogDatasetImpl>([&] { table->truncate(*catalog.workspace()); });
    if (failed(emptied) && emptied != error::TableNotFound) result = emptied;
  }
  catalog.cache.reset();
  return result;
}

}  // namespace

HRESULT CatalogInternals::Create(IWorkspace* workspace, BSTR name, int32_t allTypes, ISpatialReference*) noexcept {
  if (!workspace) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  return attempt<ICatalogDatasetImpl>([&] {
    catalog().attach(*workspace, view(name), [&] {
      CatalogChange change(catalog());
      for (const CatalogTableBase* table : catalog().tables()) table->define(*workspace);
      addBuiltinTypes(catalog(), allTypes ? BuiltinTypes::All : BuiltinTypes::Core);
      change.commit();
    });
  });
}

HRESULT CatalogInternals::PopulateBuiltinTypes(VARIANT_BOOL all) noexcept {
  return attempt<ICatalogDatasetImpl>(
      [&] { addBuiltinTypes(catalog(), all ? BuiltinTypes::All : BuiltinTypes::Core); });
}

HRESULT CatalogInternals::Init(IWorkspace* workspace, BSTR name) noexcept {
  if (!workspace) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  const HRESULT result = attempt<ICatalogDatasetImpl>([&] {
    catalog().attach(*workspace, view(name), [&] {
      addNewerTypes(catalog());
      catalog().rootFolder();  // fails if there is no table of items
    });
  });
  if (result == error::TableNotFound) static_cast<void>(SetErrorInfo(0, nullptr));  // there is no catalog yet
  return result;
}

HRESULT CatalogInternals::InitFromCatalog(ICatalogDatasetImpl* other, IWorkspace* workspace, BSTR name) noexcept {
  if (!other || !workspace) return refuse<ICatalogDatasetImpl>(E_INVALIDARG);
  return attempt<ICatalogDatasetImpl>([&] {
    catalog().attach(*workspace, view(name), [&] {
      addNewerTypes(catalog());
      catalog().rootFolderId =
          ask(*ask(*queryOrThrow<ICatalogSearch>(other), &ICatalogSearch::GetRootFolder), &ICatalogItem::get_UUID);
    });
  });
}

HRESULT CatalogInternals::CreateRootFolder(int32_t objectId) noexcept {
  return attempt<ICatalogDatasetImpl>([&] {
    const auto folder = newItem({.type = kFolderItemType, .path = u"\\", .known = PathColumn});
    CatalogChange change(catalog());
    const StoredIds ids =
        catalog().items.insert(change.workspace(), *folder, {.objectId = objectId < 1 ? -1 : objectId});
    change.commit();
    catalog().rootFolderId = ids.uuid;
    catalog().cache.ReplaceItem(ids.uuid);
  });
}

HRESULT CatalogInternals::TruncateTables() noexcept {
  return emptyTables(catalog(),
                     {&catalog().itemTypes, &catalog().relationshipTypes, &catalog().items, &catalog().relationships});
}
HRESULT CatalogInternals::TruncateTypeTables() noexcept {
  return emptyTables(catalog(), {&catalog().itemTypes, &catalog().relationshipTypes});
}
HRESULT CatalogInternals::TruncateItemTables() noexcept {
  return emptyTables(catalog(), {&catalog().items, &catalog().relationships});
}

// Holding the tables only saves time, so a table that cannot be opened is left out.
HRESULT CatalogInternals::HoldTables(VARIANT_BOOL hold) noexcept {
  catalog().heldTables.clear();
  if (!hold) return S_OK;
  for (const CatalogTableBase* table : catalog().tables())
    if (failed(guard([&] { catalog().heldTables.push_back(table->open(*catalog().workspace())); })))
      static_cast<void>(SetErrorInfo(0, nullptr));
  return S_OK;
}

// A table looks its columns up again by itself when they have changed.
HRESULT CatalogInternals::ResetFieldLocations() noexcept { return S_OK; }

}  // namespace vorn::catalog

// What the entries of a CatalogDataset share.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include <vorn/catalog_internals.h>
#include <vorn/workspace_extensions.h>

#include "catalog/cache/catalog_cache.h"
#include "catalog/dataset/paged_searches.h"
#include "catalog/dataset/table_names.h"
#include "catalog/tables/catalog_table.h"
#include "platform/component.h"

namespace vorn::catalog {

// Where a catalog is, and what is known about it there.
struct CatalogPlace {
  explicit CatalogPlace(Ref<IWorkspaceHelper> workspace = nullptr, std::u16string_view catalog = {});

  Ref<IWorkspaceHelper> helper;  // null before the catalog is initialized; does not keep the workspace open
  std::u16string name;
  CatalogTable<ICatalogItem> items;
  CatalogTable<ICatalogItemType> itemTypes;
  CatalogTable<ICatalogRelationship> relationships;
  CatalogTable<ICatalogRelationshipType> relationshipTypes;
  std::vector<Ref<ITable>> heldTables;  // see ICatalogDatasetImpl::HoldTables
  Guid rootFolderId{};                  // where rootFolder looks first
};

class CatalogState : public Unknown, public CatalogPlace {
 public:
  // The open workspace. Throws E_UNEXPECTED before the catalog is initialized, and after the workspace has closed. Keep
  // the reference only during a call: the workspace may own the catalog.
  //
  // Empties `cache` and `tableNames` if the workspace has rolled anything back, so call this before using them.
  Ref<IWorkspace> workspace();
  // Makes this the catalog with this name in the workspace, and runs `initialize`. After a failure, which is thrown,
  // the catalog is the same as before.
  void attach(IWorkspace& workspace, std::u16string_view catalog, const std::function<void()>& initialize);

  std::array<CatalogTableBase*, 4> tables() noexcept {
    return {&items, &itemTypes, &relationships, &relationshipTypes};
  }

  CatalogCache cache;
  TableNames tableNames;  // the names and UUIDs of tables that were looked up
  PagedSearches pagedSearches;

  // These return null if there is none.
  Ref<ICatalogItem> findItem(const Guid& uuid);
  Ref<ICatalogItem> rootFolder();  // the folder that no item contains

  // Returns the UUID of the item that describes the workspace's own dataset with this name; zero if it has none.
  // Returns nothing if there is no such dataset, or if its item was deleted or has another type. Then search for the
  // type and name, which a host's items may share with a dataset's own.
  std::optional<Guid> itemOfDataset(const Guid& type, std::u16string_view name);

 protected:
  CatalogState() : cache(*this) {}

 private:
  void exchangePlace(CatalogPlace& place) noexcept;
};

}  // namespace vorn::catalog

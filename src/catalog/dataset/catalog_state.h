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

class CatalogState : public Unknown {
 public:
  // The open workspace. Throws E_UNEXPECTED before the catalog is initialized, and after the workspace has closed. Keep
  // the reference only during a call: the workspace may own the catalog.
  //
  // Empties `cache` and `tableNames` if the workspace has rolled anything back, so call this before using them.
  Ref<IWorkspace> workspace();
  const std::u16string& name() const noexcept { return name_; }
  // Makes this the catalog with this name in the workspace, and runs `initialize`. After a failure, which is thrown,
  // the catalog is the same as before.
  void attach(IWorkspace& workspace, std::u16string_view name, const std::function<void()>& initialize);

  CatalogTable<ICatalogItem> items;
  CatalogTable<ICatalogItemType> itemTypes;
  CatalogTable<ICatalogRelationship> relationships;
  CatalogTable<ICatalogRelationshipType> relationshipTypes;
  std::array<CatalogTableBase*, 4> tables() noexcept {
    return {&items, &itemTypes, &relationships, &relationshipTypes};
  }
  std::vector<Ref<ITable>> heldTables;  // see ICatalogDatasetImpl::HoldTables
  CatalogCache cache;
  TableNames tableNames;  // the names and UUIDs of tables that were looked up
  PagedSearches pagedSearches;
  Guid rootFolderId{};  // where rootFolder looks first

  // These return null if there is none.
  Ref<ICatalogItem> findItem(const Guid& uuid);
  Ref<ICatalogItem> rootFolder();  // the folder that no item contains

 protected:
  CatalogState();

 private:
  struct Place {
    Ref<IWorkspaceHelper> helper;  // does not keep the workspace open
    std::u16string name;
    std::vector<Ref<ITable>> heldTables;
    Guid rootFolderId{};
  };
  void exchangePlace(Place& place);

  Ref<IWorkspaceHelper> helper_;
  std::u16string name_;
};

}  // namespace vorn::catalog

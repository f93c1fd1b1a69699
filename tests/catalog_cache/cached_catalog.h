// A catalog whose cache can be switched, beside a second one that is written through another connection.
#pragma once

#include <vorn/catalog.h>

#include "catalog_edits/catalogs.h"
#include "support/enumerated.h"
#include "support/overlay.h"

namespace vorn::stored {

inline std::vector<Ref<ICatalogItem>> itemsIn(const Ref<ICatalogItemsResultPortion>& portion) {
  if (!portion) return {};
  return elementsOf(ask(*portion, &ICatalogItemsResultPortion::get_CatalogItems));
}

class CachedCatalogTest : public CatalogTest {
 protected:
  bool isStale() { return ask(*cache_, &ICatalogDatasetSchemaCache::get_IsStale) != VARIANT_FALSE; }

  // Whether the item is found while the workspace cannot open any table.
  bool isInMemory(const Guid& item) {
    const Without<IWorkspaceOpen> noTables(workspace_);
    return this->item(item) != nullptr;
  }
  // The same after a search, which may load the cache.
  bool isCached(const Guid& item) { return this->item(item) && isInMemory(item); }

  Ref<ICatalogDatasetSchemaCache> cache_ = query<ICatalogDatasetSchemaCache>(catalog_);
};

// A catalog of the same file, opened as another kind of workspace to get a connection of its own.
struct OtherConnection {
  explicit OtherConnection(const Folder& folder)
      : workspace(openWorkspace(folder.file(), CLSID_ServerWorkspaceFactory)) {
    EXPECT_EQ(catalog->Init(workspace.get(), BString(u"Test")), S_OK) << lastError();
  }

  const Ref<IWorkspace> workspace;
  const Ref<ICatalogDatasetImpl> catalog = create<ICatalogDatasetImpl>(CLSID_CatalogDataset);
  const Ref<ICatalogEdit> edit = query<ICatalogEdit>(catalog);
  const Ref<ICatalogSearch> search = query<ICatalogSearch>(catalog);
};

}  // namespace vorn::stored

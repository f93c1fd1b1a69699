// The writes of one edit of the catalog, all or nothing:
//
//   CatalogChange change(catalog());
//   catalog().items.insert(change.workspace(), *item);
//   change.commit();
//   catalog().cache.ReplaceItem(uuid);
//
// After a rollback of the workspace, the cache has to load its tables again, because it may hold rows that no longer
// exist. That of a CatalogChange is an exception, so that a refused edit stays cheap.
#pragma once

#include "catalog/dataset/catalog_state.h"
#include "core/workspace/atomic_change.h"

namespace vorn::catalog {

class CatalogChange {
 public:
  explicit CatalogChange(CatalogState& catalog) : workspace_(catalog.workspace()), change_(workspace_.get()) {}

  IWorkspace& workspace() const noexcept { return *workspace_; }
  void commit() { change_.commit(); }  // throws Failure, after rolling back

 private:
  const Ref<IWorkspace> workspace_;
  AtomicChange change_;
};

}  // namespace vorn::catalog

// The writes of one edit of the catalog, all or nothing:
//
//   CatalogChange change(catalog());
//   const StoredIds ids = catalog().items.insert(change.workspace(), *item);
//   change.commit();
//   catalog().cache.ReplaceItem(ids.uuid);
//
// After any other rollback of the workspace, the cache loads its tables again, because it may have read rows that no
// longer exist. A CatalogChange knows that the cache has not, so a refused edit stays cheap.
#pragma once

#include "catalog/dataset/catalog_state.h"
#include "core/workspace/atomic_change.h"

namespace vorn::catalog {

class CatalogChange {
 public:
  explicit CatalogChange(CatalogState& catalog)
      : catalog_(catalog), workspace_(catalog.workspace()), version_(catalog.cache.version()) {
    change_.emplace(workspace_.get());
  }
  ~CatalogChange() {
    if (isCommitted_) return;
    const bool isCacheUnaffected = catalog_.cache.isAt(version_, *workspace_);
    change_.reset();
    if (isCacheUnaffected) catalog_.cache.ignoreRollbacks(*workspace_);
  }
  CatalogChange(const CatalogChange&) = delete;
  CatalogChange& operator=(const CatalogChange&) = delete;

  IWorkspace& workspace() const { return *workspace_; }
  // Throws Failure, after rolling back.
  void commit() {
    change_->commit();
    isCommitted_ = true;
  }

 private:
  CatalogState& catalog_;
  const Ref<IWorkspace> workspace_;
  const uint64_t version_;
  std::optional<AtomicChange> change_;
  bool isCommitted_ = false;
};

}  // namespace vorn::catalog

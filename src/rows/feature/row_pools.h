// The caches that hold a row without owning it, and must drop it when it is destroyed.
#pragma once

#include <vector>

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowPools : public FeatureEntry<RowPools, IRowObjectPool> {
 public:
  HRESULT AddPool(IObjectCache* pool) noexcept override;
  HRESULT RemovePool(IObjectCache* pool) noexcept override;

  // Removes the row from every pool.
  void leavePools() noexcept;

 private:
  struct Registration {
    IObjectCache* pool;  // non-owning: a pool that is destroyed before the row must call RemovePool
    int64_t oid;         // the pool's key for the row, whose ObjectID may have changed since
  };
  std::vector<Registration> pools_;  // one for each pool
};

}  // namespace vorn

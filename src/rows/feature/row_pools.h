// The caches that hold a row without owning it, and must drop it when it is destroyed.
#pragma once

#include <vector>

#include "rows/feature/feature_entry.h"

namespace vorn {

class RowPools : public FeatureEntry<RowPools, IRowObjectPool> {
 public:
  HRESULT AddPool(IObjectCache* pool) noexcept override;
  HRESULT RemovePool(IObjectCache* pool) noexcept override;

  // Removes the row from every pool. The record must still hold the ObjectID.
  void leavePools() noexcept;

 private:
  // Non-owning and without duplicates. A pool that is destroyed before the row must call RemovePool.
  std::vector<IObjectCache*> pools_;
};

}  // namespace vorn

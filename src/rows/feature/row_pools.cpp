#include "rows/feature/row_pools.h"

#include <algorithm>
#include <utility>

#include <vorn/id_sets.h>

#include "rows/feature/feature.h"

namespace vorn {

HRESULT RowPools::AddPool(IObjectCache* pool) noexcept {
  if (!pool) return E_POINTER;
  if (!record().oidSlot()) return E_UNEXPECTED;  // pools identify rows by ObjectID
  return guard([&] {
    if (std::ranges::find(pools_, pool) == pools_.end()) pools_.push_back(pool);
  });
}

HRESULT RowPools::RemovePool(IObjectCache* pool) noexcept {
  if (!record().oidSlot()) return E_UNEXPECTED;
  std::erase(pools_, pool);
  return S_OK;
}

void RowPools::leavePools() noexcept {
  if (pools_.empty()) return;
  // The list is moved out first, because a pool may call RemovePool from RemoveByID.
  for (IObjectCache* pool : std::exchange(pools_, {})) static_cast<void>(pool->RemoveByID(record().oid()));
}

}  // namespace vorn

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
    const auto known = std::ranges::find(pools_, pool, &Registration::pool);
    const int64_t oid = record().oid();
    if (known == pools_.end()) return pools_.push_back({pool, oid});
    // The pool must not keep the row under its previous ObjectID. It may call RemovePool meanwhile.
    if (const int64_t previous = std::exchange(known->oid, oid); previous != oid) {
      static_cast<void>(pool->RemoveByID(previous));
      if (std::ranges::find(pools_, pool, &Registration::pool) == pools_.end()) pools_.push_back({pool, oid});
    }
  });
}

HRESULT RowPools::RemovePool(IObjectCache* pool) noexcept {
  std::erase_if(pools_, [&](const Registration& each) { return each.pool == pool; });
  return record().oidSlot() ? S_OK : E_UNEXPECTED;
}

void RowPools::leavePools() noexcept {
  if (pools_.empty()) return;
  // The list is moved out first, because a pool may call RemovePool from RemoveByID.
  for (const auto& [pool, oid] : std::exchange(pools_, {})) static_cast<void>(pool->RemoveByID(oid));
}

}  // namespace vorn

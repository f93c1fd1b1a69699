#include "rows/feature/feature.h"

#include <algorithm>
#include <utility>

#include <vorn/id_sets.h>

namespace vorn {

// Rows of object classes.
class ObjectRow final : public Implements<ObjectRow, Extends<Feature>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Object,
                                   .name = Feature::about.name,
                                   .errorSource = Feature::about.errorSource,
                                   .helpFile = Feature::about.helpFile};
  ObjectRow() noexcept : Implements(RowKind::Object) {}
};

// Rows of plain tables: they are nobody's objects.
class PlainRow final : public Implements<PlainRow, Refuse<IObject>, Extends<Feature>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_Row,
                                   .name = Feature::about.name,
                                   .errorSource = Feature::about.errorSource,
                                   .helpFile = Feature::about.helpFile};
  PlainRow() noexcept : Implements(RowKind::Row) {}
};

Feature::~Feature() {
  for (IObjectCache* pool : std::exchange(pools_, {})) static_cast<void>(pool->RemoveByID(oid()));
  static_cast<void>(ClearValues());
  CoTaskMemFree(slots_);
}

HRESULT Feature::AddPool(IObjectCache* pool) noexcept {
  if (!pool) return E_POINTER;
  if (!oidSlot_) return E_UNEXPECTED;  // a pool knows its rows by their ids
  return guard([&] {
    if (std::ranges::find(pools_, pool) == pools_.end()) pools_.push_back(pool);
  });
}

HRESULT Feature::RemovePool(IObjectCache* pool) noexcept {
  if (!oidSlot_) return E_UNEXPECTED;
  std::erase(pools_, pool);
  return S_OK;
}

}  // namespace vorn

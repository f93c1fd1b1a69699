/*
 * Collects pairs of an old and a new table object, which a caller adds one at a time or clears
 * together; storage and enumeration come from the `PairList` base.
 */
#include <vorn/class_ids.h>
#include <vorn/version_changes.h>

#include "framework/collections/pair_list.h"

namespace vorn {

class EnumTableVersionChanges final
    : public Implements<EnumTableVersionChanges, PairList<IEnumTableVersionChanges, IUnknown>,
                        ICollectionTableVersionChanges> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumTableVersionChanges, .name = u"EnumTableVersionChanges"};

  HRESULT Add(IUnknown* oldTable, IUnknown* newTable) noexcept override { return append(oldTable, newTable); }
  HRESULT RemoveAll() noexcept override {
    removeAll();
    return S_OK;
  }
};

}  // namespace vorn

// Lists of row pairs that their creator fills.
#include <vorn/class_ids.h>
#include <vorn/row_pairs.h>
#include <vorn/rows.h>

#include "framework/collections/pair_list.h"

namespace vorn {

class AttributedRelClassEnumRowPairsImpl final
    : public Implements<AttributedRelClassEnumRowPairsImpl, PairList<IRelClassEnumRowPairs, IRow>,
                        IAttributedRelClassEnumRowPairsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttributedRelClassEnumRowPairsImpl,
                                   .name = u"AttributedRelClassEnumRowPairsImpl"};

  HRESULT AddPair(IRow* source, IRow* related) noexcept override { return append(source, related); }
};

class EnumRowPairsImpl final : public Implements<EnumRowPairsImpl, PairList<IEnumRowPairsImpl, IRow>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumRowPairsImpl, .name = u"EnumRowPairsImpl"};

  HRESULT AddPair(IRow* first, IRow* second) noexcept override {
    return first && second ? append(first, second) : E_POINTER;
  }
};

}  // namespace vorn

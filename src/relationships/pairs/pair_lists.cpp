// Lists of row pairs that their creator fills.
#include <vorn/class_ids.h>
#include <vorn/row_pairs.h>
#include <vorn/rows.h>

#include "framework/collections/pair_list.h"
#include "relationships/pairs/simple_pairs.h"

namespace vorn {

class AttributedRelClassEnumRowPairsImpl final
    : public Implements<AttributedRelClassEnumRowPairsImpl, PairList<IRelClassEnumRowPairs, IRow>,
                        IAttributedRelClassEnumRowPairsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttributedRelClassEnumRowPairsImpl,
                                   .name = u"AttributedRelClassEnumRowPairsImpl"};

  // Null rows are not refused at this point, and Next is ready for a null related row.
  HRESULT AddPair(IRow* source, IRow* related) noexcept override { return append(source, related); }
  HRESULT Next(IRow** source, IRow** related) noexcept override {
    RETURN_IF_FAILED(clearOut(source, related));
    // Locals hold the rows until the rewind is done; if it throws, the caller's pointers keep the
    // nulls from clearOut.
    Ref<IRow> first, second;
    // Comparing with S_OK makes the end of the list return here as well, before the rows are used.
    if (const HRESULT result = List::Next(first.out(), second.out()); result != S_OK) return result;
    return guard([&] {
      if (second) blobs_.rewind(*second);
      *source = first.detach();
      *related = second.detach();
    });
  }

 private:
  using List = PairList<IRelClassEnumRowPairs, IRow>::Body<AttributedRelClassEnumRowPairsImpl>;
  RelatedBlobs blobs_;
};

class EnumRowPairsImpl final : public Implements<EnumRowPairsImpl, PairList<IEnumRowPairsImpl, IRow>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumRowPairsImpl, .name = u"EnumRowPairsImpl"};

  // Both rows are required, unlike in the attributed list: if either is null, nothing is added.
  HRESULT AddPair(IRow* first, IRow* second) noexcept override {
    return first && second ? append(first, second) : E_POINTER;
  }
};

}  // namespace vorn

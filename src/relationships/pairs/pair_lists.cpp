// Lists of pairs that their creator fills. A pair may be added at any time, even after the end was reached.
#include <utility>
#include <vector>

#include <vorn/class_ids.h>
#include <vorn/row_pairs.h>
#include <vorn/rows.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {
namespace {

// An entry for an interface I that has Next and Reset.
template <class I>
struct PairList {
  using Interface = I;
  template <class Self>
  class Body : public Face<Self, I> {
   public:
    HRESULT Next(IRow** first, IRow** second) noexcept override {
      RETURN_IF_FAILED(clearOut(first, second));
      if (position_ == pairs_.size()) return S_FALSE;
      auto pair = pairs_[position_++];
      *first = pair.first.detach();
      *second = pair.second.detach();
      return S_OK;
    }
    HRESULT Reset() noexcept override {
      position_ = 0;
      return S_OK;
    }

   protected:
    HRESULT append(IRow* first, IRow* second) noexcept {
      return guard([&] { pairs_.emplace_back(first, second); });
    }

   private:
    std::vector<std::pair<Ref<IRow>, Ref<IRow>>> pairs_;
    size_t position_ = 0;
  };
};

}  // namespace

class AttributedRelClassEnumRowPairsImpl final
    : public Implements<AttributedRelClassEnumRowPairsImpl, PairList<IRelClassEnumRowPairs>,
                        IAttributedRelClassEnumRowPairsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_AttributedRelClassEnumRowPairsImpl,
                                   .name = u"AttributedRelClassEnumRowPairsImpl"};

  HRESULT AddPair(IRow* source, IRow* related) noexcept override { return append(source, related); }
};

class EnumRowPairsImpl final : public Implements<EnumRowPairsImpl, PairList<IEnumRowPairsImpl>> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_EnumRowPairsImpl, .name = u"EnumRowPairsImpl"};

  HRESULT AddPair(IRow* first, IRow* second) noexcept override {
    return first && second ? append(first, second) : E_POINTER;
  }
};

}  // namespace vorn

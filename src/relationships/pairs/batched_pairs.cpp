// The pairs of any number of sources, searched in batches as the enumeration reaches them.
#include <algorithm>

#include <vorn/row_pairs.h>

#include "core/relationships/key_search.h"
#include "core/tables/filters.h"
#include "framework/collections/elements.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "relationships/pairs/simple_pairs.h"

namespace vorn {

class BatchedSimpleRelClassEnumRowPairsImpl final
    : public Implements<BatchedSimpleRelClassEnumRowPairsImpl, IRelClassEnumRowPairs,
                        IBatchedSimpleRelClassEnumRowPairsImpl> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_BatchedSimpleRelClassEnumRowPairsImpl,
                                   .name = u"BatchedSimpleRelClassEnumRowPairsImpl"};

  // The two unnamed numbers are ignored. The array and set variants differ only in the type of the
  // sources.
  HRESULT InitFromArray(IRelationshipClass* relationshipClass, IArray* sources, int32_t originKey, int32_t,
                        int32_t destinationKey, int32_t, VARIANT_BOOL allRelated,
                        IQueryFilter* filter) noexcept override {
    return initFrom(sources, relationshipClass, originKey, destinationKey, allRelated, filter);
  }
  HRESULT InitFromSet(IRelationshipClass* relationshipClass, ISet* sources, int32_t originKey, int32_t,
                      int32_t destinationKey, int32_t, VARIANT_BOOL allRelated,
                      IQueryFilter* filter) noexcept override {
    return initFrom(sources, relationshipClass, originKey, destinationKey, allRelated, filter);
  }

  HRESULT Next(IRow** source, IRow** related) noexcept override {
    RETURN_IF_FAILED(clearOut(source, related));
    return guard([&] {
      // This is a loop because a whole batch can lack pairs: when no source in it has a related
      // row, the search goes straight on to the next batch.
      while (!batch_ || !fetched(batch_->Next(source, related))) {
        // With the finished batch dropped first, calls after the end go straight to S_FALSE.
        batch_ = nullptr;
        if (nextSource_ == sources_.size()) return S_FALSE;
        searchNextBatch();
      }
      return S_OK;
    });
  }
  // Searches nothing itself; the following Next begins with the first batch and searches its rows
  // anew.
  HRESULT Reset() noexcept override {
    batch_ = nullptr;
    nextSource_ = 0;
    return S_OK;
  }

 private:
  // Passes `request` on to requestPairs.
  HRESULT initFrom(auto* sources, auto... request) noexcept {
    if (!sources) return E_INVALIDARG;
    return guard([&] {
      auto elements = elementsOf(*sources);
      // keepFilter below takes the first element, so an empty list has to be refused before it.
      if (elements.empty()) return E_INVALIDARG;
      PairRequest requested = requestPairs(request...);
      keepFilter(requested, elements.front().get());
      // The members change only after the steps that can throw, so a failed call leaves the
      // earlier request and its position as they were.
      request_ = std::move(requested);
      sources_ = std::move(elements);
      return Reset();
    });
  }
  // After a failure the next call tries the same batch again, so that no batch is skipped.
  void searchNextBatch() {
    const auto rest = std::span(sources_).subspan(nextSource_);
    // A filter that limits the rows gets all the remaining sources in one search, because a limit
    // applied to each batch would add up: ten rows from each of three batches are thirty. The
    // minimum lets the last batch be shorter, as first must not be asked for more sources than are
    // left.
    const auto batch = limitsRows(request_.filter.get()) ? rest : rest.first(std::min(kSourcesPerBatch, rest.size()));
    batch_ = searchPairs(request_, {batch.begin(), batch.end()});
    nextSource_ += batch.size();
  }

  PairRequest request_;
  std::vector<Ref<IUnknown>> sources_;
  size_t nextSource_ = 0;  // the first source of the next batch
  Ref<IRelClassEnumRowPairs> batch_;
};

}  // namespace vorn

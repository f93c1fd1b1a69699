#include "core/tables/search_series.h"

namespace vorn {

void SearchSeries::start() {
  current_ = nullptr;
  failure_ = E_FAIL;
  current_ = source_();
  failure_ = S_OK;
}

Ref<IRow> SearchSeries::nextRow() {
  return unlessFailed(failure_, [&]() -> Ref<IRow> {
    while (current_) {
      if (Ref<IRow> row; fetchRow(*current_, row)) return row;
      current_ = nullptr;  // ends this search before the next one begins
      current_ = source_();
    }
    return nullptr;
  });
}

}  // namespace vorn

#include "core/tables/search_series.h"

namespace vorn {

void SearchSeries::start() {
  current_ = nullptr;
  failure_ = E_FAIL;
  current_ = source_();
  failure_ = S_OK;
}

Ref<IRow> SearchSeries::nextRow() {
  check(failure_);
  for (Ref<IRow> row; current_;) {
    if (fetchRow(*current_, row)) return row;  // if it fails, the search decides whether it goes on with the next row
    unlessFailed(failure_, [&] {
      current_ = nullptr;  // ends this search before the next one begins
      current_ = source_();
    });
  }
  return nullptr;
}

}  // namespace vorn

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
  try {
    while (current_) {
      if (Ref<IRow> row; fetched(current_->NextRow(row.out())) && row) return row;
      current_ = nullptr;  // ends this search before the next one begins
      current_ = source_();
    }
    return {};
  } catch (const Failure& failure) {
    failure_ = failure.result;
    throw;
  } catch (...) {
    failure_ = E_FAIL;
    throw;
  }
}

}  // namespace vorn

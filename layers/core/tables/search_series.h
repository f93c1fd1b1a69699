// The rows of several searches, one search after the other. Cursors that fetch their rows in batches hold one:
//
//   SearchSeries searches_{[this] { return ids_.empty() ? Ref<ICursor>() : searchNextBatch(); }};
//   Ref<IRow> nextRow() { return searches_.nextRow(); }
#pragma once

#include <functional>

#include <vorn/ref.h>
#include <vorn/tables.h>

#include "platform/failure.h"

namespace vorn {

// Runs a step of a cursor. A failure is kept in `failure`, and every later step throws it again, so that no row is
// skipped silently.
template <class Step>
auto unlessFailed(HRESULT& failure, Step&& step) {
  check(failure);
  try {
    return step();
  } catch (const Failure& thrown) {
    failure = thrown.result;
    throw;
  } catch (...) {
    failure = E_FAIL;
    throw;
  }
}

class SearchSeries {
 public:
  // Opens the next search, or returns null when none is left. Throws on a failure.
  using Source = std::function<Ref<ICursor>()>;
  explicit SearchSeries(Source source) noexcept : source_(std::move(source)) {}

  // Drops the current search and opens the source's next one, so that a bad filter fails during set-up.
  void start();
  // Returns null at the end. If a search cannot be opened, every later call throws too.
  Ref<IRow> nextRow();
  // The search that the last row came from; null before start and after the end.
  ICursor* current() const noexcept { return current_.get(); }

 private:
  Source source_;
  Ref<ICursor> current_;
  HRESULT failure_ = S_OK;
};

}  // namespace vorn

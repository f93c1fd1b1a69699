// The rows of several searches, one search after the other. The table may gain and lose fields between them, but all
// rows have the same layout. Cursors that fetch their rows in batches hold one:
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

// Throws CursorInvalidated unless all of these fields still have their positions, names and types in a later search or
// row.
void requireSameFields(IFields& fields, IFields& later);

class SearchSeries {
 public:
  // Opens the next search, or returns null when none is left. Throws on a failure.
  using Source = std::function<Ref<ICursor>()>;
  explicit SearchSeries(Source source) noexcept : source_(std::move(source)) {}

  // Drops the current search and opens the source's next one, so that a bad filter fails during set-up. All searches
  // must have the given fields, or else those of the first search.
  void start(Ref<IFields> fields = {});
  // Returns null at the end. If a search cannot be opened, or lacks one of the fields, every later call throws too.
  Ref<IRow> nextRow();
  // Null until a search was opened, unless `start` was given the fields.
  const Ref<IFields>& fields() const noexcept { return fields_; }
  // The search that the last row came from; null before start and after the end.
  ICursor* current() const noexcept { return current_.get(); }

 private:
  void openNext();

  Source source_;
  Ref<ICursor> current_;
  Ref<IFields> fields_;
  HRESULT failure_ = S_OK;
};

}  // namespace vorn

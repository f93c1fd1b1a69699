#include "core/tables/search_series.h"

#include <vorn/errors.h>

#include "core/schema/shared_fields.h"
#include "platform/answer.h"

namespace vorn {

void requireSameFields(IFields& fields, IFields& later) {
  if (!areKept(fields, later)) throw Failure(error::CursorInvalidated);
}

void SearchSeries::start(Ref<IFields> fields) {
  fields_ = std::move(fields);
  failure_ = E_FAIL;
  openNext();
  failure_ = S_OK;
}

void SearchSeries::openNext() {
  current_ = nullptr;  // ends this search before the next one begins
  Ref<ICursor> next = source_();
  if (next && fields_)
    requireSameFields(*fields_, *ask(*next, &ICursor::get_Fields));
  else if (next)
    fields_ = ask(*next, &ICursor::get_Fields);
  current_ = std::move(next);
}

Ref<IRow> SearchSeries::nextRow() {
  check(failure_);
  for (Ref<IRow> row; current_;) {
    if (fetchRow(*current_, row)) return row;  // if it fails, the search decides whether it goes on with the next row
    unlessFailed(failure_, [&] { openNext(); });
  }
  return nullptr;
}

}  // namespace vorn

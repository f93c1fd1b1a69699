/*
 * Steps through the rows of a query for a client. The constructor already fetches the first row,
 * nextRow hands out that row and then the following ones, and stop releases everything at the end
 * or after an error. When the statement has to be given up early, park copies the remaining rows
 * to a spool, from which nextRow continues without the client noticing.
 */
#include "storage/queries/query_cursor.h"

#include <algorithm>
#include <utility>

namespace vorn::storage {

QueryCursor::QueryCursor(QueryResult& result, std::shared_ptr<const QuerySchema> schema, TableQuery query,
                         bool recycling)
    : Reader(result.connection()),
      result_(&result),
      schema_(std::move(schema)),
      query_(std::move(query)),
      isRecycling_(recycling),
      rows_(result, schema_, query_.fields(), query_.output(), query_.outputTimeOffset()),
      statement_(connection().prepareForeign(query_.select())) {
  offerFeatures(schema_->shape >= 0);
  // The check in nextRow needs the positions in the statement, which may select only some of the
  // fields. They are found once here and not for each row.
  for (int column = 0; column < std::ssize(query_.fields()); ++column)
    if (std::ranges::count(schema_->inferred, query_.fields()[column])) inferredColumns_.push_back(column);
  query_.bind(statement_);
  setReading(true);
  // Stepping now makes errors in running the query appear on opening.
  if (statement_.step())
    state_ = State::OnNewRow;
  else
    setReading(false);
}

// The connection may be destroyed together with the result, before the Reader base is.
QueryCursor::~QueryCursor() { setReading(false); }

Ref<IRow> QueryCursor::nextRow() {
  // After a failure each further call reports it again, instead of looking like the normal end.
  if (failed(failure_)) throw Failure(failure_);
  sqlite3_stmt* values = nullptr;
  try {
    values = step();
  } catch (const Failure& failure) {
    stop(failure.result);
    throw;
  } catch (const std::bad_alloc&) {
    stop(E_OUTOFMEMORY);
    throw;
  }
  if (!values) {
    stop(S_OK);
    return nullptr;
  }
  // A value that cannot be read is reported, and the next call goes on with the next row.
  for (const int column : inferredColumns_) schema_->requireInferredType(query_.fields()[column], values, column);
  return isRecycling_ ? rows_.refill(values) : rows_.make(values);
}

sqlite3_stmt* QueryCursor::step() {
  if (state_ == State::AtEnd) return nullptr;
  if (state_ == State::Parked) return spool_->next();
  // The exchange tells whether the constructor's row is still to be handed out. Only if not does
  // the statement advance; otherwise the first row would be skipped.
  const bool hasRow = std::exchange(state_, State::OnOldRow) == State::OnNewRow || statement_.step();
  return hasRow ? statement_.get() : nullptr;
}

void QueryCursor::stop(HRESULT result) noexcept {
  failure_ = result;
  state_ = State::AtEnd;
  statement_ = {};
  spool_.reset();
  setReading(false);
}

void QueryCursor::park() noexcept {
  // Without a spool there were no rows left, and the cursor simply ends. A failed copy is kept for
  // the next call of nextRow, as nobody can be told here.
  if (const HRESULT copied = guard([&] { copyRemainder(); }); failed(copied) || !spool_) return stop(copied);
  state_ = State::Parked;
  statement_ = {};
}

void QueryCursor::copyRemainder() {
  // Using step includes a first row that was not yet handed out. Inferred types are not checked
  // until nextRow reads the copy.
  while (sqlite3_stmt* const values = step()) {
    if (!spool_) spool_.emplace(static_cast<int>(query_.fields().size()));
    spool_->add(values);
  }
}

}  // namespace vorn::storage

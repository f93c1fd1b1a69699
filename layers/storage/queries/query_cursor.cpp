#include "storage/queries/query_cursor.h"

#include <algorithm>

namespace vorn::storage {

QueryCursor::QueryCursor(QueryResult& result, TableQuery query, bool recycling)
    : Reader(result.connection()),
      result_(&result),
      query_(std::move(query)),
      isRecycling_(recycling),
      rows_(result, result.schema(), query_.fields(), query_.output()),
      statement_(connection().prepareForeign(query_.select())) {
  const QuerySchema& schema = *result.schema();
  offerFeatures(schema.shape >= 0);
  for (int column = 0; column < std::ssize(query_.fields()); ++column)
    if (std::ranges::count(schema.inferred, query_.fields()[column])) inferredColumns_.push_back(column);
  query_.bind(statement_);
  if (!statement_.step()) return;
  state_ = State::OnNewRow;
  setReading(true);
}

// The connection may be destroyed together with the result, before the Reader base is.
QueryCursor::~QueryCursor() { setReading(false); }

Ref<IRow> QueryCursor::nextRow() {
  if (failed(failure_)) throw Failure(failure_);
  try {
    if (!step()) return nullptr;
    for (const int column : inferredColumns_)
      result_->schema()->requireInferredType(query_.fields()[column], statement_, column);
    return isRecycling_ ? rows_.refill(statement_.get()) : rows_.make(statement_.get());
  } catch (const Failure& failure) {
    stop(failure.result);
    throw;
  } catch (const std::bad_alloc&) {
    stop(E_OUTOFMEMORY);
    throw;
  }
}

bool QueryCursor::step() {
  if (state_ == State::Parked) return stepCopies();
  if (state_ == State::OnNewRow || (state_ == State::OnOldRow && statement_.step())) {
    state_ = State::OnOldRow;
    return true;
  }
  stop(S_OK);
  return false;
}

bool QueryCursor::stepCopies() {
  const size_t count = query_.fields().size();
  if (nextCopy_ == copies_.size()) {
    stop(S_OK);
    return false;
  }
  if (!statement_) {
    std::string sql = "SELECT ?";
    for (size_t i = 1; i < count; ++i) sql += ", ?";
    statement_ = connection().prepare(sql);
  }
  statement_.reset();
  for (size_t i = 0; i < count; ++i)
    if (sqlite3_bind_value(statement_.get(), static_cast<int>(i) + 1, copies_[nextCopy_++].get()))
      throw std::bad_alloc();
  setReading(true);
  return statement_.step();
}

void QueryCursor::stop(HRESULT result) noexcept {
  failure_ = result;
  state_ = State::AtEnd;
  statement_ = {};
  copies_.clear();
  setReading(false);
}

void QueryCursor::park() noexcept {
  if (state_ == State::Parked) return statement_.reset();
  if (const HRESULT copied = guard([&] { copyRemainder(); }); failed(copied)) return stop(copied);
  state_ = State::Parked;
  statement_ = {};
}

void QueryCursor::copyRemainder() {
  for (bool hasRow = state_ == State::OnNewRow || statement_.step(); hasRow; hasRow = statement_.step())
    for (int column = 0; column < std::ssize(query_.fields()); ++column)
      if (!copies_.emplace_back(sqlite3_value_dup(sqlite3_column_value(statement_.get(), column))))
        throw std::bad_alloc();
}

}  // namespace vorn::storage

#include "storage/cursors/row_walk.h"

#include <fmt/format.h>

#include <utility>

#include <vorn/errors.h>

namespace vorn::storage {

RowWalk::RowWalk(const Table& table, TableQuery query)
    : Reader(table.connection()),
      table_(table.schema()),
      query_(std::move(query)),
      source_((query_.isWholeTable() || query_.onlySkips()) && query_.findsRows() ? Source::Table : Source::Search),
      watch_(connection(), table_, table.schemaReadAt(), query_.fields()) {
  prepare();         // invalid SQL fails here, not at the first row
  watch_.require();  // a statement from the cache may be older than the schema
}

RowWalk::RowWalk(const Table& table, TableQuery query, std::vector<int64_t> ids)
    : Reader(table.connection()),
      table_(table.schema()),
      query_(std::move(query)),
      source_(Source::List),
      watch_(connection(), table_, table.schemaReadAt(), query_.fields()),
      ids_(std::move(ids)) {
  prepare();
  watch_.require();
}

void RowWalk::prepare() {
  const std::string id = table_->sqlName + '.' + kRowId;
  std::string sql = source_ == Source::Table ? query_.selectWholeTable() : query_.select();
  if (source_ == Source::Table) {
    if (wasParked_) sql += fmt::format(" WHERE {0} > ? AND {0} <= ?", id);
    sql += " ORDER BY " + id;
  } else if (source_ == Source::List) {
    sql =
        fmt::format("SELECT {} FROM vorn_ids(?) CROSS JOIN {} ON {} = vorn$id", query_.columns(), table_->sqlName, id);
  } else if (source_ == Source::Copies) {
    sql = "SELECT ?";
    for (size_t i = 1; i < query_.fields().size(); ++i) sql += ", ?";
  }
  statement_ = connection().prepare(sql);
}

bool RowWalk::step() {
  if (std::exchange(repeatsRow_, false)) return true;
  if (failed(failure_)) throw Failure(failure_);
  if (isAtEnd_) return false;
  if (isRunning_ && source_ != Source::Copies) return advance();
  try {
    return connection().withCurrentSchema([&] { return start() && advance(); });
  } catch (const Failure& failure) {
    if (failure.result != error::ColumnNotFound) throw;
    // The clauses were valid at the search, so one of their fields was deleted since.
    throw Failure(error::CursorInvalidated, failure.message);
  }
}

bool RowWalk::advance() {
  isRunning_ = false;  // stays false if the step throws
  if (!statement_.step()) {
    isAtEnd_ = true;
    setReading(false);
    return false;
  }
  isRunning_ = wasStarted_ = true;
  if (query_.findsRows()) id_ = statement_.integer(query_.idColumn());
  if (source_ == Source::List)
    while (ids_[nextId_++] != id_) {  // skips the ids of rows that do not exist
    }
  return true;
}

// Whether the search leaves out the current row of a table scan. Behind a long run of such rows, the scan starts anew.
bool RowWalk::skipsRow() {
  constexpr int64_t kLongRun = 50;
  const IdSet* const skipped = query_.skippedIds();
  if (!skipped || source_ != Source::Table || !skipped->contains(id_)) return false;
  const int64_t last = skipped->lastOfRun(id_);
  if (last - id_ < kLongRun) return true;
  id_ = last;
  isRunning_ = false;
  statement_.reset();
  return true;
}

bool RowWalk::start() {
  if (wasStarted_ && source_ == Source::Search) {  // a step failed, and a search cannot resume
    failure_ = error::CursorInvalidated;
    throw Failure(failure_);
  }
  if (source_ != Source::Copies) watch_.require();
  // After a failed step, a table scan resumes as if it had been parked.
  if (wasStarted_ && source_ == Source::Table && !std::exchange(wasParked_, true)) statement_ = {};
  if (!statement_) prepare();
  switch (source_) {
    case Source::Table:
      if (!wasParked_) break;
      statement_.bind(1, id_);
      statement_.bind(2, last_);
      break;
    case Source::Search:
      query_.bind(statement_);
      break;
    case Source::List:
      idsLeft_ = IdList(ids_).subspan(nextId_);
      bindIds(statement_, 1, idsLeft_);
      break;
    case Source::Copies:
      statement_.reset();
      if (nextCopy_ == copies_.size()) return false;
      for (size_t i = 0; i < query_.fields().size(); ++i)
        if (sqlite3_bind_value(statement_.get(), static_cast<int>(i) + 1, copies_[nextCopy_++].get()))
          throw std::bad_alloc();
      break;
  }
  setReading(true);
  return true;
}

void RowWalk::park() noexcept {
  if (!isRunning_) return;
  if (const HRESULT saved = guard([&] { saveRemainder(); }); failed(saved)) failure_ = saved;
  if (std::exchange(wasParked_, true))
    statement_.reset();
  else
    statement_ = {};  // resuming needs different SQL
  isRunning_ = repeatsRow_ = false;
}

// Scans in rowid order and lists of rowids find the same rows after an update. So do most searches if the row is the
// current one or belongs to another table; any other row might not match any longer. There are two exceptions: a row
// that is to be returned again has to be read again, and a table without an id may be a virtual one, some of which
// refuse to be written while they are read.
bool RowWalk::allowsUpdate(int32_t classId, int64_t rowid) noexcept {
  if (repeatsRow_ || table_->id < 0) return false;
  if (source_ != Source::Search) return source_ != Source::Copies;
  if (classId == table_->id && rowid != id_) return false;
  return succeeded(guard([&] {
    if (!updated_.count() && !(query_.findsRows() && query_.testsEachRowAlone())) return E_FAIL;
    if (classId == table_->id) updated_.add(rowid);
    return S_OK;
  }));
}

void RowWalk::saveRemainder() {
  // Rows inserted from now on are excluded, or a loop that inserts a copy of each row would never end.
  if (source_ == Source::Table && last_ == INT64_MAX)
    last_ = connection().prepare(fmt::format("SELECT max({}) FROM {}", kRowId, table_->sqlName)).number();
  if (source_ == Source::Table) id_ -= repeatsRow_;
  if (source_ == Source::List) nextId_ -= repeatsRow_;
  if (source_ == Source::Copies && repeatsRow_) nextCopy_ -= query_.fields().size();
  if (source_ != Source::Search) return;
  for (bool hasRow = repeatsRow_ || statement_.step(); hasRow; hasRow = statement_.step()) {
    if (query_.findsRows()) {
      const int64_t id = statement_.integer(query_.idColumn());
      if (!updated_.contains(id)) ids_.push_back(id);
      continue;
    }
    for (size_t i = 0; i < query_.fields().size(); ++i) {
      copies_.emplace_back(sqlite3_value_dup(sqlite3_column_value(statement_.get(), static_cast<int>(i))));
      if (!copies_.back()) throw std::bad_alloc();
    }
  }
  source_ = query_.findsRows() ? Source::List : Source::Copies;
  statement_ = {};
}

}  // namespace vorn::storage

#include "storage/cursors/row_walk.h"

#include <fmt/format.h>

#include <utility>

#include <vorn/errors.h>

namespace vorn::storage {

RowWalk::RowWalk(const Table& table, TableQuery query)
    : Reader(table.connection()),
      table_(table.schema()),
      query_(std::move(query)),
      source_(query_.isWholeTable() && query_.findsRows() ? Source::Table : Source::Search),
      watch_(connection(), table_, table.schemaMark(), query_.fields()) {
  prepare();  // a clause that is no SQL fails now, not at the first row
}

RowWalk::RowWalk(const Table& table, std::vector<int64_t> ids)
    : Reader(table.connection()),
      table_(table.schema()),
      query_(*table_, nullptr),
      source_(Source::List),
      watch_(connection(), table_, table.schemaMark(), query_.fields()),
      ids_(std::move(ids)) {
  prepare();
}

void RowWalk::prepare() {
  const std::string id = table_->sqlName + '.' + kRowId;
  std::string sql = query_.select();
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
  if (std::exchange(isAgain_, false)) return true;
  if (failed(failure_)) throw Failure(failure_);
  if (isAtEnd_ || ((!isRunning_ || source_ == Source::Copies) && !start())) return false;
  isRunning_ = false;  // should this step fail
  if (!statement_.step()) {
    isAtEnd_ = true;
    setReading(false);
    return false;
  }
  isRunning_ = true;
  if (query_.findsRows()) id_ = statement_.integer(query_.idColumn());
  if (source_ == Source::List)
    while (ids_[nextId_++] != id_) {  // passed over: they are gone
    }
  return true;
}

bool RowWalk::start() {
  if (wasStarted_ && source_ == Source::Search) {  // it broke off, and nobody knows where
    failure_ = error::CursorInvalidated;
    throw Failure(failure_);
  }
  if (source_ != Source::Copies) watch_.require();
  // After a step that failed it goes on behind the last row, too.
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
  isRunning_ = wasStarted_ = true;
  return true;
}

void RowWalk::park() noexcept {
  if (!isRunning_) return;
  if (const HRESULT noted = guard([&] { noteRest(); }); failed(noted)) failure_ = noted;
  if (std::exchange(wasParked_, true))
    statement_.reset();
  else
    statement_ = {};  // another one goes on
  isRunning_ = isAgain_ = false;
}

void RowWalk::noteRest() {
  // Rows that come in from now on are not walked through: who copies every row would never end.
  const bool reusesNumbers = query_.findsRows() && (table_->key < 0 || table_->id < 0);
  if ((source_ == Source::Table || reusesNumbers) && last_ == INT64_MAX)
    last_ = connection().prepare(fmt::format("SELECT max({}) FROM {}", kRowId, table_->sqlName)).number();
  if (reusesNumbers && !reused_) reused_.emplace(connection(), *table_, last_);
  if (source_ == Source::Table) id_ -= isAgain_;
  if (source_ == Source::List) nextId_ -= isAgain_;
  if (source_ == Source::Copies && isAgain_) nextCopy_ -= query_.fields().size();
  if (source_ != Source::Search) return;
  for (bool hasRow = isAgain_ || statement_.step(); hasRow; hasRow = statement_.step()) {
    if (query_.findsRows()) {
      ids_.push_back(statement_.integer(query_.idColumn()));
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

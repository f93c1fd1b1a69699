#include "storage/sqlite/undo_log.h"

#include <fmt/format.h>

#include <algorithm>

#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

// The memory for old rows.
constexpr size_t kMostOfOperation = 4 << 20, kMostOfSession = 512 << 20;
constexpr size_t kSizeOfValue = 80;  // roughly, without the characters or bytes

}  // namespace

// --- Recorder ------------------------------------------------------------------------------------

// Unlike the update hook, the pre-update hook also reports the rows of a DELETE without a condition, provided that the
// statement was prepared while the hook was installed.
UndoRecorder::UndoRecorder(Connection& connection) noexcept : connection_(connection) {
  sqlite3_preupdate_hook(connection_.get(), onWrite, this);
  connection_.reportAllWrites();
}

UndoRecorder::~UndoRecorder() { sqlite3_preupdate_hook(connection_.get(), nullptr, nullptr); }

// SQLite's own tables are not restored: sequences must never go back, and statistics are only estimates.
void UndoRecorder::onWrite(void* recorder, sqlite3* database, int action, const char*, const char* table,
                           sqlite3_int64 oldRowid, sqlite3_int64 newRowid) noexcept {
  UndoLog* const log = static_cast<UndoRecorder*>(recorder)->log_;
  const std::string_view name = table;
  if (!log || name.starts_with("sqlite_") || (!log->isRecording_ && name.starts_with(kSystemPrefix))) return;
  const HRESULT result = guard([&] {
    if (action != SQLITE_INSERT) log->add(database, name, oldRowid, true);
    if (action == SQLITE_INSERT || (action == SQLITE_UPDATE && newRowid != oldRowid))
      log->add(database, name, newRowid, false);
  });
  if (failed(result)) log->stopRecording();
}

void UndoRecorder::setSchema(int64_t version) {
  if (version == schemaVersion_) return;
  tables_.clear();
  hasOtherVirtualTables_ = connection_
                               .prepare(
                                   "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND rootpage = 0 AND "
                                   "name NOT LIKE 'vorn\\_shapes\\_%' ESCAPE '\\'")
                               .number();
  schemaVersion_ = version;
}

const UndoRecorder::Table& UndoRecorder::describe(const std::string& name) {
  if (const auto known = tables_.find(name); known != tables_.end()) return known->second;
  Table table;
  std::string sqlName, columns = kRowId, parameters = "?";
  bool isExact = !hasOtherVirtualTables_;
  Statement column = connection_.prepare(
      "SELECT printf('\"%w\"', ?1), printf('\"%w\"', name), dflt_value IS NOT NULL, "
      "hidden OR wr OR name = ?2 COLLATE NOCASE "
      "FROM (SELECT wr FROM pragma_table_list(?1) WHERE schema = 'main') CROSS JOIN pragma_table_xinfo(?1)",
      std::string_view(name), std::string_view(kRowId));
  while (column.step()) {
    ++table.columns;
    sqlName = column.characters(0);
    columns.append(", ").append(column.characters(1));
    parameters += ", ?";
    if (column.integer(2)) table.withDefaults = table.columns;
    isExact &= !column.integer(3);
  }
  if (isExact && table.columns) {
    table.replaceRow = fmt::format("INSERT OR REPLACE INTO {} ({}) VALUES ({})", sqlName, columns, parameters);
    table.deleteRow = fmt::format("DELETE FROM {} WHERE {} = ?", sqlName, kRowId);
  }
  return tables_.emplace(name, std::move(table)).first->second;
}

// --- Log -----------------------------------------------------------------------------------------

UndoLog::UndoLog(UndoRecorder& recorder)
    : recorder_(recorder), connection_(recorder.connection_), writesBefore_(connection_.lastWrite()) {
  openSavepoint();
  recorder_.log_ = this;
}

UndoLog::~UndoLog() {
  forget(0);
  if (recorder_.log_ == this) recorder_.log_ = nullptr;
}

void UndoLog::openSavepoint() {
  schema_ = connection_.schemaMark();
  savepoint_.emplace(connection_, Connection::Change::Purpose::EditOperation);
}

void UndoLog::add(sqlite3* database, std::string_view table, int64_t rowid, bool exists) {
  const std::string* const name = written_->add(table, rowid);
  if (!name || !isRecording_) return;
  Row row{name, rowid, sizeof row, {}};
  const int columns = exists ? sqlite3_preupdate_count(database) : 0;
  row.values.reserve(columns);
  for (int i = 0; i < columns; ++i) {
    sqlite3_value* value = nullptr;
    if (sqlite3_preupdate_old(database, i, &value)) return stopRecording();
    const int type = sqlite3_value_type(value);
    row.size += kSizeOfValue + (type == SQLITE_TEXT || type == SQLITE_BLOB ? sqlite3_value_bytes(value) : 0);
    if (memory_ + row.size > kMostOfOperation || recorder_.memory_ + row.size > kMostOfSession) return stopRecording();
    row.values.push_back(type == SQLITE_NULL ? nullptr : copyOf(value));
  }
  rows_.push_back(std::move(row));
  memory_ += rows_.back().size;
  recorder_.memory_ += rows_.back().size;
}

void UndoLog::forget(size_t first) noexcept {
  for (; rows_.size() > first; rows_.pop_back()) {
    memory_ -= rows_.back().size;
    recorder_.memory_ -= rows_.back().size;
  }
}

void UndoLog::stopRecording() noexcept {
  isRecording_ = false;
  forget(settled_);
}

bool UndoLog::canRestore() {
  if (!isRecording_ || connection_.schemaMark() != schema_) return false;
  recorder_.setSchema(schema_.version);
  return std::all_of(rows_.begin() + static_cast<ptrdiff_t>(settled_), rows_.end(), [&](const Row& row) {
    const UndoRecorder::Table& table = recorder_.describe(*row.table);
    if (table.replaceRow.empty() || row.values.empty()) return !table.replaceRow.empty();
    const auto last = std::find_if(row.values.rbegin(), row.values.rend(), [](const auto& value) { return !!value; });
    return row.values.size() == table.columns && static_cast<size_t>(row.values.rend() - last) >= table.withDefaults;
  });
}

void UndoLog::settle() {
  if (!canRestore()) {
    stopRecording();
    isLost_ |= !savepoint_;
    return;
  }
  if (savepoint_) savepoint_->commit();
  savepoint_.reset();
  isSettled_ = true;
  settled_ = rows_.size();
}

void UndoLog::resume() noexcept {
  recorder_.log_ = this;
  if (!savepoint_) static_cast<void>(guard([&] { openSavepoint(); }));
}

void UndoLog::undo() {
  recorder_.log_ = nullptr;
  try {
    if (isSettled_ && !connection_.wasRolledBack()) settle();
    if (isLost_) throw Failure(E_OUTOFMEMORY, u"There was no memory to record what would have to be undone.");
    if (savepoint_) recorder_.schemaVersion_.reset();
    savepoint_.reset();
    if (isSettled_ && !connection_.wasRolledBack()) connection_.undo(writesBefore_, [&] { restore(); });
  } catch (...) {
    resume();
    throw;
  }
}

// Each row is either deleted or replaced. So no unique index can be violated for long: a row that is in the way was
// written by the operation, too, and REPLACE only deletes it earlier.
void UndoLog::restore() {
  recorder_.setSchema(connection_.schemaMark().version);
  for (const Row& row : rows_)
    if (row.values.empty()) connection_.run(recorder_.describe(*row.table).deleteRow, row.rowid);
  for (const Row& row : rows_) {
    if (row.values.empty()) continue;
    Statement replacement = connection_.prepare(recorder_.describe(*row.table).replaceRow, row.rowid);
    for (int index = 1; const ValueCopy& value : row.values)
      if (++index; value && sqlite3_bind_value(replacement.get(), index, value.get())) throw std::bad_alloc();
    replacement.run();
  }
}

}  // namespace vorn::storage

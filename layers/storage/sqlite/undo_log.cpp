#include "storage/sqlite/undo_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "storage/schema/schema.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

// Copying a row can take longer than updating it, so very large operations, of which a session has few, are not
// recorded.
constexpr size_t kMostRows = 20'000;
constexpr int kMostOfOperation = 16 << 20, kMostOfSession = 512 << 20;  // in bytes

// Values are stored as their type, which is followed by a number, or by a size and as many bytes. Copies that SQLite
// makes would take several times as long, and more memory.
template <class T>
void put(std::string& to, const T& value) {
  to.append(reinterpret_cast<const char*>(&value), sizeof value);
}
void putValue(std::string& to, sqlite3_value* value) {
  const int type = sqlite3_value_type(value);
  to += static_cast<char>(type);
  if (type == SQLITE_INTEGER) return put(to, sqlite3_value_int64(value));
  if (type == SQLITE_FLOAT) return put(to, sqlite3_value_double(value));
  if (type == SQLITE_NULL) return;
  const void* const bytes = type == SQLITE_TEXT ? sqlite3_value_text(value) : sqlite3_value_blob(value);
  const int size = sqlite3_value_bytes(value);
  if ((!bytes && (size || type == SQLITE_TEXT)) || size > kMostOfOperation) throw std::bad_alloc();
  put(to, size);
  to.append(static_cast<const char*>(bytes), size);
}

template <class T>
T take(const char*& from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  from += sizeof value;
  return value;
}
void bindNext(Statement& statement, int index, const char*& from) {
  const char type = *from++;
  if (type == SQLITE_INTEGER) return statement.bind(index, take<int64_t>(from));
  if (type == SQLITE_FLOAT) return statement.bind(index, take<double>(from));
  if (type == SQLITE_NULL) return statement.bind(index, nullptr);
  const auto size = static_cast<size_t>(take<int>(from));
  type == SQLITE_TEXT ? statement.bindText(index, {from, size}) : statement.bindBlob(index, from, size);
  from += size;
}

}  // namespace

// --- Recorder ------------------------------------------------------------------------------------

// Unlike the update hook, the pre-update hook also reports the rows of a DELETE without a condition, provided that the
// statement was prepared while the hook was installed. The same is true of one in a trigger. So all statements are
// prepared again.
UndoRecorder::UndoRecorder(Connection& connection) noexcept : connection_(connection) {
  sqlite3_preupdate_hook(connection_.get(), onWrite, this);
  connection_.parkReaders();
  const Connection::Settings renewing(connection_, {SQLITE_DBCONFIG_ENABLE_TRIGGER});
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
  // Only a table WITHOUT ROWID has an index of its own name. pragma_table_list, which says this too, opens all virtual
  // tables and views first.
  Statement column = connection_.prepare(
      "SELECT printf('\"%w\"', ?1), printf('\"%w\"', name), dflt_value IS NOT NULL, "
      "hidden OR name = ?2 COLLATE NOCASE OR EXISTS (SELECT 1 FROM pragma_index_info(?1)) "
      "FROM pragma_table_xinfo(?1)",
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

UndoLog::UndoLog(UndoRecorder& recorder) : recorder_(recorder), connection_(recorder.connection_) {
  openSavepoint();
  recorder_.log_ = this;
}

UndoLog::~UndoLog() {
  recorder_.memory_ -= memory_;
  if (recorder_.log_ == this) recorder_.log_ = nullptr;
}

void UndoLog::openSavepoint() {
  schema_ = connection_.history().schemaMark();
  savepoint_.emplace(connection_, Connection::Change::Purpose::EditOperation);
}

void UndoLog::add(sqlite3* database, std::string_view table, int64_t rowid, bool exists) {
  const std::string* const name = written_->add(table, rowid);
  if (!name || !isRecording_) return;
  Row row{name, rowid, values_.size(), exists ? static_cast<uint32_t>(sqlite3_preupdate_count(database)) : 0};
  for (uint32_t i = 0; i < row.columns; ++i) {
    sqlite3_value* value = nullptr;
    if (sqlite3_preupdate_old(database, static_cast<int>(i), &value)) return stopRecording();
    if (sqlite3_value_type(value) != SQLITE_NULL) row.filled = i + 1;
    putValue(values_, value);
  }
  rows_.push_back(row);
  countMemory();
  if (rows_.size() > kMostRows || memory_ > kMostOfOperation || recorder_.memory_ > kMostOfSession) stopRecording();
}

void UndoLog::countMemory() noexcept {
  recorder_.memory_ -= memory_;
  memory_ = static_cast<int64_t>(rows_.size() * sizeof(Row) + values_.size());
  recorder_.memory_ += memory_;
}

void UndoLog::shrink() noexcept {
  rows_.shrink_to_fit();
  values_.shrink_to_fit();
  countMemory();
}

void UndoLog::stopRecording() noexcept {
  isRecording_ = false;
  if (settled_ < rows_.size()) {
    values_.resize(rows_[settled_].values);
    rows_.erase(rows_.begin() + static_cast<ptrdiff_t>(settled_), rows_.end());
  }
  shrink();
}

bool UndoLog::canRestore() {
  if (!isRecording_ || connection_.history().schemaMark() != schema_) return false;
  recorder_.setSchema(schema_.version);
  return std::all_of(rows_.begin() + static_cast<ptrdiff_t>(settled_), rows_.end(), [&](const Row& row) {
    const UndoRecorder::Table& table = recorder_.describe(*row.table);
    return !table.replaceRow.empty() &&
           (!row.columns || (row.columns == table.columns && row.filled >= table.withDefaults));
  });
}

void UndoLog::settle() {
  connection_.completeIndexes();  // while this log records what is written
  if (!canRestore()) {
    stopRecording();
    isLost_ |= !savepoint_;
    return;
  }
  if (savepoint_) savepoint_->commit();
  savepoint_.reset();
  isSettled_ = true;
  settled_ = rows_.size();
  shrink();
}

void UndoLog::resume() noexcept {
  recorder_.log_ = this;
  if (!savepoint_) static_cast<void>(guard([&] { openSavepoint(); }));
}

void UndoLog::undo() {
  try {
    // If the log can restore the later writes too, everything is undone in one change, or nothing if that fails.
    if (isSettled_ && !connection_.wasRolledBack()) settle();
    recorder_.log_ = nullptr;
    if (isLost_) throw Failure(E_OUTOFMEMORY, u"There was no memory to record what would have to be undone.");
    if (savepoint_) recorder_.schemaVersion_.reset();
    savepoint_.reset();
    if (isSettled_ && !connection_.wasRolledBack()) connection_.undo([&] { restore(); });
  } catch (...) {
    resume();
    throw;
  }
}

// Each row is either deleted or replaced. So no unique index can be violated for long: a row that is in the way was
// written by the operation, too, and REPLACE only deletes it earlier.
void UndoLog::restore() {
  recorder_.setSchema(connection_.history().schemaMark().version);
  for (const Row& row : rows_)
    if (!row.columns) connection_.run(recorder_.describe(*row.table).deleteRow, row.rowid);
  for (const Row& row : rows_) {
    if (!row.columns) continue;
    Statement replacement = connection_.prepare(recorder_.describe(*row.table).replaceRow, row.rowid);
    const char* value = values_.data() + row.values;
    for (uint32_t i = 0; i < row.columns; ++i) bindNext(replacement, static_cast<int>(i) + 2, value);
    replacement.run();
  }
}

}  // namespace vorn::storage

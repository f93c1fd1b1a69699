#include "storage/sqlite/connection.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>
#include <utility>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "storage/schema/schema_tables.h"
#include "storage/sqlite/file.h"

namespace vorn::storage {
namespace {

constexpr size_t kIdleStatements = 100;

// What a failure is to a client. The database's own text follows where it says more.
struct Meaning {
  int code;
  HRESULT result;
  const char* text;
  bool withDetail = false;
};
constexpr Meaning kMeanings[] = {
    {SQLITE_BUSY, error::LockRefused, "Another process is writing to the workspace."},
    {SQLITE_LOCKED, error::LockRefused, "The table is in use."},
    {SQLITE_FULL, error::DatabaseError, "The disk is full. The change was undone."},
    {SQLITE_READONLY, error::ReadOnly, "The workspace can only be read."},
    {SQLITE_PERM, error::NoPermission, "The workspace file may not be opened."},
    {SQLITE_CANTOPEN, error::DatabaseError, "The workspace file can't be opened."},
    {SQLITE_NOTADB, error::WrongWorkspaceType, "The file is no workspace."},
    {SQLITE_CORRUPT, error::DatabaseError, "The workspace file is damaged or cut short."},
    {SQLITE_IOERR, error::DatabaseError, "The workspace file can't be read or written", true},
    {SQLITE_AUTH, error::NotSupported,
     "Transactions, settings, other files and changes of a table's fields have operations of their own."},
    {SQLITE_TOOBIG, error::DatabaseError, "The value is too large to be stored."},
};

bool isOwn(const char* name) { return name && !sqlite3_strnicmp(name, kSystemPrefix, sizeof kSystemPrefix - 1); }
// The index over shapes, not the tables in which it keeps its nodes.
bool isSpatialIndex(const char* name) {
  constexpr std::string_view kStart = "shapes_";
  if (!isOwn(name)) return false;
  const std::string_view rest = name + sizeof kSystemPrefix - 1;
  return rest.starts_with(kStart) && rest.find_first_not_of("0123456789", kStart.size()) == rest.npos;
}

// What a client's statement may do.
int authorize(void* foreign, int action, const char* first, const char* second, const char* database,
              const char* trigger) {
  auto& statement = *static_cast<Connection::Foreign*>(foreign);
  if (!statement.isPreparing) return SQLITE_OK;
  // A temporary table would hide the real one of its name.
  if (database && std::string_view(database) == "temp" && action != SQLITE_READ) return SQLITE_DENY;
  switch (action) {
    case SQLITE_ATTACH:
    case SQLITE_DETACH:
    case SQLITE_PRAGMA:
    case SQLITE_TRANSACTION:
    case SQLITE_SAVEPOINT:
    case SQLITE_ALTER_TABLE:     // the description of the table would no longer be true
    case SQLITE_CREATE_TRIGGER:  // it would run as part of the workspace's own statements
    case SQLITE_CREATE_TEMP_TRIGGER:
      return SQLITE_DENY;
    case SQLITE_CREATE_TABLE:
    case SQLITE_CREATE_VTABLE:
    case SQLITE_CREATE_VIEW:
    case SQLITE_DROP_VTABLE:
      return isOwn(first) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_CREATE_INDEX:
    case SQLITE_DROP_INDEX:
      return isOwn(first) || isOwn(second) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_DROP_TABLE:
      statement.dropsTable = true;
      return isOwn(first) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_DROP_TRIGGER:  // a table takes its own along
      return isOwn(first) && !statement.dropsTable ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_INSERT:
    case SQLITE_UPDATE:
    case SQLITE_DELETE:
      return isSpatialIndex(first) && !trigger ? SQLITE_DENY : SQLITE_OK;
    default:
      return SQLITE_OK;
  }
}

}  // namespace

// --- Statement -----------------------------------------------------------------------------------

Statement::~Statement() {
  if (statement_) connection_->giveBack(statement_);
}

void Statement::finish(int result) {
  sqlite3_reset(statement_);
  if (result == SQLITE_DONE) return;
  connection_->noticeRollback();
  connection_->raise(result);
}

void Statement::requireUnwritten() {
  if (connection_->written() == connection_->written_) return;
  reset();
  throw Failure(error::DatabaseError,
                u"Somebody wrote to the workspace since it was opened for reading: " + toUtf16(connection_->path()));
}

void Statement::bind(int index, int64_t value) { sqlite3_bind_int64(statement_, index, value); }
void Statement::bind(int index, double value) { sqlite3_bind_double(statement_, index, value); }
void Statement::bind(int index, std::nullptr_t) { sqlite3_bind_null(statement_, index); }
void Statement::bind(int index, std::string_view text) {
  if (const int result = sqlite3_bind_text64(statement_, index, text.data() ? text.data() : "", text.size(),
                                             SQLITE_TRANSIENT, SQLITE_UTF8))
    connection_->raise(result);
}
void Statement::bind(int index, std::u16string_view text) { bind(index, std::string_view(toUtf8(text))); }
void Statement::bindText(int index, std::string_view text) {
  if (const int result = sqlite3_bind_text64(statement_, index, text.data() ? text.data() : "", text.size(),
                                             SQLITE_STATIC, SQLITE_UTF8))
    connection_->raise(result);
}
void Statement::bindBlob(int index, const void* data, size_t size) {
  if (const int result = sqlite3_bind_blob64(statement_, index, size ? data : "", size, SQLITE_STATIC))
    connection_->raise(result);
}
void Statement::bindPointer(int index, void* pointer, const char* type) {
  sqlite3_bind_pointer(statement_, index, pointer, type, nullptr);
}

std::string_view Statement::characters(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
  if (!text && sqlite3_column_type(statement_, column) != SQLITE_NULL) throw std::bad_alloc();
  return {text ? text : "", static_cast<size_t>(sqlite3_column_bytes(statement_, column))};
}
std::u16string Statement::text(int column) const { return toUtf16(characters(column)); }
std::string_view Statement::blob(int column) const {
  const auto* data = static_cast<const char*>(sqlite3_column_blob(statement_, column));
  return {data ? data : "", static_cast<size_t>(sqlite3_column_bytes(statement_, column))};
}

// --- Reader --------------------------------------------------------------------------------------

void Reader::setReading(bool reading) {
  auto& readers = connection_.readers_;
  if (reading == (place_ != kNone)) return;
  if (reading) {
    readers.push_back(this);
    place_ = readers.size() - 1;
  } else {
    readers.back()->place_ = place_;
    readers[place_] = readers.back();
    readers.pop_back();
    place_ = kNone;
  }
}

void Connection::parkReaders() noexcept {
  while (!readers_.empty()) {
    Reader& reader = *readers_.back();
    reader.park();
    reader.setReading(false);
  }
}

// --- Connection ----------------------------------------------------------------------------------

Connection::Connection(const std::string& path) : path_(path), written_(written()), database_(openFile(path)) {
  readOnly_ = sqlite3_db_readonly(database_, "main") != 0;
  isFrozen_ = sqlite3_uri_boolean(sqlite3_db_filename(database_, "main"), "immutable", 0) != 0;
  sqlite3_set_authorizer(database_, authorize, &foreign_);
}

Connection::Written Connection::written() const noexcept {
  struct stat status {};
  if (stat(path_.c_str(), &status)) return {};
  return {status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_size};
}

Connection::~Connection() {
  // Whoever let rows wait has flushed them; a transaction that nobody committed never was.
  forgetStatements();
  sqlite3_close_v2(database_);
}

Statement Connection::prepare(std::string_view sql) {
  if (const auto known = idle_.find(sql); known != idle_.end()) {
    sqlite3_stmt* statement = known->second;
    idle_.erase(known);
    return {*this, statement};
  }
  return prepareNew(sql);
}

Statement Connection::prepareForeign(std::string_view sql) {
  foreign_.isPreparing = true;
  const std::unique_ptr<Foreign, void (*)(Foreign*)> end(&foreign_, [](Foreign* statement) { *statement = {}; });
  return prepareNew(sql);
}

Statement Connection::prepareNew(std::string_view sql) {
  sqlite3_stmt* statement = nullptr;
  const char* rest = nullptr;
  const int result = sqlite3_prepare_v3(database_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                                        &statement, &rest);
  if (result != SQLITE_OK) raise(result);
  Statement prepared(*this, statement);
  if (!statement || rest != sql.data() + sql.size())
    throw Failure(error::InvalidSql, u"One statement is expected: " + toUtf16(sql));
  return prepared;
}

void Connection::giveBack(sqlite3_stmt* statement) noexcept {
  sqlite3_reset(statement);
  sqlite3_clear_bindings(statement);
  // Clients' clauses come and go; those in use fill the place again at once.
  if (idle_.size() >= kIdleStatements) forgetStatements();
  try {
    if (idle_.emplace(sqlite3_sql(statement), statement).second) return;
  } catch (const std::bad_alloc&) {
  }
  sqlite3_finalize(statement);
}

void Connection::forgetStatements() noexcept {
  for (const auto& [sql, statement] : idle_) sqlite3_finalize(statement);
  idle_.clear();
}

void Connection::raise(int result) const {
  const int code = causeOf(database_, result);
  if (code == SQLITE_NOMEM) throw std::bad_alloc();
  const std::string_view detail = sqlite3_errmsg(database_);
  for (const Meaning& meaning : kMeanings)
    if (meaning.code == code)
      throw Failure(meaning.result,
                    toUtf16(meaning.withDetail ? fmt::format("{}: {}.", meaning.text, detail) : meaning.text));
  const auto says = [&](std::string_view part) { return detail.find(part) != std::string_view::npos; };
  HRESULT meaning = error::DatabaseError;
  if (code == SQLITE_ERROR) {
    meaning = error::InvalidSql;
    if (says("no such table")) meaning = error::TableNotFound;
    if (says("no such column")) meaning = error::ColumnNotFound;
  }
  throw Failure(meaning, toUtf16(detail));
}

// --- Transactions --------------------------------------------------------------------------------

void Connection::execute(const char* sql) {
  const int result = sqlite3_exec(database_, sql, nullptr, nullptr, nullptr);
  if (result == SQLITE_OK) return;
  noticeRollback();
  raise(result);
}

// After some failures the database has already undone everything.
void Connection::noticeRollback() noexcept {
  if (!sqlite3_get_autocommit(database_)) return;
  if (state_ == State::Waiting) {
    try {
      lost_.push_back(waitingNumber_);
    } catch (const std::bad_alloc&) {
      // The failure itself is reported all the same.
    }
    state_ = State::Idle;
  } else if (state_ == State::User) {
    state_ = State::Undone;
  } else if (!changes_) {
    return;
  }
  ++rollbacks_;
}

// Takes back everything but the numbers that rows got.
void Connection::rollBack(const char* sql) noexcept {
  ++rollbacks_;
  if (sqlite3_get_autocommit(database_)) return;
  parkReaders();
  RowNumbers numbers;
  static_cast<void>(guard([&] { numbers = rowNumbers(); }));
  sqlite3_exec(database_, sql, nullptr, nullptr, nullptr);
  static_cast<void>(guard([&] {
    if (numbers != rowNumbers()) undoneNumbers_.insert(undoneNumbers_.end(), numbers.begin(), numbers.end());
  }));
}

// All or nothing: what could not be written is not left open.
void Connection::commit() {
  parkReaders();  // what they found may be undone
  const int result = sqlite3_exec(database_, "COMMIT", nullptr, nullptr, nullptr);
  if (result == SQLITE_OK) return;
  try {
    raise(result);
  } catch (...) {
    rollBack();
    throw;
  }
}

Connection::RowNumbers Connection::rowNumbers() {
  RowNumbers numbers;
  Statement rows = prepare("SELECT name, seq FROM sqlite_sequence");
  while (rows.step()) numbers.emplace_back(rows.text(0), rows.integer(1));
  return numbers;
}

// Clients may still have rows that were undone, and must not find others under their numbers.
void Connection::keepUndoneNumbers() {
  RowNumbers numbers = std::exchange(undoneNumbers_, {});
  try {
    Change change(*this);
    for (const auto& [table, last] : numbers)
      run("UPDATE sqlite_sequence SET seq = ?2 WHERE name = ?1 AND seq < ?2", table, last);
    change.commit();
  } catch (...) {
    undoneNumbers_ = std::move(numbers);
    throw;
  }
}

// Before another process gives them out. What fails here is tried again with the next write.
void Connection::tryToKeepUndoneNumbers() noexcept {
  if (!undoneNumbers_.empty()) static_cast<void>(guard([&] { keepUndoneNumbers(); }));
}

void Connection::requireWritable() {
  if (readOnly_) throw Failure(error::ReadOnly, u"The workspace can only be read: " + toUtf16(path_));
  if (state_ == State::Undone)
    throw Failure(error::DatabaseError, u"The transaction was undone after an earlier failure and must be ended.");
  if (!undoneNumbers_.empty()) keepUndoneNumbers();
}

bool Connection::startTransaction() {
  if (inTransaction() || changes_) return false;
  requireWritable();
  flush();
  parkReaders();
  execute("BEGIN IMMEDIATE");
  state_ = State::User;
  return true;
}

void Connection::commitTransaction() {
  if (!inTransaction()) throw Failure(E_UNEXPECTED, u"No transaction is open.");
  tryToKeepUndoneNumbers();
  if (std::exchange(state_, State::Idle) == State::Undone)
    throw Failure(error::DatabaseError, u"The transaction was undone after an earlier failure.");
  commit();
}

void Connection::abortTransaction() {
  if (!inTransaction()) throw Failure(E_UNEXPECTED, u"No transaction is open.");
  parkReaders();
  rollBack();
  state_ = State::Idle;
  tryToKeepUndoneNumbers();
}

void Connection::beforeWrite() {
  requireWritable();
  if (!changes_) flush();
  parkReaders();
}

void Connection::beforeSideWrite() {
  requireWritable();
  parkReaders();
}

uint64_t Connection::beforeWaitingWrite() {
  requireWritable();
  parkReaders();
  if (state_ == State::User || changes_) return 0;
  if (state_ == State::Idle) {
    execute("BEGIN IMMEDIATE");
    state_ = State::Waiting;
    ++waitingNumber_;
  }
  return waitingNumber_;
}

bool Connection::flush() {
  if (state_ != State::Waiting) return false;
  try {
    commit();
  } catch (...) {
    lost_.push_back(waitingNumber_);
    state_ = State::Idle;
    throw;
  }
  state_ = State::Idle;
  return true;
}

bool Connection::wasLost(uint64_t number) const noexcept { return std::ranges::find(lost_, number) != lost_.end(); }

Connection::Change::Change(Connection& connection)
    : connection_(connection), nested_(connection.changes_ || connection.inTransaction()) {
  connection_.requireWritable();
  connection_.flush();
  connection_.parkReaders();
  connection_.execute(nested_ ? "SAVEPOINT change" : "BEGIN IMMEDIATE");
  ++connection_.changes_;
}

Connection::Change::~Change() {
  if (!open_) return;
  --connection_.changes_;
  connection_.parkReaders();
  if (!nested_)
    connection_.rollBack();
  else if (!sqlite3_get_autocommit(connection_.database_))
    connection_.rollBack("ROLLBACK TO change; RELEASE change");
}

void Connection::Change::commit() {
  open_ = false;
  --connection_.changes_;
  if (nested_)
    connection_.execute("RELEASE change");
  else
    connection_.commit();
}

}  // namespace vorn::storage

#include "storage/sqlite/connection.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <thread>
#include <utility>

#include <vorn/errors.h>

#include "framework/text/utf8.h"
#include "storage/schema/schema_tables.h"
#include "storage/schema/spatial_index.h"
#include "storage/sqlite/file.h"
#include "storage/sqlite/issued_rowids.h"

namespace vorn::storage {
namespace {

using namespace std::chrono_literals;

constexpr size_t kIdleStatements = 100;

// Maps an SQLite result code to the error that clients see. `withDetail` appends SQLite's own message.
struct ErrorMapping {
  int code;
  HRESULT result;
  const char* text;
  bool withDetail = false;
};
constexpr ErrorMapping kErrorMappings[] = {
    {SQLITE_BUSY, error::LockRefused, "Another connection is writing to the workspace."},
    {SQLITE_LOCKED, error::LockRefused, "The table is in use."},
    {SQLITE_FULL, error::DatabaseError, "The disk is full. The change was undone."},
    {SQLITE_READONLY, error::ReadOnly, "The workspace can only be read."},
    {SQLITE_PERM, error::NoPermission, "The workspace file may not be opened."},
    {SQLITE_CANTOPEN, error::DatabaseError, "The workspace file can't be opened."},
    {SQLITE_NOTADB, error::WrongWorkspaceType, "The file is not a workspace."},
    {SQLITE_CORRUPT, error::DatabaseError, "The workspace file is damaged or cut short."},
    {SQLITE_IOERR, error::DatabaseError, "The workspace file can't be read or written", true},
    {SQLITE_AUTH, error::NotSupported,
     "SQL may not control transactions, change settings, attach files, alter tables, create triggers or temporary "
     "objects, or change the system schema."},
    {SQLITE_TOOBIG, error::DatabaseError, "The value is too large to be stored."},
};

bool isSystemName(const char* name) { return name && !sqlite3_strnicmp(name, kSystemPrefix, sizeof kSystemPrefix - 1); }
// Whether only the library itself may create or drop this table or view.
bool isReservedName(const char* name) {
  constexpr std::string_view kCatalogPrefix = "GDB_";
  return isSystemName(name) || !sqlite3_strnicmp(name, kCatalogPrefix.data(), kCatalogPrefix.size());
}
// Whether only triggers write to this table.
bool isJournal(const char* name) {
  return !sqlite3_stricmp(name, kChangesTable) || !sqlite3_stricmp(name, kUnpublishedTable);
}
// Matches the R-tree itself, but not the shadow tables that store its nodes.
bool isSpatialIndex(const char* name) {
  constexpr std::string_view kStart = "shapes_";
  if (!isSystemName(name)) return false;
  const std::string_view rest = name + sizeof kSystemPrefix - 1;
  return rest.starts_with(kStart) && rest.find_first_not_of("0123456789", kStart.size()) == rest.npos;
}

// Runs cleanup whose failure is not reported. Unlike guard, it leaves the error information alone, which
// may describe the failure that caused the cleanup.
template <class Action>
void ignoreFailure(Action&& action) noexcept {
  try {
    action();
  } catch (...) {
  }
}

// Stops the connection's statements when they take too long.
class StepLimit {
 public:
  StepLimit(sqlite3* database, int32_t milliseconds) noexcept
      : database_(database), end_(std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds)) {
    constexpr int kInstructions = 10'000;  // between two checks; they take less than a millisecond
    sqlite3_progress_handler(
        database, kInstructions, [](void* self) { return int{static_cast<StepLimit*>(self)->mustStop()}; }, this);
  }
  ~StepLimit() { sqlite3_progress_handler(database_, 0, nullptr, nullptr); }
  StepLimit(const StepLimit&) = delete;
  StepLimit& operator=(const StepLimit&) = delete;

  bool hasStopped() const noexcept { return hasStopped_; }

 private:
  bool mustStop() noexcept { return hasStopped_ = std::chrono::steady_clock::now() > end_; }

  sqlite3* const database_;
  const std::chrono::steady_clock::time_point end_;
  bool hasStopped_ = false;
};

// Records something that the statement would change. Returns what the authorizer answers.
template <class Action>
int record(Connection::Foreign& statement, Action&& action) noexcept {
  try {
    action();
    return SQLITE_OK;
  } catch (const std::bad_alloc&) {
    statement.lacksMemory = true;
    return SQLITE_DENY;
  }
}

// The authorizer callback. It restricts only statements that prepareForeign is preparing.
int authorize(void* foreign, int action, const char* first, const char* second, const char* database,
              const char* trigger) {
  // SQLite runs this pragma, which writes, when a query reads the table pragma_optimize.
  if (action == SQLITE_PRAGMA && !sqlite3_stricmp(first, "optimize")) return SQLITE_DENY;
  auto& statement = *static_cast<Connection::Foreign*>(foreign);
  if (!statement.isPreparing) return SQLITE_OK;
  // A temporary table would hide the stored table of the same name.
  if (database && std::string_view(database) == "temp" && action != SQLITE_READ) return SQLITE_DENY;
  switch (action) {
    case SQLITE_ATTACH:
    case SQLITE_DETACH:
    case SQLITE_PRAGMA:
    case SQLITE_TRANSACTION:
    case SQLITE_SAVEPOINT:
    case SQLITE_ALTER_TABLE:     // the system tables would no longer describe the table
    case SQLITE_CREATE_TRIGGER:  // it would run inside the workspace's unrestricted statements
    case SQLITE_CREATE_TEMP_TRIGGER:
      return SQLITE_DENY;
    case SQLITE_CREATE_TABLE:
    case SQLITE_CREATE_VTABLE:
    case SQLITE_CREATE_VIEW:
    case SQLITE_DROP_VIEW:
      return isReservedName(first) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_DROP_VTABLE:
      return isSystemName(first) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_CREATE_INDEX:
    case SQLITE_DROP_INDEX:
      if (isSystemName(first) || isSystemName(second)) return SQLITE_DENY;
      return record(statement, [&] { statement.indexedTable = second; });
    case SQLITE_DROP_TABLE:
      statement.dropsTable = true;
      return isReservedName(first) ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_DROP_TRIGGER:  // dropping a table also drops its system triggers
      return isSystemName(first) && !statement.dropsTable ? SQLITE_DENY : SQLITE_OK;
    case SQLITE_INSERT:
    case SQLITE_UPDATE:
    case SQLITE_DELETE:
      if (trigger) return SQLITE_OK;
      if (isSystemName(first)) return isSpatialIndex(first) || isJournal(first) ? SQLITE_DENY : SQLITE_OK;
      return record(statement, [&] { statement.writtenTables.emplace(first); });
    default:
      return SQLITE_OK;
  }
}

}  // namespace

// --- Statement -----------------------------------------------------------------------------------

Statement::~Statement() {
  if (statement_) connection_->returnToCache(statement_, generation_);
}

bool Statement::stepWithLimit() {
  StepLimit limit(connection_->get(), timeLimit_);
  const int result = sqlite3_step(statement_);
  if (limit.hasStopped()) {
    sqlite3_reset(statement_);
    connection_->detectRollback(SQLITE_ABORT);
    throw Failure(E_ABORT, u"The search was stopped because it takes too long.");
  }
  if (connection_->isAlone_) requireFileUnchanged();
  return result == SQLITE_ROW || finish(result);
}

// Returns whether there is a row after all.
bool Statement::finish(int result) {
  for (int waits = 0; isIndexBeingWritten(result) && waitForTurn(nullptr, waits); ++waits)
    result = sqlite3_step(statement_);
  if (result == SQLITE_ROW) return true;
  sqlite3_reset(statement_);
  if (result == SQLITE_DONE) return false;
  connection_->detectRollback(result);
  connection_->throwError(result);
}

void Statement::requireFileUnchanged() {
  if (!connection_->isOutdated()) return;
  reset();
  throw Failure(error::DatabaseError,
                u"The workspace file was modified after it was opened read-only: " + toUtf16(connection_->path()));
}

void Statement::bind(int index, int64_t value) { sqlite3_bind_int64(statement_, index, value); }
void Statement::bind(int index, double value) { sqlite3_bind_double(statement_, index, value); }
void Statement::bind(int index, std::nullptr_t) { sqlite3_bind_null(statement_, index); }
void Statement::bind(int index, std::string_view text) {
  if (const int result = sqlite3_bind_text64(statement_, index, text.data() ? text.data() : "", text.size(),
                                             SQLITE_TRANSIENT, SQLITE_UTF8))
    connection_->throwError(result);
}
void Statement::bind(int index, std::u16string_view text) { bind(index, std::string_view(toUtf8(text))); }
void Statement::bindText(int index, std::string_view text) {
  if (const int result = sqlite3_bind_text64(statement_, index, text.data() ? text.data() : "", text.size(),
                                             SQLITE_STATIC, SQLITE_UTF8))
    connection_->throwError(result);
}
void Statement::bindBlob(int index, const void* data, size_t size) {
  if (const int result = sqlite3_bind_blob64(statement_, index, size ? data : "", size, SQLITE_STATIC))
    connection_->throwError(result);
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
  if (reading == (index_ != kNone)) return;
  if (reading) {
    if (readers.empty()) static_cast<void>(connection_.history_.readCommitMark());
    readers.push_back(this);
    index_ = readers.size() - 1;
  } else {
    readers.back()->index_ = index_;
    readers[index_] = readers.back();
    readers.pop_back();
    index_ = kNone;
  }
}

void Connection::parkReaders() noexcept {
  const bool isNested = std::exchange(isParking_, true);
  while (!readers_.empty()) {
    Reader& reader = *readers_.back();
    reader.park();
    reader.setReading(false);
  }
  isParking_ = isNested;
}

// Parks the readers if another connection has committed since their snapshot began, so that the next statement sees it.
void Connection::parkOutdatedReaders() noexcept {
  if (isParking_ || sqlite3_txn_state(database_, nullptr) != SQLITE_TXN_READ) return;  // a writer excludes all others
  const bool mayHaveChanged = fileWithSharedIndex_ || (readOnly_ && !isAlone_);
  if (mayHaveChanged && !history_.readCommitMark()) parkReaders();
}

// --- Connection ----------------------------------------------------------------------------------

// The delegation makes the destructor run if anything here throws.
Connection::Connection(const std::string& path) : Connection() {
  path_ = path;
  do {
    sqlite3_close(std::exchange(database_, nullptr));
    stampAtOpen_ = readStamp();
    const OpenedFile opened = openFile(path);
    database_ = opened.database;
    fileWithSharedIndex_ = opened.withSharedIndex;
    isAlone_ = opened.isAlone;
  } while (isOutdated());
  readOnly_ = sqlite3_db_readonly(database_, "main") != 0;
  registerSpatialFunctions(database_, waitingBoxes_);
  sqlite3_set_authorizer(database_, authorize, &foreign_);
  // After some failures SQLite rolls back the whole transaction, and each later write would commit by itself. So the
  // writes of a Change or transaction that was rolled back are refused.
  sqlite3_commit_hook(
      database_,
      [](void* self) {
        const auto& connection = *static_cast<const Connection*>(self);
        return int{connection.openChanges_ > 0 || connection.wasRolledBack()};
      },
      this);
  prepareControls();
}

// SQLite prepares its statements again after some settings were changed. These must not wait for that.
void Connection::prepareControls() {
  forgetIdleStatements();
  const auto renew = [this](Statement& statement, std::string_view sql) {
    Statement old = std::exchange(statement, prepareNew(sql));
    sqlite3_finalize(std::exchange(old.statement_, nullptr));
  };
  renew(commitAll_, "COMMIT");
  renew(rollBackAll_, "ROLLBACK");
  renew(rollBackToStart_, "ROLLBACK TO start");
  renew(rollBackChange_, "ROLLBACK TO change");
  renew(releaseChange_, "RELEASE change");
}

Connection::FileStamp Connection::readStamp() const {
  struct stat file {};
  struct stat log {};
  if (stat(path_.c_str(), &file)) return {};
  // A client that has only opened the file has created an empty log, which changes nothing.
  if (stat((path_ + "-wal").c_str(), &log) || !log.st_size) log = {};
  return {file.st_mtim.tv_sec, file.st_mtim.tv_nsec, file.st_size,
          log.st_mtim.tv_sec,  log.st_mtim.tv_nsec,  log.st_size};
}

Connection::~Connection() {
  for (Statement* kept :
       {&schemaVersionQuery_, &commitAll_, &rollBackAll_, &rollBackToStart_, &rollBackChange_, &releaseChange_})
    *kept = {};
  // The owner has flushed any buffered rows. Closing rolls back an uncommitted transaction.
  forgetIdleStatements();
  closeFile(database_);
}

Statement Connection::prepare(std::string_view sql) {
  if (isRollbackDue_) [[unlikely]]
    finishRollback();
  leaveOldSnapshot();
  prepareIndexesFor(sql);
  const auto known = std::ranges::find(idle_.rbegin(), idle_.rend(), sql, &IdleStatement::sql);
  if (known == idle_.rend()) return prepareNew(sql);
  sqlite3_stmt* statement = known->statement;
  idle_.erase(std::prev(known.base()));
  return {*this, statement};
}

Statement Connection::prepareForeign(std::string_view sql, Foreign* changes) {
  if (isRollbackDue_) finishRollback();
  leaveOldSnapshot();
  prepareIndexesFor(sql);
  foreign_.isPreparing = true;
  const std::unique_ptr<Foreign, void (*)(Foreign*)> end(&foreign_, [](Foreign* statement) { *statement = {}; });
  Statement prepared = prepareNew(sql);
  if (changes) *changes = std::move(foreign_);
  return prepared;
}

Statement Connection::prepareNew(std::string_view sql) {
  sqlite3_stmt* statement = nullptr;
  const char* rest = nullptr;
  int result = SQLITE_OK, waits = 0;
  do {
    result = sqlite3_prepare_v3(database_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT,
                                &statement, &rest);
  } while (isIndexBeingWritten(result) && waitForTurn(nullptr, waits++));
  if (result != SQLITE_OK) {
    detectRollback(result);  // preparing a statement on a virtual table runs SQL
    throwError(result);
  }
  Statement prepared(*this, statement);
  if (!statement || rest != sql.data() + sql.size())
    throw Failure(error::InvalidSql, u"One statement is expected: " + toUtf16(sql));
  return prepared;
}

void Connection::forgetIdleStatements() noexcept {
  for (const IdleStatement& idle : idle_) sqlite3_finalize(idle.statement);
  idle_.clear();
  ++generation_;
}

void Connection::returnToCache(sqlite3_stmt* statement, uint32_t generation) noexcept {
  if (generation != generation_) {
    sqlite3_finalize(statement);
    return;
  }
  sqlite3_reset(statement);
  sqlite3_clear_bindings(statement);
  if (idle_.size() == kIdleStatements) {
    sqlite3_finalize(idle_.front().statement);
    idle_.erase(idle_.begin());
  }
  try {
    idle_.push_back({sqlite3_sql(statement), statement});
  } catch (const std::bad_alloc&) {
    sqlite3_finalize(statement);
  }
}

bool Connection::mayBeOutdated(const Failure& failure) noexcept {
  return failure.result == error::TableNotFound || failure.result == error::ColumnNotFound ||
         failure.result == error::InvalidSql || failure.result == error::CursorInvalidated;
}

void Connection::throwError(int result) const {
  if (result == SQLITE_CONSTRAINT_COMMITHOOK)
    throw Failure(causeOfRollback(), u"The change was rolled back after an earlier failure.");
  const int code = isIndexBeingWritten(result) ? SQLITE_BUSY : causeOf(database_, result);
  if (code == SQLITE_NOMEM || foreign_.lacksMemory) throw std::bad_alloc();
  const std::string_view detail = sqlite3_errmsg(database_);
  for (const ErrorMapping& mapping : kErrorMappings)
    if (mapping.code == code)
      throw Failure(mapping.result,
                    toUtf16(mapping.withDetail ? fmt::format("{}: {}.", mapping.text, detail) : mapping.text));
  const auto mentions = [&](std::string_view part) { return detail.find(part) != std::string_view::npos; };
  HRESULT mapped = error::DatabaseError;
  // SQLITE_SCHEMA means that the schema changed once more while SQLite prepared the statement again.
  if (code == SQLITE_ERROR || code == SQLITE_SCHEMA) {
    mapped = error::InvalidSql;
    if (mentions("no such table")) mapped = error::TableNotFound;
    if (mentions("no such column")) mapped = error::ColumnNotFound;
  }
  throw Failure(mapped, toUtf16(detail));
}

// --- Transactions --------------------------------------------------------------------------------

void Connection::execute(const char* sql) {
  const int result = sqlite3_exec(database_, sql, nullptr, nullptr, nullptr);
  if (result == SQLITE_OK) return;
  detectRollback(result);
  throwError(result);
}

// SQLite accepts the setting only between transactions.
void Connection::setWaitsForDisk(bool waits) {
  if (waits == waitsForDisk_ || isTemporary_) return;
  execute(waits ? "PRAGMA synchronous = FULL" : "PRAGMA synchronous = NORMAL");
  waitsForDisk_ = waits;
}

void Connection::makeTemporary() {
  execute("PRAGMA synchronous = OFF");
  isTemporary_ = true;
}

// Updates the state after an error, because some errors make SQLite roll back the whole transaction.
void Connection::detectRollback(int cause) noexcept {
  if (!sqlite3_get_autocommit(database_)) return;
  waitingBoxes_.clear();
  wasMemoryShort_ |= causeOf(database_, cause) == SQLITE_NOMEM;
  if (state_ == State::Waiting) {
    endLostBatch();
  } else if (state_ == State::User) {
    state_ = State::RolledBack;
  } else if (!openChanges_) {
    return;
  }
  history_.countReversal();
}

// Begins a transaction with the lock for writing. A rollback to the savepoint keeps the lock, so that the rowids can be
// withheld before another client gets them. The savepoint must come first: in a transaction that has already begun,
// SQLite would copy each page that changes.
void Connection::begin() {
  run("SAVEPOINT start");
  try {
    run("DELETE FROM sqlite_sequence WHERE 0");  // only takes the lock
  } catch (...) {
    finishRollback();
    throw;
  }
}

// If the innermost change cannot be rolled back by itself, the whole transaction is.
void Connection::rollBack(Extent extent) noexcept {
  const bool isNested = extent == Extent::InnermostChange;
  history_.countReversal();
  waitingBoxes_.clear();
  // Otherwise, writeBackLongLog would take the pages of this transaction for those of the next one.
  int unused = 0;
  if (!isNested) sqlite3_db_status(database_, SQLITE_DBSTATUS_CACHE_WRITE, &unused, &unused, 1);
  if (sqlite3_get_autocommit(database_)) return;  // SQLite has rolled back already
  parkReaders();
  IssuedRowids issued(*this);
  ignoreFailure([&] { issued.note(); });
  const auto succeeds = [this](Statement& statement) {
    const int result = sqlite3_step(statement.get());
    statement.reset();
    wasMemoryShort_ |= result == SQLITE_NOMEM;
    return result == SQLITE_DONE;
  };
  if (succeeds(isNested ? rollBackChange_ : rollBackToStart_)) {
    bool hasWritten = false;
    ignoreFailure([&] {
      requireFileInPlace();  // a forked process does not have the lock
      hasWritten = issued.withhold();
    });
    if (isNested ? succeeds(releaseChange_) : hasWritten && succeeds(commitAll_)) return;
  }
  isRollbackDue_ = !succeeds(rollBackAll_);
  if (isNested && state_ == State::User) state_ = State::RolledBack;
}

Connection::Settings::Settings(Connection& connection, std::initializer_list<int> settings) noexcept
    : connection_(connection) {
  for (const int id : settings) {
    Setting& setting = changed_.at(count_++) = {id, 0};
    sqlite3_db_config(connection_.database_, id, -1, &setting.before);
    sqlite3_db_config(connection_.database_, id, 0, nullptr);
  }
  ignoreFailure([&] { connection_.prepareControls(); });
}

Connection::Settings::~Settings() {
  for (size_t i = 0; i < count_; ++i)
    sqlite3_db_config(connection_.database_, changed_[i].id, changed_[i].before, nullptr);
  ignoreFailure([&] { connection_.prepareControls(); });
}

// The sequences stay as they are, because no rowid may be issued twice.
void Connection::undo(const std::function<void()>& restore) {
  parkReaders();
  {
    // A write then changes only the rows that it names. The last setting protects the tables of an R-tree from all
    // statements but its own.
    const Settings settings(*this,
                            {SQLITE_DBCONFIG_ENABLE_TRIGGER, SQLITE_DBCONFIG_ENABLE_FKEY, SQLITE_DBCONFIG_DEFENSIVE});
    Change change(*this, Change::Purpose::EditOperation);
    restore();
    change.commit();
  }
  history_.countReversal();
}

// SQLite needs memory to roll back after a change of the schema. If there was none, the transaction is still open, and
// nothing may be read or written before it has ended.
void Connection::finishRollback() {
  isRollbackDue_ = false;  // first, because execute may come back here
  try {
    if (!sqlite3_get_autocommit(database_)) execute("ROLLBACK");
  } catch (...) {
    isRollbackDue_ = true;
    throw;
  }
}

// Rolls back if the commit fails, so that no transaction stays open.
void Connection::commit() {
  parkReaders();  // a failed commit rolls back rows that they may be reading
  try {
    requireFileInPlace();
    waitingBoxes_.write();
    const int result = sqlite3_step(commitAll_.get());
    commitAll_.reset();
    if (result != SQLITE_DONE) throwError(result);
    waitingBoxes_.clear();
  } catch (...) {
    rollBack();
    if (publisher_) publisher_->afterRollback();
    throw;
  }
  // Waiting clients ask for the lock once in a millisecond, so they would hardly ever get it between the transactions
  // of an import. A short pause now and then is enough.
  if (std::chrono::steady_clock::now() > latestPause_ + 50ms) {
    std::this_thread::sleep_for(2ms);
    latestPause_ = std::chrono::steady_clock::now();
  }
}

bool Connection::hasMoved() const noexcept {
  int moved = 0;
  return sqlite3_file_control(database_, nullptr, SQLITE_FCNTL_HAS_MOVED, &moved) == SQLITE_OK && moved;
}

// What is written to a file that was moved is lost: other clients look for it, and for its log, at the path.
void Connection::requireFileInPlace() {
  if (hasMoved())
    throw Failure(error::DatabaseError, u"The workspace's file was moved, replaced or deleted: " + toUtf16(path_));
  if (isInherited())
    throw Failure(error::DatabaseError, u"The workspace was opened before the process was forked: " + toUtf16(path_));
}

void Connection::requireWritable(Change::Purpose purpose) {
  if (readOnly_) throw Failure(error::ReadOnly, u"The workspace can only be read: " + toUtf16(path_));
  if (state_ == State::RolledBack)
    throw Failure(error::DatabaseError, u"The transaction was rolled back after an earlier failure and must be ended.");
  if (isRollbackDue_) finishRollback();
  if (state_ == State::Idle && !openChanges_) requireFileInPlace();
  // The setting stays as it is between two pending edits, because changing it takes as long as a small write.
  if (!openChanges_ && purpose != Change::Purpose::Provisional) setWaitsForDisk(true);
}

bool Connection::startTransaction() {
  if (inTransaction() || openChanges_) return false;
  requireWritable();
  flush();
  parkReaders();
  wasMemoryShort_ = false;
  begin();
  state_ = State::User;
  return true;
}

void Connection::publishSchema(auto&& rollBack) {
  if (!publisher_ || isPublishing_) return;
  isPublishing_ = true;
  try {
    publisher_->publish();
    isPublishing_ = false;
  } catch (...) {
    isPublishing_ = false;
    rollBack();
    publisher_->afterRollback();
    throw;
  }
}

void Connection::commitTransaction() {
  if (!inTransaction()) throw Failure(E_UNEXPECTED, u"No transaction is open.");
  if (state_ == State::User) publishSchema([&] { abortTransaction(); });
  if (std::exchange(state_, State::Idle) == State::RolledBack) {
    rollBack();
    throw Failure(causeOfRollback(), u"The transaction was rolled back after an earlier failure.");
  }
  commit();
}

void Connection::abortTransaction() {
  if (!inTransaction()) throw Failure(E_UNEXPECTED, u"No transaction is open.");
  parkReaders();
  rollBack();
  state_ = State::Idle;
}

void Connection::beforeWrite() {
  requireWritable();
  if (!openChanges_) flush();
  completeIndexes();
  parkReaders();
}

void Connection::beforeUpdate(int32_t classId, int64_t rowid) {
  if (!inTransaction() && !openChanges_) return beforeWrite();
  requireWritable();
  completeIndexes();
  for (size_t i = readers_.size(); i-- > 0;) {
    Reader& reader = *readers_[i];
    if (reader.allowsUpdate(classId, rowid)) continue;
    reader.park();
    reader.setReading(false);  // moves the last reader, which the loop has passed, to this place
  }
}

void Connection::beforeSideWrite() {
  requireWritable();
  parkReaders();
}

uint64_t Connection::beforeWaitingWrite() {
  requireWritable();
  parkReaders();
  const bool joinsBatch = state_ != State::User && !openChanges_;
  if (joinsBatch && state_ == State::Idle) {
    lostBatches_.reserve(lostBatches_.size() + 1);  // endLostBatch must not fail
    begin();
    state_ = State::Waiting;
    ++batch_;
  }
  waitingBoxes_.open();
  return joinsBatch ? batch_ : 0;
}

// If this fails, the batch or transaction is lost, as after a failed commit.
void Connection::writeWaitingBoxes(WaitingBoxes::Part part) {
  parkReaders();
  try {
    waitingBoxes_.write(part);
  } catch (...) {
    rollBack();
    endLostBatch();
    if (state_ == State::User) state_ = State::RolledBack;
    throw;
  }
}

bool Connection::flush() {
  if (state_ != State::Waiting) return false;
  try {
    commit();
  } catch (...) {
    endLostBatch();
    throw;
  }
  state_ = State::Idle;
  return true;
}

void Connection::endLostBatch() noexcept {
  if (state_ != State::Waiting) return;  // detectRollback has called this before
  lostBatches_.push_back(batch_);
  state_ = State::Idle;
}

void Connection::tryToFlush() noexcept {
  ignoreFailure([&] { flush(); });
}

bool Connection::wasLost(uint64_t batch) const noexcept {
  return std::ranges::find(lostBatches_, batch) != lostBatches_.end();
}

Connection::Change::Change(Connection& connection, Purpose purpose)
    : connection_(connection), nested_(connection.openChanges_ || connection.inTransaction()), purpose_(purpose) {
  connection_.requireWritable(purpose);
  connection_.flush();
  connection_.completeIndexes();
  connection_.parkReaders();
  if (!nested_) {
    connection_.wasMemoryShort_ = false;
    connection_.setWaitsForDisk(purpose != Purpose::Provisional);
  }
  nested_ ? connection_.run("SAVEPOINT change") : connection_.begin();
  ++connection_.openChanges_;
  connection_.openOperations_ += purpose_ == Purpose::EditOperation;
}

void Connection::Change::close() noexcept {
  if (!std::exchange(open_, false)) return;
  --connection_.openChanges_;
  connection_.openOperations_ -= purpose_ == Purpose::EditOperation;
}

Connection::Change::~Change() {
  if (open_) rollBack();
}

void Connection::Change::rollBack() noexcept {
  close();
  connection_.parkReaders();
  if (!nested_)
    connection_.rollBack();
  else if (!sqlite3_get_autocommit(connection_.database_))
    connection_.rollBack(Extent::InnermostChange);
}

void Connection::Change::commit() {
  // SQLite may have rolled back the transaction already.
  if (sqlite3_get_autocommit(connection_.database_)) connection_.throwError(SQLITE_CONSTRAINT_COMMITHOOK);
  const bool isOutermost = connection_.openChanges_ == connection_.openOperations_ + 1;  // apart from edit operations
  if (isOutermost) connection_.publishSchema([&] { rollBack(); });
  if (nested_) connection_.run("RELEASE change");  // after a failure, the destructor rolls back
  close();
  if (!nested_) connection_.commit();
}

}  // namespace vorn::storage

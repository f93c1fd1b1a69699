// The SQLite connection to one workspace file, with its statements and transactions.
//
// Functions report errors by throwing a Failure with a message. Only one thread may use a connection at a time.
#pragma once

#include <sqlite3.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <vorn/errors.h>

#include "platform/failure.h"
#include "storage/schema/waiting_boxes.h"
#include "storage/sqlite/file.h"
#include "storage/sqlite/history.h"

namespace vorn::storage {

class Connection;

// A prepared statement. It returns to its connection's cache when destroyed, so it must not outlive the
// connection.
class Statement {
 public:
  Statement() noexcept = default;
  Statement(Statement&& other) noexcept { swap(other); }
  Statement& operator=(Statement other) noexcept {
    swap(other);
    return *this;
  }
  ~Statement();

  explicit operator bool() const noexcept { return statement_ != nullptr; }
  sqlite3_stmt* get() const noexcept { return statement_; }

  void bind(int index, int64_t value);
  void bind(int index, int32_t value) { bind(index, int64_t{value}); }
  void bind(int index, double value);
  void bind(int index, std::string_view text);
  void bind(int index, std::u16string_view text);
  void bind(int index, std::nullptr_t);
  // These do not copy the data, which must stay valid until the statement has run.
  void bindText(int index, std::string_view text);
  void bindBlob(int index, const void* data, size_t size);
  void bindPointer(int index, void* pointer, const char* type);

  // From now on, a step that takes longer fails with E_ABORT. 0 removes the limit.
  void limitTime(int32_t milliseconds) noexcept { timeLimit_ = milliseconds; }

  // Advances to the next row. At the end it returns false and resets the statement.
  bool step();
  // Runs the statement to completion.
  void run() {
    while (step()) {
    }
  }
  void reset() noexcept { sqlite3_reset(statement_); }
  // Frees a statement that will not be needed again, so that it takes no place in the cache.
  void finalize() noexcept { sqlite3_finalize(std::exchange(statement_, nullptr)); }
  bool isReadOnly() const noexcept { return sqlite3_stmt_readonly(statement_) != 0; }
  // Returns the first column of the first row, or 0 if there is no row, and resets the statement.
  int64_t number() {
    const int64_t value = step() ? integer(0) : 0;
    reset();
    return value;
  }

  bool isNull(int column) const noexcept { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
  int64_t integer(int column) const noexcept { return sqlite3_column_int64(statement_, column); }
  double real(int column) const noexcept { return sqlite3_column_double(statement_, column); }
  std::string_view characters(int column) const;
  std::u16string text(int column) const;
  std::string_view blob(int column) const;

 private:
  friend class Connection;
  Statement(Connection& connection, sqlite3_stmt* statement) noexcept;
  void swap(Statement& other) noexcept {
    std::swap(connection_, other.connection_);
    std::swap(statement_, other.statement_);
    std::swap(timeLimit_, other.timeLimit_);
    std::swap(generation_, other.generation_);
  }
  bool stepWithLimit();
  bool finish(int result);
  void requireFileUnchanged();

  Connection* connection_ = nullptr;
  sqlite3_stmt* statement_ = nullptr;
  int32_t timeLimit_ = 0;    // in milliseconds; 0: none
  uint32_t generation_ = 0;  // see Connection::generation_
};

// The base of cursors that keep a statement open between calls. An open statement keeps the connection in the snapshot
// in which it started, and prevents tables from being altered or dropped. So the readers are parked before a write, and
// before other statements once another connection has committed. A parked reader closes its statement and saves its
// position. If it cannot resume, it reports an error when the next row is requested.
class Reader {
 public:
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

 protected:
  explicit Reader(Connection& connection) noexcept : connection_(connection) {}
  ~Reader() { setReading(false); }
  Connection& connection() const noexcept { return connection_; }
  // Adds this reader to, or removes it from, those that parkReaders parks. Add it before its statement starts.
  void setReading(bool reading);

 private:
  friend class Connection;
  virtual void park() noexcept = 0;
  // Whether the reader stays correct if its statement is open while this row is updated. The class id is -1 for a table
  // without a class.
  virtual bool allowsUpdate([[maybe_unused]] int32_t classId, [[maybe_unused]] int64_t rowid) noexcept { return false; }
  Connection& connection_;
  size_t index_ = kNone;  // the index in Connection::readers_
  static constexpr size_t kNone = SIZE_MAX;
};

class Connection {
 public:
  // Opens an existing workspace file; see file.h.
  explicit Connection(const std::string& path);
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  const std::string& path() const noexcept { return path_; }
  sqlite3* get() const noexcept { return database_; }
  bool isReadOnly() const noexcept { return readOnly_; }
  // Whether the file has changed since a user without write access opened it. Every statement then fails, but a new
  // connection can read the file.
  bool isOutdated() const { return isAlone_ && readStamp() != stampAtOpen_; }
  // Whether a parent process has opened it. The locks on the file belong to that process alone.
  bool isInherited() const noexcept { return process_ != getpid(); }

  // Returns a statement for the caller's exclusive use, from the cache if possible. It was compiled for the schema of
  // the latest schemaMark, or a later one. So call that first if it matters whether the SQL is still valid, or which
  // columns it returns: SQLite compares the schema only when the statement is stepped.
  Statement prepare(std::string_view sql);
  template <class... Values>
  Statement prepare(std::string_view sql, const Values&... values) {
    Statement statement = prepare(sql);
    int index = 0;
    (statement.bind(++index, values), ...);
    return statement;
  }
  template <class... Values>
  void run(std::string_view sql, const Values&... values) {
    prepare(sql, values...).run();
  }
  // What a client's statement would change. The authorizer fills it during prepareForeign.
  struct Foreign {
    bool isPreparing = false;
    bool dropsTable = false;
    bool lacksMemory = false;             // the rest is incomplete, and the statement is refused
    std::string indexedTable;             // whose index is created or dropped
    std::set<std::string> writtenTables;  // whose rows are written, or which are dropped; no system tables
  };
  // Prepares a client's statement under an authorizer. The statement cannot access other files, control
  // transactions, or create or drop system tables. `changes` may be null.
  Statement prepareForeign(std::string_view sql, Foreign* changes = nullptr);
  // While the returned statement exists, all reads see one snapshot, unaffected by other processes' commits.
  [[nodiscard]] Statement readSnapshot() {
    Statement reading = prepareSnapshot();
    reading.step();
    return reading;
  }
  // The same for a caller that starts the statement itself.
  Statement prepareSnapshot() {
    Statement reading = prepare("SELECT 1 FROM sqlite_schema");
    static_cast<void>(history_.readCommitMark());
    return reading;
  }
  int64_t changedRows() const noexcept { return sqlite3_changes64(database_); }

  // --- Transactions --------------------------------------------------------------------------
  //
  //   Idle        Each write commits by itself.     startTransaction -> User; beforeWaitingWrite -> Waiting
  //   Waiting     Buffered rows await a flush.      flush, or any unbuffered write -> Idle
  //   User        A client's transaction is open.   commitTransaction, abortTransaction -> Idle
  //   RolledBack  SQLite rolled back the client's   commitTransaction (throws), abortTransaction -> Idle
  //               transaction, e.g. on a full disk.
  //               Writes fail until it is ended.

  bool inTransaction() const noexcept { return state_ == State::User || state_ == State::RolledBack; }
  bool wasRolledBack() const noexcept { return state_ == State::RolledBack; }
  // Why SQLite has rolled back the transaction or the outermost Change.
  HRESULT causeOfRollback() const noexcept { return wasMemoryShort_ ? E_OUTOFMEMORY : error::DatabaseError; }
  bool startTransaction();  // returns false and does nothing if a transaction or Change is open
  void commitTransaction();
  void abortTransaction();

  // Call before a write that is not inside a Change. Flushes buffered rows and parks the readers.
  void beforeWrite();
  // The same for a write that only updates this row. In a transaction, it leaves those readers open that allow it:
  // restarting a statement takes about as long as the update, and a search would have to be read to its end.
  void beforeUpdate(int32_t classId, int64_t rowid);
  // Call before a buffered write, which the next flush commits. Returns the batch number to pass to wasLost, or 0
  // if the write belongs to an open transaction or Change.
  uint64_t beforeWaitingWrite();
  // Call before a bookkeeping write. It joins any open batch or transaction, and is rolled back with it.
  void beforeSideWrite();
  bool flush();  // commits the buffered rows; returns false if there were none
  void tryToFlush() noexcept;
  bool isWaiting() const noexcept { return state_ == State::Waiting; }
  // The boxes of new shapes that are not in the spatial indexes yet.
  WaitingBoxes& waitingBoxes() noexcept { return waitingBoxes_; }
  // Writes those boxes. New rows are then indexed one by one, until the next buffered write.
  void completeIndexes() {
    if (!waitingBoxes_.isOpen()) return;
    writeWaitingBoxes();
    waitingBoxes_.clear();
  }
  // Whether this batch of buffered rows was rolled back.
  bool wasLost(uint64_t batch) const noexcept;

  // Makes a group of writes atomic: the destructor rolls them back unless commit was called. Inside a transaction
  // or another Change it is a savepoint. Nested changes must end in reverse order.
  //
  // What has been committed must not be reported as a failure. So whatever can fail comes before commit, such as
  // opening what was created and preparing the arguments of events.
  //
  // The commit of an outermost Change first publishes the schema changes that were made; see SchemaPublisher. The
  // operations of an edit session do not count, because they can stay open until the session ends.
  //
  // Every commit waits for the disk, except that of an outermost Change whose purpose is Provisional, such as a pending
  // edit. That survives the end of the process, but not a power failure, until the next commit that waits.
  class Change {
   public:
    enum class Purpose : uint8_t { Write, EditOperation, Provisional };

    explicit Change(Connection& connection, Purpose purpose = Purpose::Write);
    ~Change();
    void commit();
    // Neither commits nor rolls back. Use it only just before the enclosing transaction ends.
    void leaveToTransaction() noexcept { close(); }

   private:
    void close() noexcept;
    void rollBack() noexcept;

    Connection& connection_;
    const bool nested_;
    const Purpose purpose_;
    bool open_ = true;
  };

  // Updates what is derived from the system tables, in the transaction that changed them. If `publish` throws or the
  // commit fails, the change or transaction is rolled back, and then `afterRollback` is called.
  struct SchemaPublisher {
    virtual void publish() = 0;
    virtual void afterRollback() noexcept = 0;

   protected:
    ~SchemaPublisher() = default;
  };
  void setPublisher(SchemaPublisher* publisher) noexcept { publisher_ = publisher; }
  // Whether a Change is open that is no edit operation, or the schema is being published.
  bool isChanging() const noexcept { return isPublishing_ || openChanges_ > openOperations_; }

  // While this exists, some of SQLite's settings (SQLITE_DBCONFIG_...) are off. Their change makes SQLite prepare
  // all statements again, which open readers would not survive, so park them before. It also empties the cache.
  class Settings {
   public:
    Settings(Connection& connection, std::initializer_list<int> settings) noexcept;
    ~Settings();
    Settings(const Settings&) = delete;
    Settings& operator=(const Settings&) = delete;

   private:
    struct Setting {
      int id, before;
    };
    Connection& connection_;
    std::array<Setting, 3> changed_{};
    size_t count_ = 0;
  };

  // Undoes writes: `restore` writes the old rows back, which runs no triggers and is allowed in spatial indexes, too.
  // For everybody else it is a rollback. If this throws, nothing was undone.
  void undo(const std::function<void()>& restore);

  // From now on, nothing waits for the disk: the file is needed only while this process runs.
  void makeTemporary();

  // What has changed in the file, for those who keep a part of its content.
  History& history() noexcept { return history_; }

  // Runs `read`, which reads the schema of a table and then runs SQL that depends on it. If the SQL fails because
  // another connection has changed the schema in between, runs `read` once more, in one snapshot.
  template <class Read>
  decltype(auto) withCurrentSchema(Read&& read) {
    return repeatIfOutdated(read, [&]() -> decltype(auto) {
      const Statement snapshot = readSnapshot();
      return read();
    });
  }
  // The same for an action that also writes, and that leaves nothing written if it fails. It is repeated as one Change,
  // because the schema may change again while a write waits for its turn.
  template <class Write>
  auto writeWithCurrentSchema(Write&& write) {
    return repeatIfOutdated(write, [&] {
      Change change(*this);
      auto result = write();
      change.commit();
      return result;
    });
  }

  void parkReaders() noexcept;

  // Throws the Failure that corresponds to an SQLite result code.
  [[noreturn]] void throwError(int result) const;

 private:
  friend class Statement;
  friend class History;
  friend class Reader;
  friend class WaitingBoxes;
  enum class State : uint8_t { Idle, Waiting, User, RolledBack };

  Connection() = default;
  Statement prepareNew(std::string_view sql);
  void prepareControls();
  void forgetIdleStatements() noexcept;
  void leaveOldSnapshot() noexcept {
    if (!readers_.empty()) [[unlikely]]
      parkOutdatedReaders();
  }
  void parkOutdatedReaders() noexcept;
  void prepareIndexesFor(std::string_view sql) {
    if (waitingBoxes_.isOpen() && waitingBoxes_.areNeededBy(sql)) [[unlikely]]
      writeWaitingBoxes();
  }
  void writeWaitingBoxes(WaitingBoxes::Part part = WaitingBoxes::Part::All);
  template <class Action, class Repeat>
  decltype(auto) repeatIfOutdated(Action& action, Repeat&& repeat) {
    const int64_t version = history_.latestMark().version;
    try {
      return action();
    } catch (const Failure& failure) {
      if (!mayBeOutdated(failure) || history_.schemaMark().version == version) throw;
    }
    return repeat();
  }
  static bool mayBeOutdated(const Failure& failure) noexcept;
  bool hasMoved() const noexcept;
  void requireFileInPlace();
  void requireWritable(Change::Purpose purpose = Change::Purpose::Write);
  void publishSchema(auto&& rollBack);
  void execute(const char* sql);
  void setWaitsForDisk(bool waits);
  void endLostBatch() noexcept;
  void begin();
  void commit();
  enum class Extent : uint8_t { Transaction, InnermostChange };
  void rollBack(Extent extent = Extent::Transaction) noexcept;
  void detectRollback(int cause) noexcept;
  void finishRollback();
  void returnToCache(sqlite3_stmt* statement, uint32_t generation) noexcept;

  std::string path_;
  // The modification times and sizes of the file and its log. SQLite does not detect changes to a file that a
  // user without write access opened alone, so Statement::step compares this stamp instead.
  using FileStamp = std::array<int64_t, 6>;
  FileStamp readStamp() const;

  FileStamp stampAtOpen_{};
  sqlite3* database_ = nullptr;
  sqlite3_file* fileWithSharedIndex_ = nullptr;  // see OpenedFile, like the next one
  bool isAlone_ = false;
  bool readOnly_ = false;
  Foreign foreign_;
  State state_ = State::Idle;
  History history_{*this};
  Statement schemaVersionQuery_;  // of History::schemaMark; kept because that runs before most writes
  // Prepared in advance, so that a rollback also works when memory has run out.
  Statement commitAll_, rollBackAll_, rollBackToStart_, rollBackChange_, releaseChange_;
  bool waitsForDisk_ = true;     // whether a commit does; false from a Provisional change until the next other write
  bool isTemporary_ = false;     // whether nothing waits for the disk
  bool isRollbackDue_ = false;   // set if a rollback has failed
  bool wasMemoryShort_ = false;  // see causeOfRollback
  int openChanges_ = 0;          // the number of open Change objects
  int openOperations_ = 0;       // those of them that are edit operations
  std::chrono::steady_clock::time_point latestPause_ = std::chrono::steady_clock::now();  // see commit
  SchemaPublisher* publisher_ = nullptr;
  bool isPublishing_ = false;
  const pid_t process_ = getpid();
  uint64_t batch_ = 0;  // the number of the latest batch of buffered rows
  std::vector<uint64_t> lostBatches_;
  WaitingBoxes waitingBoxes_{*this};
  // The statement cache, with the most recently used last. Searching it from the end is cheaper than hashing the SQL.
  struct IdleStatement {
    std::string_view sql;  // owned by the statement
    sqlite3_stmt* statement;
  };
  std::vector<IdleStatement> idle_;
  // Increases when the cached statements are outdated. Those that are in use at that moment do not return to the cache.
  uint32_t generation_ = 0;
  std::vector<Reader*> readers_;
  bool isParking_ = false;
};

inline Statement::Statement(Connection& connection, sqlite3_stmt* statement) noexcept
    : connection_(&connection), statement_(statement), generation_(connection.generation_) {}

inline bool Statement::step() {
  if (timeLimit_) [[unlikely]]
    return stepWithLimit();
  const int result = sqlite3_step(statement_);
  if (connection_->isAlone_) [[unlikely]]
    requireFileUnchanged();
  return result == SQLITE_ROW || finish(result);
}

}  // namespace vorn::storage

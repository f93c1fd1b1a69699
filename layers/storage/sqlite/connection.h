// One open workspace file: its statements, its transactions, and failures that say what is wrong.
//
// What may throw raises Failure with a message. A connection serves one thread at a time.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/failure.h"

namespace vorn::storage {

class Connection;
class ReusedNumbers;

// A prepared statement, borrowed from its connection.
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
  // Not copied: the memory must last until the statement ran.
  void bindText(int index, std::string_view text);
  void bindBlob(int index, const void* data, size_t size);
  void bindPointer(int index, void* pointer, const char* type);

  // Runs on to the next row; false at the end, and the statement is ready to run again.
  bool step();
  // Runs it to its end.
  void run() {
    while (step()) {
    }
  }
  void reset() noexcept { sqlite3_reset(statement_); }
  bool isReading() const noexcept { return sqlite3_stmt_readonly(statement_) != 0; }
  // The first column of the first row; 0 without one.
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
  Statement(Connection& connection, sqlite3_stmt* statement) noexcept
      : connection_(&connection), statement_(statement) {}
  void swap(Statement& other) noexcept {
    std::swap(connection_, other.connection_);
    std::swap(statement_, other.statement_);
  }
  void finish(int result);
  void requireUnwritten();

  Connection* connection_ = nullptr;
  sqlite3_stmt* statement_ = nullptr;
};

// Something that reads with a statement left open between two calls of its user. An open statement
// would keep this connection in the past, and tables from being changed or dropped: whoever writes
// has the readers park first. They close their statement and remember how to go on; one that can't
// tells its user when the next row is asked for.
class Reader {
 public:
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

 protected:
  explicit Reader(Connection& connection) noexcept : connection_(connection) {}
  ~Reader() { setReading(false); }
  Connection& connection() const noexcept { return connection_; }
  void setReading(bool reading);

 private:
  friend class Connection;
  virtual void park() noexcept = 0;
  Connection& connection_;
  size_t place_ = kNone;  // among the connection's readers
  static constexpr size_t kNone = SIZE_MAX;
};

class Connection {
 public:
  // Opens a workspace that exists; see file.h.
  explicit Connection(const std::string& path);
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  const std::string& path() const noexcept { return path_; }
  sqlite3* get() const noexcept { return database_; }
  bool isReadOnly() const noexcept { return readOnly_; }

  // A statement of one's own until it goes out of scope; the connection keeps it for the next time.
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
  // A client's statement. It can neither reach out of the file nor end a transaction, nor damage what
  // the workspace keeps of its own.
  Statement prepareForeign(std::string_view sql);
  struct Foreign {
    bool isPreparing = false;
    bool dropsTable = false;
  };
  // While it lives, all statements see the file as it is now, whatever other processes write.
  [[nodiscard]] Statement holdStill() {
    Statement reading = prepare("SELECT 1 FROM sqlite_schema");
    reading.step();
    return reading;
  }
  int64_t changedRows() const noexcept { return sqlite3_changes64(database_); }

  // --- Transactions --------------------------------------------------------------------------
  //
  //   Idle     every write is a transaction              startTransaction -> User, beforeWaitingWrite -> Waiting
  //   Waiting  rows wait for the next flush              flush, or any write that may not wait -> Idle
  //   User     the client decides                        commitTransaction, abortTransaction -> Idle
  //   Undone   the database gave the client's up, when the disk was full for example; nothing can be
  //            written until the client ends it          commitTransaction (fails), abortTransaction -> Idle

  bool inTransaction() const noexcept { return state_ == State::User || state_ == State::Undone; }
  bool startTransaction();  // false: one is open, and stays as it is
  void commitTransaction();
  void abortTransaction();

  // Before a statement that writes and stands in no Change.
  void beforeWrite();
  // The same for one that may wait for the next flush. Answers the number under which to ask later
  // whether it was lost; 0 when the client's transaction decides.
  uint64_t beforeWaitingWrite();
  // For one that goes along with what others write, whatever becomes of that.
  void beforeSideWrite();
  bool flush();  // false: nothing was waiting
  bool wasLost(uint64_t number) const noexcept;

  // Changes that count all or none. They may stand inside each other and inside a transaction.
  class Change {
   public:
    explicit Change(Connection& connection);
    ~Change();
    void commit();
    // Inside a transaction that is about to end: it decides.
    void leaveToTransaction() noexcept { connection_.changes_ -= std::exchange(open_, false); }

   private:
    Connection& connection_;
    const bool nested_;
    bool open_ = true;
  };

  // Grows when changes are undone: whoever keeps something that the file said compares it.
  uint64_t rollbacks() const noexcept { return rollbacks_; }
  // Another one as soon as any table may be another one, also through other processes.
  struct SchemaMark {
    int64_t version = -1;
    uint64_t rollbacks = 0;  // which count the version back
    friend bool operator==(const SchemaMark&, const SchemaMark&) = default;
  };
  SchemaMark schemaMark() { return {prepare("PRAGMA schema_version").number(), rollbacks_}; }

  void parkReaders() noexcept;

  // Raises the failure that the database reports.
  [[noreturn]] void raise(int result) const;

 private:
  friend class Statement;
  friend class Reader;
  friend class ReusedNumbers;
  enum class State : uint8_t { Idle, Waiting, User, Undone };

  Statement prepareNew(std::string_view sql);
  void requireWritable();
  using RowNumbers = std::vector<std::pair<std::u16string, int64_t>>;  // the last one of each table
  RowNumbers rowNumbers();
  void keepUndoneNumbers();
  void tryToKeepUndoneNumbers() noexcept;
  void execute(const char* sql);
  void commit();
  void rollBack(const char* sql = "ROLLBACK") noexcept;
  void noticeRollback() noexcept;
  void giveBack(sqlite3_stmt* statement) noexcept;
  void forgetStatements() noexcept;

  std::string path_;
  // When the file was last written, as long as it is read as if nobody ever would again.
  struct Written {
    int64_t seconds, nanoseconds, size;
    friend bool operator==(const Written&, const Written&) = default;
  };
  Written written() const noexcept;

  const Written written_;
  sqlite3* database_ = nullptr;
  bool readOnly_ = false;
  bool isFrozen_ = false;
  Foreign foreign_;
  State state_ = State::Idle;
  uint64_t rollbacks_ = 0;
  int changes_ = 0;  // open inside each other
  uint64_t waitingNumber_ = 0;
  std::vector<uint64_t> lost_;
  RowNumbers undoneNumbers_;
  std::unordered_map<std::string_view, sqlite3_stmt*> idle_;  // by the text that the statement keeps
  std::vector<Reader*> readers_;
  std::vector<ReusedNumbers*> reusedNumbers_;
};

inline bool Statement::step() {
  const int result = sqlite3_step(statement_);
  if (connection_->isFrozen_) [[unlikely]]
    requireUnwritten();
  if (result == SQLITE_ROW) return true;
  finish(result);
  return false;
}

}  // namespace vorn::storage

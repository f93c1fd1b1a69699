// The writes of one edit operation, which can be undone even after its savepoint was released.
//
// SQLite visits each open savepoint for every page that it writes, so a session with thousands of them would become
// slower and slower. Therefore only the last operation has one. Meanwhile a log records each row as it was before the
// operation. When the next operation begins, the log replaces the savepoint, and an undo writes the old rows back.
//
// The savepoint stays open, and an undo rolls it back, if the log cannot restore everything exactly:
//  - the schema was changed, or a change was rolled back meanwhile, which could hide that;
//  - a table has no rowids or has generated columns, or an old row may lack a column that was added later with a
//    default, because SQLite then reports a null;
//  - the file has virtual tables other than our spatial indexes, which may keep a state of their own in memory;
//  - there are too many old rows, or they need too much memory.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "storage/sqlite/connection.h"
#include "storage/sqlite/written_rows.h"

namespace vorn::storage {

class UndoLog;

// Reports a connection's writes to the logs of an edit session. It must outlive them.
class UndoRecorder {
 public:
  explicit UndoRecorder(Connection& connection) noexcept;
  ~UndoRecorder();
  UndoRecorder(const UndoRecorder&) = delete;
  UndoRecorder& operator=(const UndoRecorder&) = delete;

 private:
  friend class UndoLog;
  // How to restore the rows of a table.
  struct Table {
    std::string replaceRow, deleteRow;  // SQL; empty if the rows cannot be restored
    size_t columns = 0;
    size_t withDefaults = 0;  // the number of columns up to the last one that has a default
  };
  void setSchema(int64_t version);
  const Table& describe(const std::string& name);
  static void onWrite(void* recorder, sqlite3* database, int action, const char*, const char* table,
                      sqlite3_int64 oldRowid, sqlite3_int64 newRowid) noexcept;

  Connection& connection_;
  UndoLog* log_ = nullptr;  // of the last operation
  int64_t memory_ = 0;      // what all logs need
  // Of the current schema. Only an undo can restore an earlier one, and then forgets them.
  std::map<std::string, Table> tables_;
  std::optional<int64_t> schemaVersion_;
  bool hasOtherVirtualTables_ = false;
};

class UndoLog {
 public:
  // Begins an operation.
  explicit UndoLog(UndoRecorder& recorder);
  // Rolls the savepoint back if there is one.
  ~UndoLog();
  UndoLog(const UndoLog&) = delete;
  UndoLog& operator=(const UndoLog&) = delete;

  // Call before the next operation begins.
  void settle();
  // Call when this is the last operation again, because the next one was undone or could not begin. Later writes
  // belong to it.
  void resume() noexcept;
  // Undoes the last operation. If this throws, the operation is still there, except that later writes (see resume) are
  // gone if they needed a savepoint.
  void undo();
  // Neither commits nor undoes the writes. Use it only just before the transaction ends.
  void leaveToTransaction() noexcept {
    if (savepoint_) savepoint_->leaveToTransaction();
  }
  // The rows written while this was the last operation, even after it was stopped.
  std::shared_ptr<const WrittenRows> writtenRows() const noexcept { return written_; }

 private:
  friend class UndoRecorder;
  struct Row {
    const std::string* table;
    int64_t rowid;
    size_t values;        // where they begin in `values_`
    uint32_t columns;     // 0 if the row did not exist
    uint32_t filled = 0;  // the number of columns up to the last one that is not null
  };

  void add(sqlite3* database, std::string_view table, int64_t rowid, bool exists);
  void countMemory() noexcept;
  void shrink() noexcept;
  void stopRecording() noexcept;
  bool canRestore();
  void restore();
  void openSavepoint();

  // Where the writes are, and what an undo does:
  //
  //   savepoint_  isSettled_  isLost_
  //   open        false       false    All are in the savepoint, which is rolled back.
  //   none        true        false    The log has replaced the savepoint. The old rows are written back.
  //   open        true        false    Those after a resume are in a second savepoint. If the log cannot replace
  //                                    that one too, it is rolled back before the old rows are written back.
  //   either      true        true     There was no memory for the second savepoint, and the log cannot restore
  //                                    the rows written since. The undo fails.

  UndoRecorder& recorder_;
  Connection& connection_;
  const std::shared_ptr<WrittenRows> written_ = std::make_shared<WrittenRows>();
  // The rows that the operation has written, each as it was before the operation. So neither their order matters, nor
  // whether a failed statement has taken a write back.
  std::vector<Row> rows_;
  std::string values_;  // of all rows; see putValue
  size_t settled_ = 0;  // how many rows were recorded before the savepoint
  int64_t memory_ = 0;
  bool isRecording_ = true;  // once false, the savepoint is needed for all further writes
  bool isSettled_ = false;   // whether the log has replaced a savepoint
  bool isLost_ = false;      // whether there was no memory for the savepoint that later writes needed
  SchemaMark schema_;        // when the savepoint was opened
  std::optional<Connection::Change> savepoint_;
};

}  // namespace vorn::storage

// Tracks the rowids of deleted rows that were given to new rows. SQLite reuses rowids in tables without
// AUTOINCREMENT, so there a rowid alone does not identify a row.
#pragma once

#include <optional>
#include <string>
#include <unordered_set>

#include "storage/schema/schema.h"

namespace vorn::storage {

class ReusedRowids {
 public:
  // Starts to record this connection's inserts with a rowid up to `last`.
  ReusedRowids(Connection& connection, const TableSchema& table, int64_t last);
  ~ReusedRowids();
  ReusedRowids(const ReusedRowids&) = delete;
  ReusedRowids& operator=(const ReusedRowids&) = delete;

  // Throws CursorInvalidated if the rowids of a table without an ObjectID field may belong to other rows than at the
  // start: if another connection may have compacted the file, which renumbers the rows, or if changes from before the
  // start were rolled back.
  void requireSameNumbers() const;
  // Throws CursorInvalidated if another connection may have inserted rows in a table without an ObjectID field.
  void requireComplete() const;
  // Whether this connection has given the rowid to a new row.
  bool contains(int64_t rowid) const;

 private:
  static void onWritten(void* connection, int action, const char*, const char* table, sqlite3_int64 rowid) noexcept;

  Connection& connection_;
  const std::string table_;
  const int64_t last_;
  // These are empty if the table has an ObjectID field. Compacting the file changes the first two.
  std::optional<int64_t> dataVersionAtStart_, schemaVersionAtStart_, lastWriteAtStart_;
  std::unordered_set<int64_t> rowids_;
  HRESULT status_ = S_OK;  // a failure if a rowid could not be recorded
};

}  // namespace vorn::storage

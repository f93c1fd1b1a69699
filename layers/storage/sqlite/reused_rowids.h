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
  // Starts to record inserts with a rowid up to `last`. Other connections' inserts cannot be observed, so for a
  // table without an ObjectID field, contains() throws after one of them commits.
  ReusedRowids(Connection& connection, const TableSchema& table, int64_t last);
  ~ReusedRowids();
  ReusedRowids(const ReusedRowids&) = delete;
  ReusedRowids& operator=(const ReusedRowids&) = delete;

  // Throws CursorInvalidated if rowids may have been reused or renumbered unobserved.
  void requireComplete() const;
  // Whether the rowid was reused. Throws CursorInvalidated if that cannot be determined.
  bool contains(int64_t rowid) const;

 private:
  static void onWritten(void* connection, int action, const char*, const char* table, sqlite3_int64 rowid) noexcept;

  Connection& connection_;
  const std::string table_;
  const int64_t last_;
  std::optional<int64_t> dataVersionAtStart_;  // empty if the table has an ObjectID field
  std::unordered_set<int64_t> rowids_;
  HRESULT status_ = S_OK;  // a failure if a rowid could not be recorded
};

}  // namespace vorn::storage

// Keeps copies of result rows in a private temporary database, which moves to disk once it outgrows its cache.
// The copies are independent of the workspace's transactions. Functions throw on failure.
#pragma once

#include <sqlite3.h>

#include <memory>
#include <string>

namespace vorn::storage {

class RowSpool {
 public:
  explicit RowSpool(int columns);

  // Copies the first columns of the statement's current row.
  void add(sqlite3_stmt* values);
  // Returns a statement that is positioned on the next row, or null after the last. Call it after adding all rows.
  sqlite3_stmt* next();

 private:
  struct Close {
    void operator()(sqlite3* database) const noexcept { sqlite3_close(database); }
    void operator()(sqlite3_stmt* statement) const noexcept { sqlite3_finalize(statement); }
  };
  using OwnStatement = std::unique_ptr<sqlite3_stmt, Close>;
  OwnStatement prepare(const std::string& sql);
  void require(int result) const;

  const int columns_;
  std::unique_ptr<sqlite3, Close> database_;
  OwnStatement insert_, select_;
};

}  // namespace vorn::storage

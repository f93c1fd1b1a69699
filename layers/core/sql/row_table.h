// A virtual table for evaluating an expression on one row after another within one run of a statement. SQLite builds
// the lists of an expression, such as those of IN, once for each run.
#pragma once

#include <string>

struct sqlite3;
struct sqlite3_stmt;

namespace vorn {

struct RowTable {
  std::string columns;             // their definitions, as in CREATE TABLE
  sqlite3_stmt* values = nullptr;  // non-owning; its current row has the values

  // Makes the table available as vorn_row, which has endless rows and always returns the current values. The object
  // must outlive the statements that read it. Call this again after the columns have changed. Returns an SQLite code.
  int registerIn(sqlite3* database) noexcept;
};

}  // namespace vorn

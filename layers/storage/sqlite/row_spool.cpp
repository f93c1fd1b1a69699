/*
 * Copies result rows into one table of a private SQLite database and hands them back in the order
 * in which they came. The constructor creates the table and prepares one INSERT and one SELECT,
 * which `add` and `next` then step for as long as the spool lives. Failures become exceptions in
 * `require`.
 */
#include "storage/sqlite/row_spool.h"

#include <fmt/format.h>

#include <vorn/errors.h>

#include "core/sql/sql_values.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::storage {

RowSpool::RowSpool(int columns) : columns_(columns) {
  sqlite3* database = nullptr;
  const int opened =
      sqlite3_open_v2("", &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
  // SQLite can return a handle even if opening fails. So the handle gets its owner before the
  // result is checked, and is closed if `require` throws.
  database_.reset(database);
  require(opened);
  // The columns have no type, so that values are stored unchanged.
  std::string names = "c0", parameters = "?";
  for (int i = 1; i < columns; ++i) {
    names += fmt::format(", c{}", i);
    parameters += ", ?";
  }
  // The transaction stays open, so that no row has to be committed on its own.
  const std::string setUp = fmt::format("PRAGMA journal_mode = OFF; BEGIN; CREATE TABLE spool ({})", names);
  require(sqlite3_exec(database, setUp.c_str(), nullptr, nullptr, nullptr));
  insert_ = prepare(fmt::format("INSERT INTO spool VALUES ({})", parameters));
  select_ = prepare("SELECT * FROM spool ORDER BY rowid");
}

void RowSpool::add(sqlite3_stmt* values) {
  for (int i = 0; i < columns_; ++i) require(sqlite3_bind_value(insert_.get(), i + 1, sqlite3_column_value(values, i)));
  require(sqlite3_step(insert_.get()));
  // The bindings outlast the reset, but the next call replaces them all.
  sqlite3_reset(insert_.get());
}

sqlite3_stmt* RowSpool::next() {
  const int result = sqlite3_step(select_.get());
  require(result);
  return result == SQLITE_ROW ? select_.get() : nullptr;
}

RowSpool::OwnStatement RowSpool::prepare(const std::string& sql) {
  sqlite3_stmt* statement = nullptr;
  require(sqlite3_prepare_v2(database_.get(), sql.c_str(), -1, &statement, nullptr));
  return OwnStatement(statement);
}

void RowSpool::require(int result) const {
  if (sqlSucceeded(result)) return;
  throw Failure(error::DatabaseError,
                toUtf16(fmt::format("Rows could not be kept in a temporary file: {}.", sqlite3_errstr(result))));
}

}  // namespace vorn::storage

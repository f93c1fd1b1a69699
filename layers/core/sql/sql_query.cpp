#include "core/sql/sql_query.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <utility>

#include <vorn/errors.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>
#include <vorn/workspace.h>

#include "core/sql/sql_values.h"
#include "platform/answer.h"

namespace vorn {
namespace {

void bindBytes(sqlite3_stmt* statement, int parameter, IByteBufferStream& stream) {
  const std::span<const char> bytes = ask(stream, &IByteBufferStream::GetBuffer);
  // The limit is for what a clause makes of the values, not for the values.
  sqlite3* const connection = sqlite3_db_handle(statement);
  if (std::cmp_greater(bytes.size(), sqlite3_limit(connection, SQLITE_LIMIT_LENGTH, -1)))
    sqlite3_limit(connection, SQLITE_LIMIT_LENGTH, static_cast<int>(std::min<size_t>(bytes.size(), INT32_MAX)));
  const int bound = bytes.empty()
                        ? sqlite3_bind_zeroblob(statement, parameter, 0)
                        : sqlite3_bind_blob64(statement, parameter, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
  if (!sqlSucceeded(bound)) throw Failure(error::DatabaseError);
}

void bindObject(sqlite3_stmt* statement, int parameter, IUnknown* object, vornFieldType type) {
  if (const auto timestamp = query<ITimestampOffset>(object))
    return bindSqlValue(statement, parameter, Variant(ask(*timestamp, &ITimestampOffset::get_Text).view()), type);
  if (const auto bytes = query<IByteBufferStream>(object)) return bindBytes(statement, parameter, *bytes);
  // A clause can only test shapes and rasters for null, so any other value can represent them.
  sqlite3_bind_zeroblob(statement, parameter, 0);
}

}  // namespace

void SqlQuery::Close::operator()(sqlite3* connection) const noexcept { sqlite3_close(connection); }
void SqlQuery::Close::operator()(sqlite3_stmt* statement) const noexcept { sqlite3_finalize(statement); }

SqlQuery::SqlQuery(std::u16string_view whereClause) {
  try {
    clause_ = SqlClause(whereClause);
  } catch (const Failure&) {
    return;
  }
  if (clause_.hasSubquery())
    code_ = HasSubquery;
  else
    SetColumnTypes(std::vector(clause_.columns().size(), vornFieldTypeString));
}

void SqlQuery::SetColumnTypes(std::span<const vornFieldType> types) {
  if (types.size() != clause_.columns().size()) throw Failure(E_INVALIDARG);
  if (code_ == HasSubquery) return;
  types_.assign(types.begin(), types.end());
  prepare();
}

// Prepares one statement for all rows, with a parameter for each column. The parameters are cast to the column
// types of a stored table, because the types determine how SQLite compares values.
void SqlQuery::prepare() {
  if (!connection_) {
    sqlite3* connection = nullptr;
    const int opened = sqlite3_open_v2(":memory:", &connection, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    connection_.reset(connection);
    if (!sqlSucceeded(opened)) throw Failure(error::DatabaseError);
    // Limit the string length: PRINTF, REPLACE and others can build huge strings from a short clause.
    sqlite3_limit(connection, SQLITE_LIMIT_LENGTH, 16 << 20);
    check(registerSqlFunctions(connection));
  }

  std::string row = "SELECT 1 FROM (SELECT 0";
  for (size_t i = 0; i < types_.size(); ++i) {
    const std::string_view type = sqlColumnType(types_[i]);
    const size_t affinity = std::min(type.find(' '), type.size());  // a collation may follow
    row += fmt::format(", CAST(?{0} AS {1}){2} AS c{0}", i + 1, type.substr(0, affinity), type.substr(affinity));
  }
  row += ") WHERE (";
  std::u16string sql(row.begin(), row.end());
  sql += clause_.print([](size_t column) {
    const std::string name = fmt::format("c{}", column + 1);
    return std::u16string(name.begin(), name.end());
  });
  sql += u')';
  sqlite3_stmt* statement = nullptr;
  const int prepared = sqlite3_prepare16_v2(connection_.get(), sql.data(),
                                            static_cast<int>(sql.size() * sizeof(char16_t)), &statement, nullptr);
  statement_.reset(statement);
  code_ = sqlSucceeded(prepared) ? Valid : Invalid;
}

bool SqlQuery::EvaluateExpression(std::span<const Variant> values) {
  if (!statement_ || values.size() != types_.size()) throw Failure(E_UNEXPECTED);
  for (size_t i = 0; i < values.size(); ++i) {
    const int parameter = static_cast<int>(i + 1);
    if (values[i].vt == VT_UNKNOWN && values[i].punkVal)
      bindObject(statement_.get(), parameter, values[i].punkVal, types_[i]);
    else
      bindSqlValue(statement_.get(), parameter, values[i], types_[i]);
  }
  const int result = sqlite3_step(statement_.get());
  sqlite3_reset(statement_.get());
  if (!sqlSucceeded(result)) throw Failure(error::InvalidSql);
  return result == SQLITE_ROW;
}

std::u16string_view SqlQuery::GetSpecialCharacter(int32_t code) noexcept {
  switch (code) {
    case vornSQLAnyString:
      return u"%";
    case vornSQLAnyCharacter:
      return u"_";
    case vornSQLOpeningQuote:
    case vornSQLClosingQuote:
      return u"\"";
    default:
      return {};
  }
}

std::u16string_view SqlQuery::GetFunctionName(int32_t code) noexcept {
  switch (code) {
    case vornSQLUpper:
    case vornSQLUpperCase:
      return u"UPPER";
    case vornSQLSubstring:
      return u"SUBSTR";
    case vornSQLLength:
      return u"LENGTH";
    default:
      return {};
  }
}

}  // namespace vorn

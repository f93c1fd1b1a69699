#include "core/sql/sql_query.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <vorn/errors.h>
#include <vorn/geometry.h>
#include <vorn/streams.h>
#include <vorn/time_values.h>
#include <vorn/workspace.h>

#include "core/schema/field_lookup.h"
#include "core/sql/row_table.h"
#include "core/sql/sql_values.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// SQLite's memory statistics take a lock of the whole process for each allocation. With them, eight threads that search
// take longer than one that does all their work. SQLite refuses this setting after its first use.
[[gnu::constructor]] void switchOffStatistics() noexcept { sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0); }

void bindBytes(sqlite3_stmt* statement, int parameter, std::span<const char> bytes) {
  const int bound = bytes.empty()
                        ? sqlite3_bind_zeroblob(statement, parameter, 0)
                        : sqlite3_bind_blob64(statement, parameter, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
  if (!sqlSucceeded(bound)) throw Failure(error::DatabaseError);
}

void bindObject(sqlite3_stmt* statement, int parameter, IUnknown* object, vornFieldType type) {
  if (const auto timestamp = query<ITimestampOffset>(object))
    return bindSqlValue(statement, parameter, Variant(ask(*timestamp, &ITimestampOffset::get_Text).view()), type);
  if (const auto stream = query<IByteBufferStream>(object))
    return bindBytes(statement, parameter, ask(*stream, &IByteBufferStream::GetBuffer));
  std::vector<char> bytes;  // of a shape, as it is stored; a clause can only test rasters for null
  if (const auto shape = query<IGeometryBytes>(object)) {
    bytes.resize(ask(*shape, &IGeometryBytes::get_ByteCount));
    check(shape->ExportBytes(static_cast<int32_t>(bytes.size()), bytes.data()));
  }
  bindBytes(statement, parameter, bytes);
}

}  // namespace

// Two statements evaluate a row. The first casts its values to the column types of a stored table, because the types
// determine how SQLite compares values. The second evaluates the clause on the results of the first.
struct SqlQuery::Evaluator {
  struct Close {
    void operator()(sqlite3* connection) const noexcept { sqlite3_close(connection); }
    void operator()(sqlite3_stmt* statement) const noexcept { sqlite3_finalize(statement); }
  };
  using StatementPointer = std::unique_ptr<sqlite3_stmt, Close>;

  Evaluator() {
    sqlite3* opened = nullptr;
    const int result = sqlite3_open_v2(":memory:", &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    connection.reset(opened);
    if (!sqlSucceeded(result)) throw Failure(error::DatabaseError);
    check(registerSqlFunctions(opened));
  }
  // Returns null for invalid SQL.
  StatementPointer prepare(std::u16string_view sql) const {
    sqlite3_stmt* statement = nullptr;
    const int result = sqlite3_prepare16_v2(connection.get(), sql.data(),
                                            static_cast<int>(sql.size() * sizeof(char16_t)), &statement, nullptr);
    static_cast<void>(sqlSucceeded(result));  // throws if memory ran out
    return StatementPointer(statement);
  }

  RowTable rows;
  std::unique_ptr<sqlite3, Close> connection;
  StatementPointer row, clause;
};

SqlQuery::SqlQuery(SqlQuery&&) noexcept = default;
SqlQuery& SqlQuery::operator=(SqlQuery&&) noexcept = default;
SqlQuery::~SqlQuery() = default;

SqlQuery::SqlQuery(std::u16string_view whereClause, const IsColumn& isColumn) : text_(whereClause) {
  try {
    clause_ = SqlClause(whereClause, isColumn);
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

std::vector<int32_t> SqlQuery::bindColumns(IFields& fields,
                                           const std::function<int32_t(const std::u16string&)>& findField) {
  if (!IsValid()) throw Failure(error::InvalidSql, text_);
  std::vector<int32_t> indexes;
  std::vector<vornFieldType> types;
  for (const std::u16string& column : clause_.columns()) {
    indexes.push_back(findField(column));
    types.push_back(ask(*fieldAt(fields, indexes.back()), &IField::get_Type));
  }
  SetColumnTypes(types);
  return indexes;
}

void SqlQuery::prepare() {
  if (!evaluator_) evaluator_ = std::make_unique<Evaluator>();
  Evaluator& evaluator = *evaluator_;
  evaluator.clause = nullptr;
  std::string row = "SELECT 0";
  evaluator.rows.columns = "CREATE TABLE x(c0";
  for (size_t i = 0; i < types_.size(); ++i) {
    const std::string_view type = sqlColumnType(types_[i]);  // a collation may follow the first word
    row += fmt::format(", CAST(?{} AS {})", i + 1, type.substr(0, type.find(' ')));
    evaluator.rows.columns += fmt::format(", c{} {}", i + 1, type);
  }
  evaluator.rows.columns += ')';
  evaluator.row = evaluator.prepare(toUtf16(row));
  evaluator.rows.values = evaluator.row.get();
  if (evaluator.rows.registerIn(evaluator.connection.get()) != SQLITE_OK) throw std::bad_alloc();
  const std::u16string clause = clause_.print([](size_t column) { return toUtf16(fmt::format("c{}", column + 1)); });
  // Unlike the first statement, the second one would accept aggregate functions.
  if (evaluator.prepare(u"SELECT 1 FROM vorn_row WHERE (" + clause + u")"))
    evaluator.clause = evaluator.prepare(u"SELECT CASE WHEN (" + clause + u") THEN 1 ELSE 0 END FROM vorn_row");
  code_ = evaluator.row && evaluator.clause ? Valid : Invalid;
}

bool SqlQuery::EvaluateExpression(std::span<const Variant> values) {
  if (!IsValid() || values.size() != types_.size()) throw Failure(E_UNEXPECTED);
  sqlite3_stmt *const row = evaluator_->row.get(), *const clause = evaluator_->clause.get();
  sqlite3_reset(row);
  for (size_t i = 0; i < values.size(); ++i) {
    const int parameter = static_cast<int>(i + 1);
    if (values[i].vt == VT_UNKNOWN && values[i].punkVal)
      bindObject(row, parameter, values[i].punkVal, types_[i]);
    else
      bindSqlValue(row, parameter, values[i], types_[i]);
  }
  int result = sqlite3_step(row);
  if (result == SQLITE_ROW) result = sqlite3_step(clause);
  if (result == SQLITE_ROW) return sqlite3_column_int(clause, 0) != 0;
  sqlite3_reset(clause);                    // it starts again with the next row
  static_cast<void>(sqlSucceeded(result));  // throws if memory ran out
  throw Failure(error::InvalidSql);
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

// Finds the tables that a client's SQL names, and lets its subqueries read their names and dates like the SQL around
// them.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "storage/schema/schema.h"

namespace vorn::storage {

using SqlNames = std::set<std::u16string, FoldCaseLess>;

// Other programs may store dates in several forms. A statement does not read their tables directly: it begins with a
// common table expression for each, which has the table's name and the dates in the engine's form. So SQLite itself
// finds out what the names in a subquery refer to. It merges the expression with the statement, which can still use the
// indexes of the other columns. Only a join by dates copies the tables, because SQLite can then index the dates.
class NamedTables {
 public:
  // ForeignDates leaves out the engine's own tables, which takes less time, unless the SQL has letters beyond ASCII.
  enum class Find : uint8_t { All, ForeignDates };
  // The SQL need not be valid.
  NamedTables(Connection& connection, std::u16string_view sql, Find find);
  NamedTables(NamedTables&&) = default;

  // Returns the SQL with its names spelled as they are stored, because SQLite ignores the case of ASCII letters only.
  // Whatever would bypass the common table expressions is removed, such as the database in main.Visits.
  std::u16string spelled(std::u16string_view sql) const;
  // Returns the common table expressions for a statement that contains this SQL, or an empty string. They precede its
  // SELECT.
  std::string with(std::u16string_view sql) const;
  std::vector<TypeOfDates> typesOfDates() const;
  // Whether one of the tables is a view that reads compound SELECTs.
  bool readCompounds() const;
  // Returns an empty schema if there is no such table.
  const TableSchema& schemaOf(const std::u16string& table);

 private:
  bool isHidden(std::u16string_view table) const;
  bool isForeignDate(std::u16string_view column) const;
  bool joinsByDate(std::span<const SqlToken> tokens) const;

  Connection& connection_;
  const UntypedColumns untyped_;
  std::map<std::u16string, TableSchema, FoldCaseLess> tables_;
  std::vector<const TableSchema*> hidden_;                 // those that hold foreign dates
  std::multiset<std::u16string, FoldCaseLess> spellings_;  // of tables, fields and aliases
  size_t sources_ = 0;                                     // how often the SQL reads a table
};

bool holdsForeignDates(const TableSchema& table);
// Returns the SQL for a date in the engine's form. `column` is the SQL of the field's column.
std::string dateSql(const FieldSchema& field, const std::string& column);
// The names by which SQL knows the number of a row, unless a field has the name.
inline constexpr std::u16string_view kRowIdNames[] = {u"_rowid_", u"rowid", u"oid"};
// Returns the query that reads a table with its dates in the engine's form. The rows' numbers get these names, because
// the rows of a query have none. Shapes and blobs are null if their names are not in `read`, unless that is null.
std::string selectWithDates(const TableSchema& table, std::span<const std::u16string_view> rowIds,
                            const SqlNames* read = nullptr);

}  // namespace vorn::storage

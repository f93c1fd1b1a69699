// A where clause that judges rows in memory as the database would judge them in a table.
//
// Made from a clause it says which columns it needs; told their types it takes their values, row by row.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "core/sql/sql.h"

struct sqlite3_stmt;

namespace vorn {

class SqlQuery {
 public:
  enum ReturnCode : int32_t {
    Valid = 0,
    Invalid = 1,
    // It looks into other tables. The database can run it, this class can't.
    HasSubquery = 8,
  };

  explicit SqlQuery(std::u16string_view whereClause);

  bool IsValid() const noexcept { return code_ == Valid; }
  int32_t GetReturnCode() const noexcept { return code_; }
  // As the clause writes them, each once, in its order.
  const std::vector<std::u16string>& QueryExpressionColumns() const noexcept { return clause_.columns(); }
  bool ColumnHasNullTest(std::u16string_view name) const { return clause_.isNullTested(name); }

  // Types and values stand in the order of the columns.
  void SetColumnTypes(std::span<const vornFieldType> types);
  // True keeps the row. Raises Failure when the clause can't be applied to the values.
  bool EvaluateExpression(std::span<const Variant> values);

  // The SQL that clauses are written in. Empty: there is no such thing in it.
  static std::u16string_view GetSpecialCharacter(int32_t code) noexcept;
  static std::u16string_view GetFunctionName(int32_t code) noexcept;

 private:
  void prepare();

  struct Close {
    void operator()(sqlite3* connection) const noexcept;
    void operator()(sqlite3_stmt* statement) const noexcept;
  };
  std::unique_ptr<sqlite3, Close> connection_;
  std::unique_ptr<sqlite3_stmt, Close> statement_;
  SqlClause clause_;
  std::vector<vornFieldType> types_;
  ReturnCode code_ = Invalid;
};

}  // namespace vorn

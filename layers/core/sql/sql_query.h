// Evaluates a where clause on rows in memory, with the same result as SQLite gives for a stored table.
//
// Construct it from the clause, bind its columns to the fields of the rows, then evaluate each row's values.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/schema.h>

#include "core/sql/sql.h"

namespace vorn {

class SqlQuery {
 public:
  enum ReturnCode : int32_t {
    Valid = 0,
    Invalid = 1,
    // The clause reads other tables, so only the database can evaluate it.
    HasSubquery = 8,
  };

  // Pass `isColumn` if the fields may have names such as True; see SqlClause.
  explicit SqlQuery(std::u16string_view whereClause, const IsColumn& isColumn = {});
  SqlQuery(SqlQuery&&) noexcept;
  SqlQuery& operator=(SqlQuery&&) noexcept;
  ~SqlQuery();

  bool IsValid() const noexcept { return code_ == Valid; }
  int32_t GetReturnCode() const noexcept { return code_; }
  // Returns each column once, in order of first use and spelled as it is there.
  const std::vector<std::u16string>& QueryExpressionColumns() const noexcept { return clause_.columns(); }

  // Types and values are in the order of QueryExpressionColumns.
  void SetColumnTypes(std::span<const vornFieldType> types);
  // Gives each column the type of its field, and returns the indexes of the fields, in the order of the columns.
  // `findField` throws if a column has no field. Throws error::InvalidSql for an invalid clause or one with a subquery.
  std::vector<int32_t> bindColumns(IFields& fields, const std::function<int32_t(const std::u16string&)>& findField);
  // Returns true if the row matches. Throws Failure if the clause cannot be evaluated for these values.
  bool EvaluateExpression(std::span<const Variant> values);

  // Describe the SQL dialect of clauses, as ISQLSyntax does (workspace.h). The result is empty for a character or
  // function that it does not have.
  static std::u16string_view GetSpecialCharacter(int32_t code) noexcept;
  static std::u16string_view GetFunctionName(int32_t code) noexcept;

 private:
  void prepare();

  struct Evaluator;
  std::unique_ptr<Evaluator> evaluator_;  // null until the columns are known
  std::u16string text_;
  SqlClause clause_;
  std::vector<vornFieldType> types_;
  ReturnCode code_ = Invalid;
};

}  // namespace vorn

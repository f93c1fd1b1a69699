// Finds out what the columns of a query show, also if it reads compound SELECTs: those with UNION, INTERSECT or EXCEPT.
#pragma once

#include <compare>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// Both names are empty for an expression.
struct StoredColumn {
  std::string table, column;
  friend auto operator<=>(const StoredColumn&, const StoredColumn&) = default;
};
struct ResultColumn {
  std::string name;
  // Each part of a compound SELECT may show another one. NULL is left out, because it fits everything.
  std::set<StoredColumn> shown;
};

// SQLite names the stored column behind a column of a query, but for a compound SELECT only that of the last part. So
// the first part of each compound SELECT is prepared alone and then with each other part, and the whole is replaced by
// a stub. So the cost grows with the number of the parts, also if subqueries and views have several.
//
// A stub is a common table expression that reads only itself. SQLite names its columns as if they were stored. NULL has
// one too, which tells it from other expressions.
class CompoundSelects {
 public:
  // The schema of the database must not change while this object exists.
  explicit CompoundSelects(Connection& connection) : connection_(connection) {}

  // Describes the columns of a prepared SELECT. Pass false for `inViews` only if areRead is false for all its views.
  std::vector<ResultColumn> describe(const Statement& rows, std::u16string_view select, bool inViews);
  // Whether such a query has read a compound SELECT, or a view that shows NULL.
  bool areRead() const noexcept { return shown_.size() > 1; }

 private:
  // With this SQL around it, a subquery becomes a statement that returns its rows. The stubs precede it.
  struct Context {
    std::u16string before = u" SELECT * FROM (", after = u"\n)";  // the line break ends a comment
  };
  struct Select {
    std::u16string sql;             // without compound SELECTs in subqueries
    std::vector<size_t> places{0};  // where its parts, its ORDER BY and its LIMIT begin
    bool isCompound = false;
  };

  Select simplified(const SqlToken*& token, const Context& context);
  void addColumns(const Statement& rows, std::vector<ResultColumn>& columns) const;
  // Both return nothing if SQLite does not accept the SELECT in this context.
  std::vector<ResultColumn> columnsOf(const Select& select, const Context& context);
  std::u16string stubFor(const Select& select, const Context& context);
  bool addStubsForViews(std::u16string_view select);
  bool addStubForView(const std::u16string& name);

  Connection& connection_;
  std::string stubs_ = "WITH vorn$null(n) AS (SELECT 0 UNION ALL SELECT n FROM vorn$null)";  // this one is for NULL
  std::map<StoredColumn, std::set<StoredColumn>> shown_{{{"vorn$null", "n"}, {}}};           // by the stubs' columns
  std::map<std::u16string, std::string, FoldCaseLess> views_;  // their SQL, which is empty once there is a stub
};

}  // namespace vorn::storage

// The texts of a query definition, and their validation.
#pragma once

#include <string>
#include <tuple>
#include <vector>

#include <vorn/query.h>

#include "core/sql/sql.h"

namespace vorn::storage {

// The texts as the client gave them. They may come from a document, so they are not trusted.
struct QueryText {
  std::u16string tables;
  std::u16string subFields = u"*";
  std::u16string whereClause;
  std::u16string prefix;
  std::u16string postfix;
  int32_t timeLimit = 0;  // see IClauseTimeLimit
  // Compares the texts only.
  friend bool operator==(const QueryText& a, const QueryText& b) {
    return std::tie(a.tables, a.subFields, a.whereClause, a.prefix, a.postfix) ==
           std::tie(b.tables, b.subFields, b.whereClause, b.prefix, b.postfix);
  }
};

// Reads the texts of any query definition. Throws if a getter fails.
QueryText queryTextOf(IQueryDefinition& definition);
// Splits a SELECT statement into its clauses, without validating them. A statement of another form, such as a compound
// one, becomes a subquery, whose result has no ObjectIDs.
QueryText queryTextOf(std::u16string_view select);

// A table, view or subquery in a FROM clause.
struct QuerySource {
  std::u16string table;      // empty for a subquery
  std::u16string qualifier;  // its alias or else its name; empty for a subquery without an alias
};

// An item of a select list. All names are without quotes. The SQL is as the client wrote it.
struct QueryItem {
  enum Kind : uint8_t { AllColumns, Column, RenamedColumn, Expression };
  Kind kind = Expression;
  std::u16string qualifier;  // empty for an expression and for an unqualified column
  std::u16string column;     // the whole text of an expression
  std::string sql;
  std::string extremeOf;  // for MIN(column) and MAX(column), that column as SQL
  std::u16string alias;   // after AS
};

// The clauses of a query. Once SqlClause has printed them, none can reach beyond its own place in a SELECT statement.
struct QueryClauses {
  // Throws InvalidSql or SqlWithComments.
  explicit QueryClauses(const QueryText& text);

  bool isDistinct = false;
  std::vector<QueryItem> items;
  std::vector<QuerySource> sources;
  std::u16string from;
  SqlClause condition;  // prints nothing if there is none
  SqlClause postfix;
};

}  // namespace vorn::storage

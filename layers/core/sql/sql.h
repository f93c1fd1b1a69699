// SQL text: reading the clauses that callers hand in, and writing our own.
//
// Both follow the database's own reading of SQL, so that a clause means the same wherever it is used.
// What may throw raises Failure.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/results.h>

#include "framework/text/text.h"

struct sqlite3;

namespace vorn {

struct ITable;

// --- Reading -------------------------------------------------------------------------------------

struct SqlToken {
  enum Kind : uint8_t { End, Word, QuotedName, Text, Number, Symbol, Separator, Comment, Unreadable };
  Kind kind = End;
  std::u16string_view text;  // as it stands, quotes included
};

class SqlTokenizer {
 public:
  explicit SqlTokenizer(std::u16string_view sql) noexcept : rest_(sql) {}
  SqlToken next() noexcept;

 private:
  SqlToken take(SqlToken::Kind kind, size_t length) noexcept;
  std::u16string_view rest_;
};

// A part of a statement: a condition, an expression, a list of columns, an order or a grouping.
//
// It can't reach out of the place where it is put: statement separators, comments and unbalanced
// parentheses are refused with error::SqlWithComments, and what is no SQL with error::InvalidSql.
class SqlClause {
 public:
  SqlClause() = default;
  explicit SqlClause(std::u16string_view text);

  // Each column once, as the clause writes it first, in the clause's order. A subquery's names are
  // none of them.
  const std::vector<std::u16string>& columns() const noexcept { return columns_; }
  // Whether the clause asks if the column IS [NOT] NULL. Quotes and case of the name don't matter.
  bool isNullTested(std::u16string_view column) const;
  bool hasSubquery() const noexcept { return hasSubquery_; }

  // The clause as the database takes it, with another text for each column where `rename` has one.
  std::u16string print(const std::function<std::u16string(size_t column)>& rename = {}) const;

 private:
  friend class SqlClauseReader;
  struct Place {  // is not written as it stands
    size_t start;
    size_t length;
    std::u16string text;  // none: the column's
    size_t column = 0;
  };

  std::u16string text_;
  std::vector<std::u16string> columns_;
  std::set<std::u16string, FoldCaseLess> nullTested_;
  std::vector<Place> places_;
  bool hasSubquery_ = false;
};

// A name without its quotes, for comparing and for looking it up: T.F for "T"."F".
std::u16string withoutSqlQuotes(std::u16string_view name);

// The items between the commas, without surrounding blanks. Commas inside parentheses and quotes
// belong to their item.
std::vector<std::u16string> splitSqlList(std::u16string_view list);

namespace SqlParse {
// The tables of a FROM clause in their order, without quotes and without the names given to them.
std::vector<std::u16string> ParseTableList(std::u16string_view tables);

// Words that name no table and no field, in upper case; characters that may not stand in a name,
// or not at its start.
std::span<const std::u16string> GetKeywords();
std::u16string_view GetInvalidCharacters() noexcept;
std::u16string_view GetInvalidStartingCharacters() noexcept;
}  // namespace SqlParse

namespace FdaCoreUtil {
inline std::span<const std::u16string> GetSqlKeywords() { return SqlParse::GetKeywords(); }
}  // namespace FdaCoreUtil

// --- Writing -------------------------------------------------------------------------------------

// A name as SQL takes it: in double quotes where it needs them. T.F stays a qualified name.
std::u16string sqlName(std::u16string_view name);
// A text in single quotes, whatever it holds.
std::u16string sqlText(std::u16string_view text);
// One that stands in quotes already, as the database takes it: a zero character would end the statement.
std::u16string sqlLiteral(std::u16string_view written);
// Both conditions at once. An empty one asks for nothing.
std::u16string bothClauses(std::u16string_view first, std::u16string_view second);

// Writes clauses with other names for their columns.
class SqlFormatHelper {
 public:
  void AddName(std::u16string_view name, std::u16string_view other) {
    names_.insert_or_assign(std::u16string(name), other);
  }
  bool IsEmpty() const noexcept { return names_.empty(); }
  std::u16string Format(std::u16string_view clause) const;

 private:
  std::map<std::u16string, std::u16string, FoldCaseLess> names_;
};

namespace MerivalUtil {
// A client's clause, of whatever kind, as a table's database takes it; and the columns that it names.
HRESULT TranslateClause(std::u16string_view clause, std::u16string& translated,
                        std::vector<std::u16string>* columns = nullptr) noexcept;

// A table's area and length fields may have names that look qualified ("Shape.area"). While a clause
// is translated, plain names stand for them.
inline constexpr char16_t SAFEAREAFIELD[] = u"SHAPE_AREA_FIELD";
inline constexpr char16_t SAFELENGTHFIELD[] = u"SHAPE_LENGTH_FIELD";
struct SpecialFields {
  std::u16string area;  // empty: the table has none
  std::u16string length;
};
SpecialFields GetSpecialFields(ITable* table);
std::u16string ReplaceSpecialFields(std::u16string_view clause, const SpecialFields& fields, bool byPlainNames);
}  // namespace MerivalUtil

// --- The database --------------------------------------------------------------------------------

// Gives a connection what decides the meaning of SQL here: UPPER and LOWER for all scripts, LIKE with
// regard to case, the collations CASE, NOCASE and ICUFOLDCASE, and no texts in double quotes.
HRESULT registerSqlFunctions(sqlite3* connection) noexcept;

}  // namespace vorn

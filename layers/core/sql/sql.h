// Parses the SQL clauses that callers pass in, and generates SQL.
//
// Both follow SQLite's syntax, so that a clause means the same wherever it is used. Functions that are not
// noexcept throw Failure.
#pragma once

#include <functional>
#include <map>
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
  std::u16string_view text;  // as written, including quotes

  // As in SQLite, only the case of ASCII letters is ignored.
  bool isWord(std::u16string_view upperCase) const noexcept;
  bool isName() const noexcept { return kind == Word || kind == QuotedName; }  // or a keyword
  bool isSymbol(char16_t symbol) const noexcept { return kind == Symbol && text[0] == symbol; }
};

class SqlTokenizer {
 public:
  explicit SqlTokenizer(std::u16string_view sql) noexcept : rest_(sql) {}
  SqlToken next() noexcept;

 private:
  SqlToken take(SqlToken::Kind kind, size_t length) noexcept;
  std::u16string_view rest_;
};

// Returns the tokens of any SQL without its comments. The last one is an End, at the end of the text.
std::vector<SqlToken> tokensInSql(std::u16string_view sql);

inline bool isBlankClause(std::u16string_view clause) noexcept {
  return SqlTokenizer(clause).next().kind == SqlToken::End;
}

// Whether a name is that of a column.
using IsColumn = std::function<bool(std::u16string_view name)>;

// A fragment of a statement: a condition, an expression, a column list, an ordering or a grouping.
//
// A clause cannot escape from the position where it is inserted. The constructor throws error::SqlWithComments for
// statement separators, comments and unbalanced parentheses, and error::InvalidSql for invalid tokens.
class SqlClause {
 public:
  SqlClause() = default;
  // As in SQLite, TRUE and FALSE are constants unless `isColumn` says that there are columns of these names.
  // Of the names in subqueries, only those for which `isOuterColumn` returns true are taken for columns of the clause.
  explicit SqlClause(std::u16string_view text, const IsColumn& isColumn = {}, const IsColumn& isOuterColumn = {});

  // Returns each column once, in order of first use and spelled as it is there.
  const std::vector<std::u16string>& columns() const noexcept { return columns_; }
  bool hasSubquery() const noexcept { return hasSubquery_; }

  // Returns the clause as SQL for SQLite. A column is replaced by the result of `rename`, unless that is empty.
  std::u16string print(const std::function<std::u16string(size_t column)>& rename = {}) const;

 private:
  friend class SqlClauseReader;
  struct Place {  // a span of the text that print may replace
    size_t start;
    size_t length;
    std::u16string text;  // the replacement; empty if the span is a column
    size_t column = 0;
  };

  std::u16string text_;
  std::vector<std::u16string> columns_;
  std::vector<Place> places_;
  bool hasSubquery_ = false;
};

struct SqlSource {
  std::u16string name;  // without quotes or the database
  bool isAlias;
};
// Returns the names that stand where SQL names a table or its alias. A few may be those of something else.
std::vector<SqlSource> sourcesInSql(std::u16string_view sql);

// Returns what SQLite needs in place of a collation that a client names, or an empty string if that is the name itself.
// CASE is a keyword, and SQLite's own NOCASE folds only ASCII letters.
std::u16string_view sqlCollation(const SqlToken& name) noexcept;

// Removes the quotes from a name, for comparison and lookup: "T"."F" becomes T.F.
std::u16string withoutSqlQuotes(std::u16string_view name);

// Splits a list at its commas and trims the items. Commas inside parentheses or quotes do not split.
std::vector<std::u16string> splitSqlList(std::u16string_view list);

// Returns whether an item of a list of fields stands for all of them, like "*" and "Trees.*". With a `table`, the
// latter does only if it names that table.
bool isAllFields(std::u16string_view item, std::u16string_view table = {});

namespace SqlParse {
// Returns the tables of a FROM clause in order, without quotes or aliases.
std::vector<std::u16string> ParseTableList(std::u16string_view tables);

// The reserved words, in upper case, which cannot name a table or field; the characters that are invalid anywhere
// in a name; and those that are invalid at its start. Whoever corrects names uses these lists, and so do the workspaces
// that refuse them. A longer list here would rename fields that every table accepts, such as Date.
std::span<const std::u16string> GetKeywords();
std::u16string_view GetInvalidCharacters() noexcept;
std::u16string_view GetInvalidStartingCharacters() noexcept;
}  // namespace SqlParse

namespace FdaCoreUtil {
inline std::span<const std::u16string> GetSqlKeywords() { return SqlParse::GetKeywords(); }
}  // namespace FdaCoreUtil

// --- Writing -------------------------------------------------------------------------------------

// Returns the name as an SQL identifier, in double quotes if it needs them, as for a blank at its end. T.F stays a
// qualified name.
std::u16string sqlName(std::u16string_view name);
// Returns any string as an SQL string literal.
std::u16string sqlText(std::u16string_view text);
// Escapes the NUL characters in an already quoted literal; SQLite would end the statement at the first one.
std::u16string sqlLiteral(std::u16string_view written);
// Appends the item to a list such as the columns of SELECT or the values of IN, after a comma if it is not the first.
void addToSqlList(std::u16string& list, std::u16string_view item);
void addToSqlList(std::string& list, std::string_view item);
// Combines two conditions with AND. An empty condition is omitted.
std::u16string bothClauses(std::u16string_view first, std::u16string_view second);

// Rewrites clauses with different column names.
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
// Translates any kind of client clause to SQL for SQLite, and optionally lists the columns that it names.
HRESULT TranslateClause(std::u16string_view clause, std::u16string& translated,
                        std::vector<std::u16string>* columns = nullptr) noexcept;

// A table's area and length fields may have names that look qualified ("Shape.area"). These plain names replace
// them while a clause is translated.
inline constexpr char16_t SAFEAREAFIELD[] = u"SHAPE_AREA_FIELD";
inline constexpr char16_t SAFELENGTHFIELD[] = u"SHAPE_LENGTH_FIELD";
struct SpecialFields {
  std::u16string area;  // empty if the table has no such field
  std::u16string length;
};
SpecialFields GetSpecialFields(ITable* table);
std::u16string ReplaceSpecialFields(std::u16string_view clause, const SpecialFields& fields, bool byPlainNames);
}  // namespace MerivalUtil

// --- The database --------------------------------------------------------------------------------

// Configures a connection for this library's SQL dialect: Unicode UPPER and LOWER, case-sensitive LIKE, the
// collations CASE and ICUFOLDCASE, and no double-quoted string literals.
HRESULT registerSqlFunctions(sqlite3* connection) noexcept;
// The same for a file. Its indexes, views and triggers belong to other programs too, so NOCASE and the built-in
// functions stay SQLite's own. The SQL of clients gets those of this library instead.
HRESULT registerFileFunctions(sqlite3* connection) noexcept;
std::u16string withFileFunctions(std::u16string_view sql);

}  // namespace vorn

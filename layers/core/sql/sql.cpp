// SQL generation and reserved words.
#include "core/sql/sql.h"

#include <sqlite3.h>

#include <algorithm>
#include <set>

#include <vorn/errors.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

#include "platform/failure.h"

namespace vorn {
namespace {

// The reserved words of standard SQL. GetKeywords adds those of SQLite.
constexpr std::u16string_view kStandardWords[] = {u"ABSOLUTE",
                                                  u"ACTION",
                                                  u"ADD",
                                                  u"ALL",
                                                  u"ALLOCATE",
                                                  u"ALTER",
                                                  u"AND",
                                                  u"ANY",
                                                  u"ARE",
                                                  u"AS",
                                                  u"ASC",
                                                  u"ASSERTION",
                                                  u"AT",
                                                  u"AUTHORIZATION",
                                                  u"AVG",
                                                  u"BEGIN",
                                                  u"BETWEEN",
                                                  u"BIT",
                                                  u"BIT_LENGTH",
                                                  u"BOTH",
                                                  u"BY",
                                                  u"CASCADE",
                                                  u"CASCADED",
                                                  u"CASE",
                                                  u"CAST",
                                                  u"CATALOG",
                                                  u"CHAR",
                                                  u"CHARACTER",
                                                  u"CHARACTER_LENGTH",
                                                  u"CHAR_LENGTH",
                                                  u"CHECK",
                                                  u"CLOSE",
                                                  u"COALESCE",
                                                  u"COLLATE",
                                                  u"COLLATION",
                                                  u"COLUMN",
                                                  u"COMMIT",
                                                  u"CONNECT",
                                                  u"CONNECTION",
                                                  u"CONSTRAINT",
                                                  u"CONSTRAINTS",
                                                  u"CONTINUE",
                                                  u"CONVERT",
                                                  u"CORRESPONDING",
                                                  u"COUNT",
                                                  u"CREATE",
                                                  u"CROSS",
                                                  u"CURRENT",
                                                  u"CURRENT_DATE",
                                                  u"CURRENT_TIME",
                                                  u"CURRENT_TIMESTAMP",
                                                  u"CURRENT_USER",
                                                  u"CURSOR",
                                                  u"DATE",
                                                  u"DAY",
                                                  u"DEALLOCATE",
                                                  u"DEC",
                                                  u"DECIMAL",
                                                  u"DECLARE",
                                                  u"DEFAULT",
                                                  u"DEFERRABLE",
                                                  u"DEFERRED",
                                                  u"DELETE",
                                                  u"DESC",
                                                  u"DESCRIBE",
                                                  u"DESCRIPTOR",
                                                  u"DIAGNOSTICS",
                                                  u"DISCONNECT",
                                                  u"DISTINCT",
                                                  u"DOMAIN",
                                                  u"DOUBLE",
                                                  u"DROP",
                                                  u"ELSE",
                                                  u"END",
                                                  u"ESCAPE",
                                                  u"EXCEPT",
                                                  u"EXCEPTION",
                                                  u"EXEC",
                                                  u"EXECUTE",
                                                  u"EXISTS",
                                                  u"EXTERNAL",
                                                  u"EXTRACT",
                                                  u"FALSE",
                                                  u"FETCH",
                                                  u"FIRST",
                                                  u"FLOAT",
                                                  u"FOR",
                                                  u"FOREIGN",
                                                  u"FOUND",
                                                  u"FROM",
                                                  u"FULL",
                                                  u"GET",
                                                  u"GLOBAL",
                                                  u"GO",
                                                  u"GOTO",
                                                  u"GRANT",
                                                  u"GROUP",
                                                  u"HAVING",
                                                  u"HOUR",
                                                  u"IDENTITY",
                                                  u"IMMEDIATE",
                                                  u"IN",
                                                  u"INDICATOR",
                                                  u"INITIALLY",
                                                  u"INNER",
                                                  u"INPUT",
                                                  u"INSENSITIVE",
                                                  u"INSERT",
                                                  u"INT",
                                                  u"INTEGER",
                                                  u"INTERSECT",
                                                  u"INTERVAL",
                                                  u"INTO",
                                                  u"IS",
                                                  u"ISOLATION",
                                                  u"JOIN",
                                                  u"KEY",
                                                  u"LANGUAGE",
                                                  u"LAST",
                                                  u"LEADING",
                                                  u"LEFT",
                                                  u"LEVEL",
                                                  u"LIKE",
                                                  u"LOCAL",
                                                  u"LOWER",
                                                  u"MATCH",
                                                  u"MAX",
                                                  u"MIN",
                                                  u"MINUTE",
                                                  u"MODULE",
                                                  u"MONTH",
                                                  u"NAMES",
                                                  u"NATIONAL",
                                                  u"NATURAL",
                                                  u"NCHAR",
                                                  u"NEXT",
                                                  u"NO",
                                                  u"NOT",
                                                  u"NULL",
                                                  u"NULLIF",
                                                  u"NUMERIC",
                                                  u"OCTET_LENGTH",
                                                  u"OF",
                                                  u"ON",
                                                  u"ONLY",
                                                  u"OPEN",
                                                  u"OPTION",
                                                  u"OR",
                                                  u"ORDER",
                                                  u"OUTER",
                                                  u"OUTPUT",
                                                  u"OVERLAPS",
                                                  u"PAD",
                                                  u"PARTIAL",
                                                  u"POSITION",
                                                  u"PRECISION",
                                                  u"PREPARE",
                                                  u"PRESERVE",
                                                  u"PRIMARY",
                                                  u"PRIOR",
                                                  u"PRIVILEGES",
                                                  u"PROCEDURE",
                                                  u"PUBLIC",
                                                  u"READ",
                                                  u"REAL",
                                                  u"REFERENCES",
                                                  u"RELATIVE",
                                                  u"RESTRICT",
                                                  u"REVOKE",
                                                  u"RIGHT",
                                                  u"ROLLBACK",
                                                  u"ROWS",
                                                  u"SCHEMA",
                                                  u"SCROLL",
                                                  u"SECOND",
                                                  u"SECTION",
                                                  u"SELECT",
                                                  u"SESSION",
                                                  u"SESSION_USER",
                                                  u"SET",
                                                  u"SIZE",
                                                  u"SMALLINT",
                                                  u"SOME",
                                                  u"SPACE",
                                                  u"SQL",
                                                  u"SQLCODE",
                                                  u"SQLERROR",
                                                  u"SQLSTATE",
                                                  u"SUBSTRING",
                                                  u"SUM",
                                                  u"SYSTEM_USER",
                                                  u"TABLE",
                                                  u"TEMPORARY",
                                                  u"THEN",
                                                  u"TIME",
                                                  u"TIMESTAMP",
                                                  u"TIMEZONE_HOUR",
                                                  u"TIMEZONE_MINUTE",
                                                  u"TO",
                                                  u"TRAILING",
                                                  u"TRANSACTION",
                                                  u"TRANSLATE",
                                                  u"TRANSLATION",
                                                  u"TRIM",
                                                  u"TRUE",
                                                  u"UNION",
                                                  u"UNIQUE",
                                                  u"UNKNOWN",
                                                  u"UPDATE",
                                                  u"UPPER",
                                                  u"USAGE",
                                                  u"USER",
                                                  u"USING",
                                                  u"VALUE",
                                                  u"VALUES",
                                                  u"VARCHAR",
                                                  u"VARYING",
                                                  u"VIEW",
                                                  u"WHEN",
                                                  u"WHENEVER",
                                                  u"WHERE",
                                                  u"WITH",
                                                  u"WORK",
                                                  u"WRITE",
                                                  u"YEAR",
                                                  u"ZONE"};

std::u16string quoted(std::u16string_view text, char16_t quote) {
  std::u16string result;
  result.reserve(text.size() + 2);
  result += quote;
  for (size_t at; (at = text.find(quote)) != text.npos; text.remove_prefix(at + 1))
    result.append(text.substr(0, at + 1)) += quote;
  result.append(text) += quote;
  return result;
}

bool isDatabaseWord(std::u16string_view word) {
  const std::string ascii(word.begin(), word.end());
  return std::ranges::all_of(word, [](char16_t c) { return c < 0x80; }) &&
         sqlite3_keyword_check(ascii.data(), static_cast<int>(ascii.size()));
}

}  // namespace

std::span<const std::u16string> SqlParse::GetKeywords() {
  static const std::vector<std::u16string> words = [] {
    std::set<std::u16string> all(std::begin(kStandardWords), std::end(kStandardWords));
    for (int i = 0; i < sqlite3_keyword_count(); ++i) {
      const char* word;
      int length;
      if (sqlite3_keyword_name(i, &word, &length) == SQLITE_OK) all.emplace(word, word + length);
    }
    return std::vector<std::u16string>(all.begin(), all.end());
  }();
  return words;
}

std::u16string_view SqlParse::GetInvalidCharacters() noexcept { return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:; \n\r"; }
std::u16string_view SqlParse::GetInvalidStartingCharacters() noexcept {
  return u"`~@#$%^&*()-+=|\\,<>?/{}.!'[]:; _0123456789";
}

std::u16string sqlName(std::u16string_view name) {
  if (name.empty() || name.find(u'\0') != name.npos) throw Failure(error::InvalidName);
  std::u16string result;
  SqlTokenizer tokenizer(name);
  for (SqlToken token = tokenizer.next();; token = tokenizer.next()) {
    if (token.kind != SqlToken::Word && token.kind != SqlToken::QuotedName) break;
    result += token.kind == SqlToken::Word && isDatabaseWord(token.text) ? quoted(token.text, u'"') : token.text;
    token = tokenizer.next();
    if (token.kind == SqlToken::End) return result;
    if (token.text != u".") break;
    result += u'.';
  }
  return quoted(name, u'"');  // not a valid plain or qualified identifier
}

std::u16string sqlLiteral(std::u16string_view written) {
  if (written.find(u'\0') == written.npos) return std::u16string(written);
  std::u16string result = u"(";
  for (const char16_t c : written) {
    if (c)
      result += c;
    else
      result += u"'||char(0)||'";
  }
  return result += u')';
}
std::u16string sqlText(std::u16string_view text) { return sqlLiteral(quoted(text, u'\'')); }

void addToSqlList(std::u16string& list, std::u16string_view item) {
  if (!list.empty()) list += u',';
  list += item;
}

void addToSqlList(std::string& list, std::string_view item) {
  if (!list.empty()) list += ',';
  list += item;
}

std::u16string bothClauses(std::u16string_view first, std::u16string_view second) {
  if (isBlankClause(first)) return std::u16string(second);
  if (isBlankClause(second)) return std::u16string(first);
  std::u16string both = u"(";
  both += SqlClause(first).print();
  both += u") AND (";
  both += SqlClause(second).print();
  return both += u")";
}

std::u16string SqlFormatHelper::Format(std::u16string_view clause) const {
  const SqlClause read(clause, [&](std::u16string_view name) { return names_.contains(std::u16string(name)); });
  return read.print([&](size_t column) -> std::u16string {
    // Look up the fully qualified name first, then drop one qualifier at a time.
    const std::u16string& name = read.columns()[column];
    SqlTokenizer parts(name);
    for (size_t start = 0;;) {
      const auto known = names_.find(withoutSqlQuotes(std::u16string_view(name).substr(start)));
      if (known != names_.end()) return name.substr(0, start) + sqlName(known->second);
      start += parts.next().text.size() + 1;
      if (parts.next().kind == SqlToken::End) return {};
    }
  });
}

HRESULT MerivalUtil::TranslateClause(std::u16string_view clause, std::u16string& translated,
                                     std::vector<std::u16string>* columns) noexcept {
  return guard([&] {
    const SqlClause read(clause);
    translated = read.print();
    if (columns) *columns = read.columns();
  });
}

MerivalUtil::SpecialFields MerivalUtil::GetSpecialFields(ITable* table) {
  SpecialFields fields;
  const auto featureClass = query<IFeatureClass>(table);
  if (!featureClass) return fields;
  const auto name = [&](auto getter) {
    Ref<IField> field;
    BString text;
    if (hasValue((featureClass.get()->*getter)(field.out())) && field) check(field->get_Name(text.out()));
    return text.str();
  };
  fields.area = name(&IFeatureClass::get_AreaField);
  fields.length = name(&IFeatureClass::get_LengthField);
  return fields;
}

std::u16string MerivalUtil::ReplaceSpecialFields(std::u16string_view clause, const SpecialFields& fields,
                                                 bool byPlainNames) {
  SqlFormatHelper helper;
  for (const auto& [name, plain] : {std::pair{std::u16string_view(fields.area), std::u16string_view(SAFEAREAFIELD)},
                                    {fields.length, SAFELENGTHFIELD}})
    if (!name.empty()) byPlainNames ? helper.AddName(name, plain) : helper.AddName(plain, name);
  return helper.IsEmpty() ? std::u16string(clause) : helper.Format(clause);
}

}  // namespace vorn

/*
 * Breaks SQL text into the parts that a query description needs. The queryTextOf functions gather
 * the clause texts, either from a definition's getters or by cutting up a SELECT statement, and
 * the QueryClauses constructor then checks those texts and parses them into sources and items. The
 * helpers walk a span of tokens by position. A token's text points into the string it was read
 * from, so that string must outlive the tokens, and clauses can be cut out by pointer.
 */
#include "storage/queries/query_text.h"

#include <algorithm>
#include <span>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "core/sql/time_limit.h"
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "storage/cursors/table_query.h"

namespace vorn::storage {
namespace {

using Tokens = std::span<const SqlToken>;

constexpr std::u16string_view kClauseWords[] = {u"FROM",  u"WHERE", u"GROUP",     u"HAVING", u"ORDER",
                                                u"LIMIT", u"UNION", u"INTERSECT", u"EXCEPT"};
// Words that may follow a table without an alias. In `a LEFT JOIN b`, LEFT must not be read as the
// alias of a.
constexpr std::u16string_view kJoinWords[] = {u"JOIN",  u"INNER",   u"LEFT", u"RIGHT", u"FULL",    u"OUTER",
                                              u"CROSS", u"NATURAL", u"ON",   u"USING", u"INDEXED", u"NOT"};

std::vector<SqlToken> tokensOf(std::u16string_view text) {
  std::vector<SqlToken> tokens;
  SqlTokenizer tokenizer(text);
  for (SqlToken token; (token = tokenizer.next()).kind != SqlToken::End;) tokens.push_back(token);
  return tokens;
}

// These three return false beyond the last token.
bool hasAt(Tokens tokens, size_t at, std::u16string_view wordOrSymbol) {
  return at < tokens.size() && FoldCaseEqual()(tokens[at].text, wordOrSymbol);
}
bool hasAnyAt(Tokens tokens, size_t at, std::span<const std::u16string_view> words) {
  return std::ranges::any_of(words, [&](std::u16string_view word) { return hasAt(tokens, at, word); });
}
bool hasNameAt(Tokens tokens, size_t at) { return at < tokens.size() && tokens[at].isName(); }

// Returns the position after the token at `at`, or after its closing parenthesis if it opens one.
size_t skipGroup(Tokens tokens, size_t at) {
  // A token that is no parenthesis leaves the depth at 0, so the loop ends after one step. An
  // unclosed group ends with the tokens. The position advances by at least one even at a stray
  // closing parenthesis, so loops that step with this function terminate.
  int depth = 0;
  do depth += hasAt(tokens, at, u"(") - hasAt(tokens, at, u")");
  while (++at < tokens.size() && depth > 0);
  return at;
}

// Returns the position after the possibly qualified name that starts at `at`.
size_t skipName(Tokens tokens, size_t at) {
  while (hasAt(tokens, at + 1, u".") && hasNameAt(tokens, at + 2)) at += 2;
  // For `a.b.c` at 0 this returns 5. For `t.*` it returns 1, because the star is not a name.
  return at + 1;
}

// Copies the source from the first token to the last, including the spacing and quotes between
// them. The span must not be empty.
std::string sqlOf(Tokens tokens) {
  return toUtf8({tokens.front().text.data(), tokens.back().text.data() + tokens.back().text.size()});
}

// Rejects a list that starts another clause of the statement.
void requireOneClause(std::u16string_view list) {
  const std::vector<SqlToken> tokens = tokensOf(list);
  for (size_t at = 0; at < tokens.size(); at = skipGroup(tokens, at)) {
    // `a IS DISTINCT FROM b` has FROM at 3 and passes. `DISTINCT FROM t` has it at 1, where
    // DISTINCT starts the list, so it is rejected.
    const bool isOperator = at > 1 && hasAt(tokens, at - 1, u"DISTINCT");  // IS DISTINCT FROM
    if (hasAnyAt(tokens, at, kClauseWords) && !isOperator) throw Failure(error::InvalidSql, std::u16string(list));
  }
}

// Each source is read up to the comma or JOIN that follows it, which the loop's increment then
// steps over. In `a AS x LEFT JOIN b`, the alias x is at 2, the scan stops at JOIN at 4, and b is
// read next.
void readSources(std::u16string_view text, std::vector<QuerySource>& sources) {
  const std::vector<SqlToken> owned = tokensOf(text);
  const Tokens tokens = owned;
  for (size_t at = 0; at < tokens.size(); ++at) {
    const bool isGroup = hasAt(tokens, at, u"(");
    // Stepping inside the parenthesis, not over it, adds the tables of `(a JOIN b)` as sources of
    // their own.
    if (isGroup && !hasAt(tokens, at + 1, u"SELECT") && !hasAt(tokens, at + 1, u"WITH")) continue;  // nested joins
    QuerySource& source = sources.emplace_back();
    at = isGroup ? skipGroup(tokens, at) : skipName(tokens, at);
    // The last part of a qualified name counts, so `main.t` gives t. A subquery leaves both names
    // empty unless an alias follows.
    if (!isGroup) source.qualifier = source.table = withoutSqlQuotes(tokens[at - 1].text);
    at += hasAt(tokens, at, u"AS");
    if (hasNameAt(tokens, at) && !hasAnyAt(tokens, at, kJoinWords))
      source.qualifier = withoutSqlQuotes(tokens[at].text);
    while (at < tokens.size() && !hasAt(tokens, at, u",") && !hasAt(tokens, at, u"JOIN")) at = skipGroup(tokens, at);
  }
}

// Whether the item ends at `at`, apart from an alias.
bool hasOnlyAliasFrom(Tokens tokens, size_t at) {
  at += hasAt(tokens, at, u"AS");
  // In `a ISNULL` the second word is an operator, so the item is an expression and not a column
  // with an alias.
  const bool isNullTest = hasAt(tokens, at, u"ISNULL") || hasAt(tokens, at, u"NOTNULL");
  return at + (hasNameAt(tokens, at) && !isNullTest) == tokens.size();
}

// An item starts as an expression with its whole text as the column. The branches below narrow
// that when the tokens have exactly the shape of a star, a column, or MIN or MAX of a column.
QueryItem readItem(std::u16string_view text) {
  const std::vector<SqlToken> owned = tokensOf(text);
  const Tokens tokens = owned;
  if (tokens.empty()) throw Failure(error::InvalidSql, u"The list of fields has an empty item.");
  QueryItem item;
  item.column = text;
  item.sql = toUtf8(text);
  // With a single token the subtraction wraps to a huge position, for which hasAt returns false.
  if (hasAt(tokens, tokens.size() - 2, u"AS")) item.alias = withoutSqlQuotes(tokens.back().text);
  if (tokens.size() == 1 && hasAt(tokens, 0, u"*")) item.kind = QueryItem::AllColumns;
  // `NOT a` has the shape of a column with the alias a, so it is ruled out here.
  if (!hasNameAt(tokens, 0) || hasAt(tokens, 0, u"NOT")) return item;

  const size_t end = skipName(tokens, 0);
  if (end + 2 == tokens.size() && hasAt(tokens, end, u".") && hasAt(tokens, end + 1, u"*")) {
    item.kind = QueryItem::AllColumns;
    item.qualifier = withoutSqlQuotes(tokens[end - 1].text);
  } else if (hasOnlyAliasFrom(tokens, end)) {
    item.kind = end == tokens.size() ? QueryItem::Column : QueryItem::RenamedColumn;
    item.column = withoutSqlQuotes(tokens[end - 1].text);
    // For `t.a AS b`, end is 3, so the column is token 2 and the qualifier token 0.
    if (end > 1) item.qualifier = withoutSqlQuotes(tokens[end - 3].text);
  } else if ((hasAt(tokens, 0, u"MIN") || hasAt(tokens, 0, u"MAX")) && hasAt(tokens, 1, u"(") && hasNameAt(tokens, 2)) {
    // For `MAX(t.a)`, close is 5 and the three tokens from 2 are kept. `MAX(a, b)` and `MAX(a) +
    // 1` fail the test and stay plain expressions.
    const size_t close = skipName(tokens, 2);
    if (hasAt(tokens, close, u")") && hasOnlyAliasFrom(tokens, close + 1))
      item.extremeOf = sqlOf(tokens.subspan(2, close - 2));
  }
  return item;
}

}  // namespace

QueryText queryTextOf(IQueryDefinition& definition) {
  QueryText text;
  text.tables = ask(definition, &IQueryDefinition::get_Tables).str();
  text.subFields = ask(definition, &IQueryDefinition::get_SubFields).str();
  text.whereClause = ask(definition, &IQueryDefinition::get_WhereClause).str();
  if (const auto clauses = query<IQueryDefinition2>(&definition)) {
    text.prefix = ask(*clauses, &IQueryDefinition2::get_PrefixClause).str();
    text.postfix = ask(*clauses, &IQueryDefinition2::get_PostfixClause).str();
  }
  text.timeLimit = timeLimitOf(&definition);
  return text;
}

QueryText queryTextOf(std::u16string_view select) {
  constexpr std::u16string_view kPostfixWords[] = {u"GROUP", u"ORDER", u"LIMIT"};
  constexpr std::u16string_view kCompoundWords[] = {u"UNION", u"INTERSECT", u"EXCEPT"};
  const std::vector<SqlToken> owned = tokensOf(select);
  const Tokens tokens = owned;
  // The fields keep their default `*`, so the whole result of the statement is selected.
  const QueryText asSubquery{.tables = u'(' + std::u16string(select) + u')'};
  if (!hasAt(tokens, 0, u"SELECT")) return asSubquery;

  QueryText text;
  std::u16string* clause = &text.subFields;
  const char16_t* start = tokens[0].text.data() + tokens[0].text.size();  // of that clause
  // Skipping groups leaves the clauses of nested subqueries alone: in `SELECT (SELECT a FROM b)
  // FROM c`, the second FROM ends the field list.
  for (size_t at = 1; at < tokens.size(); at = skipGroup(tokens, at)) {
    const std::u16string_view word = tokens[at].text;
    std::u16string* next = nullptr;
    const bool definesWindow =
        hasAt(tokens, at, u"WINDOW") && hasAt(tokens, at + 2, u"AS") && hasAt(tokens, at + 3, u"(");
    if (definesWindow || hasAnyAt(tokens, at, kCompoundWords)) return asSubquery;
    if (clause == &text.subFields && hasAt(tokens, at, u"FROM") && !hasAt(tokens, at - 1, u"DISTINCT"))
      next = &text.tables;
    else if (clause == &text.tables && hasAt(tokens, at, u"WHERE"))
      next = &text.whereClause;
    else if ((clause == &text.tables || clause == &text.whereClause) && hasAnyAt(tokens, at, kPostfixWords))
      next = &text.postfix;
    if (!next) continue;
    clause->assign(start, word.data());
    clause = next;
    // FROM and WHERE are dropped, but the postfix keeps its first word, which tells GROUP, ORDER
    // and LIMIT apart. `SELECT a FROM t ORDER BY a` gives the postfix `ORDER BY a`.
    start = next == &text.postfix ? word.data() : word.data() + word.size();
  }
  // QueryClauses reads a blank field list as `*`, so `SELECT FROM t` must not be split, or it
  // would become a valid query.
  if (clause == &text.subFields || isBlankClause(text.subFields)) return asSubquery;
  clause->assign(start, select.data() + select.size());
  return text;
}

QueryClauses::QueryClauses(const QueryText& text)
    : isDistinct(isDistinctPrefix(text.prefix)), from(SqlClause(text.tables).print()) {
  requireOneClause(from);
  readSources(from, sources);
  if (sources.empty()) throw Failure(error::InvalidSql, u"The query names no table.");

  requireOneClause(text.subFields);
  std::u16string_view list = text.subFields;
  if (const SqlToken first = SqlTokenizer(list).next(); first.isWord(u"DISTINCT")) {
    isDistinct = true;
    // The token points into the list, so for ` DISTINCT a` this removes 1 + 8 characters,
    // including the leading space.
    list.remove_prefix(first.text.data() + first.text.size() - list.data());
  }
  // The blank test comes after DISTINCT is removed, so DISTINCT alone also selects all columns.
  for (const std::u16string& item : splitSqlList(isBlankClause(list) ? u"*" : list)) items.push_back(readItem(item));

  if (!isBlankClause(text.whereClause)) condition = SqlClause(text.whereClause);
  if (!isBlankClause(text.postfix)) postfix = postfixClause(text.postfix);
}

}  // namespace vorn::storage

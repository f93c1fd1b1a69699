// Tokenizes SQL, checks that a clause is safe to insert into a statement, and finds the columns that it names.
#include <algorithm>
#include <optional>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "platform/failure.h"

namespace vorn {
namespace {

// SQLite also skips a byte order mark before a token.
constexpr bool isBlank(char16_t c) { return c == u' ' || (c >= u'\t' && c <= u'\r') || c == u'\uFEFF'; }
constexpr bool isDigit(char16_t c) { return c >= u'0' && c <= u'9'; }
// SQLite treats every non-ASCII character as a letter.
constexpr bool isNameCharacter(char16_t c) {
  return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || isDigit(c) || c == u'_' || c == u'$' || c >= 0x80;
}

// Returns the length of the quoted token at the start of the text, or 0 if it is unterminated. A doubled quote is
// an escaped quote.
size_t quotedLength(std::u16string_view text, char16_t close) {
  // In 'it''s', the quote at 3 is followed by another, so the search goes on at 5 and ends with
  // the quote at 6, which gives a length of 7. A bracket has no escape and ends at the first ].
  for (size_t end = 1; (end = text.find(close, end)) != text.npos; end += 2)
    if (close == u']' || end + 1 == text.size() || text[end + 1] != close) return end + 1;
  return 0;
}

// Letters are taken too, so that 12ab is one token and not a number with an alias. In 1e+5 the
// sign belongs to the number, but 0x1e+5 is an addition, because e is a digit there.
size_t numberLength(std::u16string_view text) {
  const bool hexadecimal = text.size() > 1 && (text[1] | 0x20) == u'x';
  size_t end = 1;
  for (; end < text.size(); ++end) {
    const bool exponentSign = !hexadecimal && (text[end - 1] | 0x20) == u'e' &&
                              (text[end] == u'+' || text[end] == u'-') && end + 1 < text.size() &&
                              isDigit(text[end + 1]);
    if (!isNameCharacter(text[end]) && text[end] != u'.' && !exponentSign) break;
  }
  return end;
}

// Keywords that are never a column: those that a value follows, and those that are or complete a value.
constexpr std::u16string_view kBeforeValue[] = {
    u"ALL",  u"AND",  u"BETWEEN", u"BY",     u"CASE",   u"DISTINCT", u"ELSE", u"ESCAPE", u"EXISTS",
    u"FROM", u"GLOB", u"GROUP",   u"HAVING", u"IN",     u"IS",       u"LIKE", u"LIMIT",  u"MATCH",
    u"NOT",  u"ON",   u"OR",      u"ORDER",  u"REGEXP", u"THEN",     u"WHEN", u"WHERE"};
constexpr std::u16string_view kValues[] = {
    u"CURRENT_DATE", u"CURRENT_TIME", u"CURRENT_TIMESTAMP", u"FALSE", u"ISNULL", u"NOTNULL", u"NULL", u"TRUE"};

// Reads a possibly qualified name, and leaves `at` on its last token.
std::u16string readName(std::span<const SqlToken> tokens, size_t& at) {
  std::u16string name(tokens[at].text);
  // Only the tokens are joined, so T . F is read as T.F. A colon separates parts like a dot.
  while (at + 2 < tokens.size() && (tokens[at + 1].isSymbol(u'.') || tokens[at + 1].isSymbol(u':')) &&
         tokens[at + 2].isName()) {
    name.append(tokens[at + 1].text).append(tokens[at + 2].text);
    at += 2;
  }
  return name;
}

template <size_t N>
bool isOneOf(const SqlToken& token, const std::u16string_view (&words)[N]) {
  return std::ranges::any_of(words, [&](std::u16string_view word) { return token.isWord(word); });
}

// Appends a piece, with a space if it would otherwise merge with the preceding word.
void append(std::u16string& sql, std::u16string_view piece) {
  // If a column b replaces [a] in x=[a]AND y, the bracket no longer separates the words. The space
  // gives x=b AND y.
  if (!sql.empty() && !piece.empty() && isNameCharacter(sql.back()) && isNameCharacter(piece.front())) sql += u' ';
  sql += piece;
}

Failure unreadable(const SqlToken& token) {
  return Failure(error::InvalidSql, u"unrecognized token: " + std::u16string(token.text));
}
constexpr char16_t kUnbalanced[] = u"The parentheses are not balanced.";

}  // namespace

bool SqlToken::isWord(std::u16string_view upperCase) const noexcept {
  // Requiring the kind Word keeps a quoted "SELECT" from being taken for the keyword.
  return kind == Word && std::ranges::equal(text, upperCase, [](char16_t c, char16_t upper) {
           return c == upper || (c >= u'a' && c <= u'z' && c - 32 == upper);
         });
}

SqlToken SqlTokenizer::take(SqlToken::Kind kind, size_t length) noexcept {
  // A length of npos is allowed and takes the whole rest. The text is therefore what tells how
  // much to remove.
  const SqlToken token{kind, rest_.substr(0, length)};
  rest_.remove_prefix(token.text.size());
  return token;
}

SqlToken SqlTokenizer::next() noexcept {
  while (!rest_.empty() && isBlank(rest_[0])) rest_.remove_prefix(1);
  // The text of this End is a null view, so its address must not be used as a position in the SQL.
  if (rest_.empty()) return {};
  const char16_t second = rest_.size() > 1 ? rest_[1] : u'\0';
  switch (const char16_t first = rest_[0]) {
    case u'\'':
    case u'"':
    case u'`':
    case u'[': {
      const size_t length = quotedLength(rest_, first == u'[' ? u']' : first);
      // An unterminated quote takes all of the rest, so that nothing after it is read as SQL.
      if (!length) return take(SqlToken::Unreadable, rest_.size());
      // A string may contain a NUL, because SqlClauseReader replaces such literals with what
      // sqlLiteral returns.
      if (first == u'\'') return take(SqlToken::Text, length);
      // SQLite would end the statement at a NUL character.
      const bool cut = rest_.substr(0, length).find(u'\0') != rest_.npos;
      return take(cut ? SqlToken::Unreadable : SqlToken::QuotedName, length);
    }
    case u';':
      return take(SqlToken::Separator, 1);
    case u'-':
      // The comment stops before the line break, or at the end of the text if there is none.
      if (second == u'-') return take(SqlToken::Comment, rest_.find(u'\n'));
      return take(SqlToken::Symbol, 1);
    case u'/':
      if (second == u'*') {
        const size_t end = rest_.find(u"*/", 2);
        // As in SQLite, a block comment that is not closed extends to the end of the text.
        return take(SqlToken::Comment, end == rest_.npos ? end : end + 2);
      }
      return take(SqlToken::Symbol, 1);
    case u'.':
      if (isDigit(second)) return take(SqlToken::Number, numberLength(rest_));
      return take(SqlToken::Symbol, 1);
    case u'(':
    case u')':
    case u',':
    case u'*':
    case u'+':
    case u'%':
    case u'=':
    case u'<':
    case u'>':
    case u'!':
    case u'|':
    case u'&':
    case u'~':
    case u':':
      return take(SqlToken::Symbol, 1);
    default: {
      if (isDigit(first)) return take(SqlToken::Number, numberLength(rest_));
      if (!isNameCharacter(first) || first == u'$') return take(SqlToken::Unreadable, 1);  // includes parameters
      if ((first | 0x20) == u'x' && second == u'\'') {                                     // a blob literal
        // The quoted part is measured without the x, which is then added: x'41' has 4 + 1 = 5
        // characters.
        const size_t length = quotedLength(rest_.substr(1), u'\'');
        return take(length ? SqlToken::Number : SqlToken::Unreadable, length ? length + 1 : rest_.size());
      }
      return take(SqlToken::Word, std::ranges::find_if_not(rest_, isNameCharacter) - rest_.begin());
    }
  }
}

// Finds the columns in a clause. Where a value is expected, a word is a column unless it is a keyword or a
// function name. After a value, a word is an operator or an alias.
class SqlClauseReader {
 public:
  SqlClauseReader(SqlClause& clause, const IsColumn& isColumn, const IsColumn& isOuterColumn)
      : clause_(clause), isColumn_(isColumn), isOuterColumn_(isOuterColumn) {
    // The first pass validates all tokens before the second looks for columns. It leaves depth_ at
    // 0, from where the second counts again. The tokens are views of the clause's text, which must
    // not change meanwhile, because places are computed from their addresses.
    SqlTokenizer tokenizer(clause.text_);
    while (tokens_.emplace_back(tokenizer.next()).kind != SqlToken::End) validate(tokens_.back());
    if (depth_ != 0) throw Failure(error::SqlWithComments, kUnbalanced);
    for (at_ = 0; token().kind != SqlToken::End; ++at_) read();
  }

 private:
  // Looking ahead past the last token returns the End, so callers need no check of their own.
  const SqlToken& token(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }

  void validate(const SqlToken& token) {
    if (token.kind == SqlToken::Unreadable) throw unreadable(token);
    if (token.kind == SqlToken::Separator || token.kind == SqlToken::Comment) throw Failure(error::SqlWithComments);
    if (token.isSymbol(u'(')) ++depth_;
    // The depth must not drop below 0 at any point. In a) OR (b the counts match, but the first
    // parenthesis would close one that surrounds the clause.
    if (token.isSymbol(u')') && --depth_ < 0) throw Failure(error::SqlWithComments, kUnbalanced);
  }

  void read() {
    switch (token().kind) {
      case SqlToken::Symbol:
        return readSymbol();
      case SqlToken::Text:
        // The literal is recorded as a place, so that print inserts the escaped form.
        if (const auto text = token().text; text.find(u'\0') != text.npos) place(text, sqlLiteral(text));
        [[fallthrough]];
      case SqlToken::Number:
        valueExpected_ = false;
        return;
      default:
        return readWord();
    }
  }

  void readSymbol() {
    const char16_t symbol = token().text[0];
    if (symbol == u':') throw unreadable(token());  // a parameter; readName consumes colons within names
    if (symbol == u'(') ++depth_;
    // The depth is compared before it is reduced. In (SELECT a FROM t), SELECT is read at depth 1,
    // and the closing parenthesis is also met at depth 1, which ends the subquery. Parentheses
    // nested deeper do not match.
    if (symbol == u')' && depth_-- == subquery_) subquery_.reset();
    // After a value, a star is multiplication; elsewhere it means all columns.
    valueExpected_ = symbol == u')' ? false : symbol == u'*' ? !valueExpected_ : true;
  }

  void readWord() {
    // The preceding word is tested first, because the name of a collation or an alias may itself
    // look like a keyword, as in COLLATE CASE.
    if (at_ > 0 && tokens_[at_ - 1].isWord(u"COLLATE")) {
      // A long chain of COLLATE operators would overflow SQLite's stack.
      if (token(1).isWord(u"COLLATE")) throw Failure(error::InvalidSql);
      // The name is replaced when the clause is printed, and is not listed among the columns.
      if (const auto collation = sqlCollation(token()); !collation.empty())
        place(token().text, std::u16string(collation));
      valueExpected_ = false;
    } else if (at_ > 0 && tokens_[at_ - 1].isWord(u"AS")) {
      valueExpected_ = false;
    } else if (token().isWord(u"SELECT") || (token().isWord(u"WITH") && at_ > 0 && tokens_[at_ - 1].isSymbol(u'('))) {
      clause_.hasSubquery_ = true;
      // Only the outermost subquery is recorded, so the end of a nested one does not make the
      // names after it columns of the clause.
      if (!subquery_) subquery_ = depth_;
      valueExpected_ = true;
    } else if (token().isWord(u"REGEXP") && (!valueExpected_ || token(1).isSymbol(u'('))) {
      throw Failure(error::InvalidSql, u"REGEXP is not supported.");
    } else if (isOneOf(token(), kBeforeValue)) {
      // A value is expected after these words, except after a NOT that follows a value. In a NOT
      // LIKE b, NOT leaves the state alone and LIKE then expects b.
      valueExpected_ = valueExpected_ || !token().isWord(u"NOT");  // an operator follows, as in NOT LIKE
    } else if (isOneOf(token(), kValues) && !isColumnNamedLikeConstant()) {
      valueExpected_ = false;
    } else if (valueExpected_) {
      // Other words that follow a value, such as ASC or an alias, fall through this chain without
      // effect.
      readColumn();
      valueExpected_ = false;
    }
  }

  bool isColumnNamedLikeConstant() const {
    return isColumn_ && valueExpected_ && (token().isWord(u"TRUE") || token().isWord(u"FALSE")) &&
           isColumn_(token().text);
  }

  void readColumn() {
    // The start is taken before readName moves at_ to the last token of the name.
    const size_t start = token().text.data() - clause_.text_.data();
    std::u16string name = readName(tokens_, at_);
    const bool isFunction = token(1).isSymbol(u'(');
    const bool isAllOfTable = token(1).isSymbol(u'.') && token(2).isSymbol(u'*');
    // Skips the dot and the star, which belong to this item and must not be read as operators.
    if (isAllOfTable) at_ += 2;
    // These names stay in the text as written. In a subquery a name usually belongs to the inner
    // tables, so it counts only if isOuterColumn_ claims it.
    if (isFunction || isAllOfTable || (subquery_ && !(isOuterColumn_ && isOuterColumn_(name)))) return;
    // The candidate index is used only if the name is new. In Height + "Height", both places get
    // index 0, and the column is listed once, as Height.
    const auto [known, isNew] = columns_.try_emplace(withoutSqlQuotes(name), clause_.columns_.size());
    if (isNew) clause_.columns_.push_back(std::move(name));
    // The span runs to the end of the last token, so it includes blanks around the dots, and a
    // replacement covers the whole name.
    const size_t end = token().text.data() + token().text.size() - clause_.text_.data();
    clause_.places_.push_back({start, end - start, {}, known->second});
  }

  // `written` must be a view into the clause's own text, since its address gives the offset.
  void place(std::u16string_view written, std::u16string text) {
    clause_.places_.push_back({size_t(written.data() - clause_.text_.data()), written.size(), std::move(text)});
  }

  SqlClause& clause_;
  // The callbacks are held by reference, which suffices because the reader exists only while the
  // SqlClause constructor runs.
  const IsColumn& isColumn_;
  const IsColumn& isOuterColumn_;
  std::vector<SqlToken> tokens_;
  // Distinguishes "Masse" from "Maße", which may both be columns of one table.
  struct NameLess {
    bool operator()(std::u16string_view a, std::u16string_view b) const noexcept {
      const int order = MerivalUtil::CompareFoldCase(a, b);
      // The second comparison decides only between names that the first one finds equal.
      return (order ? order : wcsicmp(a, b)) < 0;
    }
  };
  std::map<std::u16string, size_t, NameLess> columns_;
  size_t at_ = 0;
  // Used by both passes, first to check the balance and then to find the end of a subquery.
  int32_t depth_ = 0;
  std::optional<int32_t> subquery_;  // the parenthesis depth of the outermost open subquery
  // True at the start, because a clause may begin with a column.
  bool valueExpected_ = true;
};

SqlClause::SqlClause(std::u16string_view text, const IsColumn& isColumn, const IsColumn& isOuterColumn) : text_(text) {
  // The temporary reader does all its work in its constructor and fills in this clause, whose
  // text_ is already set.
  SqlClauseReader(*this, isColumn, isOuterColumn);
}

std::u16string SqlClause::print(const std::function<std::u16string(size_t)>& rename) const {
  std::u16string sql;
  size_t from = 0;
  for (const Place& place : places_) {
    // A fixed replacement, such as that of a collation, takes precedence over `rename`. If the
    // result is empty, `from` stays where it is, and the written text is copied along with the
    // next piece.
    const std::u16string other = !place.text.empty() ? place.text : rename ? rename(place.column) : u"";
    if (other.empty()) continue;
    // This relies on places in ascending order without overlaps, which the reader ensures by
    // recording them from left to right.
    append(sql, std::u16string_view(text_).substr(from, place.start - from));
    append(sql, other);
    from = place.start + place.length;
  }
  append(sql, std::u16string_view(text_).substr(from));
  return sql;
}

std::vector<SqlToken> tokensInSql(std::u16string_view sql) {
  std::vector<SqlToken> tokens;
  SqlTokenizer tokenizer(sql);
  for (SqlToken token; (token = tokenizer.next()).kind != SqlToken::End;)
    if (token.kind != SqlToken::Comment) tokens.push_back(token);
  // Unlike the tokenizer's own End, this one points to the end of the text, so positions can be
  // computed from it.
  tokens.push_back({SqlToken::End, sql.substr(sql.size())});
  return tokens;
}

std::vector<SqlSource> sourcesInSql(std::u16string_view sql) {
  constexpr std::u16string_view kAfterFrom[] = {u"WITH", u"SELECT", u"WHERE", u"GROUP", u"HAVING", u"ORDER", u"LIMIT"};
  // In FROM Trees t, Roads the state goes from Table to Alias after Trees, and to Nothing after t.
  // The comma sets it back to Table for Roads.
  enum { Nothing, Table, Alias } expected = Nothing;
  std::vector<bool> isInFrom{false};  // for each open parenthesis, whether a comma precedes another table
  std::vector<SqlSource> sources;
  SqlTokenizer tokens(sql);
  for (SqlToken token = tokens.next(), next; token.kind != SqlToken::End; token = next) {
    next = tokens.next();
    if (token.isSymbol(u'(')) {
      // A parenthesis where a table is expected can hold a list of tables, so commas in it precede
      // further tables.
      isInFrom.push_back(expected == Table);
      if (expected == Alias) expected = Nothing;  // these are arguments
    } else if (token.isSymbol(u')')) {
      // The outermost entry is kept even if there are too many closing parentheses, because back()
      // needs one.
      if (isInFrom.size() > 1) isInFrom.pop_back();
      // An alias may follow a subquery in FROM, as in FROM (SELECT 1) s.
      expected = isInFrom.back() ? Alias : Nothing;
    } else if (token.isSymbol(u',')) {
      expected = isInFrom.back() ? Table : Nothing;
    } else if (token.isWord(u"FROM") || token.isWord(u"JOIN")) {
      isInFrom.back() = true;
      expected = Table;
    } else if (token.isWord(u"IN")) {
      // SQLite accepts a table directly after IN. A parenthesis opens a list or a subquery
      // instead, whose own FROM is found later.
      expected = next.isSymbol(u'(') ? Nothing : Table;
    } else if (isOneOf(token, kAfterFrom)) {
      // These words end the list of tables, so that the commas in ORDER BY a, b do not announce
      // tables.
      isInFrom.back() = false;
      expected = Nothing;
    } else if (token.isWord(u"AS") || token.isSymbol(u'.') || next.isSymbol(u'.')) {
      // The state is kept across qualifiers: in main.Trees, both main and the dot are skipped, and
      // Trees is recorded.
      continue;  // the name follows
    } else {
      if (expected != Nothing && token.isName()) sources.push_back({withoutSqlQuotes(token.text), expected == Alias});
      expected = expected == Table ? Alias : Nothing;
    }
  }
  return sources;
}

std::u16string_view sqlCollation(const SqlToken& name) noexcept {
  return name.isWord(u"CASE") ? u"\"CASE\"" : name.isWord(u"NOCASE") ? u"ICUFOLDCASE" : u"";
}

std::u16string withoutSqlQuotes(std::u16string_view name) {
  std::u16string bare;
  bool hasOpenBracket = false;  // searching for its end again from every later bracket would take quadratic time
  while (!name.empty()) {
    const bool isBracket = name[0] == u'[';
    const char16_t end = isBracket ? u']' : name[0];
    const bool canQuote = isBracket ? !hasOpenBracket : end == u'"' || end == u'`';
    const size_t length = canQuote ? quotedLength(name, end) : 0;
    // A character that does not begin a complete quoted part is copied as it is, including an
    // unmatched quote.
    if (!length) bare += name[0];
    hasOpenBracket |= isBracket && !length;
    // Copies what is between the outer quotes, so "a""b" becomes a"b.
    for (size_t i = 1; i + 1 < length; ++i) {
      bare += name[i];
      if (name[i] == end) ++i;  // skip the second of a doubled quote
    }
    // Removes at least one character, without which the loop would not end.
    name.remove_prefix(std::max<size_t>(length, 1));
  }
  return bare;
}

std::vector<std::u16string> splitSqlList(std::u16string_view list) {
  std::vector<std::u16string> items;
  SqlTokenizer tokenizer(list);
  const char16_t* start = nullptr;  // the current item's start; null before its first token
  const char16_t* end = nullptr;
  int32_t depth = 0;
  const auto finish = [&] {
    items.emplace_back(start, end);
    start = nullptr;
  };
  for (SqlToken token = tokenizer.next(); token.kind != SqlToken::End; token = tokenizer.next()) {
    if (token.kind == SqlToken::Unreadable) throw unreadable(token);
    if (token.isSymbol(u'(')) ++depth;
    if (token.isSymbol(u')')) --depth;
    if (token.isSymbol(u',') && depth == 0) {
      // A comma without an item before it adds an empty one, so a,,b has three items.
      if (!start) start = end = token.text.data();
      finish();
      continue;
    }
    if (!start) start = token.text.data();
    // The item ends with its last token, which trims blanks behind it but keeps those between its
    // tokens.
    end = token.text.data() + token.text.size();
  }
  // A comma at the end adds no item: a, has one, and a blank list has none.
  if (start) finish();
  return items;
}

bool isAllFields(std::u16string_view item, std::u16string_view table) {
  if (item == u"*") return true;
  if (!item.ends_with(u".*")) return false;
  const std::u16string name = withoutSqlQuotes(item.substr(0, item.size() - 2));
  // Trees matches both Trees.* and main.Trees.*. If the name has no dot, rfind returns npos, and
  // adding 1 makes it 0, which compares the whole name.
  return table.empty() || FoldCaseEqual()(name, table) ||
         FoldCaseEqual()(std::u16string_view(name).substr(name.rfind(u'.') + 1), table);
}

std::vector<std::u16string> SqlParse::ParseTableList(std::u16string_view tables) {
  std::vector<SqlToken> tokens;
  SqlTokenizer tokenizer(tables);
  // The result is empty if there is a separator, a comment or an unreadable token. The comparison
  // relies on these being the last kinds in SqlToken::Kind.
  while (tokens.emplace_back(tokenizer.next()).kind != SqlToken::End)
    if (tokens.back().kind >= SqlToken::Separator) return {};

  std::vector<std::u16string> names;
  bool tableExpected = true;
  int32_t depth = 0;  // nesting within a condition or subquery, whose names are skipped
  for (size_t at = 0; at < tokens.size(); ++at) {
    if (tokens[at].isSymbol(u'(')) {
      // A parenthesis where a table is expected only groups tables, as in (Trees JOIN Roads), and
      // is not counted. After a table it opens a condition or arguments, which are skipped.
      if (depth > 0 || !tableExpected) ++depth;
    } else if (depth > 0) {
      if (tokens[at].isSymbol(u')')) --depth;
    } else if (tokens[at].isSymbol(u',') || tokens[at].isWord(u"JOIN")) {
      tableExpected = true;
    } else if (tableExpected && tokens[at].isName()) {
      // The parenthesis before SELECT was not counted, since a table was expected there. Setting
      // the depth to 1 skips everything up to the one that closes it.
      if (tokens[at].isWord(u"SELECT"))
        depth = 1;
      else
        names.push_back(withoutSqlQuotes(readName(tokens, at)));
      // Aliases and conditions are now ignored until a comma or JOIN: Trees t JOIN Roads r ON (t.a
      // = r.b) gives Trees and Roads.
      tableExpected = false;
    }
  }
  return names;
}

}  // namespace vorn

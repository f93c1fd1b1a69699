/*
 * Rewrites a where clause token by token, from the SQL dialect of one workspace to that of
 * another. A Dialect reads the special characters and function names of a workspace once, and a
 * Translation compares those of source and target. Whatever needs no change is copied as it
 * stands, including spaces.
 */
#include "joins/join/dialect.h"

#include <array>

#include "core/sql/sql_query.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn::joins {
namespace {

struct Dialect {
  explicit Dialect(IWorkspace* workspace) {
    const auto syntax = query<ISQLSyntax>(workspace);
    // Without ISQLSyntax, the defaults of SqlQuery apply. A workspace that has the interface but
    // fails to answer gets an empty text, which means that its dialect lacks the item.
    const auto read = [&](auto getter, auto defaultGetter, int32_t code) {
      BString text;
      if (!syntax) return std::u16string(defaultGetter(code));
      return fetched((syntax.get()->*getter)(code, text.out())) ? text.str() : std::u16string();
    };
    const auto character = [&](int32_t code) {
      return read(&ISQLSyntax::GetSpecialCharacter, SqlQuery::GetSpecialCharacter, code).substr(0, 1);
    };
    wildcards = {character(vornSQLAnyString), character(vornSQLAnyCharacter)};
    openingQuote = character(vornSQLOpeningQuote);
    closingQuote = character(vornSQLClosingQuote);
    startOfEscape = character(vornSQLEscapeStart);
    endOfEscape = character(vornSQLEscapeEnd);
    for (size_t i = 0; i < functions.size(); ++i)
      functions[i] = read(&ISQLSyntax::GetFunctionName, SqlQuery::GetFunctionName, kFunctions[i]);
  }

  // `functions` has the names in this order in both dialects, so equal indexes mean the same
  // function.
  static constexpr std::array kFunctions = {vornSQLUpper, vornSQLUpperCase};
  // Each is one character, or empty if the dialect has none.
  std::array<std::u16string, 2> wildcards;
  std::u16string openingQuote, closingQuote;
  std::u16string startOfEscape, endOfEscape;  // inside a LIKE pattern; without an end, one character is escaped
  std::array<std::u16string, kFunctions.size()> functions;
};

class Translation {
 public:
  Translation(IWorkspace* source, IWorkspace* target) : from_(source), to_(target) {}

  std::u16string apply(std::u16string_view clause) const {
    std::u16string translated;
    const char16_t* copied = clause.data();
    SqlTokenizer tokens(clause);
    SqlToken previous;
    // The tokens are views into the clause, so `copied` can mark where the text not yet taken over
    // begins.
    for (SqlToken token = tokens.next(); token.kind != SqlToken::End; previous = token, token = tokens.next()) {
      std::u16string text(token.text);
      if (token.kind == SqlToken::QuotedName) text = translateName(token.text);
      // Only the text right after LIKE is a pattern. In a comparison with =, a wildcard is an
      // ordinary character and must stay.
      if (token.kind == SqlToken::Text && FoldCaseEqual()(previous.text, u"LIKE")) translatePattern(text);
      // The word must be followed by a parenthesis, so a column of the same name is kept. Only the
      // word goes: UPPER(Name) = 'A' becomes (Name) = 'A'.
      if (token.kind == SqlToken::Word && isDropped(token.text) &&
          SqlTokenizer(rest(clause, token)).next().text == u"(")
        text.clear();
      translated.append(copied, token.text.data()).append(text);
      copied = token.text.data() + token.text.size();
    }
    return translated.append(copied, clause.data() + clause.size());
  }

 private:
  static std::u16string_view rest(std::u16string_view clause, const SqlToken& token) {
    return clause.substr(token.text.data() + token.text.size() - clause.data());
  }

  // Quotes the name anew, because it may contain the target's quote.
  std::u16string translateName(std::u16string_view quoted) const {
    const bool isOfSource =
        quoted.substr(0, 1) == from_.openingQuote && quoted.substr(quoted.size() - 1) == from_.closingQuote;
    if (!isOfSource || to_.openingQuote.empty() || to_.closingQuote.empty()) return std::u16string(quoted);
    std::u16string name = to_.openingQuote;
    // The closing quote is doubled inside the name, or it would end the name early. From square
    // brackets to double quotes, [a"b] becomes "a""b".
    for (const char16_t c : withoutSqlQuotes(quoted)) name.append(c == to_.closingQuote[0] ? 2 : 1, c);
    return name += to_.closingQuote;
  }

  void translatePattern(std::u16string& pattern) const {
    const auto is = [](char16_t c, const std::u16string& character) { return !character.empty() && c == character[0]; };
    // Leaves out the first and last characters, which are the quotes of the text.
    for (size_t i = 1; i + 1 < pattern.size(); ++i) {
      if (is(pattern[i], from_.startOfEscape)) {
        // Escaped characters are passed over, as they are no wildcards. With brackets as escapes
        // and % for *, 'a[*]*' becomes 'a[*]%'. If the end is missing, find returns npos, and the
        // bound ends the loop.
        const size_t end = from_.endOfEscape.empty() ? i + 1 : pattern.find(from_.endOfEscape, i + 1);
        i = std::min(end, pattern.size());
        continue;
      }
      for (size_t code = 0; code < from_.wildcards.size(); ++code)
        if (is(pattern[i], from_.wildcards[code]) && !to_.wildcards[code].empty()) {
          pattern[i] = to_.wildcards[code][0];
          // Without this, the new character could be taken for the source's other wildcard and be
          // replaced again.
          break;
        }
    }
  }

  bool isDropped(std::u16string_view word) const {
    // A function is dropped only if the source names it and the target does not.
    for (size_t i = 0; i < from_.functions.size(); ++i)
      if (to_.functions[i].empty() && !from_.functions[i].empty() && FoldCaseEqual()(word, from_.functions[i]))
        return true;
    return false;
  }

  const Dialect from_, to_;
};

}  // namespace

std::u16string TranslateWhereClause(std::u16string_view whereClause, IWorkspace* source, IWorkspace* target) {
  if (whereClause.empty() || sameObject(source, target)) return std::u16string(whereClause);
  return Translation(source, target).apply(whereClause);
}

}  // namespace vorn::joins

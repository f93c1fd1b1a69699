#include "storage/workspace/client_sql.h"

#include <algorithm>
#include <vector>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::storage {

bool replacesRows(std::u16string_view sql) {
  SqlTokenizer tokens(sql);
  for (SqlToken token = tokens.next(); token.kind != SqlToken::End;) {
    const SqlToken next = tokens.next();
    if (token.isWord(u"REPLACE") && !next.isSymbol(u'(')) return true;
    token = next;
  }
  return false;
}

std::string translateClientSql(std::u16string_view sql) {
  std::vector<SqlToken> tokens = tokensInSql(sql);
  while (tokens.size() > 1 && tokens[tokens.size() - 2].kind == SqlToken::Separator) tokens.erase(tokens.end() - 2);
  if (tokens.front().isWord(u"VACUUM")) throw Failure(error::NotSupported, u"VACUUM cannot be run through ExecuteSQL.");

  // CREATE TABLE ... AS stores the rows that it selects, not the SELECT.
  const auto body =
      std::ranges::find_if(tokens, [](const SqlToken& token) { return token.isSymbol(u'(') || token.isWord(u"AS"); });
  const bool storesRows =
      body != tokens.end() && body->isWord(u"AS") &&
      std::any_of(tokens.begin(), body, [](const SqlToken& token) { return token.isWord(u"TABLE"); });
  const bool isDefinition = tokens.front().isWord(u"CREATE") && !storesRows;
  std::u16string result;
  int depth = 0;
  bool inAssignments = false;  // after the SET of an UPDATE, up to WHERE or FROM
  for (size_t i = 0; tokens[i].kind != SqlToken::End; ++i) {
    const SqlToken& token = tokens[i];
    depth += token.isSymbol(u'(') - token.isSymbol(u')');
    if (!depth) {
      if (token.isWord(u"SET")) inAssignments = tokens.front().isWord(u"UPDATE") || tokens.front().isWord(u"WITH");
      if (token.isWord(u"WHERE") || token.isWord(u"FROM")) inAssignments = false;
    }
    result += token.kind == SqlToken::Text ? sqlLiteral(token.text) : token.text;
    if (token.text.data() + token.text.size() != tokens[i + 1].text.data()) result += u' ';  // "<=" stays together
    // A long chain of collations would overflow SQLite's stack.
    if (token.isWord(u"COLLATE") && tokens[i + 1].kind != SqlToken::End && tokens[i + 2].isWord(u"COLLATE"))
      throw Failure(error::InvalidSql);
    // Other programs use the same tables and indexes, and have only SQLite's own NOCASE.
    if (token.isWord(u"COLLATE") && !(isDefinition && tokens[i + 1].isWord(u"NOCASE"))) {
      if (const auto collation = sqlCollation(tokens[i + 1]); !collation.empty()) {
        result.append(collation).append(u" ");
        ++i;
      }
    }
    if (inAssignments && !depth && (token.isWord(u"SET") || token.isSymbol(u',')))
      while (tokens[i + 1].kind != SqlToken::End && tokens[i + 2].isSymbol(u'.')) i += 2;
  }
  // The definition of a view or an index must mean the same to other programs.
  return toUtf8(isDefinition ? result : withFileFunctions(result));
}

}  // namespace vorn::storage

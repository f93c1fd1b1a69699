#include "storage/workspace/client_sql.h"

#include <vector>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "core/sql/sql_query.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "platform/failure.h"

namespace vorn::storage {
namespace {

bool isWord(const SqlToken& token, std::u16string_view word) {
  return token.kind == SqlToken::Word && FoldCaseEqual()(token.text, word);
}
bool isSymbol(const SqlToken& token, char16_t symbol) {
  return token.kind == SqlToken::Symbol && token.text[0] == symbol;
}

}  // namespace

std::string translateClientSql(std::u16string_view sql) {
  std::vector<SqlToken> tokens;
  for (SqlTokenizer rest(sql); tokens.empty() || tokens.back().kind != SqlToken::End;) {
    const SqlToken token = rest.next();
    if (token.kind != SqlToken::Comment) tokens.push_back(token);
  }
  while (tokens.size() > 1 && tokens[tokens.size() - 2].kind == SqlToken::Separator) tokens.erase(tokens.end() - 2);
  if (isWord(tokens.front(), u"VACUUM"))
    throw Failure(error::NotSupported, u"VACUUM cannot be run through ExecuteSQL.");

  std::u16string result;
  int depth = 0;
  bool inAssignments = false;  // after the SET of an UPDATE, up to WHERE or FROM
  for (size_t i = 0; tokens[i].kind != SqlToken::End; ++i) {
    const SqlToken& token = tokens[i];
    depth += isSymbol(token, u'(') - isSymbol(token, u')');
    if (!depth) {
      if (isWord(token, u"SET")) inAssignments = isWord(tokens.front(), u"UPDATE") || isWord(tokens.front(), u"WITH");
      if (isWord(token, u"WHERE") || isWord(token, u"FROM")) inAssignments = false;
    }
    result += token.kind == SqlToken::Text ? sqlLiteral(token.text) : token.text;
    if (token.text.data() + token.text.size() != tokens[i + 1].text.data()) result += u' ';  // "<=" stays together
    // A long chain of collations would overflow SQLite's stack.
    if (isWord(token, u"COLLATE") && tokens[i + 1].kind != SqlToken::End && isWord(tokens[i + 2], u"COLLATE"))
      throw Failure(error::InvalidSql);
    if (isWord(token, u"COLLATE") && isWord(tokens[i + 1], u"CASE")) {
      result += u"\"CASE\" ";
      ++i;
    }
    if (inAssignments && !depth && (isWord(token, u"SET") || isSymbol(token, u',')))
      while (tokens[i + 1].kind != SqlToken::End && isSymbol(tokens[i + 2], u'.')) i += 2;
  }
  return toUtf8(result);
}

}  // namespace vorn::storage

// The SQL that a workspace speaks, and runs for clients.
#include <vector>

#include "core/sql/sql.h"
#include "core/sql/sql_query.h"
#include "framework/collections/enumerators.h"
#include "framework/text/utf8.h"
#include "storage/schema/schema.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// --- Names -----------------------------------------------------------------------------------------

namespace {

// The parts between the dots, without their quotes.
std::vector<std::u16string> partsOf(std::u16string_view name) {
  // A dot within quotes does not separate: a."b.c" gives the two parts a and b.c.
  std::vector<std::u16string> parts;
  size_t begin = 0;
  bool quoted = false;
  // The index runs one past the end, so that the last part is stored too. An empty name therefore
  // gives one empty part, not none.
  for (size_t i = 0; i <= name.size(); ++i) {
    // A doubled quote within a quoted part flips the flag twice, which leaves it as it was.
    if (i < name.size() && name[i] == u'"') quoted = !quoted;
    if (i < name.size() && (quoted || name[i] != u'.')) continue;
    parts.push_back(withoutSqlQuotes(name.substr(begin, i - begin)));
    begin = i + 1;
  }
  return parts;
}

// Fills the outs from the last part on; those that the name lacks become null.
HRESULT split(BSTR name, std::initializer_list<BSTR*> outs) noexcept {
  // All outs are checked before the first is written, so E_POINTER leaves them all untouched.
  for (BSTR* out : outs)
    if (!out) return E_POINTER;
  for (BSTR* out : outs) *out = nullptr;
  return attempt<ISQLSyntax>([&]() -> HRESULT {
    std::vector<std::u16string> parts = partsOf(view(name));
    if (parts.size() > outs.size()) throw Failure(error::InvalidName, std::u16string(view(name)));
    // Filling starts at the last out. With the outs database, owner and table, the name x.y sets
    // table to y and owner to x, and database stays null. An empty part leaves its out null as
    // well.
    for (auto out = std::rbegin(outs); !parts.empty(); ++out, parts.pop_back())
      if (!parts.back().empty()) RETURN_IF_FAILED(answer(*out, parts.back()));
    return S_OK;
  });
}

HRESULT join(std::initializer_list<BSTR> parts, BSTR* name) noexcept {
  if (!name) return E_POINTER;
  *name = nullptr;
  return guard([&] {
    std::u16string joined;
    for (BSTR part : parts) {
      // Empty parts are skipped together with their dot: an empty database, the owner x and the
      // table y give x.y.
      if (view(part).empty()) continue;
      if (!joined.empty()) joined += u'.';
      joined += view(part);
    }
    return answer(name, joined);
  });
}

// Empty: there is none.
HRESULT answerSome(BSTR* out, std::u16string_view text) noexcept {
  // The string is written in both cases, so a caller that gets S_FALSE still has a valid out.
  RETURN_IF_FAILED(answer(out, text));
  return text.empty() ? S_FALSE : S_OK;
}

}  // namespace

HRESULT Workspace::QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept {
  return join({database, owner, table}, name);
}
HRESULT Workspace::QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept {
  return join({table, column}, name);
}
HRESULT Workspace::ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept {
  return split(name, {database, owner, table});
}
HRESULT Workspace::ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept {
  return split(name, {database, owner, table, column});
}

// Names may be as long as they like.
HRESULT Workspace::ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept {
  // Only table names can collide with the workspace's own tables. Such a name gets the prefix T_,
  // and field names come back unchanged.
  const bool isTaken = kind == vornTableNameKind && isOwnTable(view(name));
  return guard([&] { return answer(storedName, (isTaken ? u"T_" : u"") + std::u16string(view(name))); });
}

HRESULT Workspace::GetFunctionName(int32_t code, BSTR* name) noexcept {
  return answerSome(name, SqlQuery::GetFunctionName(code));
}
HRESULT Workspace::GetSpecialCharacter(int32_t code, BSTR* character) noexcept {
  return answerSome(character, SqlQuery::GetSpecialCharacter(code));
}
HRESULT Workspace::GetKeywords(IEnumBSTR** keywords) noexcept {
  if (!keywords) return E_POINTER;
  *keywords = nullptr;
  return guard([&] {
    const auto words = SqlParse::GetKeywords();
    return answer(keywords, make<EnumBSTR, IEnumBSTR>(std::vector<std::u16string>(words.begin(), words.end())));
  });
}
HRESULT Workspace::GetInvalidCharacters(BSTR* characters) noexcept {
  return answer(characters, SqlParse::GetInvalidCharacters());
}
HRESULT Workspace::GetInvalidStartingCharacters(BSTR* characters) noexcept {
  return answer(characters, SqlParse::GetInvalidStartingCharacters());
}

// --- Statements ------------------------------------------------------------------------------------

namespace {

// Only word tokens count, so a text literal that spells a keyword is not taken for one.
bool is(const SqlToken& token, std::u16string_view word) {
  return token.kind == SqlToken::Word && FoldCaseEqual()(token.text, word);
}
bool isSymbol(const SqlToken& token, char16_t symbol) {
  return token.kind == SqlToken::Symbol && token.text[0] == symbol;
}

// Clients write qualified columns everywhere, but UPDATE takes none behind SET; and they write COLLATE
// CASE, whose name is a keyword.
std::string translateStatement(std::u16string_view sql) {
  std::vector<SqlToken> tokens;
  // The End token is stored as well. tokens is therefore never empty, and tokens[i + 1] exists for
  // each token before End.
  for (SqlTokenizer rest(sql); tokens.empty() || tokens.back().kind != SqlToken::End;) {
    const SqlToken token = rest.next();
    if (token.kind != SqlToken::Comment) tokens.push_back(token);
  }
  while (tokens.size() > 1 && tokens[tokens.size() - 2].kind == SqlToken::Separator) tokens.erase(tokens.end() - 2);
  if (is(tokens.front(), u"VACUUM")) throw Failure(error::NotSupported, u"Compacting has its own operation.");

  std::u16string result;
  int depth = 0;
  bool assigns = false;  // between SET and what follows the assignments
  for (size_t i = 0; tokens[i].kind != SqlToken::End; ++i) {
    const SqlToken& token = tokens[i];
    // An opening parenthesis adds one and a closing one takes one away, so depth is back at zero
    // on the parenthesis that closes the outermost pair.
    depth += isSymbol(token, u'(') - isSymbol(token, u')');
    if (!depth) {
      // SET, WHERE and FROM count only outside parentheses, so a subquery within an assignment
      // does not end the assignments. WITH is accepted because an UPDATE may follow its common
      // table expressions.
      if (is(token, u"SET")) assigns = is(tokens.front(), u"UPDATE") || is(tokens.front(), u"WITH");
      if (is(token, u"WHERE") || is(token, u"FROM")) assigns = false;
    }
    result += token.kind == SqlToken::Text ? sqlLiteral(token.text) : token.text;
    if (token.text.data() + token.text.size() != tokens[i + 1].text.data()) result += u' ';  // "<=" stays together
    // A chain of collations would use up the database's stack.
    if (is(token, u"COLLATE") && tokens[i + 1].kind != SqlToken::End && is(tokens[i + 2], u"COLLATE"))
      throw Failure(error::InvalidSql);
    // The name is written in quotes, and the extra step of i keeps the bare keyword from being
    // written after it.
    if (is(token, u"COLLATE") && is(tokens[i + 1], u"CASE")) {
      result += u"\"CASE\" ";
      ++i;
    }
    // Behind SET or a comma between assignments, each pair of a name and a dot is skipped: SET t.a
    // = 1, t.b = 2 becomes SET a = 1, b = 2. The loop also removes longer qualifiers, such as
    // x.t.a. The test for End keeps tokens[i + 2] within the vector.
    if (assigns && !depth && (is(token, u"SET") || isSymbol(token, u',')))
      while (tokens[i + 1].kind != SqlToken::End && isSymbol(tokens[i + 2], u'.')) i += 2;
  }
  return toUtf8(result);
}

}  // namespace

HRESULT Workspace::ExecuteSQL(BSTR statement) noexcept {
  return attempt<IWorkspace>([&] {
    Statement foreign = connection_.prepareForeign(translateStatement(view(statement)));
    // A reading statement needs no change and cannot alter a schema, so it skips the steps below.
    if (foreign.isReading()) return foreign.run();
    Connection::Change change(connection_);
    foreign.run();
    // The dropped tables are known only after the statement has run. The lock check must come
    // before the commit, so that a locked table keeps the drop from being committed.
    for (const DroppedTable& table : forgetDroppedTables(connection_)) requireUnlocked(table.id, table.name);
    change.commit();
    // The open tables are updated after the commit, when the new schemas are final.
    updateTables();
  });
}

}  // namespace vorn::storage

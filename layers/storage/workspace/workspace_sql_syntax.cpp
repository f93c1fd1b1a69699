#include "storage/workspace/workspace_sql_syntax.h"

#include <vector>

#include <vorn/errors.h>

#include "core/sql/sql.h"
#include "core/sql/sql_query.h"
#include "framework/collections/enumerators.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

// Splits a name at the dots outside quotes, and unquotes each part.
std::vector<std::u16string> partsOf(std::u16string_view name) {
  std::vector<std::u16string> parts;
  size_t begin = 0;
  bool quoted = false;
  for (size_t i = 0; i <= name.size(); ++i) {
    if (i < name.size() && name[i] == u'"') quoted = !quoted;
    if (i < name.size() && (quoted || name[i] != u'.')) continue;
    parts.push_back(withoutSqlQuotes(name.substr(begin, i - begin)));
    begin = i + 1;
  }
  return parts;
}

// Stores the parts of the name right-aligned in `outs`. Missing and empty parts are null.
HRESULT split(BSTR name, std::initializer_list<BSTR*> outs) noexcept {
  for (BSTR* out : outs) RETURN_IF_FAILED(clearOut(out));
  return attempt<ISQLSyntax>([&] {
    std::vector<std::u16string> parts = partsOf(view(name));
    if (parts.size() > outs.size()) throw Failure(error::InvalidName, std::u16string(view(name)));
    for (auto out = std::rbegin(outs); !parts.empty(); ++out, parts.pop_back())
      if (!parts.back().empty()) check(answer(*out, parts.back()));
  });
}

HRESULT join(std::initializer_list<BSTR> parts, BSTR* name) noexcept {
  return produce<ISQLSyntax>(name, [&] {
    std::u16string joined;
    for (BSTR part : parts) {
      if (view(part).empty()) continue;
      if (!joined.empty()) joined += u'.';
      joined += view(part);
    }
    return joined;
  });
}

// Returns the string, with S_FALSE if it is empty.
HRESULT answerOptional(BSTR* out, std::u16string_view text) noexcept {
  RETURN_IF_FAILED(answer(out, text));
  return text.empty() ? S_FALSE : S_OK;
}

}  // namespace

HRESULT WorkspaceSqlSyntax::QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept {
  return join({database, owner, table}, name);
}
HRESULT WorkspaceSqlSyntax::QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept {
  return join({table, column}, name);
}
HRESULT WorkspaceSqlSyntax::ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept {
  return split(name, {database, owner, table});
}
HRESULT WorkspaceSqlSyntax::ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table,
                                            BSTR* column) noexcept {
  return split(name, {database, owner, table, column});
}

HRESULT WorkspaceSqlSyntax::GetFunctionName(int32_t code, BSTR* name) noexcept {
  return answerOptional(name, SqlQuery::GetFunctionName(code));
}
HRESULT WorkspaceSqlSyntax::GetSpecialCharacter(int32_t code, BSTR* character) noexcept {
  return answerOptional(character, SqlQuery::GetSpecialCharacter(code));
}
HRESULT WorkspaceSqlSyntax::GetKeywords(IEnumBSTR** keywords) noexcept {
  return produce<ISQLSyntax>(keywords, [&] {
    const auto words = SqlParse::GetKeywords();
    return make<EnumBSTR, IEnumBSTR>(std::vector<std::u16string>(words.begin(), words.end()));
  });
}
HRESULT WorkspaceSqlSyntax::GetInvalidCharacters(BSTR* characters) noexcept {
  return answer(characters, SqlParse::GetInvalidCharacters());
}
HRESULT WorkspaceSqlSyntax::GetInvalidStartingCharacters(BSTR* characters) noexcept {
  return answer(characters, SqlParse::GetInvalidStartingCharacters());
}

}  // namespace vorn::storage

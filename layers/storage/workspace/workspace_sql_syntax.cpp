/*
 * Answers questions about the SQL dialect without using any state of the workspace. Qualified
 * names are joined here and taken apart by splitQualifiedName, while keywords, function names and
 * special characters come from SqlQuery and SqlParse. The helpers turn these results into COM outs
 * and result codes.
 */
#include "storage/workspace/workspace_sql_syntax.h"

#include <vector>

#include "core/sql/qualified_name.h"
#include "core/sql/sql.h"
#include "core/sql/sql_query.h"
#include "framework/collections/enumerators.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {
namespace {

HRESULT join(std::initializer_list<BSTR> parts, BSTR* name) noexcept {
  return produce<ISQLSyntax>(name, [&] {
    std::u16string joined;
    for (BSTR part : parts) {
      // An empty part is left out with its dot, so an empty database and owner with the table y
      // give just y.
      if (view(part).empty()) continue;
      // The dot goes in front of each part but the first one written, so the result never starts
      // or ends with a dot of its own.
      if (!joined.empty()) joined += u'.';
      joined += view(part);
    }
    return joined;
  });
}

// Returns the string, with S_FALSE if it is empty.
HRESULT answerOptional(BSTR* out, std::u16string_view text) noexcept {
  // The string is written before the result is chosen, so the out is set for S_FALSE too.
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
  return splitQualifiedName(name, {database, owner, table});
}
HRESULT WorkspaceSqlSyntax::ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table,
                                            BSTR* column) noexcept {
  return splitQualifiedName(name, {database, owner, table, column});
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
    // The enumerator gets its own vector of strings, built from the parser's list.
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

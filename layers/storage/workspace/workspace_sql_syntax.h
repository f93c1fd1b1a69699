// Describes the workspace's SQL dialect, and builds and parses qualified names.
#pragma once

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Holds no fields of its own, so calls do not depend on each other and may come in any order.
class WorkspaceSqlSyntax : public WorkspaceEntry<WorkspaceSqlSyntax, ISQLSyntax> {
 public:
  // Empty parts are left out. The other parts are joined as given, without added quotes.
  HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept override;
  HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept override;
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override;
  HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept override;
  // Returns S_FALSE with an empty string if there is no name for the code.
  HRESULT GetFunctionName(int32_t code, BSTR* name) noexcept override;
  HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept override;
  HRESULT GetKeywords(IEnumBSTR** keywords) noexcept override;
  HRESULT GetInvalidCharacters(BSTR* characters) noexcept override;
  HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept override;
  // The answer is the same for every workspace.
  HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) noexcept override { return answer(caseSensitive, true); }
};

}  // namespace vorn::storage

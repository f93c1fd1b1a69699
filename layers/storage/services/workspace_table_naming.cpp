#include "storage/services/workspace_table_naming.h"

#include "framework/text/utf8.h"
#include "storage/schema/schema_tables.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// A file with a catalog does not present its engine tables, so that an upgrade does not try to drop them.
HRESULT WorkspaceTableNaming::GetSystemTableName(BSTR constant, BSTR* name) noexcept {
  return produce<IWorkspaceTableNaming>(name, [&] {
    const SystemTable* table = findSystemTable(view(constant));
    const bool isMapped = table && table->kind == SystemTable::Engine && !usesCatalog(connection());
    return isMapped ? toUtf16(table->sqlName()) : std::u16string(view(constant));
  });
}

HRESULT WorkspaceTableNaming::QualifyDatasetName(BSTR name, BSTR* qualifiedName) noexcept {
  return answer(qualifiedName, view(name));
}
HRESULT WorkspaceTableNaming::IsOwner(BSTR, VARIANT_BOOL* is) noexcept { return answer(is, true); }
HRESULT WorkspaceTableNaming::get_UpperFunctionName(BSTR* name) noexcept { return answer(name, u"UPPER"); }

HRESULT WorkspaceTableNaming::TableExists(BSTR name, VARIANT_BOOL* exists) noexcept {
  return produce<IWorkspaceTableNaming>(exists, [&] {
    // sqlite_schema has no index, so most tables are not looked up there.
    if (!isSystemTable(view(name)) && isOwnTable(connection(), view(name))) return true;
    return connection()
        .prepare("SELECT 1 FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? COLLATE ICUFOLDCASE",
                 view(name))
        .step();
  });
}

}  // namespace vorn::storage

#include "storage/queries/workspace_queries.h"

#include "storage/queries/query_result.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceQueryTables::OpenQueryTable(BSTR name, IQueryDefinition* definition, ITable** table) noexcept {
  if (!definition) return refuse<IWorkspaceQueryTable>(table, E_POINTER);
  return produce<IWorkspaceQueryTable>(table, [&] { return openQueryTable(workspace(), view(name), *definition); });
}

}  // namespace vorn::storage

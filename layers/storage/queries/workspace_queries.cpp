/*
 * Connects the workspace's query interfaces to the functions that do the work. Each method hands
 * over its workspace, the text as a view and, where one is used, the definition or description by
 * reference, inside a callback that `produce` receives along with the output pointer.
 */
#include "storage/queries/workspace_queries.h"

#include "storage/queries/query_class.h"
#include "storage/queries/query_result.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceQueryTables::OpenQueryTable(BSTR name, IQueryDefinition* definition, ITable** table) noexcept {
  // The callback dereferences the definition, so null has to be refused first.
  if (!definition) return refuse<IWorkspaceQueryTable>(table, E_POINTER);
  return produce<IWorkspaceQueryTable>(table, [&] { return openQueryTable(workspace(), view(name), *definition); });
}

HRESULT WorkspaceQueryClasses::DescribeQuery(BSTR query, ISqlQueryDescription** description) noexcept {
  return produce<IWorkspaceQueryClass>(description, [&] { return describeQueryClass(workspace(), view(query)); });
}
HRESULT WorkspaceQueryClasses::OpenQueryClass(BSTR name, ISqlQueryDescription* description,
                                              ITable** queryClass) noexcept {
  if (!description) return refuse<IWorkspaceQueryClass>(queryClass, E_POINTER);
  return produce<IWorkspaceQueryClass>(queryClass,
                                       [&] { return openQueryClass(workspace(), view(name), *description); });
}
// The name is checked against the workspace alone; the description is ignored and may be null.
HRESULT WorkspaceQueryClasses::MakeValidName(BSTR name, ISqlQueryDescription*, BSTR* validName) noexcept {
  return produce<IWorkspaceQueryClass>(validName, [&] { return validQueryClassName(workspace(), view(name)); });
}

}  // namespace vorn::storage

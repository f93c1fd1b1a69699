// Opens the results of queries as tables.
#pragma once

#include <vorn/query_classes.h>
#include <vorn/query_definitions.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Opens a query definition directly, without a separate description step. A null definition is
// refused with E_POINTER.
class WorkspaceQueryTables : public WorkspaceEntry<WorkspaceQueryTables, IWorkspaceQueryTable> {
 public:
  HRESULT OpenQueryTable(BSTR name, IQueryDefinition* definition, ITable** table) noexcept override;
};

// Works in two steps: DescribeQuery turns the SQL text into a description, which OpenQueryClass
// then needs, together with a name, to open the table.
class WorkspaceQueryClasses : public WorkspaceEntry<WorkspaceQueryClasses, IWorkspaceQueryClass> {
 public:
  HRESULT DescribeQuery(BSTR query, ISqlQueryDescription** description) noexcept override;
  HRESULT OpenQueryClass(BSTR name, ISqlQueryDescription* description, ITable** queryClass) noexcept override;
  HRESULT MakeValidName(BSTR name, ISqlQueryDescription* description, BSTR* validName) noexcept override;
};

}  // namespace vorn::storage

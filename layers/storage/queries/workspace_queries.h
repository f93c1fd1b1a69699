// Opens the results of queries as tables.
#pragma once

#include <vorn/query_definitions.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceQueryTables : public WorkspaceEntry<WorkspaceQueryTables, IWorkspaceQueryTable> {
 public:
  HRESULT OpenQueryTable(BSTR name, IQueryDefinition* definition, ITable** table) noexcept override;
};

}  // namespace vorn::storage

// Copies query definitions from one workspace to another. A definition runs in the workspace that has created it.
#pragma once

#include <string>

#include <vorn/query_definitions.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

// The contents of a query definition, apart from its workspace. All functions throw on a failure.
struct QueryContents {
  static QueryContents of(IUnknown& definition);
  void copyTo(IQueryDefinition& definition) const;
  Ref<IQueryDefinition> createIn(IWorkspaceOpen& workspace) const;

  std::u16string tables, subFields, whereClause, prefix, postfix;
  bool flag = false;
  int32_t timeLimit = 0;  // see IClauseTimeLimit
};

}  // namespace vorn

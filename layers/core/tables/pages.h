// The offset and limit of a filter.
#pragma once

#include <vorn/query.h>

#include "core/workspace/workspaces.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {

// A limit that excludes no row. It gives the rows the order of pages, which stays the same whatever is edited
// meanwhile.
inline constexpr int32_t kLimitForOrderOfPages = INT32_MAX;

// Returns the limit for a search of this table from which the caller cuts a page: the one above, or -1 for the table of
// another back end, which may refuse limits.
inline int32_t limitOfPagedSearch(ITable& table) { return takesSqliteClauses(table) ? kLimitForOrderOfPages : -1; }

// Whether the filter has an offset or a limit that may exclude rows.
inline bool isPaged(IQueryFilter* filter) {
  const auto paged = query<IQueryFilterDefinition3>(filter);
  int32_t offset = -1, limit = -1;
  if (paged) check(paged->GetOffsetAndLimit(&offset, &limit));
  return offset > 0 || (limit >= 0 && limit != kLimitForOrderOfPages);
}

}  // namespace vorn

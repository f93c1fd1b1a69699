// How many ids a table's data source accepts in one statement.
#pragma once

#include <cstdint>

#include <vorn/unknown.h>

namespace vorn {

inline constexpr int32_t kNoIdListLimit = INT32_MAX;

// Returns the limit of the workspace that holds the rows of a table or cursor, looking through ITableWrapper. The
// result is positive; it is kNoIdListLimit if the workspace reports no limit. Throws if a wrapper fails.
int32_t GetWorkspaceIdListLimit(IUnknown* object);

}  // namespace vorn

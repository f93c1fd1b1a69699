// The rows of a memory sort, in sorted order.
#pragma once

#include "query/sorting/sort_request.h"

namespace vorn::sorting {

// The cursor reads the first `count` ids of `sort`, and fetches their rows from the table with a copy of the filter,
// which may be null. Throws on a failure.
Ref<ICursor> openSortedCursor(ITableSort& sort, int32_t count, const Ref<ITable>& table, IQueryFilter* filter);

}  // namespace vorn::sorting

// Query filters of joined tables. Functions throw Failure.
#pragma once

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// Returns a filter for a joined table that selects the rows which match `filter`, and whose row of `source` matches
// `sourceFilter`. Everything but the conditions comes from `filter`. Both may be null; the result is null if both are.
//
// A where clause and an id set are combined with those of `filter`. If the source filter has another condition, such as
// a geometry, the ObjectIDs of its rows are searched now, which fails for a source without ObjectIDs.
Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* filter, IQueryFilter* sourceFilter, ITable& source);

}  // namespace vorn::joins

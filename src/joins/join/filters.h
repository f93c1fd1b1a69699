// Query filters of joined tables. Functions throw Failure.
#pragma once

#include <cstdint>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn::joins {

// How the columns of a where clause are named.
enum class ColumnNames : uint8_t {
  OfJoin,    // Trees.Height
  OfSource,  // Height
};

// Returns a filter that selects the rows which match `filter`, and whose row in `source` matches `sourceFilter`.
// Everything but the conditions comes from `filter`, including the kind of names that its where clause has. Both
// filters may be null; the result is null if both are.
//
// Where clauses and id sets are combined. If the source filter has any other condition, such as a geometry, the
// ObjectIDs of its rows are searched now, which fails for a source without ObjectIDs.
Ref<IQueryFilter> CombineQueryFilters(IQueryFilter* filter, IQueryFilter* sourceFilter, ITable& source,
                                      ColumnNames names = ColumnNames::OfJoin);

}  // namespace vorn::joins

// Divides the filter of a search in a joined table among the two tables.
#pragma once

#include <optional>

#include "joins/memory/joined_row_test.h"

namespace vorn::joins {

// Whether every related row is joined. Otherwise it is only the first, because a relationship map holds no other.
inline bool joinsAllRelated(const JoinSettings& join) noexcept { return join.hasMany && !join.map; }

struct SearchPlan {
  Ref<IQueryFilter> sourceFilter, destinationFilter;
  // The indexes of the fields that joined rows need of a destination row. The filter may fetch more.
  std::vector<int32_t> destinationFields;
  // A condition that neither filter contains.
  std::optional<JoinedRowTest> test;
  // False if the filter excludes source rows without a related row.
  bool isLeftOuter = false;
  // False if each source row gives one result, whose destination fields are not fetched.
  bool needsDestination = true;
  // Whether the destination rows come from the join's relationship map. Then the destination filter is not applied.
  bool usesMap = false;
  // The number of joined rows to skip, and the most to return; -1 means all.
  int32_t offset = 0, limit = -1;
  // The fields of the joined rows. Those that are not fetched have -1 in the map.
  std::shared_ptr<const JoinedFields> fields;
};

// `filter` names the fields of the joined table, may be null, and is not changed. Throws InvalidSql for an invalid
// clause or a subquery, FieldNotFound for an unknown column in a clause, and NotSupported for DISTINCT, GROUP BY, and
// an order by destination fields. Unknown sub-fields are ignored.
SearchPlan planSearch(const JoinSettings& join, IQueryFilter* filter);

// If only the destination has a condition, and few of its rows match, finds their source rows by an index on the key.
// The search then reads these instead of the whole source.
void findSourcesByKey(const JoinSettings& join, SearchPlan& plan);

// Throws CursorInvalidated if the joined fields no longer describe the tables. Call this after each search, because a
// table may discover only then that another process has changed its fields.
void requireCurrentFields(const JoinSettings& join);

// Returns the fields with -1 in the map for those that the sub-fields of `filter`, which may be null, leave out.
std::shared_ptr<const JoinedFields> fetchedFields(const JoinSettings& join, IQueryFilter* filter);

}  // namespace vorn::joins

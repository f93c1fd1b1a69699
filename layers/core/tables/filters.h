// Makes query filters, and finds out what a client's filter asks for. All functions throw on a failure.
#pragma once

#include <string_view>

#include <vorn/id_sets.h>
#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Returns a filter for the rows that match the clause and, unless `ids` is null, are in that set. Empty sub-fields mean
// all fields.
Ref<IQueryFilter> newFilter(std::u16string_view subFields, std::u16string_view whereClause = {},
                            IFIDSet* ids = nullptr);
// The same for code that deletes or updates the rows that match. Throws E_INVALIDARG if there is neither a clause nor a
// set, because such a filter matches every row.
Ref<IQueryFilter> newFilterForChange(std::u16string_view subFields, std::u16string_view whereClause,
                                     IFIDSet* ids = nullptr);

// Returns null if the filter asks for no projection.
Ref<ISpatialReference> outputReferenceOf(IQueryFilter& filter);

bool isDistinct(IQueryFilter& filter);

// A limit that excludes no row. It gives the rows the order of pages, which stays the same whatever is edited
// meanwhile.
inline constexpr int32_t kLimitForOrderOfPages = INT32_MAX;

// Returns the limit for a search of this table from which the caller cuts a page: the one above, or -1 for the table of
// another back end, which may refuse limits.
int32_t limitOfPagedSearch(ITable& table);

// Whether the filter, which may be null, has an offset or a limit that may exclude rows.
bool isPaged(IQueryFilter* filter);

// Whether the filter, which may be null, has an offset, a limit or a grouping, or is DISTINCT. Each search would apply
// it anew, so a caller must not divide its keys among several.
bool limitsRows(IQueryFilter* filter);

}  // namespace vorn

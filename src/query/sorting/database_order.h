// Decides whether the database can do a sort, and writes the ORDER BY clause.
#pragma once

#include <span>

#include "query/sorting/sort_request.h"

namespace vorn::sorting {

struct DatabaseOrder {
  bool collates = false;                // COLLATE CASE and COLLATE NOCASE may be used
  std::u16string prefix, suffix;        // the delimiters of names; empty if names need none
  ByField<std::u16string> expressions;  // for the fields that are not sorted by their plain value

  std::u16string clause(const SortRequest& request, std::span<const std::u16string> names) const;
};

// Returns nullopt if the request must be sorted in memory, or if any call fails.
std::optional<DatabaseOrder> testDatabaseSort(const SortRequest& request);

}  // namespace vorn::sorting

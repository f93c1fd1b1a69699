// The searches whose results a client reads page by page. They stay open as long as the catalog.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include <vorn/query.h>
#include <vorn/ref.h>

namespace vorn::catalog {

// Keeps the ObjectIDs of the results, because a cursor would keep the workspace open.
struct PagedSearch {
  std::vector<int64_t> results;
  Ref<IQueryFilter> form;   // selects the columns and the spatial reference in which the results are read
  bool findsItems = false;  // only these searches can be continued
};
using PagedSearches = std::unordered_map<std::u16string, PagedSearch>;  // by query id

}  // namespace vorn::catalog

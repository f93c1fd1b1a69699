// The searches whose results a client reads page by page. A search keeps the ObjectIDs of its results, not a cursor,
// so that it does not keep the workspace open.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace vorn::catalog {

struct PagedSearch {
  std::vector<int64_t> results;
  size_t position = 0;  // of the next result
};
using PagedSearches = std::unordered_map<std::u16string, PagedSearch>;  // by query id

}  // namespace vorn::catalog

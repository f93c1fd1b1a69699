// The searches whose results a client reads page by page.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <utility>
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

// Clients cannot close a search, so only the latest ones are kept.
class PagedSearches {
 public:
  void add(std::u16string_view queryId, PagedSearch search) {
    if (searches_.size() == kMostSearches) searches_.pop_front();
    searches_.emplace_back(queryId, std::move(search));
  }
  const PagedSearch* find(std::u16string_view queryId) const {  // null if there is none
    const auto found = std::ranges::find(searches_, queryId, &Entry::first);
    return found == searches_.end() ? nullptr : &found->second;
  }
  bool empty() const noexcept { return searches_.empty(); }
  void clear() noexcept { searches_.clear(); }

 private:
  using Entry = std::pair<std::u16string, PagedSearch>;
  static constexpr size_t kMostSearches = 1000;
  std::deque<Entry> searches_;
};

}  // namespace vorn::catalog

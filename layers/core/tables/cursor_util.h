// How cursors narrow a search down to ids that they know already.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

namespace CursorUtil {
// The caller's filter stays as it is.
HRESULT CloneFilter(IQueryFilter* filter, Ref<IQueryFilter>& clone) noexcept;

// The condition that a row of the table has one of the ids,
HRESULT CreateIDWhereClause(ITable* table, std::span<const int64_t> ids, std::u16string& clause) noexcept;
// or one of those that another table of the workspace lists under a number.
HRESULT CreateIDWhereClause(ITable* table, ITable* idTable, std::u16string_view idField,
                            std::u16string_view numberField, int32_t number, std::u16string& clause) noexcept;

// The filter's own condition goes on to hold.
HRESULT AddIDWhereClause(IQueryFilter* filter, std::u16string_view clause) noexcept;
}  // namespace CursorUtil

// Joins texts by commas, in parts that fit between the parentheses of an IN.
class MultiPartStringList {
 public:
  void Add(std::u16string_view text) {
    if (size_++ % kLongestList == 0)
      parts_.emplace_back(text);
    else
      parts_.back().append(u",").append(text);
  }
  const std::vector<std::u16string>& GetStringLists() const noexcept { return parts_; }

 private:
  static constexpr size_t kLongestList = 1000;  // databases refuse more
  size_t size_ = 0;
  std::vector<std::u16string> parts_;
};

}  // namespace vorn

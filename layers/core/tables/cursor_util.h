// Helpers that restrict a search to a list of ids.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

namespace vorn {

// Reads the argument of ITable::GetRows. Throws E_INVALIDARG unless it is an array of 32-bit or 64-bit integers.
std::vector<int64_t> objectIdsIn(const VARIANT& array);

namespace CursorUtil {
// Copies a filter, also one of the host's own that cannot be cloned. Returns E_POINTER for null. Unlike IClone::Clone,
// this copies the geometry too, so that the client may change its own while rows are read.
HRESULT CloneFilter(IQueryFilter* filter, Ref<IQueryFilter>& clone) noexcept;

// Builds the condition that a row's ObjectID is one of `ids`. Returns error::NoOidField for a table without
// ObjectIDs.
HRESULT CreateIDWhereClause(ITable* table, std::span<const int64_t> ids, std::u16string& clause) noexcept;
// The same for the ids in `idTable`: the values of `idField` in the rows whose `numberField` is `number`.
HRESULT CreateIDWhereClause(ITable* table, ITable* idTable, std::u16string_view idField,
                            std::u16string_view numberField, int32_t number, std::u16string& clause) noexcept;

// Combines the filter's where clause and `clause` with AND.
HRESULT AddIDWhereClause(IQueryFilter* filter, std::u16string_view clause) noexcept;
}  // namespace CursorUtil

// Joins strings with commas, in parts that are each short enough for an SQL IN list.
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
  static constexpr size_t kLongestList = 1000;  // some databases reject longer lists
  size_t size_ = 0;
  std::vector<std::u16string> parts_;
};

}  // namespace vorn

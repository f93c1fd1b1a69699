// The numbers of deleted rows that other rows got since. The database gives them again in a table
// without an ObjectID of ours, so a number alone doesn't tell which row it is.
#pragma once

#include <optional>
#include <string>
#include <unordered_set>

#include "storage/schema/schema.h"

namespace vorn::storage {

class ReusedNumbers {
 public:
  // From now on, among those up to `last`. Other connections' inserts aren't seen: where rows have
  // no key to go by, no number is trusted once one of them has written.
  ReusedNumbers(Connection& connection, const TableSchema& table, int64_t last);
  ~ReusedNumbers();
  ReusedNumbers(const ReusedNumbers&) = delete;
  ReusedNumbers& operator=(const ReusedNumbers&) = delete;

  // Raises CursorInvalidated when it can't be known.
  bool contains(int64_t number) const;

 private:
  int64_t writesOfOthers() const { return connection_.prepare("PRAGMA data_version").number(); }
  static void onWritten(void* connection, int action, const char*, const char* table, sqlite3_int64 number) noexcept;

  Connection& connection_;
  const std::string table_;
  const int64_t last_;
  std::optional<int64_t> writesOfOthers_;  // none: they don't matter
  std::unordered_set<int64_t> numbers_;
  HRESULT noted_ = S_OK;
};

}  // namespace vorn::storage

// The rows that a connection has inserted, updated or deleted, whichever statement did it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/tables/id_set.h"

namespace vorn::storage {

class WrittenRows {
 public:
  // Returns the stored name of the table, or null if the row was added before.
  const std::string* add(std::string_view table, int64_t rowid);

  // False if memory ran out.
  bool isComplete() const noexcept { return isComplete_; }
  // Returns the rowids in ascending order. They include those of writes that were rolled back.
  std::vector<int64_t> rowidsOf(std::u16string_view table) const;

 private:
  std::map<std::string, IdSet, std::less<>> byTable_;
  bool isComplete_ = true;
};

}  // namespace vorn::storage

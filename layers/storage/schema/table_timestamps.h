// Timestamps that tell whether a copy of a table is out of date.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "framework/text/text.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

// A table's timestamp starts at 1. It is incremented whenever the table is found to differ from the last time it
// was checked, through a write in any process. It is also incremented after every rollback, because a copy may have
// been made of the rolled-back rows without a check. Timestamps exist only in memory.
class TableTimestamps {
 public:
  class Entry;

  explicit TableTimestamps(Connection& connection) noexcept : connection_(connection) {}

  // `name` is a system table's constant, or the name of any other table. The entry lives as long as this object.
  Entry& entry(std::u16string_view name);
  int32_t timestamp(Entry& entry);

 private:
  // Differs whenever the table's rows or columns may differ.
  struct State {
    int64_t token = 0;
    int64_t ownWrites = 0;
    uint64_t reversals = 0;
    int64_t schemaVersion = 0;
    friend bool operator==(const State&, const State&) = default;
  };

  State readState(const Entry& entry);

  Connection& connection_;
  std::map<std::u16string, Entry, FoldCaseLess> entries_;
};

class TableTimestamps::Entry {
  friend class TableTimestamps;

  std::string trackedName_;  // the row of kChangesTable
  bool isEngineTable_ = false;
  std::optional<State> state_;
  std::optional<CommitMark> checkedAt_;  // state_ is current until the mark changes or there is a rollback
  int32_t timestamp_ = 0;
};

}  // namespace vorn::storage

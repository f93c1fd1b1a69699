// The ObjectIDs of rows that are still to be inserted.
//
// A new row object has its id at once, so ids are taken from the database before the row is there:
// one at first, more at a time the more are wanted. None is given twice, not even after a rollback.
#pragma once

#include <algorithm>
#include <unordered_set>

#include "storage/schema/schema.h"

namespace vorn::storage {

class RowIds {
 public:
  explicit RowIds(Connection& connection) noexcept : connection_(connection) {}

  // For a row object, which is inserted when it is stored.
  int64_t create(const TableSchema& table);
  bool isCreated(int64_t id) const noexcept { return created_.contains(id); }
  void onStored(int64_t id) noexcept { created_.erase(id); }

  // For a row that goes in now, so that ids follow each other; 0: the database gives the next one.
  int64_t next(const TableSchema& table);
  // Whoever gave the id.
  void onInserted(int64_t id) noexcept {
    given_ = std::max(given_, id);
    last_ = std::max(last_, id);
  }

 private:
  void reserve(const TableSchema& table);

  Connection& connection_;
  int64_t given_ = 0;
  int64_t last_ = 0;  // those behind `given_` up to this one are reserved
  int64_t count_ = 1;
  uint64_t rollbacks_ = 0;
  std::unordered_set<int64_t> created_;
};

// A new GlobalID, as its field holds it.
std::u16string newGlobalId();

}  // namespace vorn::storage

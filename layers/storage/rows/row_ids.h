// Allocates ObjectIDs for rows that have not been inserted yet.
//
// A new row object needs its ObjectID before it is stored, so ids are reserved in the database in blocks.
// The first block holds one id, and later blocks grow. No id is issued twice, even after a rollback, with the
// exceptions in issued_rowids.h.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_set>

#include "storage/schema/schema.h"

namespace vorn::storage {

class RowIds {
 public:
  explicit RowIds(Connection& connection) noexcept : connection_(connection) {}

  // Returns an id for a new row object. isCreated is true for the id until onStored is called.
  int64_t create(const TableSchema& table);
  bool isCreated(int64_t id) const noexcept { return created_.contains(id); }
  // For a row object whose id does not come from create.
  void onCreated(int64_t id) { created_.insert(id); }
  void onStored(int64_t id) noexcept { created_.erase(id); }

  // Returns the next reserved id for a row that is inserted at once, which keeps ids consecutive.
  // Returns nothing if none is left; the database then assigns one.
  std::optional<int64_t> next(const TableSchema& table) { return next(table, Purpose::Write); }
  // Records the id of an inserted row, whether or not it came from this object.
  void onInserted(int64_t id) noexcept {
    given_ = std::max(given_, id);
    last_ = std::max(last_, id);
  }

 private:
  using Purpose = Connection::Change::Purpose;
  // After a reservation with the purpose Provisional, the caller's own write does not wait for the disk either, unless
  // beforeWrite is called in between.
  std::optional<int64_t> next(const TableSchema& table, Purpose purpose);
  void reserve(const TableSchema& table, Purpose purpose);

  Connection& connection_;
  // The ids in (given_, last_] are reserved and unused, unless the connection has rolled back since.
  int64_t given_ = 0;
  int64_t last_ = 0;
  int64_t blockSize_ = 1;                // of the next reservation
  uint64_t reversals_ = 0;               // the connection's count at the last reservation
  std::unordered_set<int64_t> created_;  // the ids of row objects that have not been stored yet
};

// Whether the table itself holds a row with this rowid, whatever an edit session shows.
bool hasStoredRow(Connection& connection, const TableSchema& table, int64_t id);

// Returns a new GlobalID in the string form that a GlobalID field holds.
std::u16string newGlobalId();

}  // namespace vorn::storage

// Passes rowids to a statement, as a list or as a set.
//
//   vorn_ids(?)         yields the ids of a list or a source, in their order
//   vorn_ids(?, 4096)   yields the ids of a set, in ascending order. It can also look up a single id, so in a join with
//                       a table, SQLite decides which of the two to step through. The number is the approximate size of
//                       the set, by which it decides.
//
// The only visible column is vorn$id.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <span>
#include <string>

#include <vorn/id_sets.h>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

using IdList = std::span<const int64_t>;

// Supplies the ids of vorn_ids(?) in several lists, while the statement runs. The methods may run SQL that only reads.
class IdSource {
 public:
  // Returns an SQLite result code. The list is empty at the end, and stays valid until the next call.
  virtual int next(IdList& ids) noexcept = 0;
  // Starts over. SQLite may need the ids several times. Also called when it needs no more of them.
  virtual void reset() noexcept = 0;

 protected:
  ~IdSource() = default;
};

// Copies neither the span nor its elements. Both must stay valid until the statement is reset.
void bindIds(Statement& statement, int parameter, const IdList& ids);
void bindIds(Statement& statement, int parameter, const IdList&& ids) = delete;
// The set must neither change nor be released until the statement is reset.
void bindIds(Statement& statement, int parameter, IFIDSet& ids);
// The same for a source.
void bindIds(Statement& statement, int parameter, IdSource& ids);

// Returns the SQL condition "IN (...)" for a list that is bound to ?1. For a single id, it returns "= (...)" instead,
// because SQLite makes a temporary table for each IN, which can take far longer than the rest of the search.
std::string amongIds(const IdList& ids);

// Registers the table-valued function vorn_ids.
void registerIdLists(sqlite3* database);

}  // namespace vorn::storage

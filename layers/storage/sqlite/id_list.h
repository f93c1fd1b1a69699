// Passes rowids to a statement, as a list or as the candidates of a search.
//
//   vorn_ids(?)         yields the ids of a list, in its order
//   vorn_ids(?, 4096)   yields the ids of the rows that may match; see CandidateIds. It can also look up one id, so in
//                       a join with a table, SQLite decides which of the two to step through. The number is what it
//                       takes for the number of ids when it decides.
//
// The only visible column is vorn$id.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <span>
#include <string>

#include "storage/sqlite/candidate_ids.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

using IdList = std::span<const int64_t>;

// Copies neither the span nor its elements. Both must stay valid until the statement is reset.
void bindIds(Statement& statement, int parameter, const IdList& ids);
void bindIds(Statement& statement, int parameter, const IdList&& ids) = delete;
// The ids must stay valid until the statement is reset, and be bound to no other one.
void bindIds(Statement& statement, int parameter, CandidateIds& ids);

// Returns the SQL condition "IN (...)" for a list that is bound to ?1. For a single id, it returns "= (...)" instead,
// because SQLite makes a temporary table for each IN, which can take far longer than the rest of the search.
std::string amongIds(const IdList& ids);

// Registers the table-valued function vorn_ids.
void registerIdLists(sqlite3* database);

}  // namespace vorn::storage

// Passes a list of rowids to a statement. `SELECT vorn$id FROM vorn_ids(?)` yields them in the order of the list.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <span>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

using IdList = std::span<const int64_t>;

// Copies neither the span nor its elements. Both must stay valid until the statement is reset.
void bindIds(Statement& statement, int parameter, const IdList& ids);

// Registers the table-valued function vorn_ids.
void registerIdLists(sqlite3* database);

}  // namespace vorn::storage

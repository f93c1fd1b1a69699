// Lists of row numbers that statements can read: SELECT vorn$id FROM vorn_ids(?), in the list's order.
#pragma once

#include <sqlite3.h>

#include <cstdint>
#include <span>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

using IdList = std::span<const int64_t>;

// Neither the list nor what it refers to is copied: both must last until the statement was reset.
void bindIds(Statement& statement, int parameter, const IdList& ids);

// Gives a database the function vorn_ids.
void registerIdLists(sqlite3* database);

}  // namespace vorn::storage

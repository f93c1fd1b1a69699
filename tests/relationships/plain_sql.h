// Reads a workspace's file with SQLite alone, for results to compare the library's with.
#pragma once

#include <sqlite3.h>

#include "relationships/relations.h"

namespace vorn::stored {

// `sql` must select two integer columns that are never null.
inline IdPairs selectPairs(const std::string& path, const std::string& sql) {
  sqlite3* database = nullptr;
  EXPECT_EQ(sqlite3_open_v2(path.c_str(), &database, SQLITE_OPEN_READONLY, nullptr), SQLITE_OK);
  IdPairs pairs;
  const auto add = [](void* list, int, char** values, char**) {
    static_cast<IdPairs*>(list)->emplace_back(std::stoll(values[0]), std::stoll(values[1]));
    return 0;
  };
  EXPECT_EQ(sqlite3_exec(database, sql.c_str(), add, &pairs, nullptr), SQLITE_OK) << sqlite3_errmsg(database);
  sqlite3_close(database);
  return pairs;
}

}  // namespace vorn::stored

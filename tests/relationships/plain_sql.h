// Reads a workspace's file with SQLite alone, for results to compare the library's with.
#pragma once

#include "relationships/relations.h"

namespace vorn::stored {

// `sql` must select two integer columns that are never null.
inline IdPairs selectPairs(const std::string& path, const std::string& sql) {
  IdPairs pairs;
  runAsOtherTool(path, sql, [&](auto values) { pairs.emplace_back(std::stoll(values[0]), std::stoll(values[1])); });
  return pairs;
}

}  // namespace vorn::stored

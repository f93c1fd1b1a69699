/*
 * Carries the highest AUTOINCREMENT numbers across a rollback, by noting them from sqlite_sequence
 * and then raising the entries that the rollback has lowered.
 */
#include "storage/sqlite/issued_rowids.h"

#include <algorithm>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

void IssuedRowids::note() {
  Statement sequences = connection_.prepare("SELECT name, seq FROM sqlite_sequence");
  while (sequences.step()) {
    int64_t& highest = highest_[std::string(sequences.characters(0))];
    highest = std::max(highest, sequences.integer(1));
  }
}

bool IssuedRowids::withhold() {
  bool hasWritten = false;
  Statement sequences = connection_.prepare("SELECT name, seq FROM sqlite_sequence");
  while (sequences.step()) {
    const auto issued = highest_.find(std::string(sequences.characters(0)));
    // With 9 noted, an entry of 9 is left alone and one of 7 is raised to 9.
    if (issued == highest_.end() || sequences.integer(1) >= issued->second) continue;
    connection_.run("UPDATE sqlite_sequence SET seq = ?2 WHERE name = ?1", issued->first, issued->second);
    hasWritten = true;
  }
  return hasWritten;
}

}  // namespace vorn::storage

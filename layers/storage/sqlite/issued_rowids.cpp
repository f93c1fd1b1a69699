#include "storage/sqlite/issued_rowids.h"

#include <algorithm>
#include <utility>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

void IssuedRowids::note() {
  Statement sequences = connection_.prepare("SELECT name, seq FROM sqlite_sequence");
  while (sequences.step()) {
    int64_t& highest = highest_[std::string(sequences.characters(0))];
    highest = std::max(highest, sequences.integer(1));
  }
}

void IssuedRowids::withhold() {
  if (highest_.empty()) return;
  auto issued = std::exchange(highest_, {});  // first, because each write comes back here
  try {
    // Most rollbacks take no rows back, and need not wait for the lock.
    std::map<std::string, int64_t> takenBack;
    Statement sequences = connection_.prepare("SELECT name, seq FROM sqlite_sequence");
    while (sequences.step())
      if (const auto found = issued.find(std::string(sequences.characters(0)));
          found != issued.end() && sequences.integer(1) < found->second)
        takenBack.insert(*found);
    if (takenBack.empty()) return;
    Connection::Change change(connection_);
    // Another client may have raised a sequence since it was read.
    for (const auto& [table, highest] : takenBack)
      connection_.run("UPDATE sqlite_sequence SET seq = ?2 WHERE name = ?1 AND seq < ?2", table, highest);
    change.commit();
  } catch (...) {
    highest_ = std::move(issued);
    throw;
  }
}

}  // namespace vorn::storage

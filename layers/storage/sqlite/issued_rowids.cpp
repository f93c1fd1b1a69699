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
    // Most rollbacks take no rows back, and need not wait for the lock. For the others, this must be quick, before
    // another client inserts rows.
    const auto isTakenBack = [&] {
      Statement sequences = connection_.prepare("SELECT name, seq FROM sqlite_sequence");
      while (sequences.step())
        if (const auto found = issued.find(std::string(sequences.characters(0)));
            found != issued.end() && sequences.integer(1) < found->second)
          return true;
      return false;
    };
    if (!isTakenBack()) return;
    Connection::Change change(connection_);
    for (const auto& [table, highest] : issued)
      connection_.run("UPDATE sqlite_sequence SET seq = ?2 WHERE name = ?1 AND seq < ?2", table, highest);
    change.commit();
  } catch (...) {
    highest_ = std::move(issued);
    throw;
  }
}

}  // namespace vorn::storage

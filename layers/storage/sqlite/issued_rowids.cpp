#include "storage/sqlite/issued_rowids.h"

#include <algorithm>
#include <optional>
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
    std::optional<Connection::Change> change;
    for (const auto& [table, highest] : issued) {
      if (!connection_.prepare("SELECT 1 FROM sqlite_sequence WHERE name = ? AND seq < ?", table, highest).number())
        continue;
      if (!change) change.emplace(connection_);
      // Another client may have raised the sequence while the Change waited for its turn.
      connection_.run("UPDATE sqlite_sequence SET seq = ?2 WHERE name = ?1 AND seq < ?2", table, highest);
    }
    if (change) change->commit();
  } catch (...) {
    highest_ = std::move(issued);
    throw;
  }
}

}  // namespace vorn::storage

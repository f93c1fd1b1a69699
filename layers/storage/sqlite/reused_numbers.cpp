/*
 * Records, through SQLite's update hook, which row numbers up to a limit this connection inserts
 * while a tracker exists. A connection has just one such hook, so the trackers share it through a
 * list in the connection, which the constructor joins and the destructor leaves.
 */
#include "storage/sqlite/reused_numbers.h"

#include <vorn/errors.h>

#include "framework/text/utf8.h"

namespace vorn::storage {

// The database tells of its rows only while somebody wants to know.
ReusedNumbers::ReusedNumbers(Connection& connection, const TableSchema& table, int64_t last)
    : connection_(connection), table_(toUtf8(table.name)), last_(last) {
  if (table.key < 0) writesOfOthers_ = writesOfOthers();
  connection_.reusedNumbers_.push_back(this);
  sqlite3_update_hook(connection_.get(), onWritten, &connection_);
}

ReusedNumbers::~ReusedNumbers() {
  std::erase(connection_.reusedNumbers_, this);
  // The hook must outlast this tracker while others are still listed.
  if (connection_.reusedNumbers_.empty()) sqlite3_update_hook(connection_.get(), nullptr, nullptr);
}

void ReusedNumbers::onWritten(void* connection, int action, const char*, const char* table,
                              sqlite3_int64 number) noexcept {
  if (action != SQLITE_INSERT) return;
  // After a failed insertion the set has a gap, so recording ends and contains throws from then
  // on.
  for (ReusedNumbers* each : static_cast<Connection*>(connection)->reusedNumbers_)
    if (number <= each->last_ && each->table_ == table && succeeded(each->noted_))
      each->noted_ = guard([&] { each->numbers_.insert(number); });
}

bool ReusedNumbers::contains(int64_t number) const {
  if (failed(noted_) || (writesOfOthers_ && *writesOfOthers_ != writesOfOthers()))
    throw Failure(error::CursorInvalidated);
  return numbers_.contains(number);
}

}  // namespace vorn::storage

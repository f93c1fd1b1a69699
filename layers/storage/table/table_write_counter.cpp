#include "storage/table/table_write_counter.h"

#include "storage/table/table.h"

namespace vorn::storage {

TableWriteCounter::FileState TableWriteCounter::readFileState() {
  sqlite3* database = connection().get();
  FileState state{.ownChanges = sqlite3_total_changes64(database),
                  .rollbacks = connection().rollbacks(),
                  .clientWrites = connection().clientWrites()};
  unsigned snapshot = 0;
  if (sqlite3_txn_state(database, nullptr) == SQLITE_TXN_NONE)
    state.lastCommit = connection().readCommitMark();
  else if (sqlite3_file_control(database, nullptr, SQLITE_FCNTL_DATA_VERSION, &snapshot) == SQLITE_OK)
    state.snapshot = snapshot;
  return state;
}

void TableWriteCounter::checkForOtherChanges() {
  // The state is read first, so that a commit between the two reads is noticed by the next call.
  const FileState state = readFileState();
  if ((state.lastCommit || state.snapshot) && state == checkedAt_ && schema() == seen_.schema) return;
  OtherChanges now{connection().prepare("PRAGMA data_version").number(), state.clientWrites, table().currentSchema()};
  if (now.schema->isView || isSystemTable(now.schema->name)) now.ownChanges = state.ownChanges;
  if (now != seen_) {
    rowWrites_ = &connection().rowWrites(now.schema->name);
    seen_ = std::move(now);
    ++others_;
  }
  checkedAt_ = state;
}

HRESULT TableWriteCounter::get_WriteCounts(TableWriteCounts* counts) noexcept {
  RETURN_IF_FAILED(clearOut(counts));
  return attempt<ITableWriteCounts>([&] {
    checkForOtherChanges();
    *counts = {.rows = *rowWrites_, .rollbacks = connection().rollbacks(), .others = others_};
  });
}

}  // namespace vorn::storage

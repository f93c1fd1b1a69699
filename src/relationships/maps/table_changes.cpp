#include "relationships/maps/table_changes.h"

#include "core/tables/undone_rows.h"
#include "platform/answer.h"

namespace vorn {

void TableChanges::detectUnreportedWrites() {
  const TableWriteCounts counts = ask(*counter_, &ITableWriteCounts::get_WriteCounts);
  areAllChanged_ |= counts != known_;
  known_ = counts;
}

void TableChanges::clear() noexcept {
  areAllChanged_ = false;
  if (!changedIds_.empty()) changedIds_ = std::unordered_set<int64_t>();  // clear would keep the buckets
}

// The write is known already if the copy caught up between the write and its event.
void TableChanges::accountFor(uint64_t TableWriteCounts::*count) {
  if (known_.*count < ask(*counter_, &ITableWriteCounts::get_WriteCounts).*count) ++(known_.*count);
}

void TableChanges::onRowWritten(IRow& row) noexcept {
  if (areAllChanged_) return;
  areAllChanged_ = failed(guard([&] {
    const int64_t id = ask(row, &IRow::get_OID);
    if (id < 0) throw Failure(E_FAIL);
    changedIds_.insert(id);
    accountFor(&TableWriteCounts::rows);
  }));
}

// After a failure, the counts show that rows have changed.
void TableChanges::onUndoOrRedo() noexcept {
  static_cast<void>(guard([&] {
    const auto undone = undoneRowsOf(table_.get());
    if (!undone) return;
    for (const auto* ids : {&undone->removed, &undone->restored}) changedIds_.insert(ids->begin(), ids->end());
    accountFor(&TableWriteCounts::rollbacks);
  }));
}

}  // namespace vorn

#include "relationships/maps/table_changes.h"

#include "core/tables/undone_rows.h"
#include "platform/answer.h"

namespace vorn {

void TableChanges::detectUnreportedWrites() {
  if (!counter_) return;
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
  if (counter_ && known_.*count < ask(*counter_, &ITableWriteCounts::get_WriteCounts).*count) ++(known_.*count);
}

void TableChanges::onRowWritten(IRow& row) noexcept {
  wasEdited_ = true;
  if (areAllChanged_) return;
  areAllChanged_ = failed(guard([&] {
    const int64_t id = ask(row, &IRow::get_OID);
    if (id < 0) throw Failure(E_FAIL);
    changedIds_.insert(id);
    accountFor(&TableWriteCounts::rows);
  }));
}

void TableChanges::onUndoOrRedo() noexcept {
  const HRESULT result = guard([&] {
    const auto undone = undoneRowsOf(table_.get());
    if (!undone) return S_FALSE;
    for (const auto* ids : {&undone->removed, &undone->restored}) changedIds_.insert(ids->begin(), ids->end());
    accountFor(&TableWriteCounts::rollbacks);
    return S_OK;
  });
  if (failed(result)) markAllChanged();
  if (result == S_FALSE) onEditsEnded();
}

}  // namespace vorn

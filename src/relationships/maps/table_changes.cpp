#include "relationships/maps/table_changes.h"

#include <vector>

#include <vorn/row_changes.h>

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
  const auto undo = query<ILastUndoRedoInfo>(table_);
  const auto markList = [&](auto getCount, auto getIds) {
    std::vector<int64_t> ids(ask(*undo, getCount));
    if (!ids.empty()) check((*undo.*getIds)(std::ssize(ids), ids.data()));
    changedIds_.insert(ids.begin(), ids.end());
  };
  const HRESULT result = guard([&] {
    if (!undo || !ask(*undo, &ILastUndoRedoInfo::get_HasInfo)) return S_FALSE;
    markList(&ILastUndoRedoInfo::get_FirstIDCount, &ILastUndoRedoInfo::GetFirstIDs);
    markList(&ILastUndoRedoInfo::get_SecondIDCount, &ILastUndoRedoInfo::GetSecondIDs);
    accountFor(&TableWriteCounts::rollbacks);
    return S_OK;
  });
  if (failed(result)) markAllChanged();
  if (result == S_FALSE) onEditsEnded();
}

}  // namespace vorn

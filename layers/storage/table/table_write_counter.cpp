#include "storage/table/table_write_counter.h"

#include "storage/table/table.h"

namespace vorn::storage {

void TableWriteCounter::checkForOtherChanges() {
  // The mark is read first, so that a commit between the two reads is noticed by the next call.
  History& history = connection().history();
  const auto mark = history.readContentMark();
  if (mark && mark == checkedAt_ && schema() == seen_.schema) return;
  OtherChanges now{history.dataVersion(), history.clientWrites(), table().currentSchema()};
  if (now.schema->isView || isSystemTable(now.schema->name))
    now.ownChanges = sqlite3_total_changes64(connection().get());
  if (now != seen_) {
    rowWrites_ = &history.rowWrites(now.schema->name);
    seen_ = std::move(now);
    ++others_;
  }
  checkedAt_ = mark;
}

HRESULT TableWriteCounter::get_WriteCounts(TableWriteCounts* counts) noexcept {
  RETURN_IF_FAILED(clearOut(counts));
  return attempt<ITableWriteCounts>([&] {
    checkForOtherChanges();
    *counts = {.rows = *rowWrites_, .rollbacks = connection().history().reversals(), .others = others_};
  });
}

}  // namespace vorn::storage

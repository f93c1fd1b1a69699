#include "storage/table/table_write_counter.h"

#include "storage/schema/delta_tables.h"
#include "storage/table/table.h"

namespace vorn::storage {

void TableWriteCounter::checkForOtherChanges() {
  // The mark is read first, so that a commit between the two reads is noticed by the next call.
  const auto mark = connection().readContentMark();
  if (mark && mark == checkedAt_ && schema() == seen_.schema) return;
  OtherChanges now{connection().dataVersion(), connection().clientWrites(), table().currentSchema()};
  if (now.schema->isView || isSystemTable(now.schema->name))
    now.ownChanges = sqlite3_total_changes64(connection().get());
  if (now != seen_) {
    rowWrites_ = &connection().rowWrites(now.schema->name);
    seen_ = std::move(now);
    ++others_;
  }
  checkedAt_ = mark;
}

HRESULT TableWriteCounter::get_WriteCounts(TableWriteCounts* counts) noexcept {
  RETURN_IF_FAILED(clearOut(counts));
  return attempt<ITableWriteCounts>([&] {
    checkForOtherChanges();
    // An edit session compares the count of its delta table to find out whether its records were rolled back.
    const uint64_t reversals = isDeltaTable(*schema()) ? 0 : table().workspace().reversals();
    *counts = {.rows = *rowWrites_, .rollbacks = connection().rollbacks() + reversals, .others = others_};
  });
}

}  // namespace vorn::storage

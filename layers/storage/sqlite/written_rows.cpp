/*
 * Collects rowids in one id set per table name, and stops collecting for good once an addition has
 * thrown.
 */
#include "storage/sqlite/written_rows.h"

#include "framework/text/utf8.h"

namespace vorn::storage {

const std::string* WrittenRows::add(std::string_view table, int64_t rowid) {
  if (!isComplete_) return nullptr;
  isComplete_ = false;  // until the row was added
  auto found = byTable_.find(table);
  if (found == byTable_.end()) found = byTable_.emplace(table, IdSet()).first;
  const bool isNew = found->second.add(rowid);
  isComplete_ = true;
  // Map keys do not move, so the returned pointer stays valid while other tables are added.
  return isNew ? &found->first : nullptr;
}

std::vector<int64_t> WrittenRows::rowidsOf(std::u16string_view table) const {
  const auto found = byTable_.find(toUtf8(table));
  if (found == byTable_.end()) return {};
  std::vector<int64_t> rowids(found->second.count());
  found->second.copyFrom(INT64_MIN, rowids);
  return rowids;
}

}  // namespace vorn::storage

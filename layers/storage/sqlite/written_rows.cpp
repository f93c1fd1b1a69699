#include "storage/sqlite/written_rows.h"

#include "framework/text/utf8.h"

namespace vorn::storage {

// Unlike the update hook, the pre-update hook also reports the rows of a DELETE without a condition, provided that
// the statement was prepared while the hook was installed.
void WrittenRows::record(Connection& connection, WrittenRows* rows) noexcept {
  sqlite3_preupdate_hook(connection.get(), rows ? onWrite : nullptr, rows);
}

void WrittenRows::onWrite(void* rows, sqlite3*, int action, const char*, const char* table, sqlite3_int64 oldRowid,
                          sqlite3_int64 newRowid) noexcept {
  auto& self = *static_cast<WrittenRows*>(rows);
  const std::string_view name = table;
  if (name.starts_with("vorn_") || !self.isComplete()) return;
  self.status_ = guard([&] {
    auto found = self.byTable_.find(name);
    if (found == self.byTable_.end()) found = self.byTable_.emplace(name, IdSet()).first;
    if (action != SQLITE_INSERT) found->second.add(oldRowid);
    if (action != SQLITE_DELETE) found->second.add(newRowid);
  });
}

std::vector<int64_t> WrittenRows::rowidsOf(std::u16string_view table) const {
  const auto found = byTable_.find(toUtf8(table));
  if (found == byTable_.end()) return {};
  std::vector<int64_t> rowids(found->second.count());
  found->second.copyFrom(INT64_MIN, rowids);
  return rowids;
}

}  // namespace vorn::storage

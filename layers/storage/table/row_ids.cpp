#include "storage/table/row_ids.h"

#include <fmt/format.h>

#include <algorithm>

#include "framework/text/text.h"
#include "platform/failure.h"

namespace vorn::storage {

int64_t RowIds::next(const TableSchema& table) {
  // The database forgot what was taken. Others may have the reserved ones by now, and it would give the rest again.
  if (connection_.rollbacks() != rollbacks_ && last_) {
    count_ = 1;
    reserve(table);
  }
  return given_ < last_ ? ++given_ : 0;
}

int64_t RowIds::create(const TableSchema& table) {
  int64_t id = next(table);
  if (!id) {
    reserve(table);
    id = next(table);
  }
  created_.insert(id);
  return id;
}

void RowIds::reserve(const TableSchema& table) {
  constexpr int64_t kMost = 100;
  connection_.beforeSideWrite();
  const auto take = [&](std::string_view sql) {
    int64_t last = 0;
    Statement taking = connection_.prepare(sql, last_, count_, table.name);
    while (taking.step()) last = taking.integer(0);
    return last;
  };
  // The database doesn't count along in every table that another tool made.
  const std::string used = fmt::format("max(?1, (SELECT coalesce(max({}), 0) FROM {}))", kRowId, table.sqlName);
  int64_t last =
      take(fmt::format("UPDATE sqlite_sequence SET seq = max(seq, {}) + ?2 WHERE name = ?3 RETURNING seq", used));
  if (!last)
    last = take(fmt::format("INSERT INTO sqlite_sequence (name, seq) VALUES (?3, {} + ?2) RETURNING seq", used));
  rollbacks_ = connection_.rollbacks();
  last_ = last;
  given_ = last - count_;
  count_ = std::min(count_ * 2, kMost);
}

std::u16string newGlobalId() {
  Guid id;
  check(CoCreateGuid(&id));
  return FormatGuidString(id);
}

}  // namespace vorn::storage

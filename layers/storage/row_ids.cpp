/*
 * Hands out row ids from blocks reserved in sqlite_sequence, and makes new GlobalIDs. While a
 * block lasts, create needs no SQL; when next returns 0, it reserves another block and asks again.
 * Each reservation doubles the next block, up to 100 ids.
 */
#include "storage/row_ids.h"

#include <fmt/format.h>

#include <algorithm>

#include "framework/text.h"
#include "platform/guard.h"

namespace vorn::storage {

int64_t RowIds::next() noexcept {
  // The database forgot that these were taken; others may have them by now.
  if (connection_.rollbacks() != rollbacks_) next_ = last_ + 1;
  return next_ <= last_ ? next_++ : 0;
}

int64_t RowIds::create(const TableSchema& table) {
  int64_t id = next();
  if (!id) {
    reserve(table);
    id = next();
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
  // Taking the maximum with last_ keeps the new block above earlier ids even if a rollback lowered
  // seq.
  int64_t last = take("UPDATE sqlite_sequence SET seq = max(seq, ?1) + ?2 WHERE name = ?3 RETURNING seq");
  if (!last)  // nothing was ever inserted, or another tool made the table
    last =
        take(fmt::format("INSERT INTO sqlite_sequence (name, seq) SELECT ?3, max(coalesce(max({}), 0), ?1) + ?2 "
                         "FROM {} RETURNING seq",
                         kRowId, table.sqlName));
  rollbacks_ = connection_.rollbacks();
  last_ = last;
  // With seq at 7 and a count_ of 4, the statement returns 11, so next_ becomes 8 and the block is
  // 8 to 11.
  next_ = last - count_ + 1;
  count_ = std::min(count_ * 2, kMost);
}

std::u16string newGlobalId() {
  Guid id;
  check(CoCreateGuid(&id));
  return FormatGuidString(id);
}

}  // namespace vorn::storage

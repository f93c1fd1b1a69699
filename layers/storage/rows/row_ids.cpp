#include "storage/rows/row_ids.h"

#include <fmt/format.h>

#include <algorithm>

#include "framework/text/text.h"
#include "platform/failure.h"

namespace vorn::storage {

bool hasStoredRow(Connection& connection, const TableSchema& table, int64_t id) {
  return connection.prepare(fmt::format("SELECT 1 FROM {} WHERE {} = ?", table.sqlName, kRowId), id).number();
}

std::optional<int64_t> RowIds::next(const TableSchema& table, Purpose purpose) {
  // A rollback may have undone the reservation. Other connections may own the unused ids by now, and the database may
  // issue the used ones again in the cases that issued_rowids.h lists. So reserve anew above all of them.
  if (connection_.history().reversals() != reversals_ && last_) {
    blockSize_ = 1;
    reserve(table, purpose);
  }
  if (given_ == last_) return std::nullopt;
  return ++given_;
}

int64_t RowIds::create(const TableSchema& table) {
  // The reservation matters once a row with such an id is stored, and that commit makes it durable too.
  constexpr Purpose kPurpose = Purpose::Provisional;
  std::optional<int64_t> id = next(table, kPurpose);
  if (!id) {
    reserve(table, kPurpose);
    id = next(table, kPurpose);
  }
  onCreated(id.value());
  return id.value();
}

void RowIds::reserve(const TableSchema& table, Purpose purpose) {
  constexpr int64_t kMaxBlockSize = 100;
  if (table.id < 0) blockSize_ = 1;  // SQL may insert rows without regard to the sequence
  std::optional<Connection::Change> change;
  if (sqlite3_get_autocommit(connection_.get()))
    change.emplace(connection_, purpose);
  else
    connection_.beforeSideWrite();
  const auto take = [&](std::string_view sql) {
    int64_t last = 0;
    Statement taking = connection_.prepare(sql, last_, blockSize_, table.name);
    while (taking.step()) last = taking.integer(0);
    return last;
  };
  // sqlite_sequence may not cover a table that another tool created, so the largest rowid counts too.
  const std::string used = fmt::format("max(?1, (SELECT coalesce(max({}), 0) FROM {}))", kRowId, table.sqlName);
  int64_t last =
      take(fmt::format("UPDATE sqlite_sequence SET seq = max(seq, {}) + ?2 WHERE name = ?3 RETURNING seq", used));
  if (!last)
    last = take(fmt::format("INSERT INTO sqlite_sequence (name, seq) VALUES (?3, {} + ?2) RETURNING seq", used));
  if (change) change->commit();
  reversals_ = connection_.history().reversals();
  last_ = last;
  given_ = last - blockSize_;
  blockSize_ = std::min(blockSize_ * 2, kMaxBlockSize);
}

std::u16string newGlobalId() {
  Guid id;
  check(CoCreateGuid(&id));
  return FormatGuidString(id);
}

}  // namespace vorn::storage

// Copies of the rows of a table, which are found by a key.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include <vorn/ref.h>
#include <vorn/tables.h>

#include "core/relationships/key_search.h"
#include "platform/answer.h"
#include "platform/component.h"

namespace vorn::joins {

// Holds only values, because a hundred thousand row objects take a hundred megabytes.
class CopiedRows {
 public:
  using Position = uint32_t;
  static constexpr Position kNone = UINT32_MAX;
  static constexpr size_t kMostBytes = 256 << 20;

  // Reads the values of these fields in all rows that match the filter, which may be changed, and, unless `wanted` is
  // null, have one of its keys. Rows without a key are left out, and unless `keepsAll`, so are all but the first row of
  // each key. Throws on a failure.
  CopiedRows(KeyField key, IQueryFilter& filter, std::vector<int32_t> fields, bool keepsAll,
             const KeySearch* wanted = nullptr, size_t mostBytes = kMostBytes);
  // False if reading stopped because the rows would take more than `mostBytes`. Then this object is of no use.
  bool areComplete() const noexcept { return size_ <= mostBytes_; }
  // False if this many rows with different keys take more than kMostBytes whatever they contain.
  static bool mayFit(int64_t rows, size_t fields) noexcept { return rows * bytesFor(fields) <= kMostBytes; }
  size_t byteCount() const noexcept { return size_; }
  int64_t keyCount() const noexcept { return std::ssize(byKey_); }

  ITable& table() const noexcept { return key_.table(); }
  // Returns the first row with the key that equals this value of the other table, or kNone.
  Position find(const VARIANT& value) const;
  // Returns the next row with the same key, or kNone.
  Position next(Position row) const noexcept { return next_[row]; }
  // Returns null if the field was not read.
  const VARIANT* valueAt(Position row, int32_t field) const noexcept {
    const int32_t slot = field >= 0 && field < std::ssize(slots_) ? slots_[field] : -1;
    return slot < 0 ? nullptr : &values_[row * fields_.size() + slot];
  }

 private:
  void add(IRow& row);

  // The containers and the allocations of a row without the contents of its values.
  static constexpr size_t bytesFor(size_t fields) noexcept { return 100 + 32 * fields; }

  struct List {
    Position first = kNone, last = kNone;
  };
  const KeyField key_;
  const std::vector<int32_t> fields_;
  const size_t mostBytes_;
  std::vector<int32_t> slots_;   // for each field of the table, the position of its value in a row, or -1
  std::vector<Variant> values_;  // row by row
  std::vector<Position> next_;
  std::unordered_map<RelationKey, List, RelationKey::Hash> byKey_;
  size_t size_ = 0;  // the approximate number of bytes of all that
};

// A read-only row with copied values.
class CopiedRow final : public Implements<CopiedRow, Also<IRow, IObject>, Also<IRowBuffer, IObject>, IObject> {
 public:
  static constexpr ClassInfo about{.name = u"CopiedRow"};

  CopiedRow(std::shared_ptr<const CopiedRows> rows, CopiedRows::Position position) noexcept
      : rows_(std::move(rows)), position_(position) {}
  // Replaces the values by those of another row.
  void moveTo(CopiedRows::Position position) noexcept { position_ = position; }

  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override { return rows_->table().get_Fields(fields); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return rows_->table().get_HasOID(has); }
  HRESULT get_OID(int64_t* oid) noexcept override;
  HRESULT get_Table(ITable** table) noexcept override { return answer(table, &rows_->table()); }
  HRESULT get_Class(IObjectClass** objectClass) noexcept override {
    return produce<IObject>(objectClass, [&] { return query<IObjectClass>(&rows_->table()); });
  }
  HRESULT put_Value(int32_t, const VARIANT*) noexcept override { return refuse<IRowBuffer>(E_NOTIMPL); }
  HRESULT Store() noexcept override { return refuse<IRow>(E_NOTIMPL); }
  HRESULT Delete() noexcept override { return refuse<IRow>(E_NOTIMPL); }

 private:
  const std::shared_ptr<const CopiedRows> rows_;
  CopiedRows::Position position_;
};

}  // namespace vorn::joins

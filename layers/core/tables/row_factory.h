// How a table, stored or not, comes by its row objects.
#pragma once

#include <span>
#include <utility>

#include <vorn/ref.h>
#include <vorn/streams.h>
#include <vorn/tables.h>

namespace vorn {

// A row's values until the row has them. New ones are empty, and none counts as written.
class RowSlots {
 public:
  explicit RowSlots(size_t count);
  RowSlots(RowSlots&& other) noexcept : data_(std::exchange(other.data_, nullptr)), count_(other.count_) {}
  ~RowSlots();
  std::span<RowValueSlot> get() const noexcept { return {data_, count_}; }
  std::span<RowValueSlot> handOver() noexcept { return {std::exchange(data_, nullptr), count_}; }

 private:
  RowValueSlot* data_;
  size_t count_;
};

// What a table's rows are. An index is -1 where there is no such field.
struct RowLayout {
  Guid rowClass;
  Ref<IFields> fields;  // their map tells the slot of each
  int32_t oidField = -1;
  int32_t shapeField = -1;
};

// Whoever holds this holds the table. Raises Failure.
class RowFactory {
 public:
  RowFactory(ITable& table, RowLayout layout);
  const Ref<IFields>& fields() const noexcept { return layout_.fields; }

  Ref<IRow> make(RowSlots slots);
  // For a row that is used again: its own slots hold another record now.
  void setUp(IRowSetup& row, std::span<RowValueSlot> slots);

 private:
  ITable& table_;
  const RowLayout layout_;
  Ref<IByteBufferStream> carrier_;  // hands the slots over
};

namespace FdaCoreUtil {
// With a place for every field, and no value in any.
HRESULT CreateRowBuffer(ITable& table, const RowLayout& layout, IRowBuffer** buffer) noexcept;
}  // namespace FdaCoreUtil

}  // namespace vorn

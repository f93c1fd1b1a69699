// Creates the row objects of a table, whether it is stored or in memory.
#pragma once

#include <span>
#include <utility>

#include <vorn/ref.h>
#include <vorn/streams.h>
#include <vorn/tables.h>

namespace vorn {

// Owns a row's value slots until they are handed over to the row. New slots are empty and not marked as written.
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

// Finds the value slots of rows, which belong to the rows.
class SlotAccess {
 public:
  std::span<RowValueSlot> of(IRowSetup& row);

 private:
  Ref<IByteBufferStream> carrier_;  // created on first use
};
// The same for rows that are often the same object, as those of a recycling cursor. Keeps the last row alive.
class RecycledSlotAccess {
 public:
  // Throws E_NOINTERFACE for a row that does not expose its slots.
  std::span<RowValueSlot> of(IRow& row);
  void forget() noexcept { row_ = nullptr; }

 private:
  SlotAccess access_;
  Ref<IRow> row_;
  std::span<RowValueSlot> slots_;
};

// Describes the rows of a table. An index is -1 if there is no such field.
struct RowLayout {
  Guid rowClass;
  Ref<IFields> fields;  // their field map gives each field's slot
  int32_t oidField = -1;
  int32_t shapeField = -1;
};

// The table must outlive the factory. Methods throw on a failure.
class RowFactory {
 public:
  RowFactory(ITable& table, RowLayout layout);
  const Ref<IFields>& fields() const noexcept { return layout_.fields; }

  Ref<IRow> make(RowSlots slots);
  // Sets up a recycled row again, after its slots were filled with another record.
  void setUp(IRowSetup& row, std::span<RowValueSlot> slots);

 private:
  ITable& table_;
  const RowLayout layout_;
  Ref<IByteBufferStream> carrier_;  // passes the slots to IRowSetup::Setup
};

}  // namespace vorn

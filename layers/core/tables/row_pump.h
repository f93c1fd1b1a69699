// Inserts many rows into a table or through an insert cursor. Values are copied as FieldPlan describes.
//
//   LoadMode loading(table);
//   RowPump pump(*sourceFields, *table, RowPump::Ids::Keep);
//   pump.pushAll(*sourceCursor);  // or push(row) for each row
//   pump.flush();
//   loading.finish();
//
// Everything here throws on a failure. The rows inserted until then stay, so use an AtomicChange or drop the table.
#pragma once

#include <vorn/bulk_load.h>
#include <vorn/tables.h>

#include "core/tables/row_copy.h"

namespace vorn {

class RowPump {
 public:
  // Which ObjectIDs the rows get. GlobalIDs are always kept. A row with an id that is to be kept fails if the cursor
  // lacks ICursorImpl, and would replace it.
  enum class Ids {
    // The table gives its next id to a row that has none (-1 or null), and to each further row with the id 0, because
    // sources without ids may give 0 to all rows. Any other row whose id is taken, as in a one-to-many join, gets one
    // from kFirstSubstituteId upwards, so that it does not take the id of a later row.
    Keep,
    KeepIfFirstRowHasOne,  // otherwise New
    New,
  };
  // Far above the usual ids, and with room for a billion more within 32 bits.
  static constexpr int64_t kFirstSubstituteId = 1'000'000'001;

  // Matches the fields by name, and opens a buffered insert cursor of the table.
  RowPump(IFields& source, ITable& target, Ids ids);
  // Matches the fields by name, and inserts through the caller's cursor. `buffer` is a row buffer for that cursor.
  RowPump(IFields& source, ICursor& insert, IRowBuffer& buffer, Ids ids);
  // The same with a given map from the source's fields to the buffer's.
  RowPump(const FieldMap& map, ICursor& insert, IRowBuffer& buffer, Ids ids);
  RowPump(const RowPump&) = delete;
  RowPump& operator=(const RowPump&) = delete;

  // Each returns the result of insert.
  int64_t push(IRowBuffer& row) {
    fill(row);
    return insert();
  }
  int64_t push(std::span<const Variant> values) {  // one value for each source field
    filled_.fill(values);
    return insert();
  }
  // Pushes the cursor's remaining rows. The cursor may recycle.
  void pushAll(ICursor& rows);

  // The two steps of push, for callers that set further values in between.
  void fill(IRowBuffer& row) { filled_.fill(row); }
  void fill(std::span<const Variant> values) { filled_.fill(values); }
  IRowBuffer& buffer() const { return *buffer_; }
  // Returns the ObjectID of the new row, or -1 if it has none or the cursor does not report it.
  int64_t insert();

  // Call this after the last row: releasing a cursor flushes too, but cannot report a failure.
  void flush();

 private:
  int64_t bufferedId() const;
  int64_t insertWithNewId();
  int64_t insertWithSubstituteId();
  void requireNoGlobalId() const;
  bool insertWithId(int64_t id);

  const Ref<ICursor> cursor_;
  const Ref<ICursorImpl> keeping_;  // null if the cursor cannot keep ids
  const Ref<IRowBuffer> buffer_;
  const Ref<IRow> bufferAsRow_;
  const int32_t globalIdField_;  // of the buffer; -1 if there is none
  FieldPlan plan_;
  PlannedRow filled_;
  Ids ids_;
  // After the first duplicate id, the pump remembers the latest run of consecutive ids that it inserted or, after a
  // second row with the id 0, that id. These are known to be taken, which saves an insert that would fail.
  bool sawDuplicate_ = false;
  int64_t firstTaken_ = 1, lastTaken_ = 0;
  int64_t nextSubstitute_ = kFirstSubstituteId;
};

// Keeps a table in load mode for a scope. Does nothing if the table has no load mode, or is in it already.
class LoadMode {
 public:
  explicit LoadMode(IUnknown* table);
  // Turns load mode off after a failure, and keeps the error information that describes the failure.
  ~LoadMode();
  LoadMode(const LoadMode&) = delete;
  LoadMode& operator=(const LoadMode&) = delete;

  // Turns load mode off, which commits the rows.
  void finish();

 private:
  Ref<ITableLoadMode> table_;
};

}  // namespace vorn

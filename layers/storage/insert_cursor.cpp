/*
 * Inserts the rows of client buffers into one table, either directly or as waiting writes that the
 * connection carries out later. For waiting writes, waiting_ keeps the number that the connection
 * gave them, and the cursor uses it to ask afterwards whether they were lost. Such a loss is
 * reported by a later insert or by Flush, not by the insert that caused it.
 */
#include "storage/insert_cursor.h"

#include <utility>

#include "framework/text.h"

namespace vorn::storage {
namespace {

int64_t idOf(const VARIANT& value) noexcept { return value.vt == VT_I4 ? value.lVal : value.vt == VT_I8 ? value.llVal : 0; }

}  // namespace

InsertCursor::InsertCursor(Table& table, bool buffered, bool keepsIds)
    : table_(&table),
      schema_(table.schema()),
      isBuffering_(buffered),
      keepsIds_(keepsIds),
      watch_(table.connection(), schema_, table.allFields()),
      values_(schema_),
      writer_(table.connection(), schema_) {
  watch_.note();
}

// Nobody is left who could be told of a failure.
void InsertCursor::FinalRelease() noexcept {
  if (waiting_) static_cast<void>(guard([&] { table_->connection().flush(); }));
}

HRESULT InsertCursor::NextRow(IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  return fail<ICursor>(error::CursorOperationNotSupported);
}

HRESULT InsertCursor::SetState(uint32_t state) noexcept {
  // The first state other than 0 is final. State 1 makes later inserts fail.
  if (state_) return S_FALSE;
  state_ = state;
  return S_OK;
}

void InsertCursor::requireNothingLost() {
  // The exchange forgets the number, so one loss is reported once.
  if (waiting_ && table_->connection().wasLost(std::exchange(waiting_, 0)))
    throw Failure(error::DatabaseError, u"Rows that this cursor inserted since the last flush could not be written.");
}

HRESULT InsertCursor::insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept {
  if (!buffer) return E_POINTER;
  if (state_ == 1) return fail<ICursor>(error::CursorInvalidated);
  return attempt<ICursor>([&]() -> HRESULT {
    Connection& connection = table_->connection();
    uint64_t waiting = 0;
    if (isBuffering_)
      waiting = connection.beforeWaitingWrite();
    else
      connection.beforeWrite();
    // A changed number means that the earlier rows belong to another write. Their fate must be
    // checked before waiting_ is overwritten below.
    if (waiting != waiting_) requireNothingLost();
    // Unbuffered rows are checked one by one, buffered ones only when a new number begins.
    if (!waiting || waiting != waiting_) watch_.require();
    waiting_ = waiting;

    values_.read(*buffer);
    const int64_t id = writer_.insert(values_, chooseId(keep), chooseGlobalId(keep));
    table_->onInserted(id);
    if (schema_->key >= 0) tellIds(*buffer, id);
    return oid && schema_->key >= 0 ? answer(oid, Variant::ofId(id)) : S_OK;
  });
}

HRESULT InsertCursor::Flush() noexcept {
  return attempt<ICursor>([&] {
    // The flush comes first, so that the check covers the rows it has just tried to write.
    const bool flushed = table_->connection().flush();
    requireNothingLost();
    return flushed ? S_OK : S_FALSE;
  });
}

}  // namespace vorn::storage

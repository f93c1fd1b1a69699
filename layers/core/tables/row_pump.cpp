/*
 * Moves rows through one shared row buffer into an insert cursor and decides which ObjectID each
 * row ends up with. A row first fills the buffer by way of the field plan, then insert reads the
 * id that the buffer now holds and either keeps it, replaces it with a substitute, or leaves the
 * choice to the table. What an insert learns, such as the settled id mode and the run of taken
 * ids, carries over to the next row. The load mode guard is independent of this and is meant to
 * enclose the whole load.
 */
#include "core/tables/row_pump.h"

#include <utility>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

Ref<ICursor> openBufferedInsert(ITable& table) {
  Ref<ICursor> cursor;
  check(table.Insert(VARIANT_TRUE, cursor.out()));
  return cursor;
}

}  // namespace

// The new cursor and buffer are temporaries here; cursor_ and buffer_ hold their own references by
// the time these end.
RowPump::RowPump(IFields& source, ITable& target, Ids ids)
    : RowPump(source, *openBufferedInsert(target), *ask(target, &ITable::CreateRowBuffer), ids) {}

RowPump::RowPump(IFields& source, ICursor& insert, IRowBuffer& buffer, Ids ids)
    : RowPump(mapFieldsByName(source, *ask(buffer, &IRowBuffer::get_Fields)), insert, buffer, ids) {}

RowPump::RowPump(const FieldMap& map, ICursor& insert, IRowBuffer& buffer, Ids ids)
    : cursor_(&insert),
      keeping_(query<ICursorImpl>(&insert)),
      buffer_(&buffer),
      bufferAsRow_(query<IRow>(&buffer)),
      globalIdField_(firstIndexOfType(*ask(buffer, &IRowBuffer::get_Fields), vornFieldTypeGlobalID)),
      plan_(*ask(buffer, &IRowBuffer::get_Fields), map),
      filled_(plan_, buffer, PlannedRow::Changes::Untracked),
      ids_(ids) {
  // A cursor writes the new ids into the buffer, where they must not be taken for those of the next row.
  plan_.unsetUnmappedIds(*ask(buffer, &IRowBuffer::get_Fields));
}

void RowPump::pushAll(ICursor& rows) {
  for (Ref<IRow> row; fetchRow(rows, row);) push(*row);
}

int64_t RowPump::bufferedId() const {
  int64_t id = -1;
  return bufferAsRow_ && succeeded(bufferAsRow_->get_OID(&id)) ? id : -1;
}

int64_t RowPump::insert() {
  const int64_t id = bufferedId();
  // The first row settles this mode for the whole load. If it has the id 0, a later row with the
  // id 7 gets a new id too.
  if (ids_ == Ids::KeepIfFirstRowHasOne) ids_ = id == -1 || id == 0 ? Ids::New : Ids::Keep;
  if (ids_ != Ids::New && !keeping_) {
    if (id != -1)
      throw Failure(E_NOINTERFACE, u"The insert cursor cannot keep ObjectIDs, because it lacks ICursorImpl.");
    ids_ = Ids::New;
  }
  if (ids_ == Ids::New || id == -1) return insertWithNewId();
  if (!insertWithId(id)) {
    if (id != 0) return insertWithSubstituteId();
    firstTaken_ = lastTaken_ = 0;  // all further rows may have this id
    return insertWithNewId();
  }
  if (sawDuplicate_) {
    // Extends the run or starts a new one. After 10 and 11 the run is 10 to 11; 12 makes it 10 to
    // 12, while 20 starts again at 20. The first test also keeps id - 1 from overflowing for the
    // lowest possible id.
    if (id <= lastTaken_ || id - 1 != lastTaken_) firstTaken_ = id;
    lastTaken_ = id;
  }
  return id;
}

int64_t RowPump::insertWithNewId() {
  Variant id;
  const HRESULT result = keeping_ ? keeping_->InsertRowWithGlobalID(buffer_.get(), id.out()) : E_NOTIMPL;
  const bool isMissing = result == E_NOTIMPL;
  // Plain InsertRow is the fallback, so a GlobalID in the buffer must be ruled out before it runs.
  if (isMissing) requireNoGlobalId();
  check(isMissing ? cursor_->InsertRow(buffer_.get(), id.out()) : result);
  return wholeNumberOf(id).value_or(-1);
}

void RowPump::requireNoGlobalId() const {
  if (globalIdField_ >= 0 && valueAt(*buffer_, globalIdField_).vt == VT_BSTR)
    throw Failure(E_NOINTERFACE,
                  u"The insert cursor cannot keep GlobalIDs without ICursorImpl::InsertRowWithGlobalID.");
}

int64_t RowPump::insertWithSubstituteId() {
  const auto ids = query<IRowBufferImpl>(buffer_);
  if (!ids) return insertWithNewId();
  int64_t id = nextSubstitute_;
  // Of three rows with the id 5, the first keeps it, and the others get 1'000'000'001 and
  // 1'000'000'002 if these are free.
  check(ids->PutOID64(id));
  if (!insertWithId(id)) {  // an earlier load has used these ids, so continue after the table's highest
    check(ids->PutOID64(-1));
    id = insertWithNewId();
  }
  if (id < INT64_MAX) nextSubstitute_ = id + 1;
  return id;
}

// Returns false if the table already has a row with this id.
bool RowPump::insertWithId(int64_t id) {
  // The initial range, 1 to 0, is empty, so nothing is skipped before a duplicate was seen.
  if (id >= firstTaken_ && id <= lastTaken_) return false;
  const HRESULT inserted = keeping_->InsertRowWithIDs(buffer_.get());
  if (succeeded(inserted)) return true;
  // Looks the id up to tell a duplicate from any other failure, instead of relying on the error
  // code. Callers come here only with an id other than -1, which implies that bufferAsRow_ is set.
  const auto findHolder = [&] {
    Ref<ITable> table;
    Ref<IRow> holder;
    RETURN_IF_FAILED(bufferAsRow_->get_Table(table.out()));
    return table->GetRow(id, holder.out());
  };
  if (!hasValue(keepingErrorInfo(findHolder))) throwCalleeFailure(inserted);
  // The duplicate is dealt with, so its error information must not be left behind for a later
  // failure.
  static_cast<void>(SetErrorInfo(0, nullptr));
  sawDuplicate_ = true;
  return false;
}

void RowPump::flush() { check(cursor_->Flush()); }

LoadMode::LoadMode(IUnknown* table) {
  const auto mode = query<ITableLoadMode>(table);
  if (!mode || ask(*mode, &ITableLoadMode::get_LoadMode)) return;
  check(mode->put_LoadMode(VARIANT_TRUE));
  // Set only once the switch has succeeded, so a table that was in load mode before is left in it.
  table_ = mode;
}

LoadMode::~LoadMode() {
  if (table_) static_cast<void>(keepingErrorInfo([&] { return table_->put_LoadMode(VARIANT_FALSE); }));
}

void LoadMode::finish() {
  // Clearing table_ first keeps the destructor from switching load mode off a second time, even if
  // this call fails.
  if (const auto table = std::exchange(table_, nullptr)) check(table->put_LoadMode(VARIANT_FALSE));
}

}  // namespace vorn

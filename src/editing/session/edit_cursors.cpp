#include "editing/session/edit_cursors.h"

#include <utility>

#include <vorn/errors.h>

#include "core/errors.h"
#include "core/workspace/atomic_change.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr size_t kIdsInBatch = 200;

// The table invalidates its registered cursors when its schema changes.
void registerCursor(IStoredClassImpl& rows, ICursorImpl& cursor) {
  check(rows.AddOpenCursor(&cursor));
  if (const HRESULT notified = rows.NotifyUpdateCursor(); failed(notified)) {
    static_cast<void>(rows.RemoveOpenCursor(&cursor));
    throwCalleeFailure(notified);
  }
}

}  // namespace

// --- Searching -----------------------------------------------------------------------------------

EditSearchCursor::EditSearchCursor(SharedEdits edits, IQueryFilter* filter, bool recycling, int32_t which)
    : edits_(std::move(edits)),
      table_(&edits_->table().table),
      recycles_(recycling),
      search_(*edits_, filter, which),
      openedAt_(edits_->delta().writes()) {
  offerFeaturesOf(table_.get());
  if (search_.stored) {
    if (!recycling) check(search_.stored->put_SubFields(BString(u"*")));
    stored_ = edits_->table().search(search_.stored.get(), recycling);
  } else if (search_.records) {
    records_ = edits_->delta().search(search_.records.get());
  }
}

Ref<IRow> EditSearchCursor::nextOfBoth() {
  if (stored_) {
    if (Ref<IRow> row = nextStored()) return row;
    stored_ = nullptr;
    if (search_.records) records_ = edits_->delta().search(search_.records.get());
  }
  if (Ref<IRow> row = records_ ? nextRecord() : nullptr) return row;
  records_ = nullptr;
  return nullptr;
}

// A row that was edited since the cursor was opened has its new values, as in a search of a stored table.
Ref<IRow> EditSearchCursor::nextStored() {
  for (Ref<IRow> row; fetched(stored_->NextRow(row.out()));) {
    const bool mayBeEdited = edits_->delta().writes() != openedAt_;
    int64_t id = 0;
    if (!(mayBeEdited || search_.skipped.count()) || failed(keepingErrorInfo([&] { return row->get_OID(&id); })))
      return row;  // a DISTINCT search returns no ObjectIDs
    if (search_.skipped.contains(id)) continue;
    const Ref<IRow> record = mayBeEdited && edits_->delta().open() ? edits_->delta().find(id) : nullptr;
    if (!record) return row;
    if (!edits_->delta().recordOf(*record).isDeleted.value.iVal) return rowOf(*record);
  }
  return nullptr;
}

Ref<IRow> EditSearchCursor::nextRecord() {
  for (Ref<IRow> record; fetched(records_->NextRow(record.out()));) {
    const bool wasFound = search_.recorded && !search_.recorded->contains(ask(*record, &IRow::get_OID));
    if (!wasFound && !edits_->delta().recordOf(*record).isDeleted.value.iVal) return rowOf(*record);
  }
  return nullptr;
}

Ref<IRow> EditSearchCursor::rowOf(IRow& record) {
  if (!rows_) rows_.emplace(edits_->table(), recycles_);
  if (Ref<IRow> pooled = rows_->findPooled(ask(record, &IRow::get_OID))) return pooled;
  return rows_->take(edits_->delta().recordOf(record).values);
}

Ref<IRow> EditSearchCursor::nextRow() {
  if (isInvalidated()) throw Failure(error::CursorInvalidated);
  for (; search_.offset > 0; --search_.offset)
    if (!nextOfBoth()) search_.limit = search_.offset = 0;
  if (search_.limit == 0) return nullptr;
  if (search_.limit > 0) --search_.limit;
  return nextOfBoth();
}

// --- Updating ------------------------------------------------------------------------------------

EditUpdateCursor::EditUpdateCursor(SharedEdits edits, IQueryFilter* filter, bool recycling)
    : edits_(std::move(edits)),
      table_(&edits_->table().table),
      notices_(*table_, edits_->table().shapeField),
      rows_(edits_->table(), recycling) {
  offerFeaturesOf(table_.get());
  const auto access = query<IRowAccessControl>(table_);
  if (access && ask(*access, &IRowAccessControl::get_Applies)) access_ = access;

  DeltaTable& delta = edits_->delta();
  delta.openOrCreate();
  const SessionSearch untouched(*edits_, filter, vornEditSearchUntouched);
  if (untouched.stored) {
    check(untouched.stored->put_SubFields(BString(u"*")));
    edits_->copyStoredRows(untouched.stored.get(), untouched.skipped);
  }
  records_ = delta.search(delta.filterFor(filter, kIsShownRecord).get());
  registerCursor(edits_->table().rows, *this);
}

void EditUpdateCursor::close() noexcept {
  notices_.end();
  static_cast<void>(edits_->table().rows.RemoveOpenCursor(this));
}

HRESULT EditUpdateCursor::StartListener() noexcept {
  return attempt<ICursorImpl>([&] { notices_.start(); });
}
HRESULT EditUpdateCursor::SetState(uint32_t state) noexcept {
  const HRESULT result = CursorState::Body<EditUpdateCursor>::SetState(state);
  if (result == S_OK) close();
  return result;
}

Ref<IRow> EditUpdateCursor::nextRow() {
  if (isInvalidated()) throw Failure(error::CursorInvalidated);
  current_ = nullptr;
  if (!records_ || !fetched(records_->NextRow(record_.out()))) {
    records_ = nullptr;
    return nullptr;
  }
  current_ = rows_.findPooled(ask(*record_, &IRow::get_OID));
  if (!current_) current_ = rows_.copy(edits_->delta().recordOf(*record_).values);
  return current_;
}

void EditUpdateCursor::requireCurrent() const {
  if (isInvalidated()) throw Failure(error::CursorInvalidated);
  if (!current_) throw Failure(E_FAIL, u"The cursor has no current row.");
}

// Asks about the recorded values, because the client may have changed those of the current row.
void EditUpdateCursor::requireAccess(HRESULT (IRowAccessControl::*may)(IRowBuffer*, VARIANT_BOOL*) noexcept,
                                     const char16_t* refusal) {
  if (!access_) return;
  SessionRows recorded(edits_->table(), true);
  VARIANT_BOOL allowed = VARIANT_FALSE;
  check((access_.get()->*may)(recorded.copy(edits_->delta().recordOf(*record_).values).get(), &allowed));
  if (!allowed) throw Failure(error::NoPermission, refusal);
}

// A listener that fails after the write undoes it.
template <class Write>
void EditUpdateCursor::writeAndNotify(Write&& write) {
  std::optional<AtomicChange> change;
  if (notices_.canFail()) change.emplace(edits_->delta().workspace());
  write(ask(*record_, &IRow::get_OID));
  if (change) change->commit();
}

HRESULT EditUpdateCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ICursor>([&] {
    requireCurrent();
    if (!sameObject(row, current_.get())) throw Failure(E_FAIL, u"The row is not the cursor's current row.");
    requirePrivilege(edits_->table().canUpdate);
    requireAccess(&IRowAccessControl::CanUpdate, u"Ownership based access control settings do not allow update.");
    edits_->requireShapeAccess(*row);
    writeAndNotify([&](int64_t id) {
      notices_.onUpdating(*row);
      edits_->update(*record_, *row);
      notices_.onUpdated(*row, id);
    });
    if (const auto status = query<IRowStatusImpl>(row)) check(status->ResetFieldChangeStates());
    if (const auto own = query<IRowImpl>(row)) check(own->OnStored());
  });
}

HRESULT EditUpdateCursor::DeleteRow() noexcept {
  return attempt<ICursor>([&] {
    requireCurrent();
    requirePrivilege(edits_->table().canDelete);
    requireAccess(&IRowAccessControl::CanDelete, u"Ownership based access control settings do not allow delete.");
    writeAndNotify([&](int64_t id) {
      edits_->remove(*record_);
      notices_.onDeleted(*current_, id);
    });
    if (const auto own = query<IRowImpl>(std::exchange(current_, nullptr))) check(own->MarkDeleted());
  });
}

// --- Inserting -----------------------------------------------------------------------------------

EditInsertCursor::EditInsertCursor(SharedEdits edits, bool buffered)
    : edits_(std::move(edits)),
      table_(&edits_->table().table),
      isBuffered_(buffered),
      notices_(*table_, edits_->table().shapeField) {
  offerFeaturesOf(table_.get());
  edits_->delta().openOrCreate();
  check(edits_->table().rows.CreateInsertCursor(VARIANT_FALSE, stored_.out()));
  registerCursor(edits_->table().rows, *this);
}

void EditInsertCursor::close() noexcept {
  notices_.end();
  static_cast<void>(edits_->table().rows.RemoveOpenCursor(this));
}

HRESULT EditInsertCursor::StartListener() noexcept {
  return attempt<ICursorImpl>([&] { notices_.start(); });
}
HRESULT EditInsertCursor::SetState(uint32_t state) noexcept {
  const HRESULT result = CursorState::Body<EditInsertCursor>::SetState(state);
  if (result == S_OK) close();
  return result;
}

HRESULT EditInsertCursor::insert(IRowBuffer* buffer, VARIANT* oid, bool keepsGlobalId) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ICursor>([&] {
    if (isInvalidated()) throw Failure(error::CursorInvalidated);
    Variant id;
    AtomicChange change(edits_->table().workspace);
    notices_.onInserting(*buffer);
    const int64_t inserted = edits_->storeRow(*buffer, id, stored_.get(), keepsGlobalId, nullptr);
    notices_.onInserted(*buffer, inserted);
    if (notices_.wantsIds() && !isBuffered_) notices_.onBatchInserted(*buffer);
    change.commit();
    if (oid) *oid = id.detach();
    if (!notices_.wantsIds() || !isBuffered_) return;
    waitingIds_.push_back(inserted);
    if (waitingIds_.size() >= kIdsInBatch) flush();
  });
}

void EditInsertCursor::flush() {
  if (!waitingIds_.empty()) notices_.onBatchInserted(waitingIds_);
  waitingIds_.clear();
  notices_.onFlushed();
}

HRESULT EditInsertCursor::Flush() noexcept {
  return attempt<ICursor>([&] {
    if (isInvalidated()) throw Failure(error::CursorInvalidated);
    if (!isBuffered_) return S_FALSE;
    flush();
    return S_OK;
  });
}

}  // namespace vorn

/*
 * Three cursors read, change and add rows of a table whose edits are still pending. The search
 * cursor merges two sources, the stored rows and the records; the update cursor first makes
 * records of the rows that it will visit and then walks through the records; the insert cursor
 * stores a row and its record together. They share one PendingEdits, whose version tells them that
 * a row they hold may be outdated and whose generation ends them. Writes pass their checks first
 * and then run between the notices to listeners.
 */
#include "editing/session/edit_cursors.h"

#include <utility>

#include <vorn/errors.h>
#include <vorn/spatial_reference.h>
#include <vorn/time_values.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "core/workspace/transacted_change.h"
#include "platform/answer.h"
#include "platform/or_throw.h"

namespace vorn {
namespace {

constexpr size_t kIdsInBatch = 200;

// The table invalidates its registered cursors when its schema changes.
void registerCursor(IStoredClassImpl& rows, ICursorImpl& cursor) {
  check(rows.AddOpenCursor(&cursor));
  // The constructors call this last. If it throws, the cursor is never completed and close does
  // not run, so the registration has to be taken back here.
  if (const HRESULT notified = rows.NotifyUpdateCursor(); failed(notified)) {
    static_cast<void>(rows.RemoveOpenCursor(&cursor));
    throwCalleeFailure(notified);
  }
}

}  // namespace

// --- Searching -----------------------------------------------------------------------------------

EditSearchCursor::EditSearchCursor(SharedEdits edits, IQueryFilter* filter, bool recycling, int32_t which)
    : edits_(std::move(edits)), table_(&edits_->table().table), recycles_(recycling), search_(*edits_, filter, which) {
  offerFeaturesOf(table_.get());
  if (search_.recordFilter) {
    // Taken before either search is opened, so that a later change shows up as a difference.
    // Without records no row ever waits for another, and no state is needed.
    latestState_ = state();
    recorded_.rows = edits_->delta().search(search_.recordFilter.get());
  }
  if (!search_.storedFilter) return;
  if (!recycling && search_.distinctFields.empty()) check(search_.storedFilter->put_SubFields(BString(u"*")));
  stored_.rows = edits_->table().search(search_.storedFilter.get(), recycling);
}

EditSearchCursor::State EditSearchCursor::state() const {
  const auto counter = query<ITableWriteCounts>(table_);
  return {edits_->version(), edits_->delta().rollbacks(),
          counter ? ask(*counter, &ITableWriteCounts::get_WriteCounts) : TableWriteCounts()};
}

// Makes sure that the next row of the source has been read. Returns false if there is none.
bool EditSearchCursor::readAhead(Source& source) {
  while (source.rows && !source.next) {
    if (!fetchRow(*source.rows, source.next))
      source.rows = nullptr;
    else if (isLeftOut(source))
      source.next = nullptr;
  }
  return source.next != nullptr;
}

// A record that was made since the cursor was opened belongs to a row that stored_ returns, or to a new one.
bool EditSearchCursor::isLeftOut(const Source& source) {
  // The count is tested first because the stored rows of a DISTINCT search have no ObjectID to ask
  // for.
  const auto isAmong = [&](const IdSet& ids) { return ids.count() && ids.contains(ask(*source.next, &IRow::get_OID)); };
  if (&source == &stored_) return isAmong(*search_.skippedIds);
  return edits_->delta().isDeleted(*source.next) || !isAmong(*search_.recordedIds);
}

// Returns null at the end.
EditSearchCursor::Source* EditSearchCursor::nextSource() {
  // Without an order, the records are not read until the stored rows are used up. With one, stored
  // rows 3 and 8 and a record 5 come out as 3, 5, 8: the 5 waits while 3 is returned, then the 8
  // waits, and each waiting row is marked with a state.
  const bool hasStored = readAhead(stored_);
  if (hasStored && search_.order.empty()) return &stored_;
  if (!readAhead(recorded_)) return hasStored ? &stored_ : nullptr;
  if (!hasStored) return &recorded_;
  const bool isRecordNext = search_.comesFirst(*recorded_.next, *stored_.next);
  Source& other = isRecordNext ? stored_ : recorded_;
  // latestState_ may be older than the reading of this row but not newer, so a change in between
  // can cause a needless second read but does not go unnoticed. A row that keeps waiting keeps its
  // first mark.
  if (!other.readAt) other.readAt = latestState_;
  return isRecordNext ? &recorded_ : &stored_;
}

// Returns the next row of the source with the values that it has now, or null if it was deleted.
Ref<IRow> EditSearchCursor::take(Source& source) {
  Ref<IRow> row = std::exchange(source.next, nullptr);
  const auto readAt = std::exchange(source.readAt, std::nullopt);
  // state() runs only for a row that had to wait; one that was read just now counts as current.
  const bool isRecord = &source == &recorded_, isCurrent = !readAt || readAt == (latestState_ = state());
  if (isCurrent && isRecord) return rowOf(*row);
  if (!isRecord && !search_.distinctFields.empty()) return row;  // it has no id
  // A stored row may have got a record after the cursor was opened. isLeftOut drops that record
  // from the other source, so its values must be fetched here.
  const bool mayHaveRecord = edits_->version() != openedAt_ && edits_->delta().isLocked();
  if (isCurrent && !mayHaveRecord) return row;
  const int64_t id = ask(*row, &IRow::get_OID);
  const bool hasRecord = edits_->delta().open() && edits_->findRecord(id);
  if (isCurrent && !hasRecord) return row;

  // Reads the row again by its id, from its record if there is one. If the record is gone, the
  // stored row takes its place. The output settings of the search are repeated so that shapes and
  // times match those of the other rows.
  const Ref<IQueryFilter> filter = filterForRow(id);
  // Any name will do.
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), outputReferenceOf(*search_.filter).get()));
  if (const auto timed = query<IQueryFilter3>(search_.filter))
    check(queryOrThrow<IQueryFilter3>(filter)->putref_OutputTimeOffset(
        ask(*timed, &IQueryFilter3::get_OutputTimeOffset).get()));
  const Ref<ICursor> rows =
      hasRecord ? edits_->delta().search(filter.get()) : edits_->table().search(filter.get(), recycles_);
  if (!fetchRow(*rows, row) || (hasRecord && edits_->delta().isDeleted(*row))) return nullptr;
  return hasRecord ? rowOf(*row) : row;
}

// Throws if the search has missed rows whose records were removed unnoticed: by the abort of a transaction, or by
// another session, whose edits these were.
void EditSearchCursor::requireRecords() {
  IdSet missed = *search_.recordedIds;
  if (!missed.count()) return;
  // If the delta table is gone, every recorded id counts as missed. Ids that the stored table
  // lacks do no harm, as there is no row to miss.
  if (edits_->delta().open()) missed = missed.combined(vornSetDifference, *edits_->recorded());
  if (missed.count() && edits_->table().count(newFilter({}, {}, fidSetOf(missed).get()).get()))
    throw Failure(error::CursorInvalidated);
}

Ref<IRow> EditSearchCursor::rowOf(IRow& record) {
  if (!rows_) rows_.emplace(edits_->table(), recycles_);
  return rows_->take(edits_->delta().recordOf(record).values);
}

// Whether a DISTINCT search has already returned such a row.
bool EditSearchCursor::isRepeated(IRow& row) {
  // The DISTINCT of one search cannot see the rows of the other, so the values of both are
  // compared here.
  if (!search_.joinsDistinctRows()) return false;
  std::vector<SqlValue> values;
  for (const int32_t field : search_.distinctFields) values.push_back(sqlValueOf(valueAt(row, field)));
  return !returned_.insert(std::move(values)).second;
}

Ref<IRow> EditSearchCursor::nextRow() {
  // A negative limit means no limit: only a positive one is counted down, and 0 ends the loop.
  // With offset 2 and limit 3, the first two places are passed over and the next three are used
  // up.
  while (search_.limit != 0 && !isAtEnd_) {
    if (isInvalidated() || generation_ != edits_->generation()) throw Failure(error::CursorInvalidated);
    Source* const source = nextSource();
    // isAtEnd_ is set afterwards, so if this throws, the next call checks again instead of
    // reporting the end.
    if (!source) requireRecords();
    isAtEnd_ = !source;
    Ref<IRow> row = source ? take(*source) : nullptr;
    // A repeated row takes no place on the page, unlike a deleted one.
    if (row && isRepeated(*row)) continue;
    // A deleted row keeps its place on the page: the search may not have read the rows behind it.
    if (search_.offset > 0) {
      --search_.offset;
      continue;
    }
    if (search_.limit > 0) --search_.limit;
    if (row) return row;
  }
  return nullptr;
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

  edits_->startEditing();
  // This must come before the search below, which finds only rows that have a record.
  makeRecords(filter);
  const Ref<IQueryFilter> shown = edits_->delta().filterFor(filter, kIsShownRecord);
  if (const Ref<IFIDSet> wanted = selections::idSetOfFilter(*shown))
    check(
        queryOrThrow<IQueryFilterFIDSet>(shown)->putref_FIDSet(fidSetOf(idsAmong(*edits_->recorded(), *wanted)).get()));
  records_ = edits_->delta().search(shown.get());
  registerCursor(edits_->table().rows, *this);
}

// Makes records of the rows that have none.
void EditUpdateCursor::makeRecords(IQueryFilter* filter) {
  const SessionSearch untouched(*edits_, filter, vornEditSearchUntouched);
  if (!untouched.storedFilter) return;
  check(untouched.storedFilter->put_SubFields(BString(u"*")));
  // The records hold the values as they are stored.
  check(untouched.storedFilter->putref_OutputSpatialReference(nullptr, nullptr));
  if (const auto timed = query<IQueryFilter3>(untouched.storedFilter)) check(timed->putref_OutputTimeOffset(nullptr));
  edits_->copyStoredRows(untouched.storedFilter.get(), *untouched.skippedIds);
}

// May run twice, from SetState and again from FinalRelease, so it has to bear a second call.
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

void EditUpdateCursor::requireValid() const {
  if (isInvalidated() || !edits_->isCurrent(generation_)) throw Failure(error::CursorInvalidated);
}

Ref<IRow> EditUpdateCursor::nextRow() {
  requireValid();
  // Cleared first, so that at the end or after a failure UpdateRow and DeleteRow find no current
  // row.
  current_ = nullptr;
  if (!edits_->delta().fetchShown(*records_, record_)) return nullptr;
  readAt_ = edits_->version();
  return current_ = rows_.copy(edits_->delta().recordOf(*record_).values);
}

// Also reads the record again if it may have changed since NextRow.
void EditUpdateCursor::requireCurrent() {
  requireValid();
  if (!current_) throw Failure(E_FAIL, u"The cursor has no current row.");
  if (readAt_ == edits_->version()) return;
  DeltaTable& delta = edits_->delta();
  record_ = edits_->findOrMakeRecord(ask(*record_, &IRow::get_OID));
  if (!record_ || delta.isDeleted(*record_)) throw Failure(error::RowNotFound);
  readAt_ = edits_->version();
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
  std::optional<TransactedChange> change;
  // If write throws, commit is not reached and the change is destroyed uncommitted.
  if (notices_.canFail()) change.emplace(edits_->delta().workspace());
  write(ask(*record_, &IRow::get_OID));
  if (change) change->commit();
}

HRESULT EditUpdateCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ICursor>([&] {
    requireCurrent();
    if (row != current_.get() && !sameObject(row, current_.get()))
      throw Failure(E_FAIL, u"The row is not the cursor's current row.");
    requirePrivilege(edits_->table().canUpdate);
    requireAccess(&IRowAccessControl::CanUpdate, u"Ownership based access control settings do not allow update.");
    edits_->requireShapeAccess(*row);
    writeAndNotify([&](int64_t id) {
      notices_.onUpdating(*row);
      edits_->update(*record_, *row);
      notices_.onUpdated(*row, id);
    });
    // Only now is the write settled. After a failure the row keeps its marks of changed fields.
    if (const auto status = query<IRowStatusImpl>(row)) static_cast<void>(status->ResetFieldChangeStates());
    if (const auto own = query<IRowImpl>(row)) static_cast<void>(own->OnStored());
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
    // The notice above still needs current_. Clearing it here makes a second DeleteRow fail in
    // requireCurrent.
    if (const auto own = query<IRowImpl>(std::exchange(current_, nullptr))) static_cast<void>(own->MarkDeleted());
  });
}

// --- Inserting -----------------------------------------------------------------------------------

EditInsertCursor::EditInsertCursor(SharedEdits edits, bool buffered)
    : edits_(std::move(edits)),
      table_(&edits_->table().table),
      isBuffered_(buffered),
      notices_(*table_, edits_->table().shapeField) {
  offerFeaturesOf(table_.get());
  edits_->startEditing();
  // Created the same way for buffered cursors: isBuffered_ delays only the notices about batches.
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

void EditInsertCursor::requireValid() const {
  if (isInvalidated() || !edits_->isCurrent(generation_)) throw Failure(error::CursorInvalidated);
}

HRESULT EditInsertCursor::insert(IRowBuffer* buffer, VARIANT* oid, bool keepsGlobalId) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ICursor>([&] {
    requireValid();
    Variant id;
    // The row and its record must appear together. The transaction starts before the first notice,
    // so a failure in any step, listeners included, leaves neither.
    TransactedChange change(edits_->table().workspace);
    notices_.onInserting(*buffer);
    const int64_t inserted = edits_->storeRow(*buffer, id, stored_.get(), keepsGlobalId, nullptr);
    notices_.onInserted(*buffer, inserted);
    if (notices_.wantsIds()) isBuffered_ ? notifyLater(inserted) : notices_.onBatchInserted(*buffer);
    change.commit();
    if (oid) *oid = id.detach();
  });
}

// The first 199 ids only wait, and the 200th sends them all. If the listeners refuse them, insert
// does not commit the 200th row, so its id is taken out; the other 199 belong to committed rows
// and are sent again with the next insert.
void EditInsertCursor::notifyLater(int64_t id) {
  waitingIds_.push_back(id);
  if (waitingIds_.size() < kIdsInBatch) return;
  try {
    flush();
  } catch (...) {
    std::erase(waitingIds_, id);  // the row is rolled back
    throw;
  }
}

void EditInsertCursor::flush() {
  // The ids are cleared only after the listeners have accepted them, so a failure keeps them for
  // the next try.
  if (!waitingIds_.empty()) notices_.onBatchInserted(waitingIds_);
  waitingIds_.clear();
  notices_.onFlushed();
}

HRESULT EditInsertCursor::Flush() noexcept {
  return attempt<ICursor>([&] {
    requireValid();
    if (!isBuffered_) return S_FALSE;
    flush();
    return S_OK;
  });
}

}  // namespace vorn

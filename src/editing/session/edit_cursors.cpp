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
#include "framework/text/utf8.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr size_t kIdsInBatch = 200, kMostAhead = 1000;

// The table invalidates its registered cursors when its schema changes.
void registerCursor(IStoredClassImpl& rows, ICursorImpl& cursor) {
  check(rows.AddOpenCursor(&cursor));
  if (const HRESULT notified = rows.NotifyUpdateCursor(); failed(notified)) {
    static_cast<void>(rows.RemoveOpenCursor(&cursor));
    throwCalleeFailure(notified);
  }
}

// Appends a string that only an equal value of the same field has.
void appendKey(std::string& key, const VARIANT& value) {
  const auto append = [&](const auto& number) { key.append(reinterpret_cast<const char*>(&number), sizeof number); };
  append(value.vt);
  if (const auto number = wholeNumberOf(value)) return append(*number);
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return;
    case VT_R4:
      return append(value.fltVal);
    case VT_R8:
    case VT_DATE:
      return append(value.dblVal);
    case VT_BSTR:
      append(SysStringLen(value.bstrVal));
      key += toUtf8(view(value.bstrVal));
      return;
    default:
      throw Failure(error::NotSupported, u"A DISTINCT search of a table with pending edits cannot return objects.");
  }
}

}  // namespace

// --- Searching -----------------------------------------------------------------------------------

EditSearchCursor::EditSearchCursor(SharedEdits edits, IQueryFilter* filter, bool recycling, int32_t which)
    : edits_(std::move(edits)), table_(&edits_->table().table), recycles_(recycling), search_(*edits_, filter, which) {
  offerFeaturesOf(table_.get());
  search_.cutStored(*edits_);
  if (!search_.storedFilter) {
    recorded_ = openRecorded();
    return;
  }
  if (!recycling && search_.distinctFields.empty()) check(search_.storedFilter->put_SubFields(BString(u"*")));
  stored_ = edits_->table().search(search_.storedFilter.get(), recycling);
}

Ref<IRow> EditSearchCursor::nextStored() {
  for (Ref<IRow> row; fetched_ != search_.storedLimit && fetchRow(*stored_, row);) {
    ++fetched_;
    const bool mayHaveRecord = edits_->version() != openedAt_ && edits_->delta().isLocked();
    if (!search_.distinctFields.empty() || !(mayHaveRecord || search_.skippedIds->count())) return row;
    const int64_t id = ask(*row, &IRow::get_OID);
    if (search_.skippedIds->contains(id)) {
      if (!search_.keepsPlaces) continue;
      if (Ref<IRow> edited = rowInPlace(id)) return edited;
      if (++unmatched_ == fetched_) skipUnmatched();
      continue;
    }
    const Ref<IRow> record = mayHaveRecord && edits_->delta().open() ? edits_->findRecord(id) : nullptr;
    if (!record) return row;
    if (Ref<IRow> edited = edits_->delta().isDeleted(*record) ? nullptr : rowOfNew(*record)) return edited;
  }
  return nullptr;
}

// Called while the search has found nothing but edited rows that do not match any more. There may be thousands of them,
// if a client searches for the next row to handle, again and again. Then the search starts anew without them.
void EditSearchCursor::skipUnmatched() {
  const int64_t many = std::max<int64_t>(50, search_.recordedIds->count() / 50);
  if (unmatched_ != many || search_.skippedInStore || !search_.skipUnmatched(*edits_)) return;
  stored_ = edits_->table().search(search_.storedFilter.get(), recycles_);
  fetched_ = 0;
}

// Returns the row of a record that was made since the cursor was opened, in the spatial reference and with the time
// offset that the filter asks for.
Ref<IRow> EditSearchCursor::rowOfNew(IRow& record) {
  const selections::FilterUse use(*search_.filter);
  if (!use.projects && !use.shiftsTimes) return rowOf(record);
  const Ref<IQueryFilter> filter = filterForRow(ask(record, &IRow::get_OID));
  // Any name will do.
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), outputReferenceOf(*search_.filter).get()));
  if (const auto timed = query<IQueryFilter3>(search_.filter))
    check(queryOrThrow<IQueryFilter3>(filter)->putref_OutputTimeOffset(
        ask(*timed, &IQueryFilter3::get_OutputTimeOffset).get()));
  const Ref<ICursor> records = edits_->delta().search(filter.get());
  Ref<IRow> converted;
  return fetchRow(*records, converted) ? rowOf(*converted) : nullptr;
}

// Returns the row as its record has it, or null if that does not match the filter.
Ref<IRow> EditSearchCursor::rowInPlace(int64_t id) {
  const RecordsAhead::State state(edits_->version(), edits_->delta().rollbacks());
  if (id <= ahead_.asked || id > ahead_.last || ahead_.readAt != state) readAhead(id, state);
  ahead_.asked = id;
  while (ahead_.id < id) {
    const bool hasMore = edits_->delta().fetchShown(*ahead_.records, ahead_.record);
    ahead_.id = hasMore ? ask(*ahead_.record, &IRow::get_OID) : INT64_MAX;
  }
  return ahead_.id == id && placed_.add(id) ? rowOf(*ahead_.record) : nullptr;
}

// Searches for the matching records among this one and those that follow it. Rows that come in the order of their ids
// will soon need these. For others, one record at a time is enough.
void EditSearchCursor::readAhead(int64_t id, const RecordsAhead::State& state) {
  const bool isNext = id > ahead_.last && ahead_.readAt == state;
  std::vector<int64_t> ids(isNext ? std::min(2 * ahead_.count, kMostAhead) : 1);
  ids.resize(search_.recordedIds->copyFrom(id, ids));
  ahead_ = {.records = searchRecords(selections::idSetOf(ids).get()),
            .count = ids.size(),
            .last = ids.back(),
            .readAt = state};
}

// Called after the last stored row. Returns null if no rows can follow.
Ref<ICursor> EditSearchCursor::openRecorded() {
  if (!search_.recordFilter || !edits_->delta().open()) return nullptr;
  if (!search_.keepsPlaces) return edits_->delta().search(search_.recordFilter.get());
  const IdSet ids = findUnplaced();
  if (!ids.count()) return nullptr;
  if (search_.skippedInStore && !fetched_) {
    const Ref<IQueryFilter> all = selections::copyOfFilter(search_.storedFilter.get());
    check(queryOrThrow<IQueryFilterDefinition3>(all)->SetOffsetAndLimit(-1, -1));
    search_.offset = search_.skippedInStore - edits_->table().count(all.get());
  }
  return searchRecords(fidSetOf(ids).get());
}

// Returns the edited rows that match although their stored rows do not. All others have their places among the stored
// ones, on this page or on another one.
IdSet EditSearchCursor::findUnplaced() {
  const IdSet matching = edits_->delta().findIds(search_.recordFilter.get());
  const IdSet rest = search_.recordedIds->combined(vornSetDifference, placed_).combined(vornSetIntersection, matching);
  return rest.combined(vornSetDifference, search_.findStored(edits_->table(), rest));
}

// Searches for the matching records among these.
Ref<ICursor> EditSearchCursor::searchRecords(IFIDSet* ids) {
  const Ref<IQueryFilter> filter = selections::copyOfFilter(search_.recordFilter.get());
  check(queryOrThrow<IQueryFilterFIDSet>(filter)->putref_FIDSet(ids));
  return edits_->delta().search(filter.get());
}

Ref<IRow> EditSearchCursor::nextRecorded() {
  for (Ref<IRow> row; edits_->delta().fetchShown(*recorded_, row);)
    // A row that was edited or inserted since the cursor was opened was returned already, or is not part of the search.
    if (search_.recordedIds->contains(ask(*row, &IRow::get_OID))) return rowOf(*row);
  return nullptr;
}

// Throws if the search has missed rows whose records were removed unnoticed: by the abort of a transaction, or by
// another session, whose edits these were.
void EditSearchCursor::requireRecords() {
  IdSet missed = *search_.recordedIds;
  if (!missed.count()) return;
  if (edits_->delta().open()) missed = missed.combined(vornSetDifference, *edits_->recorded());
  if (missed.count() && edits_->table().count(newFilter({}, {}, fidSetOf(missed).get()).get()))
    throw Failure(error::CursorInvalidated);
}

Ref<IRow> EditSearchCursor::rowOf(IRow& record) {
  if (!rows_) rows_.emplace(edits_->table(), recycles_);
  return rows_->take(edits_->delta().recordOf(record).values);
}

Ref<IRow> EditSearchCursor::nextOfAll() {
  while (stored_ || recorded_) {
    if (isInvalidated() || generation_ != edits_->generation()) throw Failure(error::CursorInvalidated);
    if (Ref<IRow> row = stored_ ? nextStored() : nextRecorded()) return row;
    // At its limit, the page ends even if it is short because rows were deleted while it was read.
    const bool mayGoOn = stored_ && fetched_ != search_.storedLimit;
    const Ref<ICursor> next = mayGoOn ? openRecorded() : nullptr;
    if (!next) requireRecords();
    stored_ = nullptr;
    recorded_ = next;
  }
  return nullptr;
}

// Whether a DISTINCT search has already returned such a row.
bool EditSearchCursor::isRepeated(IRow& row) {
  if (!search_.joinsDistinctRows()) return false;
  std::string key;
  for (const int32_t field : search_.distinctFields) appendKey(key, valueAt(row, field));
  return !returned_.insert(std::move(key)).second;
}

Ref<IRow> EditSearchCursor::nextRow() {
  while (search_.limit != 0) {
    Ref<IRow> row = nextOfAll();
    if (row && isRepeated(*row)) continue;
    if (row && search_.offset > 0) {
      --search_.offset;
      continue;
    }
    if (search_.limit > 0) --search_.limit;
    return row;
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
    TransactedChange change(edits_->table().workspace);
    notices_.onInserting(*buffer);
    const int64_t inserted = edits_->storeRow(*buffer, id, stored_.get(), keepsGlobalId, nullptr);
    notices_.onInserted(*buffer, inserted);
    if (notices_.wantsIds()) isBuffered_ ? notifyLater(inserted) : notices_.onBatchInserted(*buffer);
    change.commit();
    if (oid) *oid = id.detach();
  });
}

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

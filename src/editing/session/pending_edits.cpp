#include "editing/session/pending_edits.h"

#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/errors.h"
#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/tables/searches.h"
#include "core/workspace/atomic_change.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// How many rows are in memory at a time while records are compared or saved.
constexpr size_t kBatch = 1000;

// The resource under which delta tables are locked by their names.
constexpr Guid kEditsResource{"617A2FF9-5AA4-42DA-A747-D9325FE73017"};

// A change of the table's workspace and of the one that holds the delta table, which are usually the same.
class EditChange {
 public:
  EditChange(IWorkspace* stored, IWorkspace* delta) : stored_(stored) {
    if (delta != stored) delta_.emplace(delta);
  }
  void commit() {
    stored_.commit();
    if (delta_) delta_->commit();
  }

 private:
  AtomicChange stored_;
  std::optional<AtomicChange> delta_;
};

bool isEndOfSession(vornEditStep step) noexcept { return step == vornEditStepSave || step == vornEditStepDiscard; }

void swapValue(RowValueSlot& slot, VARIANT& value) {
  std::swap(slot.value, value);
  slot.changed = 1;
}

// Tells which values of a row its client has changed.
class RowChangeReader {
 public:
  RowChangeReader(IRowBuffer& row, int32_t shapeField) : row_(row), status_(query<IRowStatusImpl>(&row)) {
    if (const auto feature = shapeField < 0 ? nullptr : query<IFeatureChanges>(&row))
      if (ask(*feature, &IFeatureChanges::get_HasShapeChanged)) changedShape_ = shapeField;  // also if in place
  }
  // Returns VT_EMPTY if the value is unchanged. A row without marks is compared with the values before.
  Variant changedValue(int32_t field, const VARIANT& before) const {
    uint32_t state = field == changedShape_;
    if (status_ && !state) check(status_->get_FieldChangeState(field, &state));
    if (state) return valueAt(row_, field);
    Variant value = status_ ? Variant() : valueAt(row_, field);
    return equalValues(value, before) ? Variant() : value;
  }

 private:
  IRowBuffer& row_;
  const Ref<IRowStatusImpl> status_;
  int32_t changedShape_ = -1;
};

}  // namespace

Variant ownCopy(const VARIANT& value) {
  const Ref<IUnknown> copy = value.vt == VT_UNKNOWN ? cloneObject(value.punkVal) : nullptr;
  if (!copy) return Variant(value);
  const auto shape = query<IGeometry>(copy);  // a row's slot points to this interface of a shape
  return shape ? Variant(shape) : Variant(copy);
}

Ref<IFIDSet> fidSetOf(const IdSet& ids) {
  const auto set = createOrThrow<IFIDSet>(CLSID_FIDSet);
  int64_t id = 0;
  for (IdWalk walk; walk.next(ids, id);) check(set->Add(id));
  return set;
}

PendingEdits::PendingEdits(ITable& table) : table_(table), delta_(table_) {}

// --- Changed fields ------------------------------------------------------------------------------

PendingEdits::ChangedFieldsById& PendingEdits::changedFields() {
  const uint64_t rollbacks = delta_.rollbacks();
  if (knownAt_ == rollbacks) return changedFields_;
  ChangedFieldsById found = compareAll();
  for (auto& [id, fields] : found) {
    const auto known = knownAt_ && !mayReturn_ ? changedFields_.find(id) : changedFields_.end();
    if (known != changedFields_.end()) fields.now.And(fields.ever = known->second.ever);
  }
  changedFields_ = std::move(found);
  knownAt_ = rollbacks;
  return changedFields_;
}

PendingEdits::ChangedFieldsById PendingEdits::compareAll() {
  ChangedFieldsById all;
  const IdSet ids = delta_.findIds({});
  int64_t each = 0;
  for (IdWalk walk; walk.next(ids, each);) all.try_emplace(each, table_.fieldCount);
  visitPairs(ids, [&](int64_t id, std::span<RowValueSlot> record, std::span<RowValueSlot> stored) {
    ChangedFields& fields = all.at(id);
    for (size_t i = 0; i < record.size(); ++i)
      if (!equalValues(record[i].value, stored[i].value)) fields.now.Set(i);
    fields.ever = fields.now;
    return false;
  });
  return all;
}

void PendingEdits::visitPairs(const IdSet& ids, const Visit& visit) {
  std::vector<int64_t> some(kBatch);
  std::vector<RowSlots> records;
  std::unordered_map<int64_t, size_t> indexes;  // in `records`
  for (int64_t first = INT64_MIN; const size_t count = ids.copyFrom(first, some); first = some[count - 1] + 1) {
    const Ref<IFIDSet> set = selections::idSetOf(std::span(some).first(count));
    indexes.clear();
    const auto recordCursor = delta_.search(newFilter(u"*", {}, set.get()).get());
    for (Ref<IRow> row; fetched(recordCursor->NextRow(row.out()));) {
      const size_t index = indexes.size();
      indexes.emplace(ask(*row, &IRow::get_OID), index);
      if (index == records.size()) records.emplace_back(table_.fieldCount);
      std::ranges::swap_ranges(records[index].get(), delta_.recordOf(*row).values);
    }
    const auto storedCursor = table_.update(newFilterForChange(u"*", {}, set.get()).get());
    RecycledSlotAccess slots;
    for (Ref<IRow> row; fetched(storedCursor->NextRow(row.out()));) {
      const int64_t id = ask(*row, &IRow::get_OID);
      const auto index = indexes.find(id);
      if (index == indexes.end() || !visit(id, records[index->second].get(), slots.of(*row))) continue;
      check(storedCursor->UpdateRow(row.get()));
      for (RowValueSlot& slot : slots.of(*row)) slot.changed = 0;  // the row is refilled faster if nothing has changed
    }
    if (some[count - 1] == INT64_MAX) break;
  }
}

// --- Editing -------------------------------------------------------------------------------------

bool PendingEdits::tryToEdit() {
  if (isEditing_) return true;
  if (const auto locks = query<IWorkspaceApplocks>(delta_.workspace())) {
    Ref<IApplockHolder> lock;
    check(locks->CreateApplockHolder(lock.out()));
    const auto id = static_cast<int32_t>(HashProc(table_.name.view()));
    const HRESULT locked =
        keepingErrorInfo([&] { return lock->Lock({}, vornApplockExclusive, kEditsResource, id, VARIANT_FALSE); });
    if (locked == error::LockRefused) return false;
    check(locked);
    lock_ = lock;
  }
  isEditing_ = true;
  knownAt_.reset();  // another session may have changed the records
  return true;
}

void PendingEdits::throwBeingEdited() const {
  throw Failure(error::LockRefused, u"Another edit session is editing " + table_.name.str() + u'.');
}

void PendingEdits::startEditing() {
  delta_.openOrCreate();
  if (!tryToEdit()) throwBeingEdited();
}

void PendingEdits::takeOverEarlierEdits() noexcept {
  const auto takeOver = [&] {
    if (!knownAt_ && delta_.open() && delta_.count(nullptr) && tryToEdit()) changedFields();
  };
  static_cast<void>(keepingErrorInfo([&] { return guard(takeOver); }));
}

void PendingEdits::insert(const std::function<int64_t(Ref<IRowBuffer>&)>& insertStored, ICursor* delta) {
  startEditing();
  changedFields();
  EditChange change(table_.workspace, delta_.workspace());
  Ref<IRowBuffer> row;
  const int64_t id = insertStored(row);
  // A buffer of another table may have other fields, or other values than those that were stored.
  const auto own = query<IRowSetup>(row);
  if (own && ask(*own, &IRowSetup::get_Fields) == table_.fields) {
    delta_.insert(SlotAccess().of(*own), true, delta);
  } else {
    const auto stored = table_.search(filterForRow(id).get());
    Ref<IRow> copy;
    if (!fetched(stored->NextRow(copy.out()))) throw Failure(error::RowNotFound, table_.name.str());
    delta_.insert(RecycledSlotAccess().of(*copy), true, delta);
  }
  changedFields_.insert_or_assign(id, ChangedFields(table_.fieldCount));
  DeltaImages before;
  before[id].isDeleted = true;
  change.commit();
  history_.remember(std::move(before));
  ++version_;
}

Ref<IRow> PendingEdits::createRow() {
  requirePrivilege(table_.canInsert);
  Ref<IRow> created;
  const auto insertStored = [&](Ref<IRowBuffer>& row) {
    check(table_.rows.CreateStoredRow(created.out()));
    row = created;
    return ask(*created, &IRow::get_OID);
  };
  insert(insertStored, nullptr);
  return created;
}

int64_t PendingEdits::storeRow(IRowBuffer& buffer, Variant& oid, ICursor* stored, bool keepsGlobalId, ICursor* delta) {
  requirePrivilege(table_.canInsert);
  Ref<ICursor> cursor = stored;
  if (!cursor) check(table_.rows.CreateInsertCursor(VARIANT_FALSE, cursor.out()));
  const auto keeping = keepsGlobalId ? queryOrThrow<ICursorImpl>(cursor) : nullptr;
  std::optional<int64_t> id;
  const auto insertStored = [&](Ref<IRowBuffer>& row) {
    check(keeping ? keeping->InsertRowWithGlobalID(&buffer, oid.out()) : cursor->InsertRow(&buffer, oid.out()));
    row = &buffer;
    id = wholeNumberOf(oid);
    if (!id) throw Failure(E_FAIL, u"The cursor has not returned the ObjectID of the new row.");
    return *id;
  };
  insert(insertStored, delta);
  return *id;
}

Ref<IRow> PendingEdits::findRecord(int64_t id) {
  return !isEditing_ || changedFields().contains(id) ? delta_.find(id) : nullptr;
}

// Each write makes open cursors start over, so many rows are read before they are written.
void PendingEdits::copyStoredRows(IQueryFilter* filter, const IdSet& except, ICursor* delta) {
  changedFields();
  AtomicChange change(delta_.workspace());
  RecycledSlotAccess slots;
  std::vector<RowSlots> batch;
  const auto stored = table_.search(filter);
  for (bool hasMore = true; hasMore;) {
    size_t count = 0;
    for (Ref<IRow> row; count < kBatch && (hasMore = fetched(stored->NextRow(row.out())));) {
      const int64_t id = ask(*row, &IRow::get_OID);
      if (except.contains(id)) continue;
      if (count == batch.size()) batch.emplace_back(table_.fieldCount);
      std::ranges::swap_ranges(slots.of(*row), batch[count++].get());
      changedFields_.insert_or_assign(id, ChangedFields(table_.fieldCount));
    }
    for (size_t i = 0; i < count; ++i) delta_.insert(batch[i].get(), false, delta);
  }
  change.commit();
  ++version_;
}

// Returns nothing unless an operation is open, which could be undone.
DeltaImages PendingEdits::imageOf(int64_t id, std::span<const RowValueSlot> values, const BitSet& changed) const {
  DeltaImages images;
  if (!history_.isInOperation()) return images;
  DeltaImage& image = images[id];
  image.changed = changed;
  image.values.reserve(values.size());
  for (const RowValueSlot& slot : values) image.values.emplace_back(slot.value);
  return images;
}

void PendingEdits::remember(IRow& record) {
  startEditing();
  const int64_t id = ask(record, &IRow::get_OID);
  ChangedFields& fields = changedFieldsOf(id);
  DeltaImages before = imageOf(id, delta_.recordOf(record).values, fields.now);
  if (!before.empty()) before.at(id).isDeleted = delta_.isDeleted(record);
  history_.remember(std::move(before));
  fields.now.SetAll();  // it is not known which values the client will change
  fields.ever.SetAll();
  ++version_;
}

// Returns the values that the client's row would change in these, by their fields.
PendingEdits::NewValues PendingEdits::newValuesOf(IRowBuffer& row, IRowBuffer* fallback,
                                                  std::span<const RowValueSlot> values) const {
  const RowChangeReader changes(row, table_.shapeField);
  NewValues found;
  for (int32_t i = 0; i < table_.fieldCount; ++i) {
    if (i == table_.oidField) continue;
    const VARIANT& now = values[i].value;
    Variant value = changes.changedValue(i, now);
    if (fallback && value.vt == VT_EMPTY && valueAt(row, i).vt == VT_EMPTY) {
      value = valueAt(*fallback, i);
      if (equalValues(value, now)) continue;
    }
    if (value.vt != VT_EMPTY) found.emplace_back(i, ownCopy(value));
  }
  return found;
}

void PendingEdits::onUpdated(ChangedFields& changed, const NewValues& values, DeltaImages&& before) noexcept {
  for (const auto& [field, value] : values) {
    changed.now.Set(field);
    changed.ever.Set(field);
  }
  history_.remember(std::move(before));
  ++version_;
}

void PendingEdits::update(IRow& record, IRowBuffer& row, IRowBuffer* fallback) {
  const int64_t id = ask(record, &IRow::get_OID);
  const std::span<RowValueSlot> own = delta_.recordOf(record).values;
  ChangedFields& changed = changedFieldsOf(id);
  DeltaImages before = imageOf(id, own, changed.now);
  NewValues replaced = newValuesOf(row, fallback, own);
  const auto swapReplaced = [&](uint32_t state) {
    for (auto& [field, value] : replaced) {
      std::swap(own[field].value, static_cast<VARIANT&>(value));
      own[field].changed = state;
    }
  };
  swapReplaced(1);
  if (const HRESULT written = delta_.write(record); failed(written)) {
    swapReplaced(0);
    throwCalleeFailure(written);
  }
  onUpdated(changed, replaced, std::move(before));
}

bool PendingEdits::updateStored(int64_t id, IRowBuffer& row, IRowBuffer* fallback, ICursor* delta) {
  Ref<IRow> stored;
  if (!fetched(table_.search(filterForRow(id).get())->NextRow(stored.out()))) return false;
  const std::span<RowValueSlot> values = storedSlots_.of(*queryOrThrow<IRowSetup>(stored));
  ChangedFields changed(table_.fieldCount);
  DeltaImages before = imageOf(id, values, changed.now);
  NewValues replaced = newValuesOf(row, fallback, values);
  for (auto& [field, value] : replaced) std::swap(values[field].value, static_cast<VARIANT&>(value));
  ChangedFields& known = changedFields_.try_emplace(id, table_.fieldCount).first->second;
  delta_.insert(values, false, delta);
  known = std::move(changed);
  onUpdated(known, replaced, std::move(before));
  return true;
}

void PendingEdits::requireShapeAccess(IRowBuffer& row) const {
  const auto feature = table_.canEditShape || table_.shapeField < 0 ? nullptr : query<IFeatureChanges>(&row);
  if (feature && ask(*feature, &IFeatureChanges::get_HasShapeChanged))
    throw Failure(error::FieldNotEditable, ask(*fieldAt(*table_.fields, table_.shapeField), &IField::get_Name).str());
}

void PendingEdits::remove(IRow& record) {
  const int64_t id = ask(record, &IRow::get_OID);
  DeltaImages before;
  before[id].isDeleted = false;
  RowValueSlot& isDeleted = delta_.recordOf(record).isDeleted;
  isDeleted = {.value = Variant(int16_t{1}).detach(), .changed = 1};
  if (const HRESULT written = delta_.write(record); failed(written)) {
    isDeleted = {.value = Variant(int16_t{0}).detach()};
    throwCalleeFailure(written);
  }
  history_.remember(std::move(before));
  ++version_;
}

// --- Operations ----------------------------------------------------------------------------------

// Writes the images to their records, and returns what the records held before.
DeltaImages PendingEdits::exchange(const DeltaImages& images, Report& report) {
  DeltaImages previous;
  if (images.empty() || !delta_.open()) return previous;
  changedFields();
  AtomicChange change(delta_.workspace());
  for (const auto& [id, next] : images) {
    const Ref<IRow> row = delta_.find(id);
    if (!row) continue;  // the transaction of the edit was rolled back
    const DeltaRecord record = delta_.recordOf(*row);
    DeltaImage& old = previous[id];
    old.isDeleted = record.isDeleted.value.iVal != 0;
    if (!next.values.empty()) old.changed = changedFieldsOf(id).now;
    for (size_t i = 0; i < next.values.size(); ++i) {
      old.values.emplace_back(record.values[i].value);
      // The other values are those of the stored row, which may have been changed since.
      if (!next.changed.Test(i) && !old.changed.Test(i)) continue;
      Variant value = next.values[i];
      swapValue(record.values[i], value);
    }
    record.isDeleted = {.value = Variant(int16_t{next.isDeleted}).detach(), .changed = 1};
    check(delta_.write(*row));
    (next.isDeleted ? report.removed : report.restored).push_back(id);
  }
  change.commit();
  ++version_;
  return previous;
}

void PendingEdits::startOperation() {
  history_.start();
  report_.reset();
}

bool PendingEdits::step(vornEditStep step) {
  beginStep(step);
  const bool hasEdits = step_->operation && !step_->operation->empty();
  endStep(true);
  return hasEdits;
}

void PendingEdits::beginStep(vornEditStep step) {
  Step next{.kind = step, .operation = nullptr, .previous = {}, .report = {}};
  if (!isEndOfSession(step))
    next.operation = step == vornEditStepRedo ? history_.toRedo() : history_.toUndo();
  else if (delta_.open() && tryToEdit())
    finish(step == vornEditStepSave);
  if (next.operation) next.previous = exchange(*next.operation, next.report);
  step_ = std::move(next);
}

void PendingEdits::endStep(bool isCommitted) noexcept {
  std::optional<Step> step = std::exchange(step_, std::nullopt);
  if (!step || !isCommitted) return;
  if (isEndOfSession(step->kind)) return forget(false);
  if (!step->operation) return;
  for (auto& [id, image] : step->previous)
    if (const auto fields = changedFields_.find(id); fields != changedFields_.end() && !image.values.empty())
      fields->second.now = std::move(step->operation->at(id).changed);
  *step->operation = std::move(step->previous);
  if (step->kind == vornEditStepAbort) return history_.drop();
  report_ = std::move(step->report);
  step->kind == vornEditStepUndo ? history_.onUndone() : history_.onRedone();
}

void PendingEdits::continueFrom(PendingEdits& earlier) {
  const bool isSame = table_.hasFieldsOf(earlier.table_);
  isEditing_ = std::exchange(earlier.isEditing_, false);
  lock_ = std::exchange(earlier.lock_, nullptr);
  history_ = std::exchange(earlier.history_, {});
  if (!isSame) return history_.forgetImages();
  report_ = std::move(earlier.report_);
  changedFields_ = std::move(earlier.changedFields_);
  knownAt_ = earlier.knownAt_;
  mayReturn_ = earlier.mayReturn_;
}

// --- The end of the session ------------------------------------------------------------------------

void PendingEdits::deleteStoredRows(const IdSet& ids) {
  if (!ids.count()) return;
  const auto rows = table_.update(newFilterForChange(table_.oidName.view(), {}, fidSetOf(ids).get()).get());
  for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) check(rows->DeleteRow());
}

void PendingEdits::save() {
  deleteStoredRows(delta_.findIds(kIsDeletedRecord));
  if (table_.canInsert && !table_.canUpdate) return;  // drops the updates; see IDatasetEditImpl::StopEditing
  IdSet changed;
  for (const auto& [id, fields] : changedFields())
    if (fields.now.Count()) changed.add(id);
  visitPairs(changed, [&](int64_t id, std::span<RowValueSlot> record, std::span<RowValueSlot> stored) {
    const BitSet& fields = changedFields_.at(id).now;
    for (size_t i = 0; i < stored.size(); ++i)
      if (fields.Test(i)) swapValue(stored[i], record[i].value);
    return true;
  });
}

void PendingEdits::finish(bool save) {
  EditChange change(table_.workspace, delta_.workspace());
  if (save)
    this->save();
  else if (table_.canDelete)
    deleteStoredRows(delta_.findIds(kIsNewRecord));
  delta_.remove(nullptr);
  change.commit();
}

void PendingEdits::forget(bool mayReturn) noexcept {
  ++version_;
  ++endings_;
  step_.reset();
  history_.clear();
  report_.reset();
  changedFields_.clear();
  knownAt_.reset();
  mayReturn_ = mayReturn;
  delta_.close();
  isEditing_ = false;
  lock_ = nullptr;
}

bool PendingEdits::drop() {
  if (!tryToEdit()) throwBeingEdited();
  const bool hadTable = delta_.drop();
  forget(true);
  return hadTable;
}

// --- Other changes -------------------------------------------------------------------------------

void PendingEdits::onStoredRowChanged(int64_t id) {
  const Ref<IRow> row = isEditing_ && delta_.open() ? delta_.find(id) : nullptr;
  if (!row) return;
  const BitSet& changed = changedFieldsOf(id).now;
  const auto cursor = table_.search(filterForRow(id).get());
  Ref<IRow> stored;
  if (!fetched(cursor->NextRow(stored.out()))) return;
  const DeltaRecord record = delta_.recordOf(*row);
  const std::span<RowValueSlot> values = RecycledSlotAccess().of(*stored);
  for (size_t i = 0; i < values.size(); ++i)
    if (!changed.Test(i)) swapValue(record.values[i], values[i].value);
  check(delta_.write(*row));
  ++version_;
}

void PendingEdits::onStoredRowDeleted(int64_t id) {
  if (!isEditing_ || !delta_.open()) return;
  delta_.remove(selections::idSetOf({&id, 1}).get());
  ++version_;
}

}  // namespace vorn

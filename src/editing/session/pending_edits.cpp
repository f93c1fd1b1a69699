#include "editing/session/pending_edits.h"

#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/relationships/relationship_ends.h"
#include "core/schema/field_lookup.h"
#include "core/workspace/atomic_change.h"
#include "framework/cloning/cloning.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// How many rows are in memory at a time while records are compared or saved.
constexpr size_t kBatch = 1000;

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
  RowChangeReader(IRowBuffer& row, int32_t shapeField) : status_(query<IRowStatusImpl>(&row)) {
    if (const auto feature = shapeField < 0 ? nullptr : query<IFeatureChanges>(&row))
      if (ask(*feature, &IFeatureChanges::get_HasShapeChanged)) changedShape_ = shapeField;  // also if in place
  }
  bool isChanged(int32_t field, const VARIANT& value, const VARIANT& before) const {
    if (field == changedShape_) return true;
    uint32_t state = 0;
    if (!status_) return !equalValues(value, before);
    check(status_->get_FieldChangeState(field, &state));
    return state != 0;
  }

 private:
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

Ref<IFIDSet> fidSetOf(std::span<const int64_t> ids) {
  const auto set = createOrThrow<IFIDSet>(CLSID_FIDSet);
  for (const int64_t id : ids) check(set->Add(id));
  return set;
}
Ref<IFIDSet> fidSetOf(const IdSet& ids) {
  const auto set = createOrThrow<IFIDSet>(CLSID_FIDSet);
  int64_t id = 0;
  for (IdWalk walk; walk.next(ids, id);) check(set->Add(id));
  return set;
}

PendingEdits::PendingEdits(ITable& table) : table_(table), delta_(table_) {}

// --- Changed fields ------------------------------------------------------------------------------

PendingEdits::ChangedFields& PendingEdits::changedFields() {
  const uint64_t rollbacks = delta_.rollbacks();
  if (knownAt_ != rollbacks) {
    changedFields_ = compareAll();
    knownAt_ = rollbacks;
  }
  return changedFields_;
}

PendingEdits::ChangedFields PendingEdits::compareAll() {
  ChangedFields all;
  const auto openStored = [&](IQueryFilter* filter) { return table_.search(filter); };
  visitPairs(delta_.findIds(kIsShownRecord), openStored,
             [&](int64_t id, std::span<RowValueSlot> record, IRow& stored, ICursor&) {
               BitSet& changed = all.try_emplace(id, table_.fieldCount).first->second;
               const std::span<RowValueSlot> values = slots_.of(stored);
               for (size_t i = 0; i < record.size(); ++i)
                 if (!equalValues(record[i].value, values[i].value)) changed.Set(i);
             });
  return all;
}

void PendingEdits::visitPairs(const IdSet& ids, const std::function<Ref<ICursor>(IQueryFilter*)>& open,
                              const Visit& visit) {
  std::vector<int64_t> some(kBatch);
  for (int64_t first = INT64_MIN; const size_t count = ids.copyFrom(first, some); first = some[count - 1] + 1) {
    const Ref<IFIDSet> set = fidSetOf(std::span(some).first(count));
    std::unordered_map<int64_t, RowSlots> records;
    const auto recordCursor = delta_.search(newFilter(u"*", kIsShownRecord, set.get()).get());
    for (Ref<IRow> row; fetched(recordCursor->NextRow(row.out()));) {
      RowSlots& kept = records.try_emplace(ask(*row, &IRow::get_OID), table_.fieldCount).first->second;
      std::ranges::swap_ranges(kept.get(), delta_.recordOf(*row).values);
    }
    const auto storedCursor = open(newFilter(u"*", {}, set.get()).get());
    for (Ref<IRow> row; fetched(storedCursor->NextRow(row.out()));) {
      const int64_t id = ask(*row, &IRow::get_OID);
      if (const auto record = records.find(id); record != records.end())
        visit(id, record->second.get(), *row, *storedCursor);
    }
    if (some[count - 1] == INT64_MAX) break;
  }
}

// --- Editing -------------------------------------------------------------------------------------

int64_t PendingEdits::insert(const std::function<int64_t()>& insertStored, ICursor* delta) {
  delta_.openOrCreate();
  changedFields();
  EditChange change(table_.workspace, delta_.workspace());
  const int64_t id = insertStored();
  const auto stored = table_.search(newFilter(u"*", {}, fidSetOf({&id, 1}).get()).get());
  Ref<IRow> row;
  if (!fetched(stored->NextRow(row.out()))) throw Failure(error::RowNotFound, table_.name.str());
  delta_.insert(slots_.of(*row), true, delta);
  changedFields_.insert_or_assign(id, BitSet(table_.fieldCount));
  DeltaImages before;
  before[id].isDeleted = true;
  change.commit();
  history_.remember(std::move(before));
  return id;
}

int64_t PendingEdits::storeRow(IRowBuffer& row, Variant& oid, ICursor* stored, bool keepsGlobalId, ICursor* delta) {
  requirePrivilege(table_.canInsert);
  Ref<ICursor> cursor = stored;
  if (!cursor) check(table_.rows.CreateInsertCursor(VARIANT_FALSE, cursor.out()));
  const auto keeping = keepsGlobalId ? queryOrThrow<ICursorImpl>(cursor) : nullptr;
  const auto insertStored = [&] {
    check(keeping ? keeping->InsertRowWithGlobalID(&row, oid.out()) : cursor->InsertRow(&row, oid.out()));
    const std::optional<int64_t> id = wholeNumberOf(oid);
    if (!id) throw Failure(E_FAIL, u"The cursor has not returned the ObjectID of the new row.");
    return *id;
  };
  return insert(insertStored, delta);
}

void PendingEdits::copyStoredRows(IQueryFilter* filter, const IdSet& except, ICursor* delta) {
  changedFields();
  AtomicChange change(delta_.workspace());
  const auto stored = table_.search(filter);
  for (Ref<IRow> row; fetched(stored->NextRow(row.out()));) {
    const int64_t id = ask(*row, &IRow::get_OID);
    if (except.contains(id)) continue;
    delta_.insert(slots_.of(*row), false, delta);
    changedFields_.insert_or_assign(id, BitSet(table_.fieldCount));
  }
  change.commit();
}

DeltaImages PendingEdits::imageOf(int64_t id, const DeltaRecord& record) {
  DeltaImages images;
  DeltaImage& image = images[id];
  image.isDeleted = record.isDeleted.value.iVal != 0;
  image.changed = changedFields_.try_emplace(id, table_.fieldCount).first->second;
  for (const RowValueSlot& slot : record.values) image.values.emplace_back(slot.value);
  return images;
}

void PendingEdits::remember(IRow& record) {
  if (history_.isInOperation()) history_.remember(imageOf(ask(record, &IRow::get_OID), delta_.recordOf(record)));
}

void PendingEdits::update(IRow& record, IRowBuffer& row, IRowBuffer* fallback) {
  const int64_t id = ask(record, &IRow::get_OID);
  const DeltaRecord own = delta_.recordOf(record);
  const RowChangeReader changes(row, table_.shapeField);
  DeltaImages before = imageOf(id, own);
  BitSet changed = before[id].changed;
  for (int32_t i = 0; i < table_.fieldCount; ++i) {
    if (i == table_.oidField) continue;
    Variant value;
    check(row.get_Value(i, value.out()));
    const bool isMissing = value.vt == VT_EMPTY;
    if (isMissing && fallback) check(fallback->get_Value(i, value.out()));
    if (value.vt == VT_EMPTY ||
        !(isMissing ? !equalValues(value, own.values[i].value) : changes.isChanged(i, value, own.values[i].value)))
      continue;
    Variant copy = ownCopy(value);
    swapValue(own.values[i], copy);
    changed.Set(i);
  }
  try {
    delta_.write(record);
  } catch (...) {
    for (int32_t i = 0; i < table_.fieldCount; ++i) {
      std::swap(own.values[i].value, static_cast<VARIANT&>(before[id].values[i]));
      own.values[i].changed = 0;
    }
    throw;
  }
  changedFields_[id] = std::move(changed);
  history_.remember(std::move(before));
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
  try {
    delta_.write(record);
  } catch (...) {
    isDeleted = {.value = Variant(int16_t{0}).detach()};
    throw;
  }
  history_.remember(std::move(before));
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
    if (!next.values.empty()) old.changed = changedFields_.try_emplace(id, table_.fieldCount).first->second;
    for (size_t i = 0; i < next.values.size(); ++i) {
      old.values.push_back(next.values[i]);
      swapValue(record.values[i], old.values.back());
    }
    record.isDeleted = {.value = Variant(int16_t{next.isDeleted}).detach(), .changed = 1};
    delta_.write(*row);
    (next.isDeleted ? report.removed : report.restored).push_back(id);
  }
  change.commit();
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
  else if (delta_.open())
    finish(step == vornEditStepSave);
  if (next.operation) next.previous = exchange(*next.operation, next.report);
  step_ = std::move(next);
}

void PendingEdits::endStep(bool isCommitted) noexcept {
  std::optional<Step> step = std::exchange(step_, std::nullopt);
  if (!step || !isCommitted) return;
  if (isEndOfSession(step->kind)) return forget();
  if (!step->operation) return;
  for (auto& [id, image] : step->previous)
    if (!image.values.empty()) changedFields_[id] = std::move(step->operation->at(id).changed);
  *step->operation = std::move(step->previous);
  if (step->kind == vornEditStepAbort) return history_.drop();
  report_ = std::move(step->report);
  step->kind == vornEditStepUndo ? history_.onUndone() : history_.onRedone();
}

void PendingEdits::continueFrom(PendingEdits& earlier) {
  const bool isSame = table_.hasFieldsOf(earlier.table_);
  history_ = std::exchange(earlier.history_, {});
  if (!isSame) return history_.forgetImages();
  report_ = std::move(earlier.report_);
  changedFields_ = std::move(earlier.changedFields_);
  knownAt_ = earlier.knownAt_;
}

// --- The end of the session ------------------------------------------------------------------------

void PendingEdits::deleteStoredRows(const IdSet& ids) {
  if (!ids.count()) return;
  const auto rows = table_.update(newFilter(table_.oidName.view(), {}, fidSetOf(ids).get()).get());
  for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) check(rows->DeleteRow());
}

void PendingEdits::save() {
  deleteStoredRows(delta_.findIds(kIsDeletedRecord));
  if (table_.canInsert && !table_.canUpdate) return;
  IdSet changed;
  for (const auto& [id, fields] : changedFields())
    if (fields.Count()) changed.add(id);
  visitPairs(
      changed, [&](IQueryFilter* filter) { return table_.update(filter); },
      [&](int64_t id, std::span<RowValueSlot> record, IRow& stored, ICursor& cursor) {
        const BitSet& fields = changedFields_.at(id);
        const std::span<RowValueSlot> values = slots_.of(stored);
        for (size_t i = 0; i < values.size(); ++i)
          if (fields.Test(i)) swapValue(values[i], record[i].value);
        check(cursor.UpdateRow(&stored));
        for (RowValueSlot& slot : values) slot.changed = 0;  // a recycled row is refilled faster if nothing changed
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

void PendingEdits::forget() noexcept {
  step_.reset();
  history_.clear();
  report_.reset();
  changedFields_.clear();
  knownAt_.reset();
  delta_.close();
}

// --- Other changes -------------------------------------------------------------------------------

void PendingEdits::onStoredRowChanged(int64_t id) {
  const Ref<IRow> row = delta_.open() ? delta_.find(id) : nullptr;
  if (!row) return;
  const BitSet& changed = changedFieldsOf(id);
  const auto cursor = table_.search(newFilter(u"*", {}, fidSetOf({&id, 1}).get()).get());
  Ref<IRow> stored;
  if (!fetched(cursor->NextRow(stored.out()))) return;
  const DeltaRecord record = delta_.recordOf(*row);
  const std::span<RowValueSlot> values = slots_.of(*stored);
  for (size_t i = 0; i < values.size(); ++i)
    if (!changed.Test(i)) swapValue(record.values[i], values[i].value);
  delta_.write(*row);
}

void PendingEdits::onStoredRowDeleted(int64_t id) {
  if (delta_.open()) delta_.remove(fidSetOf({&id, 1}).get());
}

}  // namespace vorn

#include "editing/session/pending_edits.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include <vorn/errors.h>
#include <vorn/geometry.h>

#include "core/errors.h"
#include "core/schema/field_lookup.h"
#include "core/schema/shape_fitting.h"
#include "core/schema/stored_values.h"
#include "core/tables/changed_shape.h"
#include "core/tables/filters.h"
#include "core/tables/held_row.h"
#include "core/tables/searches.h"
#include "core/workspace/edit_steps.h"
#include "core/workspace/transacted_change.h"
#include "editing/session/unique_keys.h"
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
  EditChange(IWorkspace* stored, IWorkspace* delta) : stored_(stored), delta_(delta == stored ? nullptr : delta) {}
  void commit() {
    stored_.commit();
    delta_.commit();
  }

 private:
  TransactedChange stored_, delta_;
};

bool hasObjectId(IRowBuffer& buffer, int64_t id) noexcept {
  const auto row = query<IRow>(&buffer);
  int64_t held = 0;
  return row && succeeded(row->get_OID(&held)) && held == id;
}

[[noreturn]] void throwBeingEdited(const EditedTable& table) {
  throw Failure(error::LockRefused, u"Another edit session is editing " + table.name.str() + u'.');
}

// Returns where a client's row holds its shape, or null if it has none or does not expose its slots.
RowValueSlot* shapeSlotIn(IRowBuffer& row, const EditedTable& table) {
  const int32_t index = table.indexIn(row, table.shapeField);
  const auto own = index < 0 ? nullptr : query<IRowSetup>(&row);
  const int32_t place = own ? fieldMapOf(*ask(*own, &IRowSetup::get_Fields))[index] : -1;
  return place < 0 ? nullptr : &SlotAccess().of(*own)[place];
}

// The values of a client's row, by the edited table's field indexes.
class ClientRow {
 public:
  ClientRow(IRowBuffer& row, const EditedTable& table)
      : row_(row),
        values_(row),
        table_(table),
        isCurrent_(ask(row, &IRowBuffer::get_Fields) == table.fields),
        status_(query<IRowStatusImpl>(&row)) {
    if (table.shapeField < 0 || !hasChangedShape(row)) return;
    changedShape_ = table.shapeField;
    // The table will snap a copy to its grid. The row object must hold the same shape, because it compares them later.
    static_cast<void>(keepingErrorInfo([&] { return guard([&] { snapOwnShape(row); }); }));
  }
  // Returns VT_EMPTY if the row does not carry the field.
  Variant value(int32_t field) const {
    const int32_t index = indexOf(field);
    return index < 0 ? Variant() : values_.value(index);
  }
  // Returns VT_EMPTY if the value is unchanged. A row without marks is compared with the values before.
  Variant changedValue(int32_t field, const VARIANT& before) const {
    uint32_t state = field == changedShape_;
    const int32_t index = indexOf(field);
    if (index < 0) return {};
    if (status_ && !state) check(status_->get_FieldChangeState(index, &state));
    if (state) return values_.value(index);
    Variant value = status_ ? Variant() : values_.value(index);
    return equalValues(value, before) ? Variant() : value;
  }

 private:
  void snapOwnShape(IRowBuffer& row) const {
    const RowValueSlot* const slot = shapeSlotIn(row, table_);
    const auto shape = slot ? objectIn<IGeometry>(slot->value) : nullptr;
    const auto dataset = query<IGeoDataset>(&table_.table);
    const auto reference = dataset ? ask(*dataset, &IGeoDataset::get_SpatialReference) : nullptr;
    if (shape && reference && equalObjects(ask(*shape, &IGeometry::get_SpatialReference).get(), reference.get()))
      check(shape->SnapToSpatialReference());
  }
  int32_t indexOf(int32_t field) const { return isCurrent_ ? field : table_.indexIn(row_, field); }

  IRowBuffer& row_;
  const RowPeek values_;
  const EditedTable& table_;
  const bool isCurrent_;
  const Ref<IRowStatusImpl> status_;
  int32_t changedShape_ = -1;
};

// Saving the session is too late to refuse a shape. Those that putref_Shape has not seen were changed in place.
void fitShape(IGeometry& shape, const EditedTable& table, IField& field) {
  const auto featureClass = query<IFeatureClass>(&table.table);
  const Ref<IGeometryDef> definition = ask(field, &IField::get_GeometryDef);
  if (!featureClass || !definition) return;
  requireFits(shape, *featureClass, ask(*definition, &IGeometryDef::get_HasZ) != VARIANT_FALSE);
  const auto dataset = query<IGeoDataset>(featureClass);
  if (dataset) check(fitToReference(shape, ask(*dataset, &IGeoDataset::get_SpatialReference).get()));
  check(fitMeasures(shape, *definition));
}

}  // namespace

Ref<IFIDSet> fidSetOf(const IdSet& ids) {
  const auto set = createOrThrow<IFIDSet>(CLSID_FIDSet);
  int64_t id = 0;
  for (IdWalk walk; walk.next(ids, id);) check(set->Add(id));
  return set;
}

PendingEdits::PendingEdits(ITable& table) : table_(table), delta_(table_) {}

// --- Records -------------------------------------------------------------------------------------

void PendingEdits::startEditing() {
  delta_.openOrCreate();
  if (!delta_.tryToLock()) throwBeingEdited(table_);
}

void PendingEdits::takeOverEarlierEdits() noexcept {
  const auto takeOver = [&] {
    if (!delta_.isLocked() && delta_.open() && delta_.count(nullptr)) delta_.tryToLock();
  };
  static_cast<void>(keepingErrorInfo([&] { return guard(takeOver); }));
}

Ref<IRow> PendingEdits::findStored(int64_t id) const {
  Ref<IRow> row;
  static_cast<void>(fetchRow(*table_.search(filterForRow(id).get()), row));
  return row;
}

const FieldMap& PendingEdits::mapFields(IRowBuffer& row) {
  Ref<IFields> given = ask(row, &IRowBuffer::get_Fields);
  if (given != mappedFields_) {
    mappedFields_ = nullptr;  // stays null if matching throws
    fieldMap_ = mapRowToTable(*given, *table_.fields);
    mappedFields_ = std::move(given);
  }
  return fieldMap_;
}

SharedIds PendingEdits::recorded() {
  if (const auto rollbacks = delta_.rollbacks(); !rollbacks || recordedAt_ != rollbacks) {
    recorded_ = std::make_shared<IdSet>(delta_.findIds({}));
    if (delta_.isLocked()) recordedAt_ = rollbacks;
  }
  return recorded_;
}

// Call before recorded_ is changed: open cursors keep the ids as they were.
void PendingEdits::stopSharingRecorded() {
  if (recorded_.use_count() > 1) recorded_ = std::make_shared<IdSet>(*recorded_);
}

int64_t PendingEdits::countAdded() {
  const auto counter = query<ITableWriteCounts>(&table_.table);
  const auto rollbacks = delta_.rollbacks();
  std::optional<TableWriteCounts> now;
  if (counter && rollbacks && delta_.isLocked() && !areRecordsShared_) {
    now = ask(*counter, &ITableWriteCounts::get_WriteCounts);
    now->rows -= isEditedByWorkspace(table_.table) ? edits_ : inserts_;
    now->rollbacks = *rollbacks;
  }
  if (!now || now != countedAt_) {
    countedAt_.reset();
    deleted_ = delta_.findIds(kIsDeletedRecord);
    const SharedIds ids = recorded();
    missing_ = ids->count() - table_.count(newFilter({}, {}, fidSetOf(*ids).get()).get());
    countedAt_ = now;
  }
  return missing_ - deleted_.count();
}

void PendingEdits::write(IRow& record, FieldValues&& values, bool isDeleted, const ChangedFields& changed) {
  const int64_t id = ask(record, &IRow::get_OID);
  const auto countedAt = std::exchange(countedAt_, std::nullopt);
  delta_.write(record, std::move(values), isDeleted, changed);
  if (!countedAt) return;
  // The record is written, so a failure only makes countAdded read the records again.
  static_cast<void>(guard([&] {
    isDeleted ? deleted_.add(id) : deleted_.remove(id);
    countedAt_ = countedAt;
  }));
}

// If this fails, recorded() reads the records again.
void PendingEdits::addRecord(int64_t id, std::span<RowValueSlot> values, const DeltaTable::Kind& kind, ICursor* delta) {
  const auto recordedAt = std::exchange(recordedAt_, std::nullopt);
  stopSharingRecorded();
  delta_.insert(values, kind, delta);
  recorded_->add(id);
  recordedAt_ = recordedAt;
}

void PendingEdits::removeRecords(std::span<const int64_t> ids) {
  stopSharingRecorded();
  delta_.remove(selections::idSetOf(ids).get());
  for (const int64_t id : ids) {
    recorded_->remove(id);
    deleted_.remove(id);
  }
  if (missing_) countedAt_.reset();  // one of them may have been missing
}

Ref<IRow> PendingEdits::findRecord(int64_t id) {
  if (delta_.isLocked() && delta_.rollbacks() && !recorded()->contains(id)) return nullptr;
  return delta_.find(id);
}

Ref<IRow> PendingEdits::findOrMakeRecord(int64_t id, ICursor* delta) {
  if (Ref<IRow> record = findRecord(id)) return record;
  copyStoredRows(filterForRow(id).get(), {}, delta);
  return findRecord(id);
}

// Each write makes open cursors start over, so many rows are read before they are written.
void PendingEdits::copyStoredRows(IQueryFilter* filter, const IdSet& except, ICursor* delta) {
  TransactedChange change(delta_.workspace());
  RecycledSlotAccess slots;
  std::vector<RowSlots> batch;
  std::vector<int64_t> ids;
  const auto stored = table_.search(filter);
  for (bool hasMore = true; hasMore;) {
    ids.clear();
    for (Ref<IRow> row; ids.size() < kBatch && (hasMore = fetchRow(*stored, row));) {
      const int64_t id = ask(*row, &IRow::get_OID);
      if (except.contains(id)) continue;
      if (ids.size() == batch.size()) batch.emplace_back(table_.fieldCount);
      std::ranges::swap_ranges(slots.of(*row), batch[ids.size()].get());
      ids.push_back(id);
    }
    for (size_t i = 0; i < ids.size(); ++i) addRecord(ids[i], batch[i].get(), {}, delta);
  }
  change.commit();
  ++version_;
}

void PendingEdits::visitPairs(const IdSet& ids, const Visit& visit) {
  std::vector<int64_t> some(kBatch);
  std::vector<RowSlots> records;
  std::vector<ChangedFields> changed;
  std::unordered_map<int64_t, size_t> indexes;  // in `records` and `changed`
  for (int64_t first = INT64_MIN; const size_t count = ids.copyFrom(first, some); first = some[count - 1] + 1) {
    const Ref<IFIDSet> set = selections::idSetOf(std::span(some).first(count));
    indexes.clear();
    changed.clear();
    const auto recordCursor = delta_.search(newFilter(u"*", {}, set.get()).get());
    for (Ref<IRow> row; fetchRow(*recordCursor, row);) {
      const size_t index = indexes.size();
      indexes.emplace(ask(*row, &IRow::get_OID), index);
      if (index == records.size()) records.emplace_back(table_.fieldCount);
      const DeltaRecord record = delta_.recordOf(*row);
      std::ranges::swap_ranges(records[index].get(), record.values);
      changed.emplace_back(record.changed);
    }
    const auto storedCursor = table_.update(newFilterForChange(u"*", {}, set.get()).get());
    RecycledSlotAccess slots;
    for (Ref<IRow> row; fetchRow(*storedCursor, row);) {
      const int64_t id = ask(*row, &IRow::get_OID);
      const auto index = indexes.find(id);
      if (index == indexes.end()) continue;
      ChangedSlots changes(*row, slots.of(*row));
      if (visit({id, records[index->second].get(), slots.of(*row), changed[index->second], changes}))
        check(storedCursor->UpdateRow(row.get()));
    }
    if (some[count - 1] == INT64_MAX) break;
  }
}

// --- Editing -------------------------------------------------------------------------------------

void PendingEdits::onEdited(DeltaImages&& before) {
  history_.remember(std::move(before));
  ++version_;
  ++edits_;
}

void PendingEdits::insert(const std::function<int64_t(Ref<IRowBuffer>&)>& insertStored, ICursor* delta,
                          const ChangedFields& waiting) {
  startEditing();
  EditChange change(table_.workspace, delta_.workspace());
  Ref<IRowBuffer> row;
  const int64_t id = insertStored(row);
  // A buffer of another table may have other fields, or other values than those that were stored. A cursor need not
  // write the new ids into the buffer.
  auto own = query<IRowSetup>(row);
  if (!own || ask(*own, &IRowSetup::get_Fields) != table_.fields || !hasObjectId(*row, id))
    own = query<IRowSetup>(findStored(id));
  if (!own) throw Failure(error::RowNotFound, table_.name.str());
  addRecord(id, SlotAccess().of(*own), {.isNew = true, .changed = waiting}, delta);
  DeltaImages before;
  before[id].isDeleted = true;
  change.commit();
  onEdited(std::move(before));
  ++inserts_;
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
  startEditing();
  StoredValues outdated = findKeysToEmpty(*this, buffer);
  FieldValues waiting;  // null in the stored row, because another one keeps its outdated values until then
  for (const auto& [holder, values] : outdated) waiting.insert(values.begin(), values.end());
  Ref<ICursor> cursor = stored;
  if (!cursor) check(table_.rows.CreateInsertCursor(VARIANT_FALSE, cursor.out()));
  const auto keeping = keepsGlobalId ? queryOrThrow<ICursorImpl>(cursor) : nullptr;
  std::optional<int64_t> id;
  // Outdated values that are in the way are emptied first. Once the new row is inserted and was read for its record,
  // its own values in these fields are emptied, and the other rows get theirs back.
  const auto insertStored = [&](Ref<IRowBuffer>& row) {
    if (!outdated.empty()) exchangeStored(table_, outdated);
    check(keeping ? keeping->InsertRowWithGlobalID(&buffer, oid.out()) : cursor->InsertRow(&buffer, oid.out()));
    row = &buffer;
    id = wholeNumberOf(oid);
    if (!id) throw Failure(E_FAIL, u"The cursor has not returned the ObjectID of the new row.");
    if (!outdated.empty()) {
      row = findStored(*id);
      StoredValues own{{*id, waiting}};
      exchangeStored(table_, own);
      exchangeStored(table_, outdated);
    }
    return *id;
  };
  insert(insertStored, delta, ChangedFields(waiting));
  return *id;
}

// Returns how these fields of the row are now. `record` is null if the row has none.
template <class T>
DeltaImage PendingEdits::imageOf(IRow* record, const std::map<int32_t, T>& fields) {
  DeltaImage image;
  for (const auto& entry : fields) image.values.try_emplace(entry.first);
  if (!record) return image;
  const DeltaRecord current = delta_.recordOf(*record);
  const ChangedFields changed(current.changed);
  for (auto& [field, value] : image.values)
    if (changed.contains(field)) value = Variant(current.values[field].value);
  return image;
}

// Returns nothing unless an operation is open, which could be undone.
DeltaImages PendingEdits::imagesBefore(int64_t id, IRow* record, const FieldValues& changes) {
  DeltaImages images;
  if (history_.isInOperation()) images.emplace(id, imageOf(record, changes));
  return images;
}

void PendingEdits::remember(IRow& row) {
  startEditing();
  const int64_t id = ask(row, &IRow::get_OID);
  FieldValues all;  // it is not known which of them the client will change
  for (int32_t i = 0; i < table_.fieldCount; ++i)
    if (i != table_.oidField) all.try_emplace(i);
  DeltaImages before = imagesBefore(id, &row, all);
  for (auto& entry : before) entry.second.isDeleted = delta_.isDeleted(row);
  const Ref<IRow> record = delta_.find(id);
  if (!record) throw Failure(error::RowNotFound, table_.name.str());
  write(*record, {}, delta_.isDeleted(*record), ChangedFields::all());
  areRecordsShared_ = true;
  onEdited(std::move(before));
}

// Returns the values that the client's row would change in these.
FieldValues PendingEdits::newValuesOf(IRowBuffer& row, IRowBuffer* fallback, std::span<const RowValueSlot> values) {
  static_cast<void>(mapFields(row));  // throws if all values would be lost
  const ClientRow given(row, table_);
  std::optional<ClientRow> others;
  if (fallback) others.emplace(*fallback, table_);
  FieldValues found;
  for (int32_t i = 0; i < table_.fieldCount; ++i) {
    if (i == table_.oidField) continue;
    const VARIANT& now = values[i].value;
    Variant value = given.changedValue(i, now);
    if (others && value.vt == VT_EMPTY && given.value(i).vt == VT_EMPTY) {
      value = others->value(i);
      if (equalValues(value, now)) continue;
    }
    if (value.vt == VT_EMPTY) continue;
    const Ref<IField> field = fieldAt(*table_.fields, i);
    value = ownCopy(storableValue(value, *field));
    if (const auto shape = i == table_.shapeField ? objectIn<IGeometry>(value) : nullptr)
      fitShape(*shape, table_, *field);
    found.emplace_hint(found.end(), i, std::move(value));
  }
  return found;
}

void PendingEdits::putChecksum(IRowBuffer& row, const ChangedFields& changes, std::span<const RowValueSlot> values) {
  const int32_t shape = table_.shapeField;
  if (shape < 0 || !changes.contains(shape)) return;
  if (RowValueSlot* const slot = shapeSlotIn(row, table_)) slot->checksum = values[shape].checksum;
}

void PendingEdits::update(IRow& row, IRowBuffer& given, IRowBuffer* fallback) {
  const DeltaRecord record = delta_.recordOf(row);
  FieldValues values = newValuesOf(given, fallback, record.values);
  if (values.empty()) return;
  const ChangedFields written(values);
  const int64_t id = ask(row, &IRow::get_OID);
  requireUnique(*this, id, values, record.values);
  ChangedFields changed(record.changed);
  for (const auto& [field, value] : values) changed.add(field);
  DeltaImages before = imagesBefore(id, &row, values);
  write(row, std::move(values), record.isDeleted, changed);
  putChecksum(given, written, record.values);
  onEdited(std::move(before));
}

bool PendingEdits::updateStored(int64_t id, IRowBuffer& row, IRowBuffer* fallback, ICursor* delta) {
  const Ref<IRow> stored = findStored(id);
  if (!stored) return false;
  const std::span<RowValueSlot> values = storedSlots_.of(*queryOrThrow<IRowSetup>(stored));
  FieldValues changes = newValuesOf(row, fallback, values);
  if (changes.empty()) return true;
  requireUnique(*this, id, changes, values);
  const ChangedFields changed(changes);
  DeltaImages before = imagesBefore(id, nullptr, changes);
  for (auto& [field, value] : changes) std::swap(values[field].value, static_cast<VARIANT&>(value));
  addRecord(id, values, {.changed = changed}, delta);
  putChecksum(row, changed, values);
  onEdited(std::move(before));
  return true;
}

void PendingEdits::requireShapeAccess(IRowBuffer& row) const {
  if (!table_.canEditShape && table_.shapeField >= 0 && hasChangedShape(row))
    throw Failure(error::FieldNotEditable, ask(*fieldAt(*table_.fields, table_.shapeField), &IField::get_Name).str());
}

void PendingEdits::remove(IRow& record) {
  DeltaImages before;
  before[ask(record, &IRow::get_OID)].isDeleted = false;
  write(record, {}, true, ChangedFields(delta_.recordOf(record).changed));
  onEdited(std::move(before));
}

// --- Operations ----------------------------------------------------------------------------------

// Gives a record the states in the image. Returns false, and changes nothing, if the record would have no effect then.
bool PendingEdits::restore(IRow& row, const DeltaImage& image) {
  const DeltaRecord record = delta_.recordOf(row);
  const bool isDeleted = image.isDeleted.value_or(record.isDeleted);
  const ChangedFields before(record.changed);
  ChangedFields changed;
  FieldValues values;
  for (int32_t i = 0; i < table_.fieldCount; ++i) {
    const auto restored = image.values.find(i);
    const bool isInImage = restored != image.values.end();
    if (i == table_.oidField || !(isInImage ? restored->second.has_value() : before.contains(i))) continue;
    changed.add(i);
    if (isInImage) values.emplace(i, *restored->second);
  }
  if (!record.isNew && !isDeleted && changed.empty()) return false;
  const bool isComplete = values.size() == image.values.size();
  if (const Ref<IRow> stored = isComplete ? nullptr : findStored(ask(row, &IRow::get_OID)))
    for (const auto& entry : image.values) values.try_emplace(entry.first, valueAt(*stored, entry.first));
  write(row, std::move(values), isDeleted, changed);
  return true;
}

// Gives the rows the states in these images, and returns those that they had.
DeltaImages PendingEdits::exchange(const DeltaImages& images, vornEditStep step, UndoneRows& report) {
  DeltaImages previous;
  if (images.empty()) return previous;
  if (step == vornEditStepRedo)
    startEditing();  // a change of the fields has dropped the delta table
  else if (!delta_.open())
    return previous;
  TransactedChange change(delta_.workspace());
  std::vector<int64_t> unchanged;
  for (const auto& [id, image] : images) {
    const Ref<IRow> record = step == vornEditStepRedo ? findOrMakeRecord(id) : findRecord(id);
    if (!record) continue;  // somebody has deleted the row
    const bool wasDeleted = delta_.isDeleted(*record);
    DeltaImage before = imageOf(record.get(), image.values);
    if (image.isDeleted) before.isDeleted = wasDeleted;
    if (!restore(*record, image)) unchanged.push_back(id);
    previous.emplace(id, std::move(before));
    (image.isDeleted.value_or(wasDeleted) ? report.removed : report.restored).push_back(id);
  }
  if (!unchanged.empty()) removeRecords(unchanged);
  if (step != vornEditStepAbort) requireUnique(*this, images);  // other rows may have taken the keys since
  change.commit();
  ++version_;
  if (!previous.empty()) ++generation_;
  return previous;
}

void PendingEdits::startOperation() {
  history_.start();
  report_.reset();
}

bool PendingEdits::step(vornEditStep step) {
  const bool hasEdits = changesRows(step);
  beginStep(step);
  endStep(true);
  return hasEdits;
}

// Returns the operation that the step undoes or redoes, or null if there is none.
EditHistory::Operation* PendingEdits::operationOf(vornEditStep step) noexcept {
  if (isEndOfSession(step)) return nullptr;
  return step == vornEditStepRedo ? history_.toRedo() : history_.toUndo();
}

bool PendingEdits::changesRows(vornEditStep step) noexcept {
  const auto* const operation = operationOf(step);
  return isEndOfSession(step) || (operation && !operation->empty());
}

void PendingEdits::beginStep(vornEditStep step) {
  Step next{.kind = step, .operation = operationOf(step), .previous = {}, .report = {}};
  if (isEndOfSession(step) && delta_.open() && delta_.tryToLock()) finish(step == vornEditStepSave);
  if (next.operation) next.previous = exchange(*next.operation, step, next.report);
  step_ = std::move(next);
}

void PendingEdits::endStep(bool isCommitted) noexcept {
  std::optional<Step> step = std::exchange(step_, std::nullopt);
  if (!step || !isCommitted) return;
  if (isEndOfSession(step->kind)) return forget();
  if (!step->operation) return;
  *step->operation = std::move(step->previous);
  if (step->kind == vornEditStepAbort) return history_.drop();
  report_ = std::move(step->report);
  step->kind == vornEditStepUndo ? history_.onUndone() : history_.onRedone();
}

void PendingEdits::continueFrom(PendingEdits& earlier) {
  if (table_.fields != earlier.table_.fields) earlier.history_.moveFields(table_.indexesOf(earlier.table_));
  delta_.continueFrom(earlier.delta_);
  // Cascades open and release a table for each row that they delete. Reading all records each time would take too long.
  recorded_.swap(earlier.recorded_);
  recordedAt_ = std::exchange(earlier.recordedAt_, std::nullopt);
  history_ = std::exchange(earlier.history_, {});
  version_ = earlier.version_ + 1;
  areRecordsShared_ = earlier.areRecordsShared_;
  report_ = std::move(earlier.report_);
}

// --- The end of the session ------------------------------------------------------------------------

void PendingEdits::deleteStoredRows(const IdSet& ids) {
  if (!ids.count()) return;
  const auto rows = table_.update(newFilterForChange(table_.oidName.view(), {}, fidSetOf(ids).get()).get());
  for (Ref<IRow> row; fetchRow(*rows, row);) check(rows->DeleteRow());
}

// The deletions come first, because an update may give the unique value of a deleted row to another one. But if they
// also delete or detach related rows, an update may have related these to a row that stays. Then the updates come
// first, and only the values of unique fields wait for the deletions.
void PendingEdits::save() {
  const IdSet deleted = delta_.findIds(kIsDeletedRecord);
  if (table_.canInsert && !table_.canUpdate)  // drops the updates; see IDatasetEditImpl::StopEditing
    return deleteStoredRows(deleted);
  const bool updatesFirst = table_.deletesRelatedRows();
  if (!updatesFirst) deleteStoredRows(deleted);
  const IdSet unique = table_.isRegistered() ? uniqueFieldsOf(table_) : IdSet();
  IdSet unfinished;  // rows that lack their unique values
  visitPairs(delta_.findIds(kIsUpdatedRecord), [&](const Pair& pair) {
    for (int32_t i = 0; i < table_.fieldCount; ++i) {
      if (i == table_.oidField || !pair.changed.contains(i)) continue;
      pair.changes.add(i);
      Variant none = Variant::null();
      const bool isUnique = unique.contains(i);
      if (isUnique) unfinished.add(pair.id);
      std::swap(pair.stored[i].value, isUnique ? static_cast<VARIANT&>(none) : pair.record[i].value);
    }
    return true;
  });
  if (updatesFirst) deleteStoredRows(deleted);
  visitPairs(unfinished, [&](const Pair& pair) {
    int64_t field = 0;
    for (IdWalk walk; walk.next(unique, field);) {
      if (!pair.changed.contains(field)) continue;
      pair.changes.add(static_cast<int32_t>(field));
      std::swap(pair.stored[field].value, pair.record[field].value);
    }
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
  recordedAt_.reset();
  countedAt_.reset();
  change.commit();
}

void PendingEdits::forget() noexcept {
  ++version_;
  ++generation_;
  step_.reset();
  history_.clear();
  report_.reset();
  recordedAt_.reset();
  countedAt_.reset();
  areRecordsShared_ = false;
  delta_.close();
  delta_.unlock();
}

bool PendingEdits::drop() {
  if (!delta_.tryToLock()) throwBeingEdited(table_);
  const bool hadTable = delta_.drop();
  forget();
  return hadTable;
}

// --- Other changes -------------------------------------------------------------------------------

void PendingEdits::onStoredRowChanged(int64_t id) {
  ++version_;
  const Ref<IRow> row = delta_.isLocked() && delta_.open() ? findRecord(id) : nullptr;
  const Ref<IRow> stored = row ? findStored(id) : nullptr;
  if (!stored) return;
  const DeltaRecord record = delta_.recordOf(*row);
  const ChangedFields changed(record.changed);
  const std::span<RowValueSlot> values = storedSlots_.of(*queryOrThrow<IRowSetup>(stored));
  FieldValues current;
  for (int32_t i = 0; i < table_.fieldCount; ++i)
    if (i != table_.oidField && !changed.contains(i)) current.emplace(i, values[i].value);
  write(*row, std::move(current), record.isDeleted, changed);
}

void PendingEdits::onStoredRowDeleted(int64_t id) {
  ++version_;
  if (!delta_.isLocked() || !delta_.open()) return;
  removeRecords({&id, 1});
}

}  // namespace vorn

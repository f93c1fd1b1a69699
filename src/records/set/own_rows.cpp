/*
 * Holds the rows of a record set, first in a MemTable and after moveToTable in a stored table.
 * RowInserter maps incoming values to the fields and either appends them to memory or, at the
 * memory limit, has the rows moved and inserts through a RowPump. A non-null memory_ means that
 * the rows are still in memory. Insert cursors are listed in OwnRows, whose commitInserts flushes
 * them together, and flushes that fail there are counted and then reported.
 */
#include "records/set/own_rows.h"

#include <algorithm>
#include <unordered_set>

#include <vorn/errors.h>
#include <vorn/workspace_connections.h>

#include "core/elements/value_object.h"
#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/shared_fields.h"
#include "core/tables/held_row.h"
#include "core/tables/table_copy.h"
#include "core/workspace/atomic_change.h"
#include "core/workspace/workspaces.h"
#include "framework/cloning/cloning.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "records/set/new_table.h"
#include "records/set/record_fields.h"

namespace vorn {
namespace {

Ref<IWorkspace> defaultScratchWorkspace() {
  Ref<IScratchWorkspaceSource> source;
  check(create(CLSID_ScratchWorkspaceSource, source));
  return ask(*source, &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
}

bool isScratchWorkspace(IWorkspace* workspace) {
  return MerivalUtil::factoryClassOf(workspace) == CLSID_ScratchWorkspaceFactory;
}

// Replaces names that are empty or repeated.
void adaptToScratch(IFields& fields) {
  std::unordered_set<std::u16string, FoldCaseHash, FoldCaseEqual> names;
  for (int32_t i = 0, count = ask(fields, &IFields::get_FieldCount); i < count; ++i) {
    const auto field = queryOrThrow<IFieldEdit>(fieldAt(fields, i));
    std::u16string name = ask(*field, &IField::get_Name).str();
    // Names are compared without regard to case. NAME, an empty name and Name become NAME, Field2
    // and Field3, with an underscore added if another field already has the new name.
    if (!name.empty() && names.insert(name).second) continue;
    name = u"Field" + toUtf16(std::to_string(i + 1));
    while (fieldIndexOf(fields, name) != -1) name += u'_';
    check(field->put_Name(BString(name)));
    check(queryOrThrow<IFieldsEdit>(&fields)->putref_Field(i, field.get()));
  }
}

bool hasObjectId(IRow& row) {
  int64_t oid = -1;
  return succeeded(row.get_OID(&oid)) && oid != 0 && oid != -1;
}

// Inserts and deletes a row, so that the ObjectIDs of later ones are higher than this one. The table must be empty.
// Does nothing if the table refuses a row without values.
void withholdIds(IFields& fields, ITable& table, int64_t lastId) {
  const HRESULT inserted = guard([&] {
    RowPump pump(fields, table, RowPump::Ids::Keep);
    check(queryOrThrow<IRowBufferImpl>(&pump.buffer())->PutOID64(lastId));
    pump.insert();
    pump.flush();
  });
  // A null filter selects every row, so a call after real rows were stored would delete them too.
  if (succeeded(inserted)) check(table.DeleteSearchedRows(nullptr));
}

// Gives a row object in memory the ObjectID that its row has in the table, so that a client that holds it can delete
// it.
void followMove(IRow& row, int64_t id) noexcept {
  int64_t old = -1;
  if (failed(row.get_OID(&old)) || old == id || id == -1) return;
  if (const auto own = query<IRowBufferImpl>(&row)) static_cast<void>(own->PutOID64(id));
}

// Matches the fields of a row, which may belong to any table, by name. `columns` are the same fields under the names
// that they have in the stored table.
FieldMap mapRow(IFields& ofRow, IFields& fields, IFields& columns) {
  FieldMap map = mapFieldsByName(ofRow, fields);
  if (&columns != &fields) {
    // A row from the stored table can carry a name from adaptToScratch, such as Field2 for a
    // nameless field. This match counts only where the record set's own names gave none and the
    // target is still free.
    const FieldMap stored = mapFieldsByName(ofRow, columns);
    for (size_t i = 0; i < map.size(); ++i)
      if (map[i] == -1 && !std::ranges::count(map, stored[i])) map[i] = stored[i];
  }
  const int32_t id = objectIdIndexOf(ofRow), ownId = objectIdIndexOf(fields);
  if (id != -1 && ownId != -1 && map[id] == -1 && !std::ranges::count(map, ownId)) map[id] = ownId;
  for (int32_t i = 0; i < std::ssize(map); ++i)
    if (map[i] == ownId && i != id) map[i] = -1;  // an ordinary field with the name of the ObjectID
  completeRowMap(ofRow, fields, map);
  return map;
}

}  // namespace

// Starts in memory: table_ owns the MemTable, and memory_ merely points to it. The deep copy keeps
// later changes to the caller's fields away from the rows.
OwnRows::OwnRows(IFields& fields)
    : table_(make<MemTable, ITable>()),
      memory_(static_cast<MemTable*>(table_.get())),
      fields_(deepCopyOf(Ref<IFields>(&fields))) {
  if (const auto slots = query<IFieldsInfo>(fields_)) check(slots->ResetFieldMap());
  memory_->setFields(fields_.get());
}

// Rows in memory go with table_. A temporary stored table is closed to changes and then dropped;
// failures are swallowed, since a destructor must not throw.
OwnRows::~OwnRows() {
  if (memory_) return;
  refuseChanges();
  static_cast<void>(guard([&] {
    if (isTableTemporary()) dropTable(*table_);
  }));
}

bool OwnRows::isTableTemporary() const {
  return !isPublished_ || isScratchWorkspace(workspaceOfTable(table_.get()).get());
}

void OwnRows::refuseChanges() noexcept {
  if (memory_) return memory_->setSuccessor(nullptr);
  static_cast<void>(guard([&] {
    const auto rows = query<IReplacedRows>(table_);
    if (rows && isTableTemporary()) check(rows->RefuseChanges());
  }));
}

void OwnRows::setTransformers(const Transformers& transformers) noexcept {
  transformers_ = transformers;
  if (memory_) memory_->setTransformers(transformers);
}

// Until the commit, the members of this object stay as they are, so a failure leaves the rows in
// memory and NewTable drops the partial table. Does nothing if the rows have already moved.
void OwnRows::moveToTable(const ScratchSettings& settings) {
  if (!memory_) return;
  const std::vector<Ref<IRow>>& rows = memory_->rows();
  const bool keepsIds = rows.empty() || hasObjectId(*rows.front());
  const Ref<IWorkspace> workspace = settings.workspace ? settings.workspace : defaultScratchWorkspace();
  const Ref<IFields> columns = copyOfFields(*fields_);
  AtomicChange change(workspace.get());
  renameTakenDomains(*columns, *workspace);
  if (isScratchWorkspace(workspace.get())) adaptToScratch(*columns);
  NewTable stored(createWithCorrectNames(*columns, *workspace,
                                         [&] { return createWithFreeName(*workspace, settings.tableName, *columns); }));
  locateInNewTable(*columns, *stored);
  std::vector<AdaptedField> described;
  for (int32_t i = 0, count = ask(*columns, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> field = fieldAt(*fields_, i);
    const BString column = ask(*fieldAt(*columns, i), &IField::get_Name);
    // Several record sets may store their rows in this workspace, which has one object for each domain.
    if (ask(*field, &IField::get_Domain) || ask(*field, &IField::get_Name).view() != column.view())
      described.push_back({column.str(), field});
  }
  Ref<IFields> storedColumns = ask(*stored, &ITable::get_Fields), storedFields = describe(storedColumns, described);
  ArrivalOrder order;
  std::vector<int64_t> ids;
  ids.reserve(rows.size());
  const int64_t lastId = memory_->lastId();
  const auto hasLastId = [&](const Ref<IRow>& row) { return ask(*row, &IRow::get_OID) == lastId; };
  // If rows 1, 2 and 3 were added and 3 was deleted, the table could give the id 3 to the next new
  // row. This has to run while the table is still empty.
  if (keepsIds && lastId && std::ranges::none_of(rows, hasLastId)) withholdIds(*columns, *stored, lastId);
  {
    RowPump pump(*columns, *stored, keepsIds ? RowPump::Ids::Keep : RowPump::Ids::New);
    for (const Ref<IRow>& row : rows) order.add(ids.emplace_back(pump.push(*row)));
    pump.flush();
  }
  change.commit();
  // Waits for the commit, so that a failed move leaves the clients' rows with their old ids, and
  // comes before Clear, because rows refers to the list inside memory_.
  for (size_t i = 0; i < ids.size(); ++i) followMove(*rows[i], ids[i]);
  Ref<ITable> table = stored.keep();
  // The order matters: memory_ points into the object that table_ holds, so its last use comes
  // before table_ is replaced.
  memory_->setSuccessor(table);
  static_cast<void>(std::exchange(memory_, nullptr)->Clear());
  table_ = std::move(table);
  fields_ = std::move(storedFields);
  columns_ = std::move(storedColumns);
  adapted_ = std::move(described);
  order_ = std::move(order);
  keepsIds_ = keepsIds;
}

// Puts the original field back in place of the stored column that was adapted for it. A column
// that has since been removed or has another type is left as the table gives it.
Ref<IFields> OwnRows::describe(const Ref<IFields>& columns, const std::vector<AdaptedField>& adapted) {
  if (adapted.empty()) return columns;
  Ref<IFields> fields = copyOfFields(*columns);
  for (const auto& [column, field] : adapted) {
    const int32_t index = fieldIndexOf(*columns, column);
    if (index != -1 && ask(*fieldAt(*columns, index), &IField::get_Type) == ask(*field, &IField::get_Type))
      check(queryOrThrow<IFieldsEdit>(fields)->putref_Field(index, field.get()));
  }
  return fields;
}

const Ref<IFields>& OwnRows::fields() {
  if (memory_) return fields_;
  if (Ref<IFields> columns = ask(*table_, &ITable::get_Fields); columns != columns_) {
    fields_ = describe(columns, adapted_);
    columns_ = std::move(columns);
  }
  return fields_;
}

void OwnRows::commitInserts() {
  // One failed flush does not keep the other cursors from being flushed; the losses are reported
  // together afterwards.
  for (ICursor* cursor : insertCursors_) flushOrCountLoss(*cursor);
  requireNoLossSince(reportedLosses_);
}

Ref<ICursor> OwnRows::search(bool recycling) const {
  if (!memory_) return order_.search(*table_, recycling);
  Ref<ICursor> cursor;
  check(static_cast<IMemTableImpl*>(memory_)->Search(flag(recycling), cursor.out()));
  return cursor;
}

void OwnRows::flushOrCountLoss(ICursor& cursor) noexcept {
  if (failed(cursor.Flush())) ++losses_;
}

void OwnRows::requireNoLossSince(uint32_t& knownLosses) const {
  // The known count is updated before the throw, so each holder hears of a loss once: with 1 known
  // and 2 counted it throws, and the next call passes unless more is lost.
  if (std::exchange(knownLosses, losses_) != losses_)
    throw Failure(error::DatabaseError, u"Rows that were inserted into the record set could not be written.");
}

// --- Inserting -----------------------------------------------------------------------------------

RowInserter::RowInserter(std::shared_ptr<OwnRows> rows, IFields& source, const ScratchSettings& settings)
    : rows_(std::move(rows)),
      settings_(settings),
      memoryLimit_(settings.memoryLimit),
      fields_(rows_->fields()),
      source_(&source),
      map_(mapFieldsByName(source, *fields_)),
      intoMemory_(*fields_, map_),
      knownLosses_(rows_->losses_) {}

// Takes an opened cursor off the list and writes what it still holds. A failure cannot be thrown
// here, so it is counted and surfaces in a later commitInserts or another inserter's flush.
RowInserter::~RowInserter() {
  if (std::erase(rows_->insertCursors_, cursor_.get())) rows_->flushOrCountLoss(*cursor_);
}

void RowInserter::matchFields(IRowBuffer& row) {
  Ref<IFields> given = ask(row, &IRowBuffer::get_Fields);
  if (!given) refuseRow();
  if (given == source_) return;
  map_ = mapRow(*given, *fields_, rows_->memory() ? *fields_ : *rows_->columns_);
  intoMemory_ = FieldPlan(*fields_, map_);
  // The pumps were built with the old map, so pumpFor has to make new ones; cursor_ stays open.
  keeping_.reset();
  renumbering_.reset();
  source_ = std::move(given);
}

int64_t RowInserter::insert(IRowBuffer& values, RowId id) {
  matchFields(values);
  return insertValues(values, id);
}
// Skips matchFields, so the values must be in the order of the fields matched last, or of the
// constructor's source if no row was matched.
int64_t RowInserter::insert(std::span<const Variant> values, RowId id) { return insertValues(values, id); }

template <class Values>
int64_t RowInserter::insertValues(Values& values, RowId id) {
  // With a limit of 1000, the row that arrives when 1000 are in memory causes the move, after
  // which the limit no longer counts.
  if (MemTable* memory = rows_->memory(); memory && memory->rows().size() < memoryLimit_) {
    Ref<IRow> row = memory->newRow();
    intoMemory_.copy(values, *row);
    return memory->append(std::move(row), id);
  }
  rows_->moveToTable(settings_);
  RowPump& pump = pumpFor(id);
  pump.fill(values);
  // A MemTable gets the transformers through setTransformers; for a stored row they are applied
  // here, to the filled buffer before it is inserted.
  if (!rows_->transformers_.empty()) rows_->transformers_.apply(query<IRow>(&pump.buffer()).get());
  const int64_t oid = pump.insert();
  rows_->order_.add(oid);
  return oid;
}

RowPump& RowInserter::pumpFor(RowId id) {
  const bool keeps = id == RowId::Kept && rows_->keepsIds_;
  // Both pumps share one cursor, so rows that keep their ids and rows that get new ones can
  // alternate.
  std::optional<RowPump>& pump = keeps ? keeping_ : renumbering_;
  if (pump) return *pump;
  ITable& table = *rows_->table();
  if (!cursor_) {
    // An open cursor of the table would fail, too.
    if (!areKept(*fields_, *rows_->fields())) throw Failure(error::CursorInvalidated);
    if (!hasValue(table.Insert(VARIANT_TRUE, cursor_.out())))
      throw Failure(E_FAIL, u"The table of the record set does not accept rows.");
    rows_->insertCursors_.push_back(cursor_.get());
  }
  return pump.emplace(map_, *cursor_, *ask(table, &ITable::CreateRowBuffer),
                      keeps ? RowPump::Ids::Keep : RowPump::Ids::New);
}

// Reports a failure of this cursor first, and then losses counted for other cursors since this
// inserter last looked.
void RowInserter::flush() {
  if (cursor_) check(cursor_->Flush());
  rows_->requireNoLossSince(knownLosses_);
}

}  // namespace vorn

#include "storage/cursors/insert_cursor.h"

#include <utility>

#include "core/tables/new_ids.h"
#include "platform/values/variant.h"

namespace vorn::storage {
namespace {

// Whether the rows are of a class of their own, which may have hooks.
bool hasOwnRows(const TableSchema& table) {
  const Guid& rows = table.rowClass;
  return table.key >= 0 && rows != CLSID_Row && rows != CLSID_Object && rows != CLSID_Feature;
}

// For each new row, SQLite searches sqlite_sequence for the table, from the beginning. With hundreds of tables, that
// can take longer than the rest of the insert. So each batch first moves the table's entry to the front. If other
// programs have added a second entry, SQLite uses the first.
void moveSequenceToFront(Connection& connection, const TableSchema& table) {
  connection.run(
      "UPDATE sqlite_sequence SET rowid = (SELECT min(rowid) - 1 FROM sqlite_sequence) "
      "WHERE rowid = (SELECT min(rowid) FROM sqlite_sequence WHERE name = ?)",
      table.name);
}

}  // namespace

InsertCursor::Target::Target(Table& table)
    : schema(table.schema()), values(schema), writer(table.connection(), schema, table.workspace().isScratch()) {}

InsertCursor::InsertCursor(Table& table, Options options)
    : table_(&table),
      options_(options),
      target_(std::make_unique<Target>(table)),
      watch_(table.connection(), target_->schema, table.schemaReadAt(),
             TableQuery(*target_->schema, nullptr, table.connection()).fields()) {
  offerFeatures(target_->schema->shape >= 0);
}

// A failure cannot be reported here. Callers that need the result call Flush first.
void InsertCursor::FinalRelease() noexcept {
  if (waiting_ && !table_->isLoading()) static_cast<void>(guard([&] { table_->connection().flush(); }));
}

void InsertCursor::requireKept(uint64_t batch) {
  if (batch && table_->connection().wasLost(batch))
    throw Failure(error::DatabaseError, u"Rows that this cursor inserted since the last flush could not be written.");
}

HRESULT InsertCursor::insert(IRowBuffer* buffer, Keep keep, VARIANT* oid) noexcept {
  if (!buffer) return E_POINTER;
  if (isInvalidated()) return refuse<ICursor>(error::CursorInvalidated);
  return attempt<ICursor>([&]() -> HRESULT {
    keep.id |= table_->areObjectIdsSuspended();
    keep.globalId |= table_->areGlobalIdsSuspended();
    if (!options_.silent && (table_->recordsWrites() || hasOwnRows(*target_->schema)))
      return insertObject(*buffer, keep, oid);
    BString globalId;
    const auto insertRow = [&](uint64_t waiting) {
      if (waiting != waiting_) requireKept(waiting_);
      if (!waiting || waiting != waiting_) followSchema();
      if (waiting && waiting != waiting_) moveSequenceToFront(table_->connection(), *target_->schema);
      waiting_ = waiting;
      target_->values.read(*buffer);
      globalId = chooseGlobalId(keep.globalId);
      const int64_t id = target_->writer.insert(target_->values, chooseId(keep), globalId.view());
      // Without anyId, the buffer may be a stored row, which must keep the checksum of its own shape.
      if (keep.anyId) target_->values.putChecksum(target_->schema->shape, target_->writer.shapeChecksum());
      return id;
    };
    const int64_t id = table_->connection().writeWithCurrentSchema(
        [&] { return table_->insertInBatch(options_.buffering, insertRow); });
    table_->ids().onInserted(id);
    if (keep.id) table_->ids().onStored(id);
    returnIds(*buffer, id, globalId, oid);
    if (!options_.silent) table_->notifyInserted(id);
    return S_OK;
  });
}

// Fields that were added since the cursor was opened are written, too.
void InsertCursor::followSchema() {
  watch_.require();
  if (table_->currentSchema() != target_->schema) target_ = std::make_unique<Target>(*table_);
}

// Inserts the row through a row object, so that its hooks run, or the edit session records it. Outside of the session,
// the rows of a buffering cursor join the batch.
HRESULT InsertCursor::insertObject(IRowBuffer& buffer, Keep keep, VARIANT* oid) {
  watch_.require();
  requireKept(waiting_);
  const auto insertRow = [&]() -> HRESULT {
    Ref<ICursor> objects;  // released within the batch, because it would commit the row afterwards
    RETURN_IF_FAILED(table_->openObjectCursor(VARIANT_FALSE, nullptr, objects.out()));
    if (!keep.id && !keep.globalId) return objects->InsertRow(&buffer, oid);
    // InsertRowWithGlobalID writes the record with another InsertCursor, which also keeps a given ObjectID while the
    // generation of ObjectIDs is suspended.
    const auto keeping = query<ICursorImpl>(objects);
    return keep.anyId ? keeping->InsertRowWithIDs(&buffer) : keeping->InsertRowWithGlobalID(&buffer, oid);
  };
  return options_.buffering && !table_->recordsWrites() ? table_->storeInBatch(waiting_, insertRow) : insertRow();
}

// Returns nothing to let SQLite assign the rowid.
std::optional<int64_t> InsertCursor::chooseId(Keep keep) {
  if (target_->schema->key < 0) return std::nullopt;
  const auto given = keep.id ? wholeNumberOf(target_->values.value(target_->schema->key)) : std::nullopt;
  const bool isKept = given && (keep.anyId || (*given != 0 && *given != -1));
  return isKept ? given : table_->ids().next(*target_->schema);
}

BString InsertCursor::chooseGlobalId(bool keep) {
  if (target_->schema->globalId < 0) return {};
  const VARIANT& given = target_->values.value(target_->schema->globalId);
  return keep && given.vt == VT_BSTR && given.bstrVal ? view(given.bstrVal) : newGlobalId();
}

// Returns the new row's ObjectID in `oid`, which may be null, and both ids to the buffer. The row is inserted by now,
// so it is no failure if the buffer does not take them.
void InsertCursor::returnIds(IRowBuffer& buffer, int64_t id, const BString& globalId, VARIANT* oid) noexcept {
  if (oid) VariantInit(oid);
  if (target_->schema->key < 0) return;
  if (oid) *oid = variantOfId(id).detach();
  if (const auto ids = query<INewRowIds>(&buffer))
    static_cast<void>(ids->PutNewIds(id, globalId.empty() ? nullptr : BSTR(globalId)));
}

HRESULT InsertCursor::Flush() noexcept {
  return attempt<ICursor>([&] {
    const uint64_t waiting = std::exchange(waiting_, 0);  // a failure of this flush reports the loss
    const bool flushed = !table_->isLoading() && table_->connection().flush();
    requireKept(waiting);
    return flushed ? S_OK : S_FALSE;
  });
}

}  // namespace vorn::storage

/*
 * Puts the workspace's edit session between a table and its callers. Reading methods ask findEdits
 * for the session's view of the table and use the stored rows if there is none. Writing methods
 * ask recordsWrites whether the session must record the write: if so, rows pass one by one through
 * record, recordDeletion or an object cursor, otherwise they are written directly. The remaining
 * classes forward questions about undo, redo and changes to the session, and create rows with ids
 * that the caller has chosen.
 */
#include "storage/table/table_edit_session.h"

#include "core/errors.h"
#include "core/tables/cursor_util.h"
#include "core/tables/cursors.h"
#include "core/tables/search_series.h"
#include "core/tables/searches.h"
#include "framework/cloning/cloning.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/relationships/related_notifier.h"
#include "storage/schema/delta_tables.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// The rows of an edited table with these ids, in this order.
class EditedRowsCursor final : public Implements<EditedRowsCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"EditedRowsCursor"};
  EditedRowsCursor(Table& table, std::vector<int64_t> ids)
      : table_(&table), fields_(table.schema()->fieldObjects), ids_(std::move(ids)) {
    // The cursor acts as a feature cursor only if the table has a shape field.
    offerFeatures(table.schema()->shape >= 0);
  }
  IFields* fields() const noexcept { return fields_.get(); }
  // Skips ids without a row: for the ids 4, 7 and 9, of which 7 is deleted, the cursor gives rows
  // 4 and 9. Other errors end the reading. A null result means that no ids are left.
  Ref<IRow> nextRow() {
    Ref<IRow> row;
    while (!row && next_ < ids_.size()) checkExcept<error::RowNotFound>(table_->getWholeRow(ids_[next_++], row.out()));
    // The caller works with the fields from the time the cursor was made, so a row with other
    // fields must not be handed out.
    if (row) requireSameFields(*fields_, *ask(*row, &IRow::get_Fields));
    return row;
  }

 private:
  const Ref<Table> table_;
  const Ref<IFields> fields_;
  const std::vector<int64_t> ids_;
  size_t next_ = 0;
};

// Inserts new row objects as IRow::Store does outside an edit session.
class NewRowCursor final : public Implements<NewRowCursor, InsertingCursor> {
 public:
  static constexpr ClassInfo about{.name = u"NewRowCursor"};
  // The table is held by plain reference, because record makes this cursor for a single StoreRow
  // call.
  explicit NewRowCursor(Table& table) noexcept : table_(table) {}

  IFields* fields() const noexcept { return table_.schema()->fieldObjects.get(); }
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept override {
    return attempt<ICursor>([&] {
      const auto row = query<IRow>(buffer);
      table_.writeStoredRow(*row, table_.writeTools());
      *oid = Variant(requireObjectId(*row)).detach();
    });
  }

 private:
  Table& table_;
};

}  // namespace

// --- TableEditSession ----------------------------------------------------------------------------

bool TableEditSession::showsEdits() { return table().workspace().findSession(table()) != nullptr; }
// A false result is no error, it means that the write goes directly to the table. Failures are
// thrown, so the methods that return an HRESULT call this inside attempt.
bool TableEditSession::recordsWrites() {
  check(table().requireNotReplaced());
  return table().workspace().requireSession(table()) != nullptr;
}

// For callers that cannot go on without a session. Use findSession where its absence is a normal
// case.
Ref<IEditSession> TableEditSession::editSession() {
  Ref<IEditSession> session = table().workspace().findSession(table());
  if (!session) throw Failure(E_UNEXPECTED, schema()->name + u" is not being edited.");
  return session;
}

// Returns null if the table shows no edits or has no delta table, so the result has to be tested.
Ref<Table> TableEditSession::openDeltaTable() {
  if (!showsEdits() || !findDeltaTable(connection(), schema()->id)) return nullptr;
  return table().workspace().openTable(schema()->name + kDeltaSuffix);
}

// Success with a null `edits` means that the stored rows are to be read.
HRESULT TableEditSession::findEdits(Ref<ITable>& edits) noexcept {
  if (!table().workspace().isEditingTables()) return S_OK;
  return attempt<ITable>([&] { edits = query<ITable>(table().workspace().findSession(table())); });
}

// Also looks at the tables that the filter's subqueries name. If this table has no session, its
// query runs on stored rows, and a subquery on a table with pending edits would miss those edits,
// so it is refused. Delta tables are exempt.
HRESULT TableEditSession::findEdits(IQueryFilter* filter, Ref<ITable>& edits) noexcept {
  RETURN_IF_FAILED(findEdits(edits));
  if (edits || !filter || !table().workspace().isEditingTables()) return S_OK;
  return attempt<ITable>([&] {
    selections::refuseSubqueriesOnEdits(*filter, [&](const std::u16string& name) {
      const int32_t id = idOfClass(connection(), name);
      return hasPendingEdits(connection(), id) && !isDeltaTable(connection(), id);
    });
  });
}

// --- Reading ---

HRESULT TableEditSession::getWholeRow(int64_t oid, IRow** row) noexcept {
  Ref<ITable> edits;
  RETURN_IF_FAILED(findEdits(edits));
  return edits ? edits->GetRow(oid, row) : TableRows::getStoredWholeRow(oid, row);
}

HRESULT TableEditSession::GetRow(int64_t oid, IRow** row) noexcept {
  Ref<ITable> edits;
  RETURN_IF_FAILED(clearOut(row));
  // Comes before the choice between session and stored rows, so that a replaced table is refused
  // in both cases.
  RETURN_IF_FAILED(table().requireNotReplaced());
  RETURN_IF_FAILED(findEdits(edits));
  return edits ? edits->GetRow(oid, row) : TableRows::GetRow(oid, row);
}

HRESULT TableEditSession::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  Ref<ITable> edits;
  RETURN_IF_FAILED(findEdits(edits));
  if (!edits) return TableRows::GetRows(oids, recycling, cursor);
  // The session serves only as a sign here. The cursor fetches each row with getWholeRow, which
  // looks for the session again, so it also shows edits made after it was opened.
  return produce<ITable>(cursor, [&] { return make<EditedRowsCursor, ICursor>(table(), objectIdsIn(oids)); });
}

HRESULT TableEditSession::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  Ref<ITable> edits;
  RETURN_IF_FAILED(findEdits(filter, edits));
  return edits ? edits->RowCount(filter, count) : TableRows::RowCount(filter, count);
}

HRESULT TableEditSession::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  Ref<ITable> edits;
  RETURN_IF_FAILED(findEdits(filter, edits));
  return edits ? edits->Search(filter, recycling, cursor) : TableRows::Search(filter, recycling, cursor);
}

// Goes through Search, so rows that exist only in the session are found too. Recycled rows are
// enough because nothing but the id is kept.
std::vector<int64_t> TableEditSession::idsOf(IQueryFilter* filter) {
  std::vector<int64_t> ids;
  Ref<ICursor> found;
  check(Search(filter, VARIANT_TRUE, found.out()));
  for (Ref<IRow> row; fetchRow(*found, row);) ids.push_back(requireObjectId(*row));
  return ids;
}

// --- Writing ---

// The session's own writing cursors run no hooks of the rows and send no events.
HRESULT TableEditSession::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  bool isRecorded = false;
  RETURN_IF_FAILED(attempt<ITable>([&] { isRecorded = recordsWrites(); }));
  // A recorded update writes through row objects, and `recycling` then has no effect.
  return isRecorded ? openObjectCursor(VARIANT_TRUE, filter, cursor) : TableRows::Update(filter, recycling, cursor);
}

HRESULT TableEditSession::Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  bool isRecorded = false;
  RETURN_IF_FAILED(attempt<ITable>([&] { isRecorded = recordsWrites(); }));
  // `buffered` reaches only the direct path, as the object cursor has no such option.
  return isRecorded ? openObjectCursor(VARIANT_FALSE, nullptr, cursor) : TableRows::Insert(buffered, cursor);
}

Stored TableEditSession::record(IRow& row) {
  const int64_t id = requireObjectId(row);
  const Ref<IEditSession> session = editSession();
  Connection::Change change(connection(), Connection::Change::Purpose::Provisional);
  // Asked before the row is stored, because the answer selects the way of recording and is also
  // the result of the method.
  const bool isNew = table().ids().isCreated(id);
  if (isNew) {
    // The session gets a cursor whose InsertRow writes the row object with the table's own tools.
    check(session->StoreRow(&row, nullptr, make<NewRowCursor, ICursor>(table()).get(), nullptr));
  } else {
    check(session->InsertDeltaUpdate(&row, nullptr, nullptr));
    // Counted here because an update does not pass through writeStoredRow, as a new row does.
    ++connection().history().rowWrites(schema()->name);
  }
  // Reached only if the session has accepted the row.
  change.commit();
  return isNew ? Stored::Inserted : Stored::Updated;
}

bool TableEditSession::recordDeletion(int64_t id) {
  Ref<IRowBuffer> row;
  // The session needs a buffer to find the row, but only its id matters, so the other values are
  // left as created.
  check(table().CreateRowBuffer(row.out()));
  check(query<IRowBufferImpl>(row)->PutOID64(id));
  Connection::Change change(connection(), Connection::Change::Purpose::Provisional);
  const HRESULT deleted = editSession()->InsertDeltaCopy(row.get(), nullptr);
  const bool exists = deleted != error::RowNotFound;
  // A missing row is an answer and not a failure. The error object that the call left on this
  // thread is then cleared, so that no later caller takes it for its own.
  if (exists)
    check(deleted);
  else
    static_cast<void>(SetErrorInfo(0, nullptr));
  // Adds 1 for a deleted row and 0 for a missing one.
  connection().history().rowWrites(schema()->name) += exists;
  change.commit();
  return exists;
}

HRESULT TableEditSession::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ITable>([&]() -> HRESULT {
    if (!recordsWrites()) return TableRows::UpdateSearchedRows(filter, buffer);
    RowValues values(schema());
    values.read(*buffer);
    std::vector<int> changed;
    // The key, the GlobalID and the measures belong to each single row, so they are not copied
    // from the buffer. If the buffer has changes in the key at 0 and in the fields 3 and 5,
    // `changed` becomes 3 and 5.
    for (int i = 0; i < std::ssize(schema()->fields); ++i)
      if (i != schema()->key && i != schema()->globalId && !schema()->isMeasure(i) && values.isChanged(i))
        changed.push_back(i);
    // Spans all batches, while record opens its own change for each row within it.
    Connection::Change change(connection(), Connection::Change::Purpose::Provisional);
    RelatedNotifier related(table());
    std::vector<int64_t> updated;
    std::vector<Ref<IRow>> rows;
    Ref<ICursor> found;
    // Rows are not recycled, because a batch holds several of them at once and a recycled row
    // would be overwritten by the next fetch.
    check(Search(filter, VARIANT_FALSE, found.out()));
    // Each write makes the cursor start over, so many rows are read before they are written.
    const size_t rowsInBatch = related.rowsInBatch();
    // A batch that is not full ends the loop. With 100 rows in a batch, 250 found rows are handled
    // as 100, 100 and 50, and 200 rows need a third pass that finds none. The batch size must be
    // greater than 0, or an empty batch would count as full.
    do {
      rows.clear();
      for (Ref<IRow> row; rows.size() < rowsInBatch && fetchRow(*found, row);) {
        for (const int field : changed) {
          const Variant value = ownCopy(values.value(field));  // the row fits a shape to its class in place
          check(row->put_Value(field, &value));
        }
        rows.push_back(row);
      }
      std::vector<IRow*> written;
      for (const auto& row : rows) {
        // The notifier sees each row before its write and the whole batch after it, so this order
        // must be kept.
        related.beforeWrite(*row);
        record(*row);
        updated.push_back(requireObjectId(*row));
        written.push_back(row.get());
      }
      related.changed(written);
    } while (rows.size() == rowsInBatch);
    change.commit();
    // Events are sent after the commit, so listeners hear of no row whose update failed or was
    // undone by a later error.
    for (const int64_t id : updated) table().notifyUpdated(id);
    return S_OK;
  });
}

HRESULT TableEditSession::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt<ITable>([&]() -> HRESULT {
    if (!recordsWrites()) return TableRows::DeleteSearchedRows(filter);
    Connection::Change change(connection(), Connection::Change::Purpose::Provisional);
    // The ids are complete before the first deletion, so no cursor is reading while rows
    // disappear.
    const std::vector<int64_t> ids = idsOf(filter);
    // The change is handed to deleteRows, since this method does not commit it itself.
    deleteRows(ids, change, [&] {
      for (const int64_t id : ids) recordDeletion(id);
    });
    return S_OK;
  });
}

// --- TableDatasetEdit ----------------------------------------------------------------------------

HRESULT TableDatasetEdit::IsBeingEdited(VARIANT_BOOL* edited) noexcept {
  Workspace& workspace = table().workspace();
  // An edit session of the workspace counts for each of its tables, also for one without edits.
  return produce<IDatasetEdit>(edited, [&] { return workspace.hasEditSession() || table().showsEdits(); });
}

HRESULT TableDatasetEdit::leaveToWorkspace() noexcept {
  return refuse<IDatasetEditImpl>(error::NotSupported, u"The tables of a workspace are edited together.");
}

HRESULT TableDatasetEdit::HasUndos(VARIANT_BOOL* has) noexcept {
  // editSession throws if the table is not being edited, so the caller gets an error then and not
  // a false answer.
  return produce<IDatasetEditImpl>(has, [&] { return ask(*table().editSession(), &IEditSession::HasUndos); });
}
HRESULT TableDatasetEdit::HasRedos(VARIANT_BOOL* has) noexcept {
  return produce<IDatasetEditImpl>(has, [&] { return ask(*table().editSession(), &IEditSession::HasRedos); });
}
HRESULT TableDatasetEdit::CheckNoEditOperation() noexcept {
  return attempt<IDatasetEditImpl>([&] { return table().editSession()->CheckNoEditOperation(); });
}

// --- TableSessionChanges -------------------------------------------------------------------------

HRESULT TableSessionChanges::GetChanges(int32_t source, VARIANT_BOOL inserts, VARIANT_BOOL deletes,
                                        VARIANT_BOOL updates, IPropertySet** changes) noexcept {
  // Cleared before the session is looked for, so that the output is also defined if the table has
  // none.
  RETURN_IF_FAILED(clearOut(changes));
  return attempt<IEditSessionChanges>([&] { return edits()->GetChanges(source, inserts, deletes, updates, changes); });
}
HRESULT TableSessionChanges::HasChanges(int32_t source, VARIANT_BOOL* has) noexcept {
  RETURN_IF_FAILED(clearOut(has));
  return attempt<IEditSessionChanges>([&] { return edits()->HasChanges(source, has); });
}
HRESULT TableSessionChanges::GetBaseRow(int64_t oid, ICursor** cursor, IRow** row) noexcept {
  // Both outputs are cleared, as a failure may come before the session can set either.
  RETURN_IF_FAILED(clearOut(cursor, row));
  return attempt<IEditSessionChanges>([&] { return edits()->GetBaseRow(oid, cursor, row); });
}
HRESULT TableSessionChanges::SearchBaseTable(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  RETURN_IF_FAILED(clearOut(cursor));
  return attempt<IEditSessionChanges>([&] { return edits()->SearchBaseTable(filter, recycling, cursor); });
}

// Fails like editSession if the table is not being edited, so the methods above need no test of
// their own.
Ref<IEditSessionChanges> TableSessionChanges::edits() { return query<IEditSessionChanges>(table().editSession()); }

// --- TableRowCreation ----------------------------------------------------------------------------

HRESULT TableRowCreation::CreateRowWithIDs(int64_t oid, BSTR globalId, IRow** row) noexcept {
  return produce<ICreateRowWithIDs>(row, [&] {
    Ref<IRow> made;
    check(table().CreateRow(made.out()));
    const auto values = query<IRowBufferImpl>(made);
    // An id of 0 means that the row keeps the generated one.
    if (oid) {
      // The table would take any later Store of that row for an insert.
      if (hasStoredRow(connection(), *schema(), oid))
        throw Failure(error::DatabaseError,
                      u"The row exists, or its deletion has not been saved yet." + rowText(schema()->name, oid));
      // Must come before PutOID64, which replaces the generated id that is read here. If 12 was
      // generated and 40 is wanted, 12 is checked off and 40 is registered as created, so that
      // record takes the first Store of the row for an insert.
      table().ids().onStored(requireObjectId(*made));  // the generated id is not used
      table().ids().onCreated(oid);
      check(values->PutOID64(oid));
    }
    // Without a GlobalID field the value is ignored, and a null value leaves what CreateRow has
    // set.
    if (globalId && schema()->globalId >= 0) check(values->PutGuidValue(schema()->globalId, globalId));
    return made;
  });
}

}  // namespace vorn::storage

/*
 * Stores, updates and deletes single rows. WriteRow checks that the row belongs here, writes it
 * with tools built for the current schema, and afterwards clears the row's pending changes and
 * fires its events. Whether a write is an insert or an update depends on the row's id, or on its
 * owner flag in a table without ObjectIDs. While the table records writes, writeRow and removeRow
 * hand the edit to that record instead of the writer. DeleteRow goes through the deletion of sets.
 */
#include "storage/table/table_row_write.h"

#include <vorn/collections.h>

#include "storage/relationships/cascade.h"
#include "storage/relationships/related_notifier.h"
#include "storage/table/table.h"

namespace vorn::storage {

int64_t requireObjectId(IRow& row) {
  int64_t id = 0;
  if (failed(row.get_OID(&id))) throw Failure(error::RowNotFound, u"The row has no ObjectID.");
  return id;
}

void TableRowWrite::createIds() noexcept { ids_.emplace(connection()); }

TableRowWrite::WriteTools& TableRowWrite::writeTools() {
  // Schemas are compared by pointer, so a reloaded schema rebuilds the tools even if its content
  // is equal.
  const Table::Schema& current = table().currentSchema();
  if (!writeTools_ || writeTools_->schema != current)
    writeTools_.emplace(connection(), current, table().workspace().isScratch());
  return *writeTools_;
}

void TableRowWrite::insertRow(IRow& row, std::optional<int64_t> id, WriteTools& tools, RowWriter::Source source) {
  tools.values.read(row);
  std::u16string globalId;
  if (schema()->globalId >= 0) {
    const VARIANT& given = tools.values.value(schema()->globalId);
    // A GlobalID that the row already carries as a string is kept; otherwise the row gets a new
    // one.
    globalId = given.vt == VT_BSTR ? view(given.bstrVal) : newGlobalId();
  }
  table().insertInBatch(false, [&](uint64_t) { return tools.writer.insert(tools.values, id, globalId, source); });
  // Taken after the write, because the writer is reused from row to row and the checksum must be
  // that of this shape.
  tools.values.putChecksum(schema()->shape, tools.writer.shapeChecksum());
}

void TableRowWrite::updateRow(IRow& row, int64_t id, RowWriter::Source source) {
  connection().writeWithCurrentSchema([&] {
    // The tools are fetched inside the callback, so that they match the schema under which the
    // write runs.
    updateRow(row, id, writeTools(), source);
    return Stored::Updated;
  });
}

void TableRowWrite::updateRow(IRow& row, int64_t id, WriteTools& tools, RowWriter::Source source) {
  tools.values.read(row);
  connection().beforeUpdate(schema()->id, id);
  table().requireRow(tools.writer.update(tools.values, id, source), id);
  tools.values.putChecksum(schema()->shape, tools.writer.shapeChecksum());
}

bool TableRowWrite::removeRow(int64_t id, WriteTools& tools) {
  // A recorded deletion leaves the stored row alone, so the writer is called only when nothing
  // records.
  if (table().recordsWrites() ? table().recordDeletion(id) : tools.writer.remove(id)) return true;
  table().requireRow(Cascade::canReach(table()), id);
  return false;
}

void TableRowWrite::deleteRow(IRow& row, int64_t id) {
  Connection::Change change(connection());
  WriteTools& tools = writeTools();
  // The cascade is set up while the row still exists, and runs once it is gone. MarkDeleted and
  // the events follow the commit, so a deletion that fails leaves the row object unmarked.
  Cascade cascade = Cascade::ofSession(table(), id);
  table().requireRow(tools.writer.remove(id) || Cascade::canReach(table()), id);
  cascade.run();
  change.commit();
  if (const auto deleted = query<IRowImpl>(&row)) static_cast<void>(deleted->MarkDeleted());
  cascade.fireEvents();
}

void TableRowWrite::requireOwnRow(IRow& row) {
  check(table().requireNotReplaced());
  Ref<ITable> owner;
  // A row that names no table is accepted, as is one whose table has another implementation, such
  // as a host's class.
  if (!hasValue(row.get_Table(owner.out()))) return;
  const Table* const other = implementationOf<Table>(owner.get());
  if (!other || other == &table()) return;
  // A dropped table may have had the same name. Tables that are not registered have nothing else.
  const TableSchema &given = *other->schema(), &own = *schema();
  // Ids 7 and 7 match even if the names differ, 7 and 8 do not, and -1 and -1 match only if the
  // names are equal.
  const bool isSame = given.id == own.id && (own.id >= 0 || given.name == own.name);
  if (!isSame || other->connection().path() != connection().path())
    throw Failure(E_INVALIDARG, u"The row belongs to another table than " + schema()->name + u'.');
}

Stored TableRowWrite::writeRow(IRow& row, WriteTools& tools) {
  return table().recordsWrites() ? table().record(row) : writeStoredRow(row, tools);
}

Stored TableRowWrite::writeStoredRow(IRow& row, WriteTools& tools, RowWriter::Source source) {
  // Without a key nothing identifies a stored row, so the row must still have the flag that newRow
  // set, and it is inserted without an id.
  if (schema()->key < 0) {
    const auto own = query<IRowImpl>(&row);
    if (!own || !ask(*own, &IRowImpl::get_OwnerFlagA))
      throw Failure(error::NoOidField, u"A row without an ObjectID can be changed only through an update cursor.");
    insertRow(row, std::nullopt, tools, source);
    return Stored::Inserted;
  }
  const int64_t id = requireObjectId(row);
  // CreateRow may reserve id 12, for example. The first write then inserts row 12, markStored
  // reports it to the ids, and the next write updates it.
  if (ids().isCreated(id)) {
    insertRow(row, id, tools, source);
    return Stored::Inserted;
  }
  updateRow(row, id, tools);
  return Stored::Updated;
}

void TableRowWrite::markStored(IRow& row) noexcept {
  if (schema()->key >= 0) {
    if (int64_t id = 0; succeeded(row.get_OID(&id))) ids().onStored(id);
  } else if (const auto own = query<IRowImpl>(&row)) {
    // Clearing the flag keeps a second write from inserting the same row again.
    static_cast<void>(own->put_OwnerFlagA(VARIANT_FALSE));
  }
  if (const auto status = query<IRowStatusImpl>(&row)) static_cast<void>(status->ResetFieldChangeStates());
}

HRESULT TableRowWrite::WriteRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] {
    requireOwnRow(*row);
    const Stored stored = connection().writeWithCurrentSchema([&] {
      WriteTools& tools = writeTools();
      RelatedNotifier related(table());
      std::optional<Connection::Change> change;
      // With related objects, the row and their reactions must be committed or undone together.
      // Without them, no Change is opened here.
      if (related.hasTargets()) change.emplace(connection(), table().purposeOfWrites());
      related.beforeWrite(*row);
      const Stored written = writeRow(*row, tools);
      if (written == Stored::Updated) related.changed(*row);
      if (change) change->commit();
      return written;
    });
    markStored(*row);
    // Sinks are told last, when the row no longer has pending changes.
    table().notifyStored(*row, stored);
  });
}

HRESULT TableRowWrite::WriteRowUnnoticed(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] {
    requireOwnRow(*row);
    // Unlike WriteRow, this tells neither the related objects nor the sinks.
    connection().writeWithCurrentSchema([&] { return writeRow(*row, writeTools()); });
    markStored(*row);
  });
}

HRESULT TableRowWrite::DeleteRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  // A set with one member gives the row the same ownership check, cascade and events as a larger
  // set.
  Ref<ISet> rows;
  RETURN_IF_FAILED(create(CLSID_Set, rows));
  RETURN_IF_FAILED(rows->Add(row));
  return table().DeleteSet(rows.get());
}

HRESULT TableRowWrite::Reserved6() noexcept { return E_NOTIMPL; }
HRESULT TableRowWrite::Reserved7() noexcept { return E_NOTIMPL; }

HRESULT TableRowWrite::CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return table().openInsert(buffered, Table::InsertMode::Silent, cursor);
}

}  // namespace vorn::storage

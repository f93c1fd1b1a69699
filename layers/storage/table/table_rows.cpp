/*
 * Creates row objects, fetches them by ObjectID, and updates or deletes the rows that match a
 * filter. Reading goes through cached tools that last as long as the schema they were built for,
 * while edits use the writer of the table's row writing. An edit by filter first settles which
 * rows it concerns, because the edit itself or a second evaluation could change the answer.
 * Related objects are told before the commit and can still make the edit fail; event sinks are
 * told after it.
 */
#include "storage/table/table_rows.h"

#include <optional>

#include "core/errors.h"
#include "core/tables/changed_shape.h"
#include "core/tables/filters.h"
#include "core/tables/searches.h"
#include "storage/relationships/cascade.h"
#include "storage/relationships/related_notifier.h"
#include "storage/rows/row_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {

struct TableRows::ReadTools {
  explicit ReadTools(Table& table) : schema(table.schema()), maker(table, schema) {}

  // Must stay declared before the maker, which is constructed from it.
  const Table::Schema schema;
  RowMaker maker;
  std::string selectOne;  // SQL; empty until the first row is read
};

// Constructor and destructor are defined here because the unique_ptr needs the complete ReadTools
// to destroy it.
TableRows::TableRows() = default;
TableRows::~TableRows() = default;

TableRows::ReadTools& TableRows::readTools() {
  const Table::Schema& current = table().currentSchema();
  if (!readTools_ || readTools_->schema != current) readTools_ = std::make_unique<ReadTools>(table());
  return *readTools_;
}

// In a table without ObjectIDs, the row's owner flag marks it as not yet inserted.
Ref<IRow> TableRows::newRow() {
  Ref<IRow> row = readTools().maker.makeEmpty();
  if (schema()->key < 0) check(query<IRowImpl>(row)->put_OwnerFlagA(VARIANT_TRUE));
  return row;
}

std::vector<int64_t> TableRows::storedIdsOf(const TableQuery& rows) {
  std::vector<int64_t> ids;
  // The ids are read to the end before the caller changes a row, so the search does not run into
  // its own edits.
  Statement found = connection().prepare(rows.selectIds());
  rows.bind(found);
  while (found.step()) ids.push_back(found.integer(0));
  return ids;
}

HRESULT TableRows::CreateRow(IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    return connection().writeWithCurrentSchema([&] {
      Ref<IRow> made = newRow();
      const auto values = query<IRowBufferImpl>(made);
      // The reserved id is what later tells the row writer to insert this row. Nothing is written
      // to the table yet.
      if (schema()->key >= 0) check(values->PutOID64(table().ids().create(*schema())));
      // insertRow keeps this GlobalID, so the caller can use it before the row is stored.
      if (schema()->globalId >= 0) check(values->PutGuidValue(schema()->globalId, BString(newGlobalId())));
      check(query<IRowSetup>(made)->put_IsNew(VARIANT_TRUE));
      return made;
    });
  });
}

HRESULT TableRows::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  return produce<ITable>(buffer, [&] {
    auto made = query<IRowBuffer>(newRow());
    if (!made) throw Failure(error::FeatureInterfaceMissing);
    return made;
  });
}

HRESULT TableRows::GetRow(int64_t oid, IRow** row) noexcept {
  // Without a restricted field list the cached tools will do. A table without ObjectIDs also goes
  // there, to get its NoOidField failure.
  if (table().definedFields().empty() || schema()->key < 0) return getStoredWholeRow(oid, row);
  return produce<ITable>(row, [&] {
    return connection().withCurrentSchema([&] {
      TableQuery some(*table().currentSchema(), nullptr, connection());
      some.narrow(*schema(), table().definedFields());
      Statement found = connection().prepare(some.select() + " WHERE " + kRowId + " = ?", oid);
      table().requireRow(found.step(), oid);
      // The cached maker expects the columns of the whole row, so the narrowed query needs one of
      // its own.
      return RowMaker(table(), schema(), some.fields()).make(found.get());
    });
  });
}

HRESULT TableRows::getStoredWholeRow(int64_t oid, IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    if (schema()->key < 0) throw Failure(error::NoOidField, schema()->name);
    return connection().withCurrentSchema([&] {
      ReadTools& tools = readTools();
      // The SQL text is built once for each ReadTools, and is replaced together with them when the
      // schema changes.
      if (tools.selectOne.empty())
        tools.selectOne = TableQuery(*schema(), nullptr, connection()).select() + " WHERE " + kRowId + " = ?";
      Statement found = connection().prepare(tools.selectOne, oid);
      table().requireRow(found.step(), oid);
      return tools.maker.make(found.get());
    });
  });
}

HRESULT TableRows::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ITable>([&] {
    const auto updated = connection().writeWithCurrentSchema([&] { return updateRows(filter, *buffer); });
    // The update is finished by now, so a sink that reads the row finds the new values.
    for (const int64_t id : updated) table().notifyUpdated(id);
  });
}

// Which rows come first may depend on the columns that SQLite reads. So the search itself finds them.
Ref<IQueryFilter> TableRows::filterForChange(IQueryFilter* filter) {
  // A filter without a limit does not depend on the order of the rows, so it can be used as it is.
  if (!limitsRows(filter)) return Ref(filter);
  const TableQuery rows(*schema(), filter, connection());
  if (!rows.findsRows()) return Ref(filter);
  std::vector<int64_t> ids;
  Statement found = connection().prepare(rows.select());
  rows.bind(found);
  while (found.step()) ids.push_back(found.integer(rows.idColumn()));
  // If the search returns the rows 4, 9 and 2, the new filter names exactly these three, whatever
  // order a later statement reads them in.
  return newFilter({}, {}, selections::idSetOf(ids).get());
}

Ref<IRow> TableRows::findStoredRow(int64_t id) {
  Ref<IRow> row;
  // Only a missing row becomes null; other failures are thrown.
  checkExcept<error::RowNotFound>(getStoredWholeRow(id, row.out()));
  return row;
}

std::vector<int64_t> TableRows::updateRows(IQueryFilter* filter, IRowBuffer& buffer) {
  auto& tools = table().writeTools();
  RelatedNotifier related(table());
  std::optional<Connection::Change> change;
  // Here several statements must agree on the same rows, or the related objects must be able to
  // undo the update.
  if (related.hasTargets() || limitsRows(filter)) change.emplace(connection());
  const TableQuery rows(*schema(), filterForChange(filter).get(), connection());
  const bool notifies = related.hasTargets() || (schema()->key >= 0 && table().hasSinks<IObjectClassEvents>());
  // The ids are read before the update, because it may change what the filter tests. If the filter
  // asks for STATUS = 1 and the buffer sets 2, a later search would find none of them. The list
  // stays empty if nobody is to be notified.
  auto ids = notifies ? storedIdsOf(rows) : std::vector<int64_t>();
  tools.values.read(buffer);
  std::vector<Ref<IGeometry>> shapesBefore;  // in the order of `ids`; the parts of composite features need them
  // The old shapes must be read before updateAll overwrites them.
  if (related.hasTargets() && schema()->shape >= 0 && tools.values.isChanged(schema()->shape))
    for (const int64_t id : ids) shapesBefore.push_back(ask(*query<IFeature>(findStoredRow(id)), &IFeature::get_Shape));
  connection().beforeWrite();
  tools.writer.updateAll(tools.values, rows);
  const size_t rowsInBatch = related.rowsInBatch();
  // With 250 ids, all found, and 100 rows in a batch, the passes handle 100, 100 and 50 rows, so
  // not all row objects are in memory at once. `held` keeps the objects alive while `changed`
  // points to them.
  for (size_t next = 0; related.hasTargets() && next < ids.size();) {
    std::vector<Ref<IRow>> held;
    std::vector<IRow*> changed;
    for (; next < ids.size() && held.size() < rowsInBatch; ++next) {
      Ref<IRow> row = findStoredRow(ids[next]);
      // The index still advances past a missing row, so it stays in step with the old shapes.
      if (!row) continue;
      const auto feature = shapesBefore.empty() ? nullptr : query<IReplacedShape>(row);
      if (feature) check(feature->PutShapeBeforeChange(shapesBefore[next].get()));
      changed.push_back(row.get());
      held.push_back(std::move(row));
    }
    related.changed(changed);
  }
  if (change) change->commit();
  return ids;
}

HRESULT TableRows::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt<ITable>([&] {
    Connection::Change change(connection());  // keeps other connections from changing which rows match or depend
    RowWriter& writer = table().writeTools().writer;
    const TableQuery rows(*schema(), filterForChange(filter).get(), connection());
    // If nobody needs the ids, a single statement deletes the rows without listing them first.
    if (!DeletionEvents::areWanted(table()) && !Cascade::isNeeded(table())) {
      writer.removeAll(rows);
      return change.commit();
    }
    const std::vector<int64_t> ids = storedIdsOf(rows);
    // A condition may match other rows when it is evaluated again, for example if it depends on the time.
    deleteRows(ids, change, [&] { writer.removeAll(ids); });
  });
}

void TableRows::deleteRows(const std::vector<int64_t>& ids, Connection::Change& change,
                           const std::function<void()>& remove) {
  // Events and cascade are prepared before `remove`, while the rows and their relationships can
  // still be read. They fire after the commit, so a deletion that is rolled back is not announced.
  DeletionEvents events(table());
  events.add(ids);
  Cascade cascade(table(), ids);
  remove();
  cascade.run();
  change.commit();
  events.fire();
  cascade.fireEvents();
}

}  // namespace vorn::storage

#include "storage/table/table_rows.h"

#include "storage/cursors/row_walk.h"
#include "storage/table/row_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {

struct TableRows::ReadTools {
  explicit ReadTools(Table& table)
      : schema(table.schema()),
        maker(table, schema),
        selectOne(TableQuery(*schema, nullptr).select() + " WHERE " + kRowId + " = ?") {}

  const Table::Schema schema;
  RowMaker maker;
  const std::string selectOne;
};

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

// Returns the matching rows with all their fields, whichever the query selects. Returns none if no sink is connected.
std::vector<Ref<IObject>> TableRows::objectsForEvents(const TableQuery& rows) {
  std::vector<Ref<IObject>> objects;
  if (!table().hasSinks<IObjectClassEvents>() || schema()->key < 0) return objects;
  std::vector<int64_t> ids;
  Statement found = connection().prepare(rows.selectIds());
  rows.bind(found);
  while (found.step()) ids.push_back(found.integer(0));
  RowWalk walk(table(), std::move(ids));
  while (walk.next())
    if (auto object = query<IObject>(readTools().maker.make(walk.values()))) objects.push_back(std::move(object));
  return objects;
}

HRESULT TableRows::CreateRow(IRow** row) noexcept {
  return produce<ITable>(row, [&] {
    Ref<IRow> made = newRow();
    const auto values = query<IRowBufferImpl>(made);
    if (schema()->key >= 0) check(values->PutOID64(table().ids().create(*schema())));
    if (schema()->globalId >= 0) check(values->PutGuidValue(schema()->globalId, BString(newGlobalId())));
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_TRUE));
    return made;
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
  return produce<ITable>(row, [&] {
    if (schema()->key < 0) throw Failure(error::NoOidField, schema()->name);
    ReadTools& tools = readTools();
    Statement found = connection().prepare(tools.selectOne, oid);
    table().requireRow(found.step(), oid);
    return tools.maker.make(found.get());
  });
}

HRESULT TableRows::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ITable>([&] {
    auto& tools = table().writeTools();
    const TableQuery rows(*schema(), filter);
    const auto objects = objectsForEvents(rows);
    tools.values.read(*buffer);
    connection().beforeWrite();
    tools.writer.updateAll(tools.values, rows);
    for (const auto& object : objects) {
      Ref<IRow> changed;
      if (succeeded(GetRow(requireObjectId(*object), changed.out())))
        table().fire(&IObjectClassEvents::OnChange, query<IObject>(changed).get());
    }
  });
}

HRESULT TableRows::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt<ITable>([&] {
    const TableQuery rows(*table().currentSchema(), filter);
    const auto objects = objectsForEvents(rows);
    connection().beforeWrite();
    table().writeTools().writer.removeAll(rows);
    for (const auto& object : objects) {
      table().fire(&IObjectClassEvents::OnDelete, object.get());
      check(query<IRowImpl>(object)->MarkDeleted());
    }
  });
}

}  // namespace vorn::storage

// Single rows, and edits of many at once.
#include <vorn/collections.h>

#include "framework/text/text.h"
#include "platform/values/variant.h"
#include "storage/cursors/search_cursor.h"
#include "storage/table/row_maker.h"
#include "storage/table/row_writer.h"
#include "storage/table/table.h"

namespace vorn::storage {

// What is made once for a table and serves many rows, until the table changes.
class Table::RowTools {
 public:
  explicit RowTools(Table& table)
      : schema(table.schema()),
        maker(table, schema),
        values(schema),
        writer(table.connection(), schema),
        selectOne(TableQuery(*schema, nullptr).select() + " WHERE " + kRowId + " = ?") {}

  const Schema schema;
  RowMaker maker;
  RowValues values;
  RowWriter writer;
  const std::string selectOne;
};

Table::Table(Workspace& workspace, Schema schema)
    : workspace_(&workspace), schema_(std::move(schema)), ids_(workspace.connection()) {}
Table::~Table() = default;

Table::RowTools& Table::rowTools() {
  if (const auto mark = connection().schemaMark(); mark != schemaMark_) {
    refresh();
    schemaMark_ = mark;
  }
  if (!rowTools_ || rowTools_->schema != schema_) rowTools_ = std::make_unique<RowTools>(*this);
  return *rowTools_;
}
const Table::Schema& Table::current() { return rowTools().schema; }

namespace {

// The row as the caller asked for it.
template <class I, class J>
HRESULT answerAs(I** out, const Ref<J>& object) noexcept {
  const auto asked = query<I>(object);
  return asked ? answer(out, asked) : refuse<ITable>(error::FeatureInterfaceMissing);
}

int64_t requireId(IRow& row) {
  int64_t id = 0;
  if (failed(row.get_OID(&id))) throw Failure(error::RowNotFound, u"The row has no ObjectID.");
  return id;
}

}  // namespace

void Table::requireRow(bool isThere, int64_t id) const {
  if (!isThere) throw Failure(error::RowNotFound, rowText(schema_->name, id));
}

// --- Making rows -----------------------------------------------------------------------------------

// Without an ObjectID a new row is known by the flag that a table may set on its rows.
Ref<IRow> Table::newRow() {
  Ref<IRow> row = rowTools().maker.makeEmpty();
  if (schema_->key < 0) check(query<IRowImpl>(row)->put_OwnerFlagA(VARIANT_TRUE));
  return row;
}

HRESULT Table::CreateRow(IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  return attempt<ITable>([&] {
    Ref<IRow> made = newRow();
    const auto values = query<IRowBufferImpl>(made);
    if (schema_->key >= 0) check(values->PutOID64(ids_.create(*schema_)));
    if (schema_->globalId >= 0) check(values->PutGuidValue(schema_->globalId, BString(newGlobalId())));
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_TRUE));
    *row = made.detach();
  });
}

HRESULT Table::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  if (!buffer) return E_POINTER;
  *buffer = nullptr;
  return attempt<ITable>([&] { return answerAs(buffer, newRow()); });
}

HRESULT Table::GetRow(int64_t oid, IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  return attempt<ITable>([&] {
    if (schema_->key < 0) throw Failure(error::NoOidField, schema_->name);
    RowTools& tools = rowTools();
    Statement found = connection().prepare(tools.selectOne, oid);
    requireRow(found.step(), oid);
    *row = tools.maker.make(found.get()).detach();
  });
}

HRESULT Table::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return attempt<ITable>([&]() -> HRESULT {
    if (current()->key < 0) throw Failure(error::NoOidField, schema_->name);
    std::vector<int64_t> ids;
    if (oids.vt == (VT_ARRAY | VT_I4)) {
      const auto given = elementsOf<int32_t>(oids);
      ids.assign(given.begin(), given.end());
    } else if (oids.vt == (VT_ARRAY | VT_I8)) {
      const auto given = elementsOf<int64_t>(oids);
      ids.assign(given.begin(), given.end());
    } else {
      throw Failure(E_INVALIDARG, u"An array of ObjectIDs is expected.");
    }
    return answer(cursor, make<SearchCursor, ICursor>(*this, std::move(ids), recycling != VARIANT_FALSE));
  });
}

HRESULT Table::CreateFeature(IFeature** feature) noexcept {
  if (!feature) return E_POINTER;
  *feature = nullptr;
  Ref<IRow> row;
  RETURN_IF_FAILED(CreateRow(row.out()));
  return answerAs(feature, row);
}
HRESULT Table::GetFeature(int64_t oid, IFeature** feature) noexcept {
  if (!feature) return E_POINTER;
  *feature = nullptr;
  Ref<IRow> row;
  RETURN_IF_FAILED(GetRow(oid, row.out()));
  return answerAs(feature, row);
}
HRESULT Table::GetFeatures(VARIANT oids, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  Ref<ICursor> rows;
  RETURN_IF_FAILED(GetRows(oids, recycling, rows.out()));
  return answerAs(cursor, rows);
}
HRESULT Table::CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept {
  if (!buffer) return E_POINTER;
  *buffer = nullptr;
  Ref<IRowBuffer> made;
  RETURN_IF_FAILED(CreateRowBuffer(made.out()));
  return answerAs(buffer, made);
}

// --- Writing rows ----------------------------------------------------------------------------------

void Table::insertRow(IRow& row, int64_t id) {
  RowTools& tools = rowTools();
  tools.values.read(row);
  std::u16string globalId;
  if (schema_->globalId >= 0) {
    const VARIANT& given = tools.values.value(schema_->globalId);
    globalId = given.vt == VT_BSTR ? view(given.bstrVal) : newGlobalId();
  }
  connection().beforeWrite();
  tools.writer.insert(tools.values, id, globalId);
}

void Table::updateRow(IRow& row, int64_t id) {
  RowTools& tools = rowTools();
  tools.values.read(row);
  VARIANT_BOOL shapeChanged = VARIANT_FALSE;  // also in place
  if (const auto feature = query<IFeatureChanges>(&row); feature && schema_->shape >= 0)
    check(feature->get_HasShapeChanged(&shapeChanged));
  connection().beforeWrite();
  requireRow(tools.writer.update(tools.values, id, shapeChanged != VARIANT_FALSE), id);
}

// A row that this table made and nobody stored yet is inserted with all of its values. Any other one is
// updated with those that were written: it may hold few of them. Answers whether it was new.
bool Table::writeRow(IRow& row) {
  const int64_t id = schema_->key < 0 ? 0 : requireId(row);
  const auto own = query<IRowImpl>(&row);
  VARIANT_BOOL isNew = flag(ids_.isCreated(id));
  if (schema_->key < 0) {
    if (own) check(own->get_OwnerFlagA(&isNew));
    if (!isNew) throw Failure(error::NoOidField, u"Only a cursor can find the row again.");
  }
  isNew ? insertRow(row, id) : updateRow(row, id);
  return isNew != VARIANT_FALSE;
}

// Only once the write stands: a row whose write was undone still has to know what is to be written.
void Table::onStored(IRow& row) {
  if (schema_->key < 0)
    check(query<IRowImpl>(&row)->put_OwnerFlagA(VARIANT_FALSE));
  else
    ids_.onStored(requireId(row));
  if (const auto status = query<IRowStatusImpl>(&row)) check(status->ResetFieldChangeStates());
}

void Table::deleteRow(IRow& row, int64_t id) {
  RowTools& tools = rowTools();
  connection().beforeWrite();
  requireRow(tools.writer.remove(id), id);
  if (const auto deleted = query<IRowImpl>(&row)) check(deleted->MarkDeleted());
}

// Those who listen keep the object, so it can't be one that a cursor fills again. Null: nobody
// listens, or the row is no object.
Ref<IObject> Table::objectToTell(IRow& row) {
  if (!hasSinks<IObjectClassEvents>()) return {};
  VARIANT_BOOL recycled = VARIANT_FALSE;
  if (const auto setup = query<IRowSetup>(&row)) check(setup->get_Recycled(&recycled));
  if (!recycled) return query<IObject>(&row);
  Ref<IRow> own;
  return succeeded(GetRow(requireId(row), own.out())) ? query<IObject>(own) : nullptr;
}

void Table::tellInserted(int64_t id) noexcept {
  Ref<IRow> row;
  if (hasSinks<IObjectClassEvents>() && succeeded(GetRow(id, row.out())))
    if (const auto object = query<IObject>(row)) fire(&IObjectClassEvents::OnCreate, object.get());
}

void Table::tellStored(IRow& row, bool wasNew) {
  if (const auto object = objectToTell(row))
    fire(wasNew ? &IObjectClassEvents::OnCreate : &IObjectClassEvents::OnChange, object.get());
}

HRESULT Table::WriteRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] {
    const bool isNew = writeRow(*row);
    onStored(*row);
    tellStored(*row, isNew);
  });
}

HRESULT Table::WriteRowUnnoticed(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] {
    writeRow(*row);
    onStored(*row);
  });
}

HRESULT Table::DeleteRow(IRow* row) noexcept {
  Ref<ISet> rows;
  if (!row) return E_POINTER;
  RETURN_IF_FAILED(create(CLSID_Set, rows));
  RETURN_IF_FAILED(rows->Add(row));
  return DeleteSet(rows.get());
}

namespace {

std::vector<Ref<IRow>> rowsOf(ISet& set) {
  std::vector<Ref<IRow>> rows;
  check(set.Reset());
  for (Ref<IUnknown> member; set.Next(member.out()) == S_OK && member;) {
    rows.push_back(query<IRow>(member));
    if (!rows.back()) throw Failure(E_INVALIDARG, u"The set holds what is no row.");
  }
  return rows;
}

}  // namespace

HRESULT Table::WriteSet(ISet* set) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set);
    std::vector<bool> isNew;
    Connection::Change change(connection());
    for (const auto& row : rows) isNew.push_back(writeRow(*row));
    change.commit();
    for (const auto& row : rows) onStored(*row);
    for (size_t i = 0; i < rows.size(); ++i) tellStored(*rows[i], isNew[i]);
  });
}

// Who listens reads the row once more, which a deleted one would refuse.
HRESULT Table::DeleteSet(ISet* set) noexcept {
  if (!set) return E_POINTER;
  return attempt<ITableWrite>([&] {
    const auto rows = rowsOf(*set);
    std::vector<Ref<IObject>> objects;
    for (const auto& row : rows) objects.push_back(objectToTell(*row));
    RowTools& tools = rowTools();
    Connection::Change change(connection());
    for (const auto& row : rows) {
      const int64_t id = requireId(*row);
      requireRow(tools.writer.remove(id), id);
    }
    change.commit();
    for (size_t i = 0; i < rows.size(); ++i) {
      if (objects[i]) fire(&IObjectClassEvents::OnDelete, objects[i].get());
      for (IRow* row : {rows[i].get(), static_cast<IRow*>(objects[i].get())})
        if (const auto deleted = query<IRowImpl>(row)) check(deleted->MarkDeleted());
    }
  });
}

// The objects that a query finds, for those who listen: with all fields, whichever it asks for.
std::vector<Ref<IObject>> Table::objectsToTell(const TableQuery& query) {
  std::vector<Ref<IObject>> objects;
  if (!hasSinks<IObjectClassEvents>() || schema_->key < 0) return objects;
  std::vector<int64_t> ids;
  Statement found = connection().prepare(query.selectIds());
  query.bind(found);
  while (found.step()) ids.push_back(found.integer(0));
  RowWalk rows(*this, std::move(ids));
  while (rows.next())
    if (auto object = vorn::query<IObject>(rowTools().maker.make(rows.values()))) objects.push_back(std::move(object));
  return objects;
}

HRESULT Table::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ITable>([&] {
    RowTools& tools = rowTools();
    const TableQuery rows(*schema_, filter);
    auto objects = objectsToTell(rows);
    tools.values.read(*buffer);
    connection().beforeWrite();
    tools.writer.updateAll(tools.values, rows);
    for (const auto& object : objects) {
      Ref<IRow> changed;
      if (succeeded(GetRow(requireId(*object), changed.out())))
        fire(&IObjectClassEvents::OnChange, query<IObject>(changed).get());
    }
  });
}

HRESULT Table::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt<ITable>([&] {
    const TableQuery rows(*current(), filter);
    const auto objects = objectsToTell(rows);
    connection().beforeWrite();
    rowTools().writer.removeAll(rows);
    for (const auto& object : objects) {
      fire(&IObjectClassEvents::OnDelete, object.get());
      check(query<IRowImpl>(object)->MarkDeleted());
    }
  });
}

// --- For the product's own use -----------------------------------------------------------------------

HRESULT Table::get_QueryDefinition(IQueryDefinition** definition) noexcept {
  if (!definition) return E_POINTER;
  *definition = nullptr;
  return S_OK;
}
HRESULT Table::putref_QueryDefinition(IQueryDefinition*) noexcept {
  return refuse<IStoredClassImpl>(error::NotSupported, u"The table is read as it is.");
}

HRESULT Table::CreateStoredRow(IRow** row) noexcept {
  RETURN_IF_FAILED(CreateRow(row));
  const HRESULT written = WriteRowUnnoticed(*row);
  if (succeeded(written)) return query<IRowSetup>(*row)->put_IsNew(VARIANT_FALSE);
  (*row)->Release();
  *row = nullptr;
  return written;
}

HRESULT Table::AddOpenCursor(ICursorImpl* cursor) noexcept {
  if (!cursor) return E_POINTER;
  return guard([&] { openCursors_.push_back(cursor); });
}
HRESULT Table::RemoveOpenCursor(ICursorImpl* cursor) noexcept {
  return std::erase(openCursors_, cursor) ? S_OK : S_FALSE;
}

}  // namespace vorn::storage

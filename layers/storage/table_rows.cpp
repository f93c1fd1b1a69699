// Single rows, and edits of many at once.
#include "framework/text.h"
#include "interfaces/collections.h"
#include "platform/variant.h"
#include "storage/row_maker.h"
#include "storage/row_writer.h"
#include "storage/search_cursor.h"
#include "storage/table.h"
#include "storage/table_watch.h"

namespace vorn::storage {

// What is made once for a table and serves many rows, until the table changes.
class Table::RowTools {
 public:
  explicit RowTools(Table& table)
      : schema(table.schema()),
        maker(table, schema),
        values(schema),
        writer(table.connection(), schema),
        watch(table.connection(), schema, {}),
        selectOne(TableQuery(*schema, nullptr).select() + " WHERE " + kRowId + " = ?") {
    // Sets the baseline that rowTools() compares with later; until then the watch holds only its
    // initial -1 and 0.
    watch.note();
  }

  // Must stay the first member: members are initialised in the order of declaration, and those
  // below are built from it.
  const Schema schema;
  RowMaker maker;
  RowValues values;
  RowWriter writer;
  TableWatch watch;
  const std::string selectOne;
};

Table::Table(Workspace& workspace, Schema schema)
    : workspace_(&workspace), schema_(std::move(schema)), ids_(workspace.connection()) {}
// Defined here, where RowTools is a complete type, so that rowTools_ can delete it.
Table::~Table() = default;

// Checks for schema changes at each call. After one, refresh() runs first and the new state is
// noted; the tools are rebuilt only if schema_ is no longer the one they were made for. The
// returned reference, and what it refers to, is valid until a later call replaces the tools, so it
// must not be kept.
Table::RowTools& Table::rowTools() {
  if (rowTools_ && !rowTools_->watch.isUnchanged()) {
    refresh();
    rowTools_->watch.note();
  }
  if (!rowTools_ || rowTools_->schema != schema_) rowTools_ = std::make_unique<RowTools>(*this);
  return *rowTools_;
}
// Goes through rowTools() because that call may replace schema_.
const Table::Schema& Table::current() { return rowTools().schema; }

namespace {

// The row as the caller asked for it.
template <class I, class J>
HRESULT answerAs(I** out, const Ref<J>& object) noexcept {
  return answer(out, query<I>(object));
}

// Turns a failing get_OID into RowNotFound, so that a row without an ObjectID is refused before
// anything is written for it.
int64_t requireId(IRow& row) {
  int64_t id = 0;
  if (failed(row.get_OID(&id))) throw Failure(error::RowNotFound, u"The row has no ObjectID.");
  return id;
}

}  // namespace

// --- Making rows -----------------------------------------------------------------------------------

HRESULT Table::CreateRow(IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  // Failures thrown inside must end in attempt(), because an exception that left this noexcept
  // method would terminate the process.
  return attempt<ITable>([&] {
    // `made` keeps the row until all checks have passed. If one fails, the caller's pointer is
    // still null.
    Ref<IRow> made = rowTools().maker.makeEmpty();
    const auto values = query<IRowBufferImpl>(made);
    // The id is given out before the row is stored. writeRow later asks ids_.isCreated() about it
    // to choose between an insert and an update.
    if (schema_->key >= 0) check(values->PutOID64(ids_.create(*schema_)));
    if (schema_->globalId >= 0) check(values->PutGuidValue(schema_->globalId, BString(newGlobalId())));
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_TRUE));
    *row = made.detach();
  });
}

HRESULT Table::CreateRowBuffer(IRowBuffer** buffer) noexcept {
  if (!buffer) return E_POINTER;
  *buffer = nullptr;
  // Unlike CreateRow, this assigns neither an ObjectID nor a global id.
  return attempt<ITable>([&] { return answerAs(buffer, rowTools().maker.makeEmpty()); });
}

HRESULT Table::GetRow(int64_t oid, IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  return attempt<ITable>([&] {
    if (schema_->key < 0) throw Failure(error::NoOidField, schema_->name);
    RowTools& tools = rowTools();
    // The statement must outlive the call of make(), which reads the values from the row that
    // step() reached.
    Statement found = connection().prepare(tools.selectOne, oid);
    if (!found.step()) throw Failure(error::RowNotFound);
    *row = tools.maker.make(found.get()).detach();
  });
}

HRESULT Table::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return attempt<ITable>([&]() -> HRESULT {
    if (schema_->key < 0) throw Failure(error::NoOidField, schema_->name);
    std::vector<int64_t> ids;
    // The type must match exactly: an array passed by reference also carries VT_BYREF and is
    // refused like any other type. Ids of 32 bits are widened, so the cursor gets int64_t in both
    // cases.
    if (oids.vt == (VT_ARRAY | VT_I4)) {
      const auto given = elementsOf<int32_t>(oids);
      ids.assign(given.begin(), given.end());
    } else if (oids.vt == (VT_ARRAY | VT_I8)) {
      const auto given = elementsOf<int64_t>(oids);
      ids.assign(given.begin(), given.end());
    } else {
      throw Failure(E_INVALIDARG, u"An array of ObjectIDs is expected.");
    }
    // Ids that do not exist are not noticed here, since the list goes to the cursor without a
    // lookup. Any value but VARIANT_FALSE asks for recycling.
    return answer(cursor, make<SearchCursor, ICursor>(*this, std::move(ids), recycling != VARIANT_FALSE));
  });
}

HRESULT Table::CreateFeature(IFeature** feature) noexcept {
  if (!feature) return E_POINTER;
  *feature = nullptr;
  Ref<IRow> row;
  RETURN_IF_FAILED(CreateRow(row.out()));
  // The feature is the created row, asked for another interface; `row` gives up its own reference
  // on return.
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

// A row that this table made and nobody stored yet is inserted with all of its values. Any other one is
// updated with those that were written: it may hold few of them.
void Table::writeRow(IRow& row, int64_t id) {
  RowTools& tools = rowTools();
  // The values are read before beforeWrite(), so a row that cannot be read fails before the
  // connection is told of a write.
  tools.values.read(row);
  connection().beforeWrite();
  if (ids_.isCreated(id)) {
    // Points into tools.values, so it is valid only until these are read again. Without a global
    // id field, or with a value that is no BSTR, insert() gets an empty text.
    const VARIANT* globalId = schema_->globalId < 0 ? nullptr : &tools.values.value(schema_->globalId);
    tools.writer.insert(tools.values, id, globalId && globalId->vt == VT_BSTR ? view(globalId->bstrVal) : u"");
    // Reported only after the insert: if that throws, ids_ is not told, and the next attempt is an
    // insert again.
    ids_.onInserted(id);
  } else {
    // Stays false for a row that is no feature and for a table without a shape field.
    VARIANT_BOOL shapeChanged = VARIANT_FALSE;
    if (const auto feature = query<IFeatureChanges>(&row); feature && schema_->shape >= 0)
      check(feature->get_HasShapeChanged(&shapeChanged));
    if (!tools.writer.update(tools.values, id, shapeChanged != VARIANT_FALSE)) throw Failure(error::RowNotFound);
  }
  // Comes last, so that a row whose write failed still knows which fields were changed.
  if (const auto status = query<IRowStatusImpl>(&row)) check(status->ResetFieldChangeStates());
}

HRESULT Table::WriteRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] { writeRow(*row, requireId(*row)); });
}

void Table::deleteRow(IRow& row, int64_t id) {
  connection().beforeWrite();
  // The row object is marked only after its record was removed; an id that is not in the table
  // raises RowNotFound and leaves the object as it was.
  if (!rowTools().writer.remove(id)) throw Failure(error::RowNotFound);
  if (const auto deleted = query<IRowImpl>(&row)) check(deleted->MarkDeleted());
}

HRESULT Table::DeleteRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return attempt<ITable>([&] { deleteRow(*row, requireId(*row)); });
}

namespace {

template <class Action>
void forEachRow(ISet& rows, Action&& action) {
  // Starting over at each call lets the same set be walked twice, as DeleteSet does.
  check(rows.Reset());
  for (Ref<IUnknown> member; rows.Next(member.out()) == S_OK && member;) {
    const auto row = query<IRow>(member);
    // The members before this one have already been handled, so a caller that needs all or nothing
    // must wrap the walk in a Change.
    if (!row) throw Failure(E_INVALIDARG, u"The set holds what is no row.");
    action(*row);
  }
}

}  // namespace

HRESULT Table::WriteSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  return attempt<ITableWrite>([&] {
    Connection::Change change(connection());
    forEachRow(*rows, [&](IRow& row) { writeRow(row, requireId(row)); });
    // Reached only when each row was written. One missing row, or a member that is no row, leaves
    // the change uncommitted.
    change.commit();
  });
}

HRESULT Table::DeleteSet(ISet* rows) noexcept {
  if (!rows) return E_POINTER;
  return attempt<ITableWrite>([&] {
    RowTools& tools = rowTools();
    Connection::Change change(connection());
    forEachRow(*rows, [&](IRow& row) {
      if (!tools.writer.remove(requireId(row))) throw Failure(error::RowNotFound);
    });
    change.commit();
    // A second walk, after the commit, so that no row object is marked as deleted while the
    // removal can still fail.
    forEachRow(*rows, [&](IRow& row) { check(query<IRowImpl>(&row)->MarkDeleted()); });
  });
}

HRESULT Table::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept {
  if (!buffer) return E_POINTER;
  return attempt<ITable>([&] {
    // Must precede the query, which is built from schema_: this call may replace it.
    RowTools& tools = rowTools();
    const TableQuery rows(*schema_, filter);
    tools.values.read(*buffer);
    connection().beforeWrite();
    tools.writer.updateAll(tools.values, rows);
  });
}

HRESULT Table::DeleteSearchedRows(IQueryFilter* filter) noexcept {
  return attempt<ITable>([&] {
    const TableQuery rows(*current(), filter);
    std::string sql = "DELETE FROM " + schema_->sqlName;
    // The filter's conditions stay inside a subselect of ids, which the outer DELETE only compares
    // with. Without conditions the whole table is emptied by the plain statement.
    if (!rows.isWholeTable()) sql += std::string(" WHERE ") + kRowId + " IN (" + rows.selectIds() + ")";
    connection().beforeWrite();
    Statement deletion = connection().prepare(sql);
    // Gives the placeholders of the subselect their values, so it has to come between prepare()
    // and run().
    rows.bind(deletion);
    deletion.run();
  });
}

// --- For the product's own use -----------------------------------------------------------------------

HRESULT Table::get_QueryDefinition(IQueryDefinition** definition) noexcept {
  // Succeeds with a null definition, which matches putref_QueryDefinition refusing to set one.
  if (!definition) return E_POINTER;
  *definition = nullptr;
  return S_OK;
}
HRESULT Table::putref_QueryDefinition(IQueryDefinition*) noexcept {
  return fail<IStoredClassImpl>(error::NotSupported, u"The table is read as it is.");
}

HRESULT Table::CreateStoredRow(IRow** row) noexcept {
  RETURN_IF_FAILED(CreateRow(row));
  const HRESULT written = WriteRow(*row);
  // The row stops being new only once it is stored. If the write fails, the row is released and
  // the caller gets null with the error of the write.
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
  // Removes each entry equal to `cursor`, so one call undoes several registrations. S_FALSE tells
  // that it was not listed.
  return std::erase(openCursors_, cursor) ? S_OK : S_FALSE;
}

}  // namespace vorn::storage

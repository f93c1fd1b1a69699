/*
 * Opens cursors on a table, counts its rows and creates selections of them. Reading methods build
 * a TableQuery from the filter inside withCurrentSchema and hand it to a SearchCursor or count
 * with it. Inserts go to an InsertCursor, and writes that have to pass through row objects go to
 * the object cursor. Search, Update and Insert only choose the options for openSearch and
 * openInsert.
 */
#include "storage/table/table_cursors.h"

#include <fmt/format.h>

#include <vorn/cursors.h>
#include <vorn/selections.h>

#include "core/tables/cursor_util.h"
#include "storage/cursors/insert_cursor.h"
#include "storage/cursors/search_cursor.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// Stored selections and record numbers are limited to 32 bits.
bool hasWideIds(Table& table, const TableSchema& schema) {
  // The greatest id decides for the whole table: with 2147483647 the ids still fit, with
  // 2147483648 they are wide. The key position is used as an index, so callers must first make
  // sure that the table has a key.
  return table.connection()
             .prepare(fmt::format("SELECT max({}) FROM {}", schema.fields[schema.key].sqlName, schema.sqlName))
             .number() > INT32_MAX;
}

const Guid& selectionClass(Table& table, const TableSchema& schema, vornSelectionType type) {
  // GlobalID selections take this class whatever the ids are, and the order of the tests spares
  // them the query for the greatest id.
  if (type == vornSelectionTypeGlobalIDs || hasWideIds(table, schema)) return CLSID_FIDSetSelection;
  return table.workspace().kind().type == vornFileSystemWorkspace ? CLSID_FileSelection : CLSID_Selection;
}

}  // namespace

HRESULT TableCursors::openSearch(IQueryFilter* filter, VARIANT_BOOL recycling, Edits edits, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    return connection().withCurrentSchema([&] {
      // currentSchema runs first, so that schema() in the next lines is the one that the query was
      // built from.
      TableQuery rows(*table().currentSchema(), filter, connection());
      rows.narrow(*schema(), table().definedFields());
      // Comes after narrow, so that narrowing cannot leave out the fields that a later write
      // needs.
      if (edits != Edits::None) rows.addFieldsForEditing(*schema());
      return make<SearchCursor, ICursor>(table(), std::move(rows), recycling != VARIANT_FALSE, edits);
    });
  });
}

HRESULT TableCursors::openInsert(VARIANT_BOOL buffered, InsertMode mode, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    table().currentSchema();  // the cursor takes the schema and its mark from the table
    // Both silent modes set `silent`, but only SilentKeepingIds sets `keepingIds` as well.
    const InsertCursor::Options options{.buffering = buffered != VARIANT_FALSE,
                                        .keepingIds = mode == InsertMode::SilentKeepingIds,
                                        .silent = mode != InsertMode::Normal};
    return make<InsertCursor, ICursor>(table(), options);
  });
}

HRESULT TableCursors::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return openSearch(filter, recycling, Edits::None, cursor);
}

HRESULT TableCursors::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  const bool isEdited = table().workspace().hasEditSession();  // recycled rows cannot be stored then
  return openSearch(filter, flag(recycling && !isEdited), Edits::Notifying, cursor);
}

HRESULT TableCursors::Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return openInsert(buffered, InsertMode::Normal, cursor);
}

HRESULT TableCursors::openObjectCursor(VARIANT_BOOL forUpdate, IQueryFilter* filter, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    Ref<IObjectCursorImpl> objects;
    check(create(CLSID_ObjectCursor, objects));
    // The object cursor gets this table as its source. For inserts, Insert passes a null filter.
    check(objects->Setup(this, forUpdate, filter));
    return query<ICursor>(objects);
  });
}

HRESULT TableCursors::GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return produce<ITable>(cursor, [&] {
    return connection().withCurrentSchema([&] {
      if (table().currentSchema()->key < 0) throw Failure(error::NoOidField, schema()->name);
      // The null filter is intended: the query only says which fields to read, while the ids say
      // which rows.
      TableQuery fields(*schema(), nullptr, connection());
      fields.narrow(*schema(), table().definedFields());
      return make<SearchCursor, ICursor>(table(), std::move(fields), objectIdsIn(oids), recycling != VARIANT_FALSE);
    });
  });
}

HRESULT TableCursors::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  return produce<ITable>(count, [&] {
    return connection().withCurrentSchema(
        [&] { return TableQuery(*table().currentSchema(), filter, connection()).count(); });
  });
}

HRESULT TableCursors::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                             IWorkspace* container, ISelectionSet** selection) noexcept {
  return produce<ITable>(selection, [&] {
    // The result may be a reference because selectionClass returns one of the class id constants,
    // not a local value.
    const Guid& selectionSet = connection().withCurrentSchema([&]() -> const Guid& {
      const Table::Schema schema = table().currentSchema();
      if (schema->key < 0) throw Failure(error::NoOidField, schema->name);
      return selectionClass(table(), *schema, type);
    });
    Ref<ISelectionSetImpl> made;
    check(create(selectionSet, made));
    // Set before Init, which receives the filter and the option, so that the selection already
    // works in memory by then. A class without this interface is left as it is.
    if (const auto inMemory = query<IMemorySelection>(made)) check(inMemory->KeepIDsInMemory());
    check(made->Init(this, filter, type, option, container));
    return query<ISelectionSet>(made);
  });
}

}  // namespace vorn::storage

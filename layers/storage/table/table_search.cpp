// Searches and their cursors.
#include <vorn/cursors.h>
#include <vorn/selections.h>

#include "storage/cursors/insert_cursor.h"
#include "storage/cursors/search_cursor.h"
#include "storage/table/table.h"

namespace vorn::storage {
namespace {

// The cursor under its name for features.
template <class Open>
HRESULT answerFeatures(IFeatureCursor** cursor, Open&& open) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  // The cursor is opened as a row cursor and then asked for its feature interface. If opening
  // fails, the caller gets that error and a null cursor.
  Ref<ICursor> rows;
  RETURN_IF_FAILED(open(rows.out()));
  return answer(cursor, query<IFeatureCursor>(rows));
}

}  // namespace

HRESULT Table::RowCount(IQueryFilter* filter, int64_t* count) noexcept {
  if (!count) return E_POINTER;
  *count = 0;
  return attempt<ITable>([&] {
    // The rows are counted in SQL, without making row objects. The count stays 0 if the query
    // fails.
    const TableQuery rows(*current(), filter);
    Statement counting = connection().prepare(rows.count());
    rows.bind(counting);
    *count = counting.number();
  });
}

HRESULT Table::openSearch(IQueryFilter* filter, bool recycling, Edits edits, ICursor** cursor) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return attempt<ITable>([&] {
    TableQuery rows(*current(), filter);
    // An editing cursor must know which row it stands on, so the key is read even if the filter
    // asks for other fields only.
    if (edits != Edits::None) rows.addKey(*schema_);
    // The query moves into the cursor, which therefore does not depend on this call's local
    // variables.
    return answer(cursor, make<SearchCursor, ICursor>(*this, std::move(rows), recycling, edits));
  });
}
HRESULT Table::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return openSearch(filter, recycling, Edits::None, cursor);
}
HRESULT Table::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  VARIANT_BOOL edited = VARIANT_FALSE;  // recycled rows can't be stored then
  RETURN_IF_FAILED(IsBeingEdited(&edited));
  // A caller that asks for recycling during an edit session gets a separate object for each row
  // instead.
  return openSearch(filter, recycling && !edited, Edits::Told, cursor);
}
HRESULT Table::UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  // Unlike Update, this passes the recycling flag on even while the table is being edited.
  return openSearch(filter, recycling, Edits::Untold, cursor);
}

HRESULT Table::openInsert(bool buffering, bool keepingIds, bool untold, ICursor** cursor) noexcept {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return attempt<ITable>([&] {
    // The returned schema is not needed. The call makes sure that the table has its current schema
    // before the cursor is built.
    static_cast<void>(current());
    const InsertCursor::Options options{.buffering = buffering, .keepingIds = keepingIds, .untold = untold};
    return answer(cursor, make<InsertCursor, ICursor>(*this, options));
  });
}
HRESULT Table::Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  const Guid& rows = schema_->rowClass;
  // The direct cursor serves the three standard row classes, and tables without ObjectIDs whatever
  // their row class is.
  if (schema_->key < 0 || rows == CLSID_Row || rows == CLSID_Object || rows == CLSID_Feature)
    return openInsert(buffered, false, false, cursor);
  // Rows of a host's own class have hooks, so each one is made and stores itself.
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  Ref<IObjectCursorImpl> objects;
  RETURN_IF_FAILED(create(CLSID_ObjectCursor, objects));
  // The cursor writes through this table. The caller's `buffered` has no effect on this path.
  RETURN_IF_FAILED(objects->Setup(this, VARIANT_FALSE, nullptr));
  return answer(cursor, query<ICursor>(objects));
}
HRESULT Table::CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  // Differs from Insert in the `untold` option; CreateInsertCursorWithIDs also sets `keepingIds`.
  return openInsert(buffered, false, true, cursor);
}
HRESULT Table::CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return openInsert(buffered, true, true, cursor);
}

// The ids stand in tables of the workspace, unless they are GlobalIDs or it can't be written.
HRESULT Table::Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                      ISelectionSet** selection) noexcept {
  if (!selection) return E_POINTER;
  *selection = nullptr;
  // A selection is a set of ids, so a table without ObjectIDs cannot have one.
  if (schema_->key < 0) return refuse<ITable>(error::NoOidField, schema_->name);
  const bool inMemory = type == vornSelectionTypeGlobalIDs || connection().isReadOnly();
  Ref<ISelectionSetImpl> made;
  const HRESULT created = create(inMemory ? CLSID_FIDSetSelection : CLSID_Selection, made);
  // Both codes mean that the class cannot be created, so callers get one code and a readable
  // message. Other failures are returned unchanged below.
  if (created == CLASS_E_CLASSNOTAVAILABLE || created == REGDB_E_CLASSNOTREG)
    return refuse<ITable>(CLASS_E_CLASSNOTAVAILABLE, u"The class of selection sets is not available.");
  RETURN_IF_FAILED(created);
  // Init evaluates the filter against this table. If it fails, the half-built set is released and
  // the caller's pointer stays null.
  RETURN_IF_FAILED(made->Init(this, filter, type, option, container));
  return answer(selection, query<ISelectionSet>(made));
}

HRESULT Table::Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept {
  // The type of `rows` selects the ICursor overload, so this does not call itself.
  return answerFeatures(cursor, [&](ICursor** rows) { return Search(filter, recycling, rows); });
}
HRESULT Table::Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept {
  return answerFeatures(cursor, [&](ICursor** rows) { return Update(filter, recycling, rows); });
}
HRESULT Table::Insert(VARIANT_BOOL buffered, IFeatureCursor** cursor) noexcept {
  // Goes through the same choice of cursor as Insert for rows, so a host's own feature class still
  // has its hooks called.
  return answerFeatures(cursor, [&](ICursor** rows) { return Insert(buffered, rows); });
}

}  // namespace vorn::storage

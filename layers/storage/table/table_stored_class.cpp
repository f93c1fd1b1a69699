#include "storage/table/table_stored_class.h"

#include <algorithm>

#include "storage/cursors/search_cursor.h"
#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableStoredClass::get_QueryDefinition(IQueryDefinition** definition) noexcept { return clearOut(definition); }
HRESULT TableStoredClass::putref_QueryDefinition(IQueryDefinition*) noexcept {
  return refuse<IStoredClassImpl>(error::NotSupported, u"A stored table cannot have a query definition.");
}

HRESULT TableStoredClass::CreateStoredRow(IRow** row) noexcept {
  return produce<IStoredClassImpl>(row, [&] {
    Ref<IRow> made;
    check(table().CreateRow(made.out()));
    check(table().WriteRowUnnoticed(made.get()));
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_FALSE));
    return made;
  });
}

HRESULT TableStoredClass::CountRows(IQueryFilter* filter, int64_t* count) noexcept {
  return table().RowCount(filter, count);
}
HRESULT TableStoredClass::SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return table().openSearch(filter, recycling, Edits::None, cursor);
}
HRESULT TableStoredClass::UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  return table().openSearch(filter, recycling, Edits::Silent, cursor);
}
HRESULT TableStoredClass::CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return table().openInsert(buffered, Table::InsertMode::Silent, cursor);
}
HRESULT TableStoredClass::CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept {
  return table().openInsert(buffered, Table::InsertMode::SilentKeepingIds, cursor);
}

// Writes need no preparation.
HRESULT TableStoredClass::NotifyUpdateCursor() noexcept { return S_OK; }

HRESULT TableStoredClass::AddOpenCursor(ICursorImpl* cursor) noexcept {
  if (!cursor) return E_POINTER;
  return attempt<IStoredClassImpl>([&] { openCursors_.push_back(cursor); });
}
HRESULT TableStoredClass::RemoveOpenCursor(ICursorImpl* cursor) noexcept {
  return std::erase(openCursors_, cursor) ? S_OK : S_FALSE;
}

// A cursor may remove itself from the list during SetState, so the index is clamped on every step.
void TableStoredClass::invalidateCursors() noexcept {
  constexpr uint32_t kInvalidated = 1;
  for (size_t i = openCursors_.size(); i > 0; i = std::min(i - 1, openCursors_.size()))
    static_cast<void>(openCursors_[i - 1]->SetState(kInvalidated));
}

}  // namespace vorn::storage

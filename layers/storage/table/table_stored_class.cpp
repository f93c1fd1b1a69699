#include "storage/table/table_stored_class.h"

#include <algorithm>

#include "core/sql/sql.h"
#include "storage/cursors/search_cursor.h"
#include "storage/queries/query_definition.h"
#include "storage/table/table.h"

namespace vorn::storage {

HRESULT TableStoredClass::get_QueryDefinition(IQueryDefinition** definition) noexcept {
  return produce<IStoredClassImpl>(definition, [&]() -> Ref<IQueryDefinition> {
    if (definedFields_.empty() && !table().isAttachmentTable()) return nullptr;
    std::u16string list;
    for (const std::u16string& name : definedFields_) addToSqlList(list, sqlName(name));
    return makeQueryDefinition(table().workspace(),
                               {.tables = schema()->name, .subFields = list.empty() ? u"*" : list});
  });
}

HRESULT TableStoredClass::putref_QueryDefinition(IQueryDefinition* definition) noexcept {
  return attempt<IStoredClassImpl>([&] {
    if (!definition) return definedFields_.clear();
    const QueryText text = queryTextOf(*definition);
    const QueryText fieldsOnly{text.tables, text.subFields};
    if (!FoldCaseEqual()(text.tables, schema()->name) || text != fieldsOnly)
      throw Failure(error::NotSupported, u"The query definition of a stored table can only select its fields.");
    std::vector<std::u16string> names;
    if (text.subFields != u"*")
      for (const std::u16string& item : splitSqlList(text.subFields))
        names.emplace_back(table().fieldName(table().requireField(withoutSqlQuotes(item))));
    definedFields_ = std::move(names);
  });
}

HRESULT TableStoredClass::CreateStoredRow(IRow** row) noexcept {
  return produce<IStoredClassImpl>(row, [&] {
    Ref<IRow> made;
    check(table().CreateRow(made.out()));
    table().writeStoredRow(*made, table().writeTools(), RowWriter::Source::EditSession);
    table().markStored(*made);
    check(query<IRowSetup>(made)->put_IsNew(VARIANT_FALSE));
    return made;
  });
}

HRESULT TableStoredClass::CountRows(IQueryFilter* filter, int64_t* count) noexcept {
  return table().TableCursors::RowCount(filter, count);
}
HRESULT TableStoredClass::SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  const WholeRowReading allFields(this);
  return table().openSearch(filter, recycling, Edits::None, cursor);
}
HRESULT TableStoredClass::UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept {
  const WholeRowReading allFields(this);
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

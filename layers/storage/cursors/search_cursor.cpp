#include "storage/cursors/search_cursor.h"

#include "core/tables/search_series.h"

namespace vorn::storage {

SearchCursor::SearchCursor(Table& table, TableQuery query, bool recycling, Edits edits)
    : table_(&table),
      hasKey_(table.schema()->key >= 0),
      isRecycling_(recycling),
      edits_(edits),
      walk_(table, std::move(query)),
      rows_(table, table.schema(), walk_.query().fields(), walk_.query().output(), walk_.query().outputTimeOffset()) {
  offerFeatures(table.schema()->shape >= 0);
}

SearchCursor::SearchCursor(Table& table, TableQuery query, std::vector<int64_t> ids, bool recycling)
    : table_(&table),
      hasKey_(table.schema()->key >= 0),
      isRecycling_(recycling),
      edits_(Edits::None),
      walk_(table, std::move(query), std::move(ids)),
      rows_(table, table.schema(), walk_.query().fields()) {
  offerFeatures(table.schema()->shape >= 0);
}

// The walk finds stored rows. If an edit session has started since the search, its own row takes their place; null if
// it has deleted the row. A search that converts shapes or times still returns the stored values. Throws
// CursorInvalidated if fields have moved since the search.
Ref<IRow> SearchCursor::rowOfSession() {
  walk_.stay();  // looking the row up may end the walk's statement
  Ref<IRow> row;
  const HRESULT found =
      keepingErrorInfo([&] { return table_->getWholeRow(walk_.id(), row.out()); }, isCode<error::RowNotFound>);
  if (found != error::RowNotFound) check(found);
  if (row) requireSameFields(*fields(), *ask(*row, &IRow::get_Fields));
  walk_.next();
  return row;
}

Ref<IRow> SearchCursor::nextRow() {
  while (walk_.next()) {
    const int session = table_->workspace().sessionNumber();
    if (session && session != openedIn_ && hasKey_ && walk_.query().findsRows()) [[unlikely]] {
      current_ = rowOfSession();
      if (!current_) continue;
      if (!walk_.query().output() && !walk_.query().outputTimeOffset()) return current_;
    }
    // If memory runs out, the walk stays on this row so that the next call can return it.
    try {
      return readRow();
    } catch (const std::bad_alloc&) {
      walk_.stay();
      throw;
    } catch (const Failure& failure) {
      if (failure.result == E_OUTOFMEMORY) walk_.stay();
      throw;
    }
  }
  current_ = nullptr;
  return nullptr;
}

inline Ref<IRow> SearchCursor::readRow() {
  const int64_t id = walk_.query().findsRows() ? walk_.id() : 0;
  if (isRecycling_) {
    const Ref<IRow>& row = rows_.refill(walk_.values(), id);
    if (current_ != row) current_ = row;
    return row;
  }
  Ref<IRow> row = rows_.make(walk_.values(), id);
  if (edits_ != Edits::None) current_ = row;
  return row;
}

template <class Edit>
HRESULT SearchCursor::editCurrent(Edit&& edit) noexcept {
  if (edits_ == Edits::None) return refuse<ICursor>(error::CursorOperationNotSupported);
  if (!walk_.query().findsRows())
    return refuse<ICursor>(error::CursorOperationNotSupported,
                           u"Single rows of a view, a DISTINCT search or a table WITHOUT ROWID cannot be changed.");
  if (isInvalidated()) return refuse<ICursor>(error::CursorInvalidated);
  if (!current_) return refuse<ICursor>(E_FAIL, u"The cursor has no current row.");
  const HRESULT result = attempt<ICursor>([&] {
    if (edits_ == Edits::Notifying) table_->recordsWrites();  // throws if the table cannot be edited now
    return edit();
  });
  return result == error::TableNotFound ? refuse<ICursor>(error::CursorInvalidated) : result;
}

HRESULT SearchCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return editCurrent([&] {
    if (!sameObject(row, current_.get())) throw Failure(E_FAIL, u"The row is not the cursor's current row.");
    if (rowsEditThemselves()) return row->Store();
    table_->updateRow(*row, walk_.id(),
                      edits_ == Edits::Silent ? RowWriter::Source::EditSession : RowWriter::Source::Client);
    return S_OK;
  });
}

HRESULT SearchCursor::DeleteRow() noexcept {
  const HRESULT result = editCurrent([&] {
    if (rowsEditThemselves()) return current_->Delete();
    table_->deleteRow(*current_, walk_.id());
    return S_OK;
  });
  // In a table that was made with SQL, a new row may get the same rowid. A second call must not delete that row.
  if (succeeded(result)) current_ = nullptr;
  return result;
}

}  // namespace vorn::storage

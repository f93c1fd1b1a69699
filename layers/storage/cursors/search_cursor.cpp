#include "storage/cursors/search_cursor.h"

namespace vorn::storage {

SearchCursor::SearchCursor(Table& table, TableQuery query, bool recycling, Edits edits)
    : table_(&table),
      isOfFeatures_(table.schema()->shape >= 0),
      hasKey_(table.schema()->key >= 0),
      isRecycling_(recycling),
      edits_(edits),
      walk_(table, std::move(query)),
      rows_(table, table.schema(), walk_.query().fields(), walk_.query().output()) {}

SearchCursor::SearchCursor(Table& table, std::vector<int64_t> ids, bool recycling)
    : table_(&table),
      isOfFeatures_(table.schema()->shape >= 0),
      hasKey_(table.schema()->key >= 0),
      isRecycling_(recycling),
      edits_(Edits::None),
      walk_(table, std::move(ids)),
      rows_(table, table.schema()) {}

HRESULT SearchCursor::NextRow(IRow** row) noexcept {
  if (!row) return E_POINTER;
  *row = nullptr;
  return attempt<ICursor>([&]() -> HRESULT {
    if (!walk_.next()) {
      current_ = nullptr;
      return S_FALSE;
    }
    const HRESULT handed = attempt<ICursor>([&] { return hand(row); });
    if (handed == E_OUTOFMEMORY) walk_.stay();  // or nobody would ever get the row
    return handed;
  });
}

HRESULT SearchCursor::hand(IRow** row) {
  if (isRecycling_) {
    const Ref<IRow>& next = rows_.refill(walk_.values());
    if (current_ != next) current_ = next;
    return answer(row, next);
  }
  Ref<IRow> next = rows_.make(walk_.values());
  if (edits_ != Edits::None) current_ = next;
  *row = next.detach();
  return S_OK;
}

template <class Edit>
HRESULT SearchCursor::editCurrent(Edit&& edit) noexcept {
  if (edits_ == Edits::None || !walk_.query().findsRows()) return refuse<ICursor>(error::CursorOperationNotSupported);
  if (state_ == 1) return refuse<ICursor>(error::CursorInvalidated);
  if (!current_) return refuse<ICursor>(E_FAIL, u"The cursor has no current row.");
  const HRESULT result = attempt<ICursor>([&] {
    std::optional<Connection::Change> change;  // until it ends, nobody else gives the row's number away
    if (!hasKey_) change.emplace(table_->connection());
    if (walk_.isReplaced()) throw Failure(error::RowNotFound);
    const HRESULT edited = edit();
    if (change) change->commit();
    return edited;
  });
  return result == error::TableNotFound ? refuse<ICursor>(error::CursorInvalidated) : result;
}

HRESULT SearchCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  return editCurrent([&] {
    if (!sameObject(row, current_.get())) throw Failure(E_FAIL, u"It isn't the cursor's current row.");
    if (rowsEditThemselves()) return row->Store();
    table_->updateRow(*row, walk_.id());
    return S_OK;
  });
}

HRESULT SearchCursor::DeleteRow() noexcept {
  return editCurrent([&] {
    if (rowsEditThemselves()) return current_->Delete();
    table_->deleteRow(*current_, walk_.id());
    return S_OK;
  });
}

}  // namespace vorn::storage

#include "storage/search_cursor.h"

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

HRESULT SearchCursor::requireEditable() noexcept {
  if (edits_ == Edits::None) return fail<ICursor>(error::CursorOperationNotSupported);
  if (state_ == 1) return fail<ICursor>(error::CursorInvalidated);
  return current_ ? S_OK : fail<ICursor>(E_FAIL, u"The cursor has no current row.");
}

HRESULT SearchCursor::UpdateRow(IRow* row) noexcept {
  if (!row) return E_POINTER;
  RETURN_IF_FAILED(requireEditable());
  if (!sameObject(row, current_.get())) return fail<ICursor>(E_FAIL, u"It isn't the cursor's current row.");
  if (edits_ == Edits::Told && hasKey_) return row->Store();
  return attempt<ICursor>([&] { table_->updateRow(*row, walk_.id()); });
}

HRESULT SearchCursor::DeleteRow() noexcept {
  RETURN_IF_FAILED(requireEditable());
  if (edits_ == Edits::Told && hasKey_) return current_->Delete();
  return attempt<ICursor>([&] { table_->deleteRow(*current_, walk_.id()); });
}

}  // namespace vorn::storage

// A cursor over the rows that a query finds. An update cursor also updates and deletes them.
#pragma once

#include "core/errors.h"
#include "core/tables/cursors.h"
#include "storage/cursors/row_walk.h"
#include "storage/rows/row_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {

// Whether a cursor may update and delete its rows, and how.
enum class Edits : uint8_t {
  None,
  Notifying,  // through the row's Store and Delete, which notify listeners
  Silent,     // directly in the table, without notifications; for internal use
};

class SearchCursor final
    : public Implements<SearchCursor, ReadingCursor, When<FeatureCursor>, When<CursorState>, IStoredCursorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"SearchCursor"};

  SearchCursor(Table& table, TableQuery query, bool recycling, Edits edits);
  // The rows with these rowids, in this order.
  SearchCursor(Table& table, TableQuery query, std::vector<int64_t> ids, bool recycling);
  using FeatureCursor::Body<SearchCursor>::offers;
  bool offers(const ICursorImpl*) const noexcept { return edits_ != Edits::None; }

  IFields* fields() const noexcept { return rows_.fields().get(); }
  Ref<IRow> nextRow();

  HRESULT UpdateRow(IRow* row) noexcept override;
  HRESULT DeleteRow() noexcept override;
  HRESULT PrepareToHandOn() noexcept override { return S_OK; }

 private:
  Ref<IRow> rowOfSession();
  Ref<IRow> readRow();
  bool rowsEditThemselves() const noexcept { return edits_ == Edits::Notifying && hasKey_; }
  template <class Edit>
  HRESULT editCurrent(Edit&& edit) noexcept;

  const Ref<Table> table_;
  const bool hasKey_;
  const bool isRecycling_;
  const Edits edits_;
  const int openedIn_ = table_->workspace().sessionNumber();
  RowWalk walk_;
  RowMaker rows_;
  Ref<IRow> current_;  // the row that UpdateRow and DeleteRow act on
};

}  // namespace vorn::storage

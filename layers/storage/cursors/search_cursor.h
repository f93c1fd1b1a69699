// Hands out the rows that a query found. A cursor that was opened for it also updates and deletes them.
#pragma once

#include "core/errors.h"
#include "core/tables/cursors.h"
#include "storage/cursors/row_walk.h"
#include "storage/table/row_maker.h"
#include "storage/table/table.h"

namespace vorn::storage {

enum class Edits : uint8_t {
  None,
  Told,    // rows store and delete themselves, and everybody hears of it who has to
  Untold,  // for the product's own use
};

class SearchCursor final
    : public Implements<SearchCursor, ICursor, When<FeatureCursor>, When<ICursorImpl>, IStoredCursorImpl> {
 public:
  static constexpr ClassInfo about{.name = u"SearchCursor"};

  SearchCursor(Table& table, TableQuery query, bool recycling, Edits edits);
  // The rows with these numbers, in this order.
  SearchCursor(Table& table, std::vector<int64_t> ids, bool recycling);
  bool offers(const IFeatureCursor*) const noexcept { return isOfFeatures_; }
  bool offers(const ICursorImpl*) const noexcept { return edits_ != Edits::None; }

  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return rows_.fields()->FindField(name, index); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, rows_.fields()); }
  HRESULT NextRow(IRow** row) noexcept override;
  HRESULT UpdateRow(IRow* row) noexcept override;
  HRESULT DeleteRow() noexcept override;
  HRESULT InsertRow(IRowBuffer*, VARIANT*) noexcept override {
    return refuse<ICursor>(error::CursorOperationNotSupported);
  }
  HRESULT Flush() noexcept override { return S_FALSE; }

  HRESULT InsertRowWithIDs(IRowBuffer*) noexcept override { return InsertRow(nullptr, nullptr); }
  HRESULT InsertRowWithGlobalID(IRowBuffer*, VARIANT*) noexcept override { return InsertRow(nullptr, nullptr); }
  HRESULT StartListener() noexcept override { return S_OK; }
  HRESULT SetState(uint32_t state) noexcept override {
    return std::exchange(state_, state_ ? state_ : state) ? S_FALSE : S_OK;
  }
  HRESULT PrepareToHandOn() noexcept override { return S_OK; }

 private:
  HRESULT hand(IRow** row);
  bool rowsEditThemselves() const noexcept { return edits_ == Edits::Told && hasKey_; }
  template <class Edit>
  HRESULT editCurrent(Edit&& edit) noexcept;

  const Ref<Table> table_;
  const bool isOfFeatures_;
  const bool hasKey_;
  const bool isRecycling_;
  const Edits edits_;
  uint32_t state_ = 0;  // 1: rows can be read, but no longer edited
  RowWalk walk_;
  RowMaker rows_;
  Ref<IRow> current_;
};

}  // namespace vorn::storage

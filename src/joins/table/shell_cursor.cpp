/*
 * Wraps a cursor so that its rows appear as rows of a joined table. Each step fetches one inner
 * row and places it in a ShellRow, which reads values from it by the same index and passes them
 * through convertId. The cursor and its rows share one JoinedFields object, so the fields outlive
 * the cursor for as long as a row needs them.
 */
#include "joins/table/shell_cursor.h"

#include "core/tables/cursors.h"
#include "core/tables/wrapping_row.h"

namespace vorn::joins {

class ShellRow final : public WrappingRow<ShellRow, WrappingRowResults{.bufferValue = E_FAIL, .bufferShape = E_FAIL}> {
 public:
  static constexpr ClassInfo about{.name = u"ShellRow"};
  ShellRow(ITable& joinedTable, std::shared_ptr<const JoinedFields> joined) noexcept : joined_(std::move(joined)) {
    // Reads the member, because the parameter `joined` has already been moved from.
    setUp(&joinedTable, joined_->fields.get());
  }
  using WrappingRow::setInnerRow;

  HRESULT readValue(int32_t index, VARIANT* value) noexcept {
    const HRESULT result = innerRow()->get_Value(index, value);
    // Converts in place, and only after success, since a failed read leaves no value to convert.
    if (succeeded(result)) convertId(*joined_, index, *value);
    return result;
  }

 private:
  const std::shared_ptr<const JoinedFields> joined_;
};

class ShellCursor final : public Implements<ShellCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"ShellCursor"};
  static constexpr CursorResults cursorResults{.unsupported = E_FAIL};

  ShellCursor(Ref<ICursor> rows, const JoinSettings& join, ITable& joinedTable, bool isRecycling)
      : rows_(std::move(rows)), join_(join), table_(&joinedTable), isRecycling_(isRecycling) {
    // The feature interface is offered only if the wrapped cursor has it too.
    offerFeatures(query<IFeatureCursor>(rows_) != nullptr);
  }

  IFields* fields() const noexcept { return join_.fields->fields.get(); }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    return produce<ICursor>(index, [&] { return findJoinedField(join_, view(name)); });
  }
  Ref<IRow> nextRow() {
    if (!fetchRow(*rows_, inner_)) return nullptr;
    // When recycling, one ShellRow serves the whole cursor: after three calls, the caller's first
    // row shows the third inner row. Otherwise each call makes a new one.
    if (!row_ || !isRecycling_) row_ = Ref<ShellRow>::adopt(new ShellRow(*table_, join_.fields));
    row_->setInnerRow(inner_.get());
    // The cast selects the IRow that is the base of IFeature.
    return Ref<IRow>(static_cast<IFeature*>(row_.get()));
  }

 private:
  const Ref<ICursor> rows_;
  const JoinSettings join_;  // as it was when the cursor was opened
  const Ref<ITable> table_;
  const bool isRecycling_;
  Ref<IRow> inner_;
  Ref<ShellRow> row_;
};

Ref<ICursor> presentRows(Ref<ICursor> rows, const JoinSettings& join, ITable& joinedTable, bool isRecycling) {
  if (!rows) throw Failure(E_FAIL);
  return make<ShellCursor, ICursor>(std::move(rows), join, joinedTable, isRecycling);
}

}  // namespace vorn::joins

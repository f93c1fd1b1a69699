#include "joins/table/shell_cursor.h"

#include <vorn/value_transformers.h>

#include "core/tables/cursors.h"
#include "core/tables/wrapping_row.h"

namespace vorn::joins {

class ShellRow final
    : public WrappingRow<ShellRow, WrappingRowResults{.bufferValue = E_FAIL, .bufferShape = E_FAIL}, IRowValueWriter> {
 public:
  static constexpr ClassInfo about{.name = u"ShellRow"};
  explicit ShellRow(ITable& joinedTable) noexcept { setUp(&joinedTable, nullptr); }
  using WrappingRow::setInnerRow;

  HRESULT get_Value(int32_t index, VARIANT* value) noexcept override {
    if (replaced_.empty()) return innerRow()->get_Value(index, value);
    const auto found = replaced_.find(index);
    return found == replaced_.end() ? innerRow()->get_Value(index, value) : answer(value, found->second);
  }
  // The value stays in place when a recycling cursor moves on, because it belongs to the field, not to the record.
  HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept override {
    if (index < 0 || !value) return E_POINTER;
    return guard([&] { replaced_.insert_or_assign(index, Variant(*value)); });
  }

 private:
  std::map<int32_t, Variant> replaced_;
};

class ShellCursor final : public Implements<ShellCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"ShellCursor"};
  static constexpr CursorResults cursorResults{.unsupported = E_FAIL};

  ShellCursor(Ref<ICursor> rows, ITable& joinedTable, bool isRecycling)
      : rows_(std::move(rows)),
        table_(&joinedTable),
        fields_(ask(*rows_, &ICursor::get_Fields)),
        isRecycling_(isRecycling) {
    offerFeatures(query<IFeatureCursor>(rows_) != nullptr);
  }

  IFields* fields() const noexcept { return fields_.get(); }
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return table_->FindField(name, index); }
  Ref<IRow> nextRow() {
    if (!fetched(rows_->NextRow(inner_.out()))) return nullptr;
    if (!row_ || !isRecycling_) row_ = Ref<ShellRow>::adopt(new ShellRow(*table_));
    row_->setInnerRow(inner_.get());
    return Ref<IRow>(static_cast<IFeature*>(row_.get()));
  }

 private:
  const Ref<ICursor> rows_;
  const Ref<ITable> table_;
  const Ref<IFields> fields_;
  const bool isRecycling_;
  Ref<IRow> inner_;
  Ref<ShellRow> row_;
};

Ref<ICursor> presentRows(Ref<ICursor> rows, ITable& joinedTable, bool isRecycling) {
  if (!rows) throw Failure(E_FAIL);
  return make<ShellCursor, ICursor>(std::move(rows), joinedTable, isRecycling);
}

}  // namespace vorn::joins

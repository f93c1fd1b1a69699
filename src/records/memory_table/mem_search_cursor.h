// Reads the rows of a memory table in the order of insertion.
#pragma once

#include <vorn/record_sets.h>

#include "core/tables/cursors.h"

namespace vorn {

class MemSearchCursor final : public Implements<MemSearchCursor, IMemCursorImpl, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"MemSearchCursor"};
  static constexpr CursorResults cursorResults{.flush = S_OK};

  HRESULT Init(IMemTableImpl* table, VARIANT_BOOL hasFeatures) noexcept override {
    const auto described = query<ITable>(table);
    if (!described) return E_POINTER;
    RETURN_IF_FAILED(described->get_Fields(fields_.out()));
    RETURN_IF_FAILED(table->get_RowCount(&count_));
    table_ = table;
    next_ = 0;
    offerFeatures(hasFeatures != VARIANT_FALSE);
    return S_OK;
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() {
    if (next_ >= count_) return nullptr;
    // If a row that was returned is gone, the others have moved up, and the next one would be left out.
    Ref<IRow> previous, row;
    const bool hasMoved = next_ && (!hasValue(table_->GetRow(next_ - 1, previous.out())) || previous != previous_);
    if (hasMoved || !hasValue(table_->GetRow(next_, row.out())))
      throw Failure(E_FAIL, u"Rows were removed during the search.");
    ++next_;
    return previous_ = row;
  }

 private:
  Ref<IMemTableImpl> table_;
  Ref<IFields> fields_;
  int64_t count_ = 0, next_ = 0;
  Ref<IRow> previous_;
};

}  // namespace vorn

/*
 * Reads the rows for a long list of ObjectIDs as a series of searches, so that one where clause
 * need not hold the whole list. Each call of searchNextSlice() covers the next slice and moves
 * searched_ on, and a null cursor ends the series.
 */
#include "joins/memory/rel_query_batch_cursor.h"

#include <algorithm>
#include <vector>

#include "core/relationships/relationship_ends.h"
#include "core/tables/cursor_util.h"
#include "core/tables/cursors.h"
#include "core/tables/search_series.h"

namespace vorn::joins {
namespace {

class RelQueryBatchCursor final : public Implements<RelQueryBatchCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"RelQueryBatchCursor"};
  static constexpr CursorResults cursorResults{.flush = error::CursorOperationNotSupported};

  RelQueryBatchCursor(ITable& table, std::span<const int64_t> ids, size_t sliceSize, VARIANT_BOOL recycling)
      : table_(&table),
        fields_(ask(table, &ITable::get_Fields)),
        ids_(ids.begin(), ids.end()),
        sliceSize_(sliceSize),
        recycling_(recycling) {
    offerFeaturesOf(&table);
    searches_.start();
  }

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() { return searches_.nextRow(); }

 private:
  Ref<ICursor> searchNextSlice() {
    // With 5 ids and a slice size of 2, the slices hold 2, 2 and 1 ids; the next one is empty and
    // ends the series.
    const auto slice = std::span(ids_).subspan(searched_, std::min(sliceSize_, ids_.size() - searched_));
    if (slice.empty()) return nullptr;
    std::u16string condition;
    check(CursorUtil::CreateIDWhereClause(table_.get(), slice, condition));
    Ref<ICursor> rows;
    check(table_->Search(newFilter({}, condition).get(), recycling_, rows.out()));
    searched_ += slice.size();
    return rows;
  }

  const Ref<ITable> table_;
  const Ref<IFields> fields_;
  // A copy, because the caller's span need not outlive the cursor.
  const std::vector<int64_t> ids_;
  const size_t sliceSize_;
  const VARIANT_BOOL recycling_;
  size_t searched_ = 0;  // the number of ids
  // Declared last, so that the members its callback reads are initialised before it.
  SearchSeries searches_{[this] { return searchNextSlice(); }};
};

}  // namespace

// A slice size of 0 would make the first slice empty and end the series without a row, hence the
// minimum of 1.
Ref<ICursor> searchJoinByIds(ITable& table, std::span<const int64_t> ids, int32_t sliceSize, VARIANT_BOOL recycling) {
  return make<RelQueryBatchCursor, ICursor>(table, ids, std::max(sliceSize, 1), recycling);
}

}  // namespace vorn::joins

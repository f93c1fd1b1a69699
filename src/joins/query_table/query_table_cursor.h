// Returns the rows of a query's result as rows of the query table.
#pragma once

#include <memory>

#include "core/tables/cursors.h"
#include "joins/query_table/id_test.h"
#include "joins/query_table/query_table_row.h"

namespace vorn {

class QueryTableCursor final : public Implements<QueryTableCursor, ReadingCursor, When<FeatureCursor>> {
 public:
  static constexpr ClassInfo about{.name = u"QueryTableCursor", .errorSource = u"\"vorn.QueryTableCursor\""};
  static constexpr CursorResults cursorResults{.flush = error::CursorOperationNotSupported};

  // `open` belongs to the table. `test` may be null.
  QueryTableCursor(ITable& table, const OpenQuery& open, Ref<ICursor> rows, std::unique_ptr<IdTest> test,
                   VARIANT_BOOL recycling);

  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow();

 private:
  Ref<QueryTableRow> newRow() const;

  const Ref<ITable> table_;
  const OpenQuery& open_;
  const Ref<IFields> fields_;  // of the rows; the table may replace its own
  const Ref<ICursor> rows_;
  const std::unique_ptr<IdTest> test_;
  const Ref<QueryTableRow> recycled_;  // null unless recycling
};

}  // namespace vorn

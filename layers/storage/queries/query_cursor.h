// A read-only cursor over the result of a query.
#pragma once

#include <optional>
#include <vector>

#include "core/tables/cursors.h"
#include "storage/cursors/table_query.h"
#include "storage/queries/query_result.h"
#include "storage/rows/row_maker.h"
#include "storage/sqlite/row_spool.h"

namespace vorn::storage {

// Returns the rows as they were when the cursor was opened. It reads them from a running statement. Before a
// write, the connection parks the cursor, which copies the remaining rows aside and closes the statement.
class QueryCursor final : public Implements<QueryCursor, ReadingCursor, When<FeatureCursor>>, private Reader {
 public:
  static constexpr ClassInfo about{.name = u"QueryCursor"};

  QueryCursor(QueryResult& result, std::shared_ptr<const QuerySchema> schema, TableQuery query, bool recycling);
  ~QueryCursor() override;

  IFields* fields() const noexcept { return rows_.fields().get(); }
  Ref<IRow> nextRow();

  // Accepts both Column and Table.Column, whichever way the field is named.
  HRESULT FindField(BSTR name, int32_t* index) noexcept override {
    return produce<ICursor>(index, [&] { return schema_->resolve(view(name)); });
  }

 private:
  enum class State : uint8_t {
    OnNewRow,  // the statement is on a row that has not been returned
    OnOldRow,
    Parked,  // the remaining rows are in `spool_`
    AtEnd,
  };

  sqlite3_stmt* step();  // returns the statement that is on the next row, or null
  void stop(HRESULT result) noexcept;
  void park() noexcept override;
  void copyRemainder();

  const Ref<QueryResult> result_;
  const std::shared_ptr<const QuerySchema> schema_;
  const TableQuery query_;
  const bool isRecycling_;
  RowMaker rows_;
  std::vector<int> inferredColumns_;
  std::optional<RowSpool> spool_;
  Statement statement_;
  State state_ = State::AtEnd;
  HRESULT failure_ = S_OK;  // once set, every further step throws it, so that a failure never looks like the end
};

}  // namespace vorn::storage

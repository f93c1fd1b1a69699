// The rows that a search finds, one after the other, whatever is written between two of them.
//
// A row that matches when the walk comes to it, or when something is written before that, is handed
// out with the values that it has by then. One that is gone is passed over.
//
//   Table    walks through the whole table and can go on behind any row
//   Search   runs the search's statement             something is written -> List, or Copies
//   List     fetches the rows whose numbers are known
//   Copies   hands out what was found: results that are no rows can't be found again
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "storage/cursors/table_query.h"
#include "storage/sqlite/reused_numbers.h"
#include "storage/table/table.h"
#include "storage/table/table_watch.h"

namespace vorn::storage {

class RowWalk final : private Reader {
 public:
  // Of the table as it is now.
  RowWalk(const Table& table, TableQuery query);
  // The rows with these numbers, in this order.
  RowWalk(const Table& table, std::vector<int64_t> ids);

  const TableQuery& query() const noexcept { return query_; }

  // On to the next row; false at the end. Raises CursorInvalidated when the table is another one now.
  bool next() {
    while (step())
      if (!isReplaced()) return true;
    return false;
  }
  // Whether another row has the number of this one by now.
  bool isReplaced() const { return reused_ && reused_->contains(id_); }
  // The row could not be used: the next one is this one again.
  void stay() noexcept { isAgain_ = true; }
  // The fields of the search in their order. Until something is written.
  sqlite3_stmt* values() const noexcept { return statement_.get(); }
  int64_t id() const noexcept { return id_; }

 private:
  enum class Source : uint8_t { Table, Search, List, Copies };
  struct FreeValue {
    void operator()(sqlite3_value* value) const noexcept { sqlite3_value_free(value); }
  };

  void prepare();
  bool step();
  bool start();  // false: nothing is left
  void park() noexcept override;
  void noteRest();

  const Table::Schema table_;
  TableQuery query_;
  Source source_;
  TableWatch watch_;
  bool wasParked_ = false;
  Statement statement_;
  bool wasStarted_ = false;
  bool isRunning_ = false;
  bool isAtEnd_ = false;
  bool isAgain_ = false;
  HRESULT failure_ = S_OK;  // why there is no next row
  int64_t id_ = INT64_MIN;

  // What is left when something is written.
  int64_t last_ = INT64_MAX;  // the last row, behind which others came in
  std::optional<ReusedNumbers> reused_;
  std::vector<int64_t> ids_;  // List
  size_t nextId_ = 0;
  IdList idsLeft_;
  std::vector<std::unique_ptr<sqlite3_value, FreeValue>> copies_;  // Copies: one result behind the other
  size_t nextCopy_ = 0;
};

}  // namespace vorn::storage

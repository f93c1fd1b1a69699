// Iterates over the results of a search, and stays correct if the table is written between two rows.
//
// Each row is returned with the values that it has when the walk reaches it; deleted rows are skipped. Other clients'
// changes are seen from the moment at which this workspace is used for anything else.
// Before a write that could disturb the walk, or a read that must see a new commit, the connection parks it: the walk
// closes its statement and records how to resume. That depends on its source:
//
//   Table    scans the whole table in rowid order, and resumes after the last rowid
//   Search   runs the query's statement; parking collects the remaining results into List or Copies
//   List     fetches rows by rowid
//   Copies   returns saved values, for results that have no rowid by which to fetch them again
#pragma once

#include <memory>
#include <vector>

#include "core/tables/id_set.h"
#include "storage/cursors/table_query.h"
#include "storage/table/table.h"
#include "storage/table/table_watch.h"

namespace vorn::storage {

class RowWalk final : private Reader {
 public:
  // The results of the query, which must be built from the table's current schema.
  RowWalk(const Table& table, TableQuery query);
  // The rows with these rowids, in this order. The query only selects the fields.
  RowWalk(const Table& table, TableQuery query, std::vector<int64_t> ids);

  const TableQuery& query() const noexcept { return query_; }

  // Moves to the next row; returns false at the end. Throws CursorInvalidated if the table was dropped or
  // lost one of the query's fields.
  bool next() {
    while (step())
      if (!updated_.contains(id_) && !skipsRow()) return true;
    return false;
  }
  // Makes the following call to next return the current row again.
  void stay() noexcept { repeatsRow_ = true; }
  // The current row, with the query's fields as its first columns. Valid until the next write.
  sqlite3_stmt* values() const noexcept { return statement_.get(); }
  int64_t id() const noexcept { return id_; }

 private:
  enum class Source : uint8_t { Table, Search, List, Copies };
  struct FreeValue {
    void operator()(sqlite3_value* value) const noexcept { sqlite3_value_free(value); }
  };

  void prepare();
  bool step();
  bool start();  // starts or resumes the statement; returns false if no rows are left
  bool advance();
  bool skipsRow();
  void park() noexcept override;
  bool allowsUpdate(int32_t classId, int64_t rowid) noexcept override;
  void saveRemainder();

  const Table::Schema table_;
  TableQuery query_;
  Source source_;
  TableWatch watch_;
  bool wasParked_ = false;
  Statement statement_;
  bool wasStarted_ = false;
  bool isRunning_ = false;
  bool isAtEnd_ = false;
  bool repeatsRow_ = false;
  HRESULT failure_ = S_OK;  // once set, every further step throws it
  int64_t id_ = INT64_MIN;
  IdSet updated_;  // returned rows that the running search may find again, because they were updated since

  // How to resume after a write.
  int64_t last_ = INT64_MAX;  // the largest rowid when the walk was first parked
  std::vector<int64_t> ids_;  // List
  size_t nextId_ = 0;
  IdList idsLeft_;
  std::vector<std::unique_ptr<sqlite3_value, FreeValue>> copies_;  // Copies: the values, row by row
  size_t nextCopy_ = 0;
};

}  // namespace vorn::storage

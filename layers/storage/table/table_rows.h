// The methods of ITable that create and fetch row objects, and that edit all rows matching a filter.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "storage/table/table_cursors.h"

namespace vorn::storage {

class TableQuery;

class TableRows : public TableEntry<TableRows, ITable, TableCursors> {
 public:
  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept override;
  HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept override;

  // Like GetRow, but ignores the table's query definition.
  HRESULT getStoredWholeRow(int64_t oid, IRow** row) noexcept;

 protected:
  TableRows();
  ~TableRows();

  // Deletes the rows with `remove`, deletes their dependent rows, commits, and fires the events.
  void deleteRows(const std::vector<int64_t>& ids, Connection::Change& change, const std::function<void()>& remove);

 private:
  struct ReadTools;
  ReadTools& readTools();
  Ref<IRow> newRow();
  std::vector<int64_t> storedIdsOf(const TableQuery& rows);
  // Returns a filter for exactly the rows that a search with this one returns.
  Ref<IQueryFilter> filterForChange(IQueryFilter* filter);
  Ref<IRow> findStoredRow(int64_t id);  // null if there is none
  // Returns the rows for which listeners are to be notified.
  std::vector<int64_t> updateRows(IQueryFilter* filter, IRowBuffer& buffer);

  // Built on first use, and rebuilt by readTools when the table's schema has been replaced.
  std::unique_ptr<ReadTools> readTools_;
};

}  // namespace vorn::storage

// Reports the rows of a table that the workspace's last undo removed or restored.
#pragma once

#include <memory>
#include <vector>

#include <vorn/row_changes.h>

#include "core/tables/undone_rows.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

class WrittenRows;

class TableUndoReport : public TableEntry<TableUndoReport, ILastUndoRedoInfo> {
 public:
  HRESULT get_HasInfo(VARIANT_BOOL* has) noexcept override;
  HRESULT get_FirstIDCount(int64_t* count) noexcept override { return countOf(&UndoneRows::removed, count); }
  HRESULT GetFirstIDs(int64_t count, int64_t* ids) noexcept override {
    return copyOf(&UndoneRows::removed, count, ids);
  }
  HRESULT get_SecondIDCount(int64_t* count) noexcept override { return countOf(&UndoneRows::restored, count); }
  HRESULT GetSecondIDs(int64_t count, int64_t* ids) noexcept override {
    return copyOf(&UndoneRows::restored, count, ids);
  }

 private:
  struct Report {
    std::weak_ptr<const WrittenRows> source;
    UndoneRows rows;
  };
  using List = std::vector<int64_t> UndoneRows::*;

  std::shared_ptr<const WrittenRows> undoneRows() noexcept;
  const Report& currentReport();
  HRESULT countOf(List list, int64_t* count) noexcept;
  HRESULT copyOf(List list, int64_t count, int64_t* ids) noexcept;

  Report report_;  // built when it is first read after an undo
};

}  // namespace vorn::storage

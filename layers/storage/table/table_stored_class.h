// The library's internal access to a table: edits that fire no events, and the list of open cursors.
#pragma once

#include <vector>

#include <vorn/tables.h>

#include "storage/table/table_entry.h"

namespace vorn::storage {

class TableStoredClass : public TableEntry<TableStoredClass, IStoredClassImpl> {
 public:
  // Returns a copy. It is null unless this is an attachment table or a definition narrows the fields.
  HRESULT get_QueryDefinition(IQueryDefinition** definition) noexcept override;
  // From now on, GetRow, GetRows and the searches of ITable fetch only the definition's sub-fields, except while an
  // edit session shows the rows. Null restores all fields. A definition with any clause, or over another table, fails
  // with error::NotSupported.
  HRESULT putref_QueryDefinition(IQueryDefinition* definition) noexcept override;
  HRESULT CreateStoredRow(IRow** row) noexcept override;
  HRESULT CountRows(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT NotifyUpdateCursor() noexcept override;
  HRESULT AddOpenCursor(ICursorImpl* cursor) noexcept override;
  HRESULT RemoveOpenCursor(ICursorImpl* cursor) noexcept override;

  // Called when the table is dropped or renamed, or its fields have moved.
  void invalidateCursors() noexcept;

  // The names of the fields that the query definition selects; empty if it selects all.
  const std::vector<std::u16string>& definedFields() const noexcept { return definedFields_; }

 private:
  friend class WholeRowReading;

  std::vector<std::u16string> definedFields_;
  // Non-owning: a cursor calls RemoveOpenCursor before it is destroyed.
  std::vector<ICursorImpl*> openCursors_;
};

// While this object exists, the table ignores its query definition. A null table is allowed.
class WholeRowReading {
 public:
  explicit WholeRowReading(TableStoredClass* table) noexcept : table_(table) {
    if (table_) saved_.swap(table_->definedFields_);
  }
  ~WholeRowReading() {
    if (table_) saved_.swap(table_->definedFields_);
  }
  WholeRowReading(const WholeRowReading&) = delete;
  WholeRowReading& operator=(const WholeRowReading&) = delete;

 private:
  const Ref<TableStoredClass> table_;
  std::vector<std::u16string> saved_;
};

}  // namespace vorn::storage

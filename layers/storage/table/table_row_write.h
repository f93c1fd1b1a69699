// Writes single rows on behalf of row objects and cursors.
#pragma once

#include <memory>
#include <optional>

#include <vorn/tables.h>

#include "core/tables/held_row.h"
#include "storage/rows/row_ids.h"
#include "storage/rows/row_writer.h"
#include "storage/table/table_entry.h"

namespace vorn::storage {

enum class Stored : uint8_t { Inserted, Updated };

// Throws RowNotFound if the row has no ObjectID.
int64_t requireObjectId(IRow& row);

class TableRowWrite : public TableEntry<TableRowWrite, IClassRowWrite> {
 public:
  HRESULT WriteRow(IRow* row) noexcept override;
  HRESULT WriteRowUnnoticed(IRow* row) noexcept override;
  HRESULT DeleteRow(IRow* row) noexcept override;
  HRESULT Reserved6() noexcept override;
  HRESULT Reserved7() noexcept override;
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;

  struct WriteTools;

  // The methods below throw on failure and fire no events for the row.

  // Throws if the row object belongs to another table, or if the rows of this table were replaced. The row may have
  // been read through another object of this table, such as one of another workspace object, or belong to a host's
  // class that stores its rows here.
  void requireOwnRow(IRow& row);
  // Inserts a row that this table created and that has not been stored yet. For any other row, which may
  // carry only some of the fields, updates the values that were set. An edit session may record the write.
  Stored writeRow(IRow& row, WriteTools& tools);
  // Always writes to the table itself.
  Stored writeStoredRow(IRow& row, WriteTools& tools, RowWriter::Source source = RowWriter::Source::Client);
  // Clears the row's pending changes. Call it only after the write can no longer be rolled back by its
  // Change: a row whose write failed must keep them for the next attempt.
  void markStored(IRow& row) noexcept;
  // Deletes only this row. If it is gone already, returns false in a table that a cascade can reach, and throws
  // RowNotFound in any other.
  bool removeRow(int64_t id, WriteTools& tools);
  // These always write to the table itself. They take the rowid, since a cursor knows it even in a table without
  // ObjectIDs.
  void updateRow(IRow& row, int64_t id, RowWriter::Source source);
  void deleteRow(IRow& row, int64_t id);  // runs the cascade, and fires the events of the dependent rows

  RowIds& ids() noexcept {
    if (!ids_) [[unlikely]]
      createIds();
    return *ids_;
  }

  struct WriteTools {
    WriteTools(Connection& connection, const std::shared_ptr<const TableSchema>& table, bool isScratch)
        : schema(table), values(table), writer(connection, table, isScratch) {}
    const std::shared_ptr<const TableSchema> schema;
    RowValues values;
    RowWriter writer;
  };
  // Returns the tools for the current schema. The next call may invalidate the reference.
  WriteTools& writeTools();

 private:
  void createIds() noexcept;
  void insertRow(IRow& row, std::optional<int64_t> id, WriteTools& tools, RowWriter::Source source);
  void updateRow(IRow& row, int64_t id, WriteTools& tools, RowWriter::Source source = RowWriter::Source::Client);

  // Both are built on first use. The ids survive schema changes, since unstored rows depend on them.
  std::optional<RowIds> ids_;
  std::optional<WriteTools> writeTools_;
};

class TableReplacedRows : public TableEntry<TableReplacedRows, IReplacedRows> {
 public:
  HRESULT RefuseChanges() noexcept override {
    areReplaced_ = true;
    return S_OK;
  }
  HRESULT requireNotReplaced() noexcept {
    return areReplaced_ ? refuse<ITable>(error::RowNotFound, u"The rows of the table were replaced.") : S_OK;
  }

 private:
  bool areReplaced_ = false;
};

}  // namespace vorn::storage

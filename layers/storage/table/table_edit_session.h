// What clients see and write while a folder workspace is being edited: the rows of the table's edit session in place of
// the stored ones. At other times, and in the other kinds of workspace, these entries only pass calls on.
//
// The other entries write single rows through `record` and `recordDeletion`, so that events, notifications and the
// deletion of dependent rows are the same for both. IStoredClassImpl always uses the stored rows. So do views, query
// definitions and SQL statements.
#pragma once

#include <vorn/cursors.h>
#include <vorn/edit_sessions.h>

#include "storage/table/table_rows.h"

namespace vorn::storage {

enum class Stored : uint8_t;

class TableEditSession : public TableEntry<TableEditSession, ITable, TableRows> {
 public:
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept override;
  HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept override;

  // Whether clients see the rows of an edit session.
  bool showsEdits();
  // Whether an edit session records the writes to the table's rows. Throws if the table cannot be edited now.
  bool recordsWrites();
  // What the Change of a write to the table's rows is for. Throws like recordsWrites.
  Connection::Change::Purpose purposeOfWrites() {
    return recordsWrites() ? Connection::Change::Purpose::Provisional : Connection::Change::Purpose::Write;
  }
  // Throws E_UNEXPECTED unless the table has one.
  Ref<IEditSession> editSession();
  // Returns null unless clients see pending edits.
  Ref<Table> openDeltaTable();

  HRESULT getWholeRow(int64_t oid, IRow** row) noexcept;
  std::vector<int64_t> idsOf(IQueryFilter* filter);
  // These need recordsWrites to be true.
  Stored record(IRow& row);
  bool recordDeletion(int64_t id);  // returns false if there is no such row

 private:
  // Returns null while clients use the stored rows.
  HRESULT findEdits(Ref<ITable>& edits) noexcept;
  // The same for a search. Refuses a subquery that reads a table with pending edits, unless the session will.
  HRESULT findEdits(IQueryFilter* filter, Ref<ITable>& edits) noexcept;
};

// The session's operations belong to the workspace, so only IWorkspaceEdit can start, stop or undo them.
class TableDatasetEdit : public TableEntry<TableDatasetEdit, IDatasetEditImpl> {
 public:
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override;
  HRESULT StartEditing() noexcept override { return leaveToWorkspace(); }
  HRESULT StopEditing(VARIANT_BOOL) noexcept override { return leaveToWorkspace(); }
  HRESULT Reserved6() noexcept override { return S_OK; }
  HRESULT StartEditOperation() noexcept override { return leaveToWorkspace(); }
  HRESULT Reserved8() noexcept override { return S_OK; }
  HRESULT StopEditOperation() noexcept override { return leaveToWorkspace(); }
  HRESULT AbortEditOperation() noexcept override { return leaveToWorkspace(); }
  HRESULT HasUndos(VARIANT_BOOL* has) noexcept override;
  HRESULT UndoEditOperation() noexcept override { return leaveToWorkspace(); }
  HRESULT HasRedos(VARIANT_BOOL* has) noexcept override;
  HRESULT RedoEditOperation() noexcept override { return leaveToWorkspace(); }
  HRESULT CheckNoEditOperation() noexcept override;
  HRESULT CheckNoEditOperation2() noexcept override { return CheckNoEditOperation(); }

 private:
  static HRESULT leaveToWorkspace() noexcept;
};

class TableSessionChanges : public TableEntry<TableSessionChanges, IEditSessionChanges> {
 public:
  HRESULT GetChanges(int32_t source, VARIANT_BOOL inserts, VARIANT_BOOL deletes, VARIANT_BOOL updates,
                     IPropertySet** changes) noexcept override;
  HRESULT HasChanges(int32_t source, VARIANT_BOOL* has) noexcept override;
  HRESULT GetBaseRow(int64_t oid, ICursor** cursor, IRow** row) noexcept override;
  HRESULT SearchBaseTable(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;

 private:
  Ref<IEditSessionChanges> edits();
};

// The object cursor inserts rows with given ids through this while the table is being edited.
class TableRowCreation : public TableEntry<TableRowCreation, ICreateRowWithIDs> {
 public:
  HRESULT CreateRowWithIDs(int64_t oid, BSTR globalId, IRow** row) noexcept override;
};

}  // namespace vorn::storage

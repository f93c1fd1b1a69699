// The base of the entries in the interface list of EditSession.
#pragma once

#include <vorn/edit_sessions.h>
#include <vorn/write_counts.h>

#include "editing/session/edit_cursors.h"
#include "platform/component.h"

namespace vorn {

class EditSession;

// The methods of an entry are defined in a source file that includes edit_session.h.
template <class Entry, class I>
class SessionEntry : public EntryOf<EditSession, Entry, I> {
 protected:
  EditSession& session() noexcept { return static_cast<EditSession&>(*this); }
  // The pending edits of the session's table. Throws E_UNEXPECTED before SetTable.
  const SharedEdits& edits();
};

// Operations, undo and redo, and the end of the session.
class SessionEditing : public SessionEntry<SessionEditing, IEditSession> {
 public:
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, true); }
  HRESULT StartEditing() noexcept override;
  HRESULT StopEditing(VARIANT_BOOL save) noexcept override;
  HRESULT Reserved6() noexcept override { return S_OK; }
  HRESULT StartEditOperation() noexcept override;
  HRESULT Reserved8() noexcept override { return S_OK; }
  HRESULT StopEditOperation() noexcept override;
  HRESULT AbortEditOperation() noexcept override;
  HRESULT HasUndos(VARIANT_BOOL* has) noexcept override;
  HRESULT UndoEditOperation() noexcept override;
  HRESULT HasRedos(VARIANT_BOOL* has) noexcept override;
  HRESULT RedoEditOperation() noexcept override;
  HRESULT CheckNoEditOperation() noexcept override;
  HRESULT CheckNoEditOperation2() noexcept override { return CheckNoEditOperation(); }

  HRESULT SetTable(ITable* table) noexcept override;
  HRESULT StoreRow(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept override;
  HRESULT RecordRowForUndo(IRowBuffer* deltaRow) noexcept override;
  // InsertDeltaUpdate records that a row is updated, and InsertDeltaCopy that it is deleted.
  HRESULT InsertDeltaUpdate(IRowBuffer* row, IRowBuffer* fallback, ICursor* delta) noexcept override;
  HRESULT InsertDeltaCopy(IRowBuffer* row, ICursor* delta) noexcept override;
  HRESULT CreateSearchCursor(int32_t which, IQueryFilter* filter, VARIANT_BOOL recycling,
                             ICursor** cursor) noexcept override;
  HRESULT StoreRowImpl(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept override;
  HRESULT ExcludeReplicaChangeIDs(IFIDSet* ids) noexcept override;
  HRESULT DeleteDeltaTable() noexcept override;

 private:
  HRESULT undoOrRedo(vornEditStep step) noexcept;
  HRESULT store(IRowBuffer* row, VARIANT* oid, ICursor* base, bool keepsGlobalId, ICursor* delta) noexcept;
};

class OwnedSession : public SessionEntry<OwnedSession, IOwnedEditSession> {
 public:
  HRESULT BeginStep(vornEditStep step) noexcept override;
  HRESULT EndStep(VARIANT_BOOL isCommitted) noexcept override;
  HRESULT ReleaseTable() noexcept override;
  HRESULT ForgetOperations(int32_t first) noexcept override;
  HRESULT ChangesRows(vornEditStep step, VARIANT_BOOL* changes) noexcept override;
};

// The table as the pending edits would leave it. Its schema is that of the edited table.
class SessionTable : public SessionEntry<SessionTable, ITable> {
 public:
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_Indexes(IIndexes** indexes) noexcept override;
  // Both fail with LockRefused while edits are pending, because those would no longer fit the table.
  HRESULT AddField(IField* field) noexcept override;
  HRESULT DeleteField(IField* field) noexcept override;
  HRESULT AddIndex(IIndex* index) noexcept override;
  HRESULT DeleteIndex(IIndex* index) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override;
  HRESULT get_OIDFieldName(BSTR* name) noexcept override;
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT get_EXTCLSID(IUID** clsid) noexcept override;
  HRESULT get_Extension(IUnknown** extension) noexcept override;
  HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override;

  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT, VARIANT_BOOL, ICursor** cursor) noexcept override {
    return refuse<ITable>(cursor, E_NOTIMPL);
  }
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT UpdateSearchedRows(IQueryFilter*, IRowBuffer*) noexcept override { return refuse<ITable>(E_NOTIMPL); }
  HRESULT DeleteSearchedRows(IQueryFilter*) noexcept override { return refuse<ITable>(E_NOTIMPL); }
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter*, vornSelectionType, vornSelectionOption, IWorkspace*,
                 ISelectionSet** selection) noexcept override {
    return refuse<ITable>(selection, E_NOTIMPL);
  }

 private:
  template <class Method, class... Arguments>
  HRESULT forward(Method method, Arguments... arguments) noexcept;
  HRESULT changeFields(HRESULT (ITable::*change)(IField*) noexcept, IField* field) noexcept;
};

// Counts each edit as a rollback, because the session sends no events. If the table does not count its writes, only
// those are included for which it sends an event.
class SessionWriteCounts : public SessionEntry<SessionWriteCounts, ITableWriteCounts> {
 public:
  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override;
};

class SessionUndoReport : public SessionEntry<SessionUndoReport, ILastUndoRedoInfo> {
 public:
  HRESULT get_HasInfo(VARIANT_BOOL* has) noexcept override;
  HRESULT get_FirstIDCount(int64_t* count) noexcept override;
  HRESULT GetFirstIDs(int64_t count, int64_t* ids) noexcept override;
  HRESULT get_SecondIDCount(int64_t* count) noexcept override;
  HRESULT GetSecondIDs(int64_t count, int64_t* ids) noexcept override;
};

class SessionChanges : public SessionEntry<SessionChanges, IEditSessionChanges> {
 public:
  HRESULT GetChanges(int32_t source, VARIANT_BOOL inserts, VARIANT_BOOL deletes, VARIANT_BOOL updates,
                     IPropertySet** changes) noexcept override;
  HRESULT HasChanges(int32_t source, VARIANT_BOOL* has) noexcept override;
  HRESULT GetBaseRow(int64_t oid, ICursor** cursor, IRow** row) noexcept override;
  HRESULT SearchBaseTable(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
};

}  // namespace vorn

// Edit sessions: a table as its pending edits would leave it, with undo, redo, save and discard.
//
// Create CLSID_EditSession, pass it a table, and edit through the session's ITable:
//
//   session->SetTable(trees);
//   session->StartEditing();
//   session->StartEditOperation();
//   query<ITable>(session)->Update(filter, VARIANT_TRUE, &cursor);  // then NextRow, UpdateRow, DeleteRow
//   session->StopEditOperation();                                  // can now be undone
//   session->StopEditing(VARIANT_TRUE);                            // writes the edits to the table
//
// Updates and deletions wait in the delta table, which has the name of the edited table and the suffix "_DELTA".
// Inserted rows are written to the edited table at once, and deleted from it again if the session is discarded. The
// delta table outlives the session: if a process ends without stopping its session, the next session on that table
// shows the same edits, and can save or discard them. Everybody can read a delta table. Only the session's workspace
// object can change its records, and nobody can drop the table or change its fields while it has any
// (error::LockRefused).
//
// Only one session at a time can edit a table: from its first edit to its end or, if it finds the edits of such a
// process, from the start. Others show its edits, but fail with error::LockRefused when they edit, and have nothing to
// save or discard.
//
// Each edit commits by itself, so many edits are at least ten times as fast in a transaction of the workspace
// (ITransactions).
//
// The rows of a session belong to the edited table. If that is a plain table, IRow::Store and IRow::Delete write to it
// at once, and cannot be undone or discarded; the session shows such a change. Use the session's cursors instead.
//
// Searches with ORDER BY return the rows in the order that they will have once the edits are saved. Rows with equal
// values are ordered by ObjectID, in descending order if the last term has DESC. All rows are ordered by ObjectID if
// there is an offset or a limit but no order. So clients can read and edit a table page by page. All other searches,
// and those for DISTINCT values without ORDER BY, return the rows without pending edits first. If the table's database
// or the collation of a column does not order values as SQLite does, edited rows may come in other places.
//
// While there are pending edits, subqueries that read such a table fail with error::NotSupported, and so do the clauses
// that IQueryFilterDefinition (query.h) lists. GetRows, Select, UpdateSearchedRows and DeleteSearchedRows return
// E_NOTIMPL.
//
// Rows may be edited while cursors of the session are open. But once edits are undone, redone, aborted, saved or
// discarded, or the schema of the table has changed, these cursors fail with error::CursorInvalidated.
#pragma once

#include <vorn/row_changes.h>
#include <vorn/tables.h>

namespace vorn {

struct IEnumBSTR;
struct IFIDSet;
struct IObjectCache;
struct IPropertySet;
struct WKSEnvelope;

// --- The session -----------------------------------------------------------------------------------

// Edits are grouped in operations, which can be undone and redone in order. Edits outside an operation cannot be
// undone, but are saved or discarded like any other. Each method changes everything it should or, on a failure,
// nothing. The tables of a workspace implement this too, but leave the operations to IWorkspaceEdit
// (error::NotSupported).
struct IDatasetEditImpl : IDatasetEdit {
  static constexpr Guid iid{"94596541-518E-11D2-89FC-006097AFF44E"};
  virtual HRESULT StartEditing() noexcept = 0;  // E_UNEXPECTED before SetTable
  // Writes the edits to the table or discards them, and forgets all operations. Only the fields that the session has
  // changed are written, so other users' changes to a row's other fields are kept. An update of a row that has been
  // deleted from the table meanwhile is dropped, and so are all updates if the user may insert rows but not update
  // them. S_FALSE if a transaction was already open: the edits are then saved or discarded when its owner ends it. Also
  // S_FALSE if inserted rows are kept, because the user may not delete them. After a failure the edits are still
  // pending.
  //
  // Deletions are written before updates, except in a session of a single table that has relationship classes. So if
  // a trigger also deletes other rows, their updates are dropped, even one that would have kept the trigger from
  // deleting them. Save such an update before you delete the first row.
  //
  // A unique index that ITable::get_Indexes does not list, such as one for an expression, refuses a new row with the
  // value of a deleted one until the deletion is saved. Where updates are written first, a session in which an existing
  // row takes such a value cannot be saved: error::DatabaseError.
  virtual HRESULT StopEditing(VARIANT_BOOL save) noexcept = 0;
  virtual HRESULT Reserved6() noexcept = 0;           // called before the dataset's edits are read; S_OK
  virtual HRESULT StartEditOperation() noexcept = 0;  // S_FALSE if one is open
  virtual HRESULT Reserved8() noexcept = 0;
  virtual HRESULT StopEditOperation() noexcept = 0;   // S_FALSE if none is open
  virtual HRESULT AbortEditOperation() noexcept = 0;  // S_FALSE if none is open
  virtual HRESULT HasUndos(VARIANT_BOOL* has) noexcept = 0;
  // Both return E_FAIL while an operation is open, and S_FALSE if there is nothing to undo or redo, or if the
  // operation was empty. error::DatabaseError if another row has taken the restored value of a unique index meanwhile.
  virtual HRESULT UndoEditOperation() noexcept = 0;
  virtual HRESULT HasRedos(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT RedoEditOperation() noexcept = 0;
  virtual HRESULT CheckNoEditOperation() noexcept = 0;  // E_FAIL while an operation is open
  virtual HRESULT CheckNoEditOperation2() noexcept = 0;
};

enum vornEditSearch : int32_t {
  vornEditSearchAll = 1,
  vornEditSearchUntouched = 2,  // rows without pending edits
  vornEditSearchTouched = 3,    // rows that were inserted or updated
  vornEditSearchInserted = 4,
};

// A workspace can use one session for each table that it edits; see also IOwnedEditSession. It then has to
//
// - call SetTable with its own table object, and ReleaseTable before that object is destroyed;
// - implement IStoredClassImpl on the table with direct access to the stored rows. The session reads and writes them
//   only through that interface, and the table's fields through IClass;
// - pass ITable's searches, counts and cursors to the session, a new row's Store to StoreRow, an existing row's Store
//   to InsertDeltaUpdate, and Delete to InsertDeltaCopy, with null cursors and a null fallback row;
// - implement IDatasetEdit on the table, which must report that it is being edited: otherwise the session takes the
//   table's events for writes to the stored rows, and drops the edits of those rows;
// - implement IEditedTableListener on the table if the session's cursors should fire the table's events;
// - take the steps that concern several tables with BeginStep and EndStep;
// - forward IEditSessionChanges and ILastUndoRedoInfo of the table to the session;
// - keep the delta tables themselves out of all this: the session uses them as plain tables.
struct IEditSession : IDatasetEditImpl {
  static constexpr Guid iid{"0D2FA161-9753-11D1-89E2-006097AFF44E"};
  // The session HOLDS NO REFERENCE to the table, which must outlive it. error::NoOidField if the table has no
  // ObjectID. A call for the same table reads its schema and the user's privileges again, and invalidates the session's
  // open cursors.
  virtual HRESULT SetTable(ITable* table) noexcept = 0;
  // Inserts the buffer's values into the table with `base`, an insert cursor over its stored rows, and records the row
  // as new. If `base` is null, the session uses a cursor of its own, which assigns new ids; to store a row object, pass
  // one from IStoredClassImpl::CreateInsertCursorWithIDs. `oid` may be null.
  virtual HRESULT StoreRow(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept = 0;
  // Must be called with a row of the delta table before a client changes it there. Its values are then restored if the
  // open operation is undone. Not needed for changes that are made through the session.
  virtual HRESULT RecordRowForUndo(IRowBuffer* deltaRow) noexcept = 0;
  // Records the changed values of an existing row, according to its IRowStatusImpl, as the row's pending update. If
  // `fallback` is not null, it supplies the values that the row does not carry (VT_EMPTY).
  virtual HRESULT InsertDeltaUpdate(IRowBuffer* row, IRowBuffer* fallback, ICursor* delta) noexcept = 0;
  // Records that the row with this buffer's ObjectID is deleted.
  virtual HRESULT InsertDeltaCopy(IRowBuffer* row, ICursor* delta) noexcept = 0;
  // Opens a search that returns only some of the session's rows. `which` is a vornEditSearch.
  virtual HRESULT CreateSearchCursor(int32_t which, IQueryFilter* filter, VARIANT_BOOL recycling,
                                     ICursor** cursor) noexcept = 0;
  // Like StoreRow, but keeps the buffer's GlobalID. `base` must implement ICursorImpl (E_NOINTERFACE).
  virtual HRESULT StoreRowImpl(IRowBuffer* row, VARIANT* oid, ICursor* base, ICursor* delta) noexcept = 0;
  // Removes the ObjectIDs of rows that a replica synchronization changed, as the workspace's replica changes record
  // them.
  virtual HRESULT ExcludeReplicaChangeIDs(IFIDSet* ids) noexcept = 0;
  // Drops the delta table and with it all pending edits; inserted rows stay in the table. S_FALSE if there is none.
  virtual HRESULT DeleteDeltaTable() noexcept = 0;
};

enum vornEditStep : int32_t {
  vornEditStepAbort,  // of the open operation
  vornEditStepUndo,
  vornEditStepRedo,
  vornEditStepDiscard,  // the last two end the session
  vornEditStepSave,
};

// Lets a workspace take a step in the sessions of several tables together: all of them take it, or none.
//
//   AtomicChange change(workspace);
//   for (each session) check(session->BeginStep(vornEditStepUndo));
//   change.commit();
//   for (each session) session->EndStep(VARIANT_TRUE);  // VARIANT_FALSE if the change was rolled back
struct IOwnedEditSession : IUnknown {
  static constexpr Guid iid{"1A9DBCF9-8797-43D2-82CE-C2625CDF8331"};
  // Writes the records and, at the end of the session, the table. Otherwise the session is as before until EndStep.
  virtual HRESULT BeginStep(vornEditStep step) noexcept = 0;
  virtual HRESULT EndStep(VARIANT_BOOL isCommitted) noexcept = 0;
  // Must be called before the table object is destroyed. The session holds no reference to the workspace afterwards.
  // Until SetTable gets another object for the same table, the session can only start and stop operations, and take
  // steps that change no rows. SetTable keeps its operations.
  virtual HRESULT ReleaseTable() noexcept = 0;
  // Must be called after a rollback of the transaction in which the operations from `first` on were started, counting
  // from 0. They stay, but undoing or redoing them does nothing.
  virtual HRESULT ForgetOperations(int32_t first) noexcept = 0;
  // Whether the step may change rows. Saving and discarding always may.
  virtual HRESULT ChangesRows(vornEditStep step, VARIANT_BOOL* changes) noexcept = 0;
};

// --- Changes -----------------------------------------------------------------------------------------

enum vornEditDataChangesType : int32_t {
  vornEditDataChangesSession = 0,
  // Only those of the open edit operation. An update counts only if a value differs from the stored row.
  vornEditDataChangesOperation = 1,
};

// Reports the pending edits of one table. `source` is a vornEditDataChangesType.
struct IEditSessionChanges : IUnknown {
  static constexpr Guid iid{"3BE3DCEE-2AF3-45D2-9509-D2006B02AA0C"};
  // Returns the ObjectIDs as properties "INSERT", "DELETE" and "UPDATE", each an IFIDSet; only the wanted ones exist.
  // A row that an update cursor has read counts as updated, until an edit of it is undone. S_FALSE and no properties if
  // the session has no edits.
  virtual HRESULT GetChanges(int32_t source, VARIANT_BOOL inserts, VARIANT_BOOL deletes, VARIANT_BOOL updates,
                             IPropertySet** changes) noexcept = 0;
  virtual HRESULT HasChanges(int32_t source, VARIANT_BOOL* has) noexcept = 0;
  // Both read the stored rows, without the pending edits. S_FALSE and a null row if there is no such row. The row is
  // recycled by `cursor`.
  virtual HRESULT GetBaseRow(int64_t oid, ICursor** cursor, IRow** row) noexcept = 0;
  virtual HRESULT SearchBaseTable(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
};

enum vornDifferenceKind : int32_t { vornDifferenceInsert = 0, vornDifferenceDelete = 1, vornDifferenceUpdate = 2 };

// Returns changed rows, in no particular order. At the end: S_FALSE, -1 and null.
struct IDifferenceCursor : IUnknown {
  static constexpr Guid iid{"3791E745-7995-11D2-AADE-00C04FA37585"};
  virtual HRESULT Next(int64_t* oid, IRow** row) noexcept = 0;  // `row` is null for a deleted row
};
struct IDifferenceCursorEx : IUnknown {
  static constexpr Guid iid{"810856CE-680B-443B-930D-CD26B1B0C412"};
  // `current` is null for a deleted row, and `stored` for an inserted one. `changedFields` has the indexes of the
  // fields whose values differ; it is empty unless the row was updated.
  virtual HRESULT Next(int64_t* oid, IRow** current, IRow** stored, ILongArray** changedFields) noexcept = 0;
};

// Reports the pending edits of all tables of a workspace (CLSID_EditSessionDataChanges). Call Init first.
struct IEditDataChangesImpl : IUnknown {
  static constexpr Guid iid{"0A847088-8426-4E98-950B-537D508F905B"};
  virtual HRESULT Init(IWorkspace* workspace, vornEditDataChangesType type) noexcept = 0;
};
struct IDataChangesEx : IUnknown {
  static constexpr Guid iid{"5B0C36B9-2891-4653-8757-97117924FE7A"};
  virtual HRESULT get_ModifiedClasses(IEnumBSTR** names) noexcept = 0;
  // `kind` is a vornDifferenceKind (E_FAIL).
  virtual HRESULT GetChangedIDs(BSTR table, int32_t kind, IFIDSet** ids) noexcept = 0;
  virtual HRESULT CreateDifferenceCursor(BSTR table, int32_t kind, IDifferenceCursor** cursor) noexcept = 0;
  virtual HRESULT CreateDifferenceCursorEx(BSTR table, int32_t kind, IDifferenceCursorEx** cursor) noexcept = 0;
};

// --- Optional interfaces of the edited table and its workspace ---------------------------------------------

// Is notified of the writes of a session's cursors. A failure cancels the write. The methods named "...ing" are called
// before the write. The others are called after it, and only between Start and End: a cursor calls Start when the table
// calls its ICursorImpl::StartListener, as it can do in IStoredClassImpl::NotifyUpdateCursor.
struct IEditedTableListener : IUnknown {
  static constexpr Guid iid{"15DCF2EE-1971-43DF-89DD-51C6FC235CDF"};
  virtual HRESULT Start() noexcept = 0;
  virtual HRESULT End() noexcept = 0;
  virtual HRESULT OnFlushed() noexcept = 0;
  virtual HRESULT OnInserted(IRowBuffer* row, int64_t oid) noexcept = 0;
  virtual HRESULT OnDeleted(const WKSEnvelope* extent, int64_t oid) noexcept = 0;
  virtual HRESULT OnUpdated(IRowBuffer* row, int64_t oid) noexcept = 0;
  virtual HRESULT OnInserting(IRowBuffer* row, int64_t reserved) noexcept = 0;
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  virtual HRESULT OnUpdating(IRowBuffer* row, int64_t reserved) noexcept = 0;
};

// Decides which existing rows the user may change. Each row has the values from before the change.
struct IRowAccessControl : IUnknown {
  static constexpr Guid iid{"46289580-DBB1-49F7-BBE2-82A308F36C38"};
  virtual HRESULT get_Applies(VARIANT_BOOL* applies) noexcept = 0;
  virtual HRESULT CanUpdate(IRowBuffer* row, VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT CanDelete(IRowBuffer* row, VARIANT_BOOL* can) noexcept = 0;
};

// Makes the cursors of a table share row objects: a cursor that does not recycle returns the object that a pool already
// has for the row.
struct IRowPoolOwner : IUnknown {
  static constexpr Guid iid{"DA505705-9F09-4C13-85EF-9BCB869D4869"};
  virtual HRESULT OpenPool(IObjectCache** pool) noexcept = 0;
  virtual HRESULT ClosePool() noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved7() noexcept { return E_NOTIMPL; }
  virtual HRESULT FindRow(IObjectCache* pool, int64_t oid, IRow** row) noexcept = 0;  // S_OK only if there is one
};

// Implemented by a workspace that keeps delta tables in another one. An edit is then not atomic if the process ends
// between the commits of the two.
struct ICompanionWorkspace : IUnknown {
  static constexpr Guid iid{"AC5C6BE3-9396-11D2-83CF-080009B443EF"};
  virtual HRESULT get_CompanionWorkspace(IWorkspace** workspace) noexcept = 0;  // null: this workspace
};

}  // namespace vorn

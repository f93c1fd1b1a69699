// Edit sessions of folder workspaces, whose edits are recorded table by table. Every table that is read or written
// while the workspace is being edited gets an edit session (CLSID_EditSession), and TableEditSession passes its
// clients' calls on to that. The other kinds of workspace use WorkspaceEditSession instead.
#pragma once

#include <map>
#include <vector>

#include <vorn/edit_sessions.h>
#include <vorn/events.h>
#include <vorn/workspace_dialect.h>

#include "storage/schema/schema_lock.h"
#include "storage/workspace/edit_state.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class Table;

class WorkspaceFolderEdit : public WorkspaceEntry<WorkspaceFolderEdit, IWorkspaceEdit2> {
 public:
  bool isEditingTables() const noexcept { return state_ != State::Closed; }
  // Differs for each session, and is 0 outside of them.
  int sessionNumber() const noexcept { return isEditingTables() ? sessions_ : 0; }
  // Whether a session is writing its edits to the stored rows. Their effects on other rows are edits of their own.
  bool isApplyingEdits() const noexcept { return isApplying_; }
  // Returns the session that shows and records the table's rows, or null if clients use the stored rows. Throws
  // TableNotFound if the table was dropped.
  IEditSession* findSession(Table& table);
  // The same for a write. Throws if the table cannot be edited.
  IEditSession* requireSession(Table& table);
  // A Table calls this on its final release.
  void releaseSession(Table& table) noexcept;
  // Edit operations that are started in a client's transaction are rolled back with it.
  void onTransactionStarted() noexcept { firstInTransaction_ = INT32_MAX; }
  void forgetRolledBackOperations() noexcept;
  // Whether the last step was an undo or a redo.
  bool hasUndoReport() const noexcept { return hasUndoReport_; }

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, isEditingTables()); }
  HRESULT StartEditing() noexcept override;
  HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept override;
  HRESULT StartEditOperation() noexcept override;
  HRESULT StopEditOperation() noexcept override;
  HRESULT AbortEditOperation() noexcept override;
  HRESULT UndoEditOperation() noexcept override;
  HRESULT RedoEditOperation() noexcept override;

  // Discards the edits. Workspace::FinalRelease calls it.
  void abandonEdits() noexcept;

 private:
  using State = EditState;

  struct EditedTable {
    // Non-owning, because a table owns the workspace. Null while no client uses the table; its session then waits for
    // the next Table object.
    Table* table = nullptr;
    Ref<IEditSession> session;
    HRESULT refusal = S_OK;  // why the table has no session and cannot be edited
  };

  void require(State expected);
  void requireNoTransaction();
  EditedTable& editedTable(Table& table);
  void start(EditedTable& edited);
  std::vector<Ref<Table>> openChangedTables(vornEditStep step);
  void take(vornEditStep step);
  HRESULT undoOrRedo(vornEditStep step, HRESULT (IWorkspaceEditEvents::*event)() noexcept) noexcept;

  State state_ = State::Closed;
  int sessions_ = 0;                       // how many were started
  std::map<int32_t, EditedTable> tables_;  // by the ids of their classes
  // Every session has all finished operations, so that they can be undone and redone by position alone.
  int operations_ = 0;
  int done_ = 0;                        // how many of them are in effect; the others were undone
  int firstInTransaction_ = INT32_MAX;  // the first operation that was started in the client's transaction
  SchemaLock lock_;
  bool isApplying_ = false;
  bool hasUndoReport_ = false;
};

// The database knows nothing of pending edits, so it cannot join or order rows while they are recorded.
class WorkspaceSyntaxOption : public WorkspaceEntry<WorkspaceSyntaxOption, IWorkspaceSyntaxOption> {
 public:
  HRESULT get_Option(VARIANT_BOOL* option) noexcept override;
};

}  // namespace vorn::storage

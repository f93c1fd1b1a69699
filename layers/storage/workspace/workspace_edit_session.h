// Edit sessions. A session is a transaction, and each of its operations is a savepoint that can be undone.
#pragma once

#include <memory>
#include <vector>

#include "storage/sqlite/written_rows.h"
#include "storage/workspace/edit_state.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceEditSession : public WorkspaceEntry<WorkspaceEditSession, IWorkspaceEdit> {
 public:
  bool hasEditSession() const noexcept { return state_ != State::Closed; }
  // Throws E_UNEXPECTED during a session. Only StopEditing may end a session's transaction.
  void requireNoEditSession() const;
  // The rows that the last undo affected. Null before an undo, once an operation starts or the session ends, and if the
  // undo has restored the names of tables, because the rows are recorded by the names that the tables had.
  const std::shared_ptr<const WrittenRows>& undoneRows() const noexcept { return undoneRows_; }

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, hasEditSession()); }
  HRESULT StartEditing() noexcept override;
  HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept override;
  HRESULT StartEditOperation() noexcept override;
  HRESULT StopEditOperation() noexcept override;
  HRESULT AbortEditOperation() noexcept override;
  HRESULT UndoEditOperation() noexcept override;

 private:
  using State = EditState;

  // Throws E_UNEXPECTED unless the state is `expected` and no atomic change is open.
  void require(State expected);
  void rollBackLastOperation();
  void requireNotRolledBack();
  void recordForLastOperation() noexcept;

  struct Operation {
    explicit Operation(Connection& connection)
        : renamesBefore(connection.renames()), savepoint(connection, Connection::Change::Purpose::EditOperation) {}
    // The rows written while this was the innermost savepoint, even after the operation was stopped.
    const std::shared_ptr<WrittenRows> writtenRows = std::make_shared<WrittenRows>();
    const uint64_t renamesBefore;
    Connection::Change savepoint;
  };

  State state_ = State::Closed;
  // The savepoints of the session's operations, each nested in the one before it. A finished operation
  // keeps its savepoint so that it can be undone. Remove them only from the back. The list is empty
  // while the state is Closed, and Workspace::FinalRelease closes the session.
  std::vector<std::unique_ptr<Operation>> operations_;
  std::shared_ptr<const WrittenRows> undoneRows_;
};

}  // namespace vorn::storage

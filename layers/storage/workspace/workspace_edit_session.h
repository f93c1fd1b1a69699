// Edit sessions. A session is a transaction, and each of its operations can be undone; see undo_log.h.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "storage/sqlite/undo_log.h"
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
  void undoLastOperation();
  void requireNotRolledBack();
  void resumeLastOperation() noexcept {
    if (!operations_.empty()) operations_.back()->log.resume();
  }

  struct Operation {
    Operation(UndoRecorder& recorder, uint64_t renamesBefore) : renamesBefore(renamesBefore), log(recorder) {}
    const uint64_t renamesBefore;
    UndoLog log;
  };

  State state_ = State::Closed;
  std::optional<UndoRecorder> recorder_;  // unless the state is Closed
  // Their savepoints are nested, so remove them only from the back. The list is empty while the state is Closed, and
  // Workspace::FinalRelease closes the session.
  std::vector<std::unique_ptr<Operation>> operations_;
  std::shared_ptr<const WrittenRows> undoneRows_;
};

}  // namespace vorn::storage

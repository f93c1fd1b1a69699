// Edit sessions. A session is a transaction, and each of its operations is a savepoint that can be undone.
#pragma once

#include <memory>
#include <vector>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceEditSession : public WorkspaceEntry<WorkspaceEditSession, IWorkspaceEdit> {
 public:
  bool hasEditSession() const noexcept { return state_ != State::Closed; }
  // Throws E_UNEXPECTED during a session. Only StopEditing may end a session's transaction.
  void requireNoEditSession() const;

  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, hasEditSession()); }
  HRESULT StartEditing() noexcept override;
  HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept override;
  HRESULT StartEditOperation() noexcept override;
  HRESULT StopEditOperation() noexcept override;
  HRESULT AbortEditOperation() noexcept override;
  HRESULT UndoEditOperation() noexcept override;

 private:
  //   Closed       StartEditing -> Editing
  //   Editing      StartEditOperation -> InOperation; StopEditing -> Closed
  //   InOperation  StopEditOperation, AbortEditOperation -> Editing; StopEditing without saving -> Closed
  enum class State : uint8_t { Closed, Editing, InOperation };

  // Throws E_UNEXPECTED unless the state is `expected`, which is Editing or InOperation.
  void require(State expected) const;
  void rollBackLastOperation();

  State state_ = State::Closed;
  // The savepoints of the session's operations, each nested in the one before it. A finished operation
  // keeps its savepoint so that it can be undone. Remove them only from the back. The list is empty
  // while the state is Closed, and Workspace::FinalRelease closes the session.
  std::vector<std::unique_ptr<Connection::Change>> operations_;
};

}  // namespace vorn::storage

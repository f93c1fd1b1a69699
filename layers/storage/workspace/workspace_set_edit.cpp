/*
 * Maps a set edit onto the workspace's transaction. state_ remembers whether BeginSetEdit started
 * that transaction, so EndSetEdit commits only its own.
 */
#include "storage/workspace/workspace_set_edit.h"

#include <utility>

#include "storage/workspace/workspace.h"

namespace vorn::storage {

HRESULT WorkspaceSetEdit::BeginSetEdit(ISet*, VARIANT_BOOL* started) noexcept {
  return produce<IWorkspaceSetEdit>(started, [&] {
    if (state_ != State::Closed) return false;
    const HRESULT begun = workspace().StartTransaction();
    check(begun);
    state_ = begun == S_OK ? State::OwnsTransaction : State::JoinedTransaction;
    return true;
  });
}

HRESULT WorkspaceSetEdit::EndSetEdit() noexcept {
  // The state is closed before the commit, so a commit that fails still ends the set edit.
  const State previous = std::exchange(state_, State::Closed);
  if (previous == State::Closed) return refuse<IWorkspaceSetEdit>(E_UNEXPECTED, u"No set edit is open.");
  return previous == State::OwnsTransaction ? workspace().CommitTransaction() : S_OK;
}

}  // namespace vorn::storage

/*
 * Keeps a stack of nested changes that callers begin and end through the interface. CommitChange
 * and RollBackChange act on the innermost one, so calls must pair up like brackets. While the
 * stack is not empty, requireNoAtomicChange stops the edit session from moving its own savepoints.
 * After a rollback, updateTables runs because the stored rows may differ from what table objects
 * hold.
 */
#include "storage/workspace/workspace_atomic_changes.h"

#include "storage/workspace/workspace.h"

namespace vorn::storage {

void WorkspaceAtomicChanges::requireNoAtomicChange() const {
  if (!changes_.empty()) throw Failure(E_UNEXPECTED, u"A change of the workspace is in progress.");
}

// Pops from the back because savepoints are nested; clearing the vector would not promise that
// order.
void WorkspaceAtomicChanges::endAtomicChanges() noexcept {
  while (!changes_.empty()) changes_.pop_back();
}

HRESULT WorkspaceAtomicChanges::BeginChange() noexcept {
  return attempt<IWorkspaceAtomicChanges>(
      [&] { changes_.push_back(std::make_unique<Connection::Change>(connection())); });
}

HRESULT WorkspaceAtomicChanges::CommitChange() noexcept {
  return attempt<IWorkspaceAtomicChanges>([&] {
    if (changes_.empty()) throw Failure(E_UNEXPECTED, u"No change is open.");
    // Leaves the stack before the commit, so that after a failure the next call acts on the
    // enclosing change.
    const auto innermost = std::move(changes_.back());
    changes_.pop_back();
    try {
      innermost->commit();
    } catch (...) {
      workspace().updateTables();  // a failed commit rolls back
      throw;
    }
  });
}

HRESULT WorkspaceAtomicChanges::RollBackChange() noexcept {
  if (changes_.empty()) return E_UNEXPECTED;
  // Destroying a change that was not committed rolls it back.
  changes_.pop_back();
  workspace().updateTables();
  return S_OK;
}

HRESULT WorkspaceAtomicChanges::get_Rollbacks(uint64_t* count) noexcept {
  return answer(count, connection().history().reversals());
}

HRESULT WorkspaceAtomicChanges::get_IsChanging(VARIANT_BOOL* isChanging) noexcept {
  return answer(isChanging, connection().isChanging());
}

}  // namespace vorn::storage

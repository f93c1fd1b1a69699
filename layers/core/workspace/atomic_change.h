// Makes the writes of a scope all-or-nothing, also inside a transaction or edit operation of the caller:
//
//   AtomicChange change(workspace);
//   check(first->Store());
//   check(second->Store());
//   change.commit();  // leaving the scope without this rolls both back
#pragma once

#include <utility>

#include <vorn/atomic_changes.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

class AtomicChange {
 public:
  // Throws Failure. Does nothing if the workspace is null or does not implement IWorkspaceAtomicChanges.
  explicit AtomicChange(IUnknown* workspace) : workspace_(query<IWorkspaceAtomicChanges>(workspace)) {
    if (workspace_) check(workspace_->BeginChange());
  }
  ~AtomicChange() { rollBack(); }
  AtomicChange(const AtomicChange&) = delete;
  AtomicChange& operator=(const AtomicChange&) = delete;

  // False if the workspace cannot roll back, so that the caller has to clean up after a failure.
  bool isAtomic() const noexcept { return workspace_ != nullptr; }
  // Does nothing after a commit.
  void rollBack() noexcept {
    if (std::exchange(isOpen_, false) && workspace_) static_cast<void>(workspace_->RollBackChange());
  }
  // Throws Failure, after rolling back.
  void commit() {
    isOpen_ = false;
    if (workspace_) check(workspace_->CommitChange());
  }

 private:
  const Ref<IWorkspaceAtomicChanges> workspace_;
  bool isOpen_ = true;
};

// See IWorkspaceAtomicChanges::get_Rollbacks. Returns 0 for a workspace that does not implement the interface.
inline uint64_t rollbacksOf(IUnknown* workspace) noexcept {
  uint64_t count = 0;
  if (const auto changes = query<IWorkspaceAtomicChanges>(workspace)) static_cast<void>(changes->get_Rollbacks(&count));
  return count;
}

// See IWorkspaceAtomicChanges::get_IsChanging. Returns true for a workspace that does not implement the interface.
inline bool isChanging(IUnknown* workspace) noexcept {
  VARIANT_BOOL changing = VARIANT_TRUE;
  if (const auto changes = query<IWorkspaceAtomicChanges>(workspace))
    static_cast<void>(changes->get_IsChanging(&changing));
  return changing != VARIANT_FALSE;
}

}  // namespace vorn

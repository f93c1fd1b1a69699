// All-or-nothing changes. Without them, an edit of several rows that fails midway leaves what it has written, unless
// the caller rolls back a transaction of its own.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

// Groups writes, including schema changes, so that all of them take effect or none. Unlike a transaction, a change
// may begin inside another change, a transaction or an edit operation; its writes then become part of that one.
//
// While a change is open, other connections cannot write, and no transaction, edit session or edit operation can be
// started or ended.
struct IWorkspaceAtomicChanges : IUnknown {
  static constexpr Guid iid{"4E6F1D51-DB7A-496C-98FA-6AACACBB4B08"};
  virtual HRESULT BeginChange() noexcept = 0;
  // Both end the innermost change, or give E_UNEXPECTED if none is open. A failed commit rolls the change back.
  virtual HRESULT CommitChange() noexcept = 0;
  // Events that were fired during the change are not taken back.
  virtual HRESULT RollBackChange() noexcept = 0;
  // Increases whenever rows may have been taken back: by a rollback of any kind, an undo or a redo. Copies of rows that
  // were made before that may hold some that no longer exist.
  virtual HRESULT get_Rollbacks(uint64_t* count) noexcept = 0;
  // Whether a change is open, or the workspace is writing to its catalog by itself. What is written then must not
  // depend on copies of rows that other connections may have changed since.
  virtual HRESULT get_IsChanging(VARIANT_BOOL* isChanging) noexcept = 0;
};

}  // namespace vorn

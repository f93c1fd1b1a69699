// Progress reporting and cancellation for long operations. The host implements these interfaces and the hook.
#pragma once

#include <vorn/unused_slots.h>

namespace vorn {

// The range of a progressor that counts steps. Code that changes the range must restore it afterwards.
struct IProgressRange : IUnknown {
  static constexpr Guid iid{"6C41DCE1-3B0E-4B6B-8D6C-1F2A7E9B5D31"};
  virtual HRESULT get_Minimum(int32_t* step) noexcept = 0;
  virtual HRESULT put_Minimum(int32_t step) noexcept = 0;
  virtual HRESULT get_Maximum(int32_t* step) noexcept = 0;
  virtual HRESULT put_Maximum(int32_t step) noexcept = 0;
};

struct ITrackCancel : Unused<IUnknown, 3, 7> {
  static constexpr Guid iid{"6C41DCE1-3B0E-4B6B-8D6C-1F2A7E9B5D30"};
  virtual HRESULT get_Progressor(IUnknown** progressor) noexcept = 0;  // null if progress is not displayed
  virtual HRESULT Continue(VARIANT_BOOL* goOn) noexcept = 0;           // false, or any result but S_OK, cancels
};

// Lets a user cancel a pass of IDataStatistics, which takes no tracker. The library does not read the keyboard, so
// without a hook no pass is cancelled. The hook is called for every row, on the thread of the pass. If the next pending
// key is Escape, it consumes the key and returns true.
using EscapeKeyHook = bool (*)() noexcept;
// Installs the hook for the whole process, and returns the previous one. Null removes it.
extern "C" EscapeKeyHook SetEscapeKeyHook(EscapeKeyHook hook) noexcept;

}  // namespace vorn

// Lets a user cancel a long pass over rows that has no cancel tracker. The library does not read the keyboard;
// a host that has one installs a hook.
#pragma once

namespace vorn {

// Called on the working thread for every row. If the next pending key is Escape, the hook consumes it and
// returns true.
using EscapeKeyHook = bool (*)() noexcept;

// Installs the hook, which may be null, and returns the previous one.
EscapeKeyHook setEscapeKeyHook(EscapeKeyHook hook) noexcept;
// Calls the hook. Returns false if there is none.
[[nodiscard]] bool takeEscapeKey() noexcept;

}  // namespace vorn

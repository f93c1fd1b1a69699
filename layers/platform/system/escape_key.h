// How a user stops a long pass over rows that has no tracker. The keyboard is the host's: one that
// has any says here how to ask it.
#pragma once

namespace vorn {

// Called by the thread that works, for every row. Answers whether Escape is the first key that waits,
// and takes it away if so.
using EscapeKeyHook = bool (*)() noexcept;

// Answers the hook that was there; without one nobody ever presses the key.
EscapeKeyHook setEscapeKeyHook(EscapeKeyHook hook) noexcept;
[[nodiscard]] bool takeEscapeKey() noexcept;

}  // namespace vorn

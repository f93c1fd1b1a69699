// Asks the host's hook whether the user has pressed Escape.
#pragma once

#include <vorn/progress.h>

namespace vorn {

// Returns false if there is no hook.
[[nodiscard]] bool takeEscapeKey() noexcept;

}  // namespace vorn

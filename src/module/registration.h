// Writes the class table into the registry and removes it again.
#pragma once

#include <vorn/results.h>

namespace vorn {

HRESULT registerObjectMap() noexcept;
HRESULT unregisterObjectMap() noexcept;

}  // namespace vorn

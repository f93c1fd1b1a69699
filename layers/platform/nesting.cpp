#include "platform/nesting.h"

#include <vorn/results.h>

namespace vorn {

static thread_local int depth = 0;

Nesting::Nesting() noexcept { ++depth; }
Nesting::~Nesting() { --depth; }
HRESULT Nesting::check() const noexcept { return depth <= 200 ? S_OK : E_FAIL; }

}  // namespace vorn

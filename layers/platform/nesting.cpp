#include "platform/nesting.h"

#include <vorn/results.h>

namespace vorn {

// An event, the helper that forwards it and the write that it causes count one each, and a chain of 200 rows that
// change each other is legitimate.
static constexpr int kLimits[] = {200, 600};
static thread_local int depths[2] = {};

Nesting::Nesting(Kind kind) noexcept : kind_(kind) { ++depths[kind_]; }
Nesting::~Nesting() { --depths[kind_]; }
HRESULT Nesting::check() const noexcept { return depths[kind_] <= kLimits[kind_] ? S_OK : E_FAIL; }

}  // namespace vorn

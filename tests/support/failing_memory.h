// Simulates running out of memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include <vorn/results.h>

#include "support/failing_calls.h"

namespace vorn {

// While this object exists, the calling thread's allocations fail after the first `allowed` ones.
class FailingMemory : public FailingCalls {
 public:
  explicit FailingMemory(int32_t allowed) noexcept;
  size_t largest() const noexcept;  // the largest request, in bytes
};

// The same for SQLite's allocations, which FailingMemory leaves alone.
struct FailingDatabaseMemory : FailingCalls {
  explicit FailingDatabaseMemory(int32_t allowed) noexcept : FailingCalls(Resource::DatabaseMemory, allowed) {}
};

// The same for both kinds of allocations, counted together.
struct FailingProcessMemory : FailingCalls {
  explicit FailingProcessMemory(int32_t allowed) noexcept : FailingCalls(Resource::ProcessMemory, allowed) {}
};

// Runs the action with 0, 1, 2, ... allocations allowed, and returns the result of the first run in which none
// fails. If an earlier run does not return E_OUTOFMEMORY, returns its error, or E_UNEXPECTED if it succeeded.
template <class Action>
HRESULT withFailingMemory(Action&& action, Resource resource = Resource::Memory) {
  for (int32_t allowed = 0;; ++allowed) {
    const FailingCalls memory(resource, allowed);
    const HRESULT result = action();
    if (!memory.refused()) return result;
    if (result != E_OUTOFMEMORY) return failed(result) ? result : E_UNEXPECTED;
  }
}

}  // namespace vorn

// Memory that runs out when a test says so.
#pragma once

#include <cstddef>
#include <cstdint>

#include <vorn/results.h>

namespace vorn {

// While it lives, the calling thread gets so many allocations and no more.
class FailingMemory {
 public:
  explicit FailingMemory(int32_t allowed) noexcept;
  ~FailingMemory();
  bool refused() const noexcept;    // whether somebody asked for more
  size_t largest() const noexcept;  // the most bytes asked for at once
};

// Runs the action with 0, 1, 2, ... allocations until it gets all it asks for. Every run before must
// have said that memory ran out: answers the result that didn't, or that of the last run.
template <class Action>
HRESULT withFailingMemory(Action&& action) {
  for (int32_t allowed = 0;; ++allowed) {
    FailingMemory memory(allowed);
    const HRESULT result = action();
    if (!memory.refused()) return result;
    if (result != E_OUTOFMEMORY) return failed(result) ? result : E_UNEXPECTED;
  }
}

}  // namespace vorn

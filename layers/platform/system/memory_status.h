// How much memory the process can still use. Tests can replace the figures.
#pragma once

#include <cstdint>

namespace vorn {

// Sizes are in bytes. Both are 0 if the system does not report them.
struct MemoryBudget {
  int64_t total = 0, available = 0;

  int64_t used() const noexcept { return total - available; }
  double shareAvailable() const noexcept { return total > 0 ? static_cast<double>(available) / total : 1; }
};

struct MemoryStatus {
  MemoryBudget physical;
  // The one that is closest to running out: the machine's memory and swap space, the limit of a control group that
  // contains the process, or the process's limit on address space.
  MemoryBudget usable;
};

MemoryStatus QueryMemoryStatus();

// Makes QueryMemoryStatus return the hook's value, on every thread. Null restores the system's figures.
using MemoryStatusHook = MemoryStatus (*)();
void setMemoryStatusHook(MemoryStatusHook hook) noexcept;

}  // namespace vorn

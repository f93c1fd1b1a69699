// The system's memory figures. A figure that cannot be read counts as unlimited, so no other test would miss it.
#include "platform/system/memory_status.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace vorn {
namespace {

TEST(MemoryStatus, ReportsTheMachinesMemoryInBytes) {
  const MemoryStatus status = QueryMemoryStatus();
  EXPECT_GT(status.physical.total, 64 << 20);
  // A container may report less than the machine has.
  EXPECT_LE(status.physical.total, int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE));
  for (const MemoryBudget& budget : {status.physical, status.usable}) {
    EXPECT_GT(budget.available, 0);
    EXPECT_GT(budget.used(), 0);
  }
}

}  // namespace
}  // namespace vorn

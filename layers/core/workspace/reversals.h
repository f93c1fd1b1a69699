// The mark by which an object that holds rows notices that data was taken back.
#pragma once

#include <cstdint>

namespace vorn {

// Grows whenever a workspace of this process takes data back: by a rollback of any kind, an undo or a redo. Objects
// that hold a table or a workspace ask that for its own count, with ITableWriteCounts or rollbacksOf.
uint64_t reversalsOfProcess() noexcept;

// Each workspace calls this when it takes data back.
void countReversal() noexcept;

}  // namespace vorn

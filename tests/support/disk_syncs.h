// Counts how often the process waits for the disk.
#pragma once

namespace vorn {

// The number of successful calls of fsync and fdatasync so far, by every library in the process.
int diskSyncs() noexcept;

}  // namespace vorn

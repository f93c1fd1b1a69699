// Measures SQLite's memory, for limits on what a statement may use.
#pragma once

#include <cstdint>

namespace vorn {

// Returns the bytes that this thread has allocated through SQLite, less those that it has freed. Only the difference
// between two calls has a meaning. If SQLite was in use before this library was loaded, all threads are counted.
int64_t usedSqlMemory() noexcept;

}  // namespace vorn

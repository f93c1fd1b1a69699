// Measures how the time for a row or a search depends on the size of a table.
#pragma once

#include <cstdint>
#include <span>

namespace vorn::bench {

// Prints a column for each number of rows. Each needs about 20 seconds and 500 MB of disk space for a million rows.
void printGrowth(std::span<const int32_t> sizes);

}  // namespace vorn::bench

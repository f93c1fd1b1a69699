/*
 * Keeps one counter for the whole process; relaxed order suffices to count, but publishes no other
 * data.
 */
#include "core/workspace/reversals.h"

#include <atomic>

namespace vorn {
namespace {
std::atomic<uint64_t> reversals{0};
}

uint64_t reversalsOfProcess() noexcept { return reversals.load(std::memory_order_relaxed); }
void countReversal() noexcept { reversals.fetch_add(1, std::memory_order_relaxed); }

}  // namespace vorn

// What IStream::Stat reports.
#pragma once

#include <vorn/unknown.h>

namespace vorn {

constexpr StreamStatistics statisticsOfStream(uint64_t size) noexcept {
  constexpr uint32_t kIsStream = 2;
  return {.type = kIsStream, .size = size};
}

}  // namespace vorn

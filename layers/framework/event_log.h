// Counts, by name, what happened in this process.
#pragma once

#include <cstdint>
#include <string_view>

namespace vorn::EventLog {

void IncrementCounter(std::u16string_view name) noexcept;
int64_t getCounter(std::u16string_view name) noexcept;

}  // namespace vorn::EventLog

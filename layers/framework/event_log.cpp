/*
 * Keeps named counters in one map that both functions reach under the same mutex; a name never
 * counted reads as 0.
 */
#include "framework/event_log.h"

#include <map>
#include <mutex>
#include <string>

#include "platform/guard.h"

namespace vorn::EventLog {
namespace {
std::mutex lock;
std::map<std::u16string, int64_t, std::less<>> counters;
}  // namespace

void IncrementCounter(std::u16string_view name) noexcept {
  // Running out of memory for a new name loses that count, not the process.
  static_cast<void>(guard([&] {
    std::lock_guard locked(lock);
    auto counter = counters.find(name);
    if (counter == counters.end()) counter = counters.emplace(name, 0).first;
    ++counter->second;
  }));
}

int64_t getCounter(std::u16string_view name) noexcept {
  std::lock_guard locked(lock);
  const auto counter = counters.find(name);
  return counter == counters.end() ? 0 : counter->second;
}

}  // namespace vorn::EventLog

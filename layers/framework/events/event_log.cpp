#include "framework/events/event_log.h"

#include <deque>
#include <map>
#include <mutex>
#include <string>

#include "platform/failure.h"

namespace vorn::EventLog {
namespace {
std::mutex lock;
std::map<std::u16string, int64_t, std::less<>> counters;
std::deque<Entry> entries;
}  // namespace

void IncrementCounter(std::u16string_view name) noexcept {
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

void Write(int32_t type, std::u16string_view text, std::u16string_view source, std::u16string_view name) noexcept {
  static_cast<void>(guard([&] {
    std::lock_guard locked(lock);
    entries.push_back({type, std::u16string(text), std::u16string(source), std::u16string(name)});
    if (entries.size() > kEntriesKept) entries.pop_front();
  }));
}

std::vector<Entry> getEntries() {
  std::lock_guard locked(lock);
  return {entries.begin(), entries.end()};
}

}  // namespace vorn::EventLog

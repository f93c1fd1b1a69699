// Process-wide diagnostics: named counters and a log of the most recent events. Thread-safe.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vorn::EventLog {

void IncrementCounter(std::u16string_view name) noexcept;
int64_t getCounter(std::u16string_view name) noexcept;

struct Entry {
  int32_t type;
  std::u16string text, source, name;
};
inline constexpr size_t kEntriesKept = 256;
void Write(int32_t type, std::u16string_view text, std::u16string_view source, std::u16string_view name) noexcept;
std::vector<Entry> getEntries();  // the oldest first

}  // namespace vorn::EventLog

namespace vorn {

// Record that an ObjectID or a count does not fit a 32-bit method. The caller returns error::ValueTooWide.
inline void LogOIDConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"OIDConversionError"); }
inline void LogCountConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"CountConversionError"); }

}  // namespace vorn

// What happened in this process: counts by name, and the last events that somebody may look into.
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

// An id or a count that an older interface can't hand out; the caller answers error::ValueTooWide.
inline void LogOIDConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"OIDConversionError"); }
inline void LogCountConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"CountConversionError"); }

}  // namespace vorn

// Counts, by name, what happened in this process.
#pragma once

#include <cstdint>
#include <string_view>

namespace vorn::EventLog {

void IncrementCounter(std::u16string_view name) noexcept;
int64_t getCounter(std::u16string_view name) noexcept;

}  // namespace vorn::EventLog

namespace vorn {

// An id or a count that an older interface can't hand out; the caller answers error::ValueTooWide.
inline void LogOIDConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"OIDConversionError"); }
inline void LogCountConversionError(int64_t) noexcept { EventLog::IncrementCounter(u"CountConversionError"); }

}  // namespace vorn

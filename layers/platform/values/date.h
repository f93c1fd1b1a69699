// Dates as a VARIANT stores them: days since 30 December 1899. For earlier dates the fraction still counts
// forward from midnight: -1.25 is 29 December 1899, 6:00.
#pragma once

#include <cstdint>

namespace vorn {

struct SystemTime {
  int32_t year, month, day;  // month and day start at 1
  int32_t weekday;           // 0 is Sunday
  int32_t hour, minute, second, millisecond;
};

// Returns whether the date lies in the years 100 to 9999.
constexpr bool isDate(double date) { return date > -657435.0 && date < 2958466.0; }

// Both return false for an invalid or out-of-range date.
bool VariantTimeToSystemTime(double date, SystemTime& time) noexcept;
bool SystemTimeToVariantTime(const SystemTime& time, double& date) noexcept;

// Convert to and from milliseconds since 1970. `date` must satisfy isDate.
int64_t toUnixTime(double date) noexcept;
double fromUnixTime(int64_t milliseconds) noexcept;

}  // namespace vorn

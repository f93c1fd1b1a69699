// Dates as variants hold them: days since 30 December 1899. In front of that day the fraction still
// counts forward from midnight: -1.25 is 29 December 1899, 6:00.
#pragma once

#include <cstdint>

namespace vorn {

struct SystemTime {
  int32_t year, month, day;  // from 1
  int32_t weekday;           // from 0, Sunday
  int32_t hour, minute, second, millisecond;
};

// The years 100 to 9999.
constexpr bool isDate(double date) { return date > -657435.0 && date < 2958466.0; }

// Both answer false for what is no date.
bool VariantTimeToSystemTime(double date, SystemTime& time) noexcept;
bool SystemTimeToVariantTime(const SystemTime& time, double& date) noexcept;

// Milliseconds since 1970, for a date that is one.
int64_t toUnixTime(double date) noexcept;
double fromUnixTime(int64_t milliseconds) noexcept;

}  // namespace vorn

// Dates as a VARIANT stores them: days since 30 December 1899. For earlier dates the fraction still counts
// forward from midnight: -1.25 is 29 December 1899, 6:00.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorn {

struct SystemTime {
  int32_t year, month, day;  // month and day start at 1
  int32_t weekday;           // 0 is Sunday
  int32_t hour, minute, second, millisecond;
};

// Returns whether the date lies in the years 100 to 9999.
constexpr bool isDate(double date) { return date > -657435.0 && date < 2958466.0; }
// Returns whether the date has a text form. That is true of some thousands of years before and after those.
constexpr bool hasDateText(double date) { return date > -11'000'000 && date < 11'000'000; }

// Both return false for an invalid or out-of-range date.
bool VariantTimeToSystemTime(double date, SystemTime& time) noexcept;
bool SystemTimeToVariantTime(const SystemTime& time, double& date) noexcept;

// Convert to and from milliseconds since 1970. `date` must satisfy isDate.
int64_t toUnixTime(double date) noexcept;
double fromUnixTime(int64_t milliseconds) noexcept;

// Returns a number of equal parts of a day as a fraction of it. All conversions to dates use this function, because
// different roundings would give different dates for the same time.
double partOfDay(int64_t parts, int64_t partsPerDay) noexcept;

// The text form of dates for programs, files and SQL, whose string order is date order: 2024-05-31 13:05:07.25, or one
// half of that. The fraction of a second appears only if it is not zero.
enum class DateParts { All, Day, Time };
std::string dateText(double date, DateParts parts = DateParts::All);  // throws unless hasDateText
// Returns the date, or one half of it, as it is stored. Clients add up times in steps such as 15.0 / 1440, and would
// not find 12:14:59.99999 again. So a time within half a millisecond of a whole second becomes that second; any other
// keeps its microseconds. A number that has no text form is returned unchanged.
double roundedDate(double date, DateParts parts) noexcept;
// Also accepts a T between day and time, a Z at the end, and a time without seconds. A year needs at least four digits.
std::optional<double> dateOfText(std::string_view text) noexcept;

}  // namespace vorn

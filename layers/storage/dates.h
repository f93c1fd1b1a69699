// Dates as the database holds them: ISO texts, which sort by time and which conditions can name.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vorn::storage {

enum class DateForm { Date, Time, DateAndTime };

// `days` counts from 30 December 1899; the part behind the point is the time of day, in dates before
// that day too. Years of five digits are written "Y10000", so that they sort behind the others.
// Raises Failure when the calendar has no such day.
std::string dateText(double days, DateForm form);
// None when the text is no date.
std::optional<double> daysOf(std::string_view text);

}  // namespace vorn::storage

/*
 * Converts between day counts and ISO texts. dateText checks the range, lets split break the
 * number into a day and a time, and formats the parts; daysOf reads the parts with take and puts
 * them together with join. In both directions the sign belongs to the day alone and the time runs
 * forward from midnight, so -1.25 is 06:00 on 29 December 1899.
 */
#include "storage/dates.h"

#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <limits>

#include "fmt/format.h"
#include "interfaces/errors.h"
#include "platform/guard.h"

namespace vorn::storage {
namespace {

using namespace std::chrono;

constexpr sys_days kDayZero = year{1899} / December / 30;
constexpr double kSecondsOfDay = 86400;

// The time moves the number away from zero: day -1 with 21600 seconds gives -1.25, and day 1 gives
// 1.25.
double join(int64_t day, double seconds) {
  const double time = seconds / kSecondsOfDay;
  return static_cast<double>(day) + (day < 0 ? -time : time);
}

// The fraction counts units of the last digit: 5.25 seconds are second 5, fraction 250 and digits
// 3.
struct Moment {
  int64_t day = 0;
  int64_t second = 0;
  int64_t fraction = 0;
  int digits = 0;
};

// The shortest time that gives the number again. Clients add up hours, minutes and seconds in many
// ways: what differs by less than a date can hold is the same time.
Moment split(double days) {
  Moment moment;
  // The cast cuts towards zero, so -1.25 leaves day -1 and a quarter of a day.
  moment.day = static_cast<int64_t>(days);
  const double seconds = std::fabs(days - static_cast<double>(moment.day)) * kSecondsOfDay;
  // The tolerance grows with the number as the spacing of doubles does. Near day 45000 it is about
  // 1e-11 days, or 0.9 microseconds, so six digits are enough there.
  const double tolerance = std::numeric_limits<double>::epsilon() * std::max(1.0, std::fabs(days));
  int64_t unit = 1;
  for (int digits = 0; digits <= 12; digits += 3, unit *= 1000) {
    const int64_t count = std::llround(seconds * static_cast<double>(unit));
    // Twelve digits are accepted without this test, so the loop cannot end without a time.
    if (digits < 12 && std::fabs(std::fabs(days - static_cast<double>(moment.day)) -
                                 static_cast<double>(count) / static_cast<double>(unit) / kSecondsOfDay) > tolerance)
      continue;
    // Rounding can fill the day: 1.9999999999999998 becomes day 2 at midnight, not 24:00:00 of day
    // 1.
    if (count >= 86400 * unit) return {.day = moment.day + (days < 0 ? -1 : 1)};
    moment.second = count / unit;
    moment.fraction = count % unit;
    moment.digits = moment.fraction ? digits : 0;
    break;
  }
  return moment;
}

std::string yearText(int number) {
  if (number > 9999) return fmt::format("Y{}", number);
  return number < 0 ? fmt::format("-{:04}", -number) : fmt::format("{:04}", number);
}

// Reads a number of at least one digit and what stands behind it.
bool take(std::string_view& text, int& number, char follows = 0) {
  const auto [end, result] = std::from_chars(text.data(), text.data() + text.size(), number);
  // from_chars accepts a minus sign, so a month of -5 has to be refused here. Numbers too large
  // for int fail through the result code.
  if (result != std::errc() || number < 0) return false;
  text.remove_prefix(end - text.data());
  if (!follows) return true;
  if (text.empty() || text[0] != follows) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

std::string dateText(double days, DateForm form) {
  constexpr double kLongest = 11'000'000;  // days: within the years that the calendar counts
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!(std::fabs(days) < kLongest)) throw Failure(error::ValueTypeMismatch, u"The date lies outside the calendar.");
  const Moment moment = split(days);
  std::string text;
  if (form != DateForm::Time) {
    const year_month_day date{kDayZero + std::chrono::days(moment.day)};
    text = fmt::format("{}-{:02}-{:02}", yearText(static_cast<int>(date.year())), static_cast<unsigned>(date.month()),
                       static_cast<unsigned>(date.day()));
    if (form == DateForm::Date) return text;
    text += ' ';
  }
  fmt::format_to(std::back_inserter(text), "{:02}:{:02}:{:02}", moment.second / 3600, moment.second / 60 % 60,
                 moment.second % 60);
  if (moment.digits) {
    fmt::format_to(std::back_inserter(text), ".{:0{}}", moment.fraction, moment.digits);
    // This stops before the point, because digits is only set when the fraction is not zero: 50
    // with three digits becomes ".050" and then ".05".
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text;
}

std::optional<double> daysOf(std::string_view text) {
  int64_t day = 0;
  // Without a hyphen the text is a time alone and belongs to day zero.
  if (text.find('-') != std::string_view::npos) {
    const bool before = text[0] == '-';
    if (before || text[0] == 'Y') text.remove_prefix(1);
    int years = 0, months = 0, dayOfMonth = 0;
    if (!take(text, years, '-') || !take(text, months, '-') || !take(text, dayOfMonth)) return {};
    const year_month_day date{year{before ? -years : years}, month(months), std::chrono::day(dayOfMonth)};
    // A chrono year holds no more than 32767, so the number itself is tested as well. ok() refuses
    // days such as 31 April.
    if (years > 32767 || !date.ok()) return {};
    day = (sys_days{date} - kDayZero).count();
    if (text.empty()) return static_cast<double>(day);
    if (text[0] != ' ' && text[0] != 'T') return {};
    text.remove_prefix(1);
  }
  int hours = 0, minutes = 0;
  if (!take(text, hours, ':') || !take(text, minutes)) return {};
  double seconds = 0;
  if (!text.empty()) {
    if (text[0] != ':') return {};
    const auto [end, result] = std::from_chars(text.data() + 1, text.data() + text.size(), seconds);
    if (result != std::errc() || end != text.data() + text.size()) return {};
  }
  // The negated range also refuses a NaN, which from_chars can read from text.
  if (hours > 23 || minutes > 59 || !(seconds >= 0 && seconds < 60)) return {};
  return join(day, hours * 3600 + minutes * 60 + seconds);
}

}  // namespace vorn::storage

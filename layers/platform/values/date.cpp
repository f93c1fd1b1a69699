#include "platform/values/date.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <limits>

#include "platform/failure.h"

namespace vorn {
namespace {

using namespace std::chrono;

constexpr milliseconds kDay = days(1);
constexpr sys_days kDayZero = 1899y / December / 30;
constexpr milliseconds kFirstDay = kDayZero.time_since_epoch();
constexpr int64_t kSecondsPerDay = 86400;

double atTime(double day, double time) noexcept { return day < 0 ? day - time : day + time; }

// A date whose time of day is a whole number of seconds or, if that does not match it, of the next smaller unit.
struct RoundedDate {
  int64_t day = 0, count = 0, perSecond = 1;  // `count` units have passed since midnight
  int digits = 0;                             // of the fraction of a second

  double time() const noexcept { return partOfDay(count, kSecondsPerDay * perSecond); }
};

// Clients compute times in different ways, and rounding differences must not give different times. The time may round
// up to midnight of the next day. A time that is at most `toSecond` away from a whole second becomes that second.
RoundedDate rounded(double date, double toSecond = 0) noexcept {
  constexpr int kMaxDigits = 9;
  const double tolerance = std::numeric_limits<double>::epsilon() * std::max(1.0, std::abs(date));
  RoundedDate result{.day = static_cast<int64_t>(date)};
  // The fraction counts forward from midnight, for negative dates too.
  const double time = std::abs(date - static_cast<double>(result.day));
  for (;; result.digits += 3, result.perSecond *= 1000) {
    result.count = std::llround(time * kSecondsPerDay * static_cast<double>(result.perSecond));
    const double allowed = result.digits ? tolerance : std::max(tolerance, toSecond);
    if (result.digits == kMaxDigits || std::abs(time - result.time()) <= allowed) break;
  }
  result.day += result.count / (kSecondsPerDay * result.perSecond);
  result.count %= kSecondsPerDay * result.perSecond;
  return result;
}

std::string timeText(const RoundedDate& date) {
  const int64_t second = date.count / date.perSecond, fraction = date.count % date.perSecond;
  std::string text = fmt::format("{:02}:{:02}:{:02}", second / 3600, second / 60 % 60, second % 60);
  if (fraction) {
    text += fmt::format(".{:0{}}", fraction, date.digits);
    text.erase(text.find_last_not_of('0') + 1);
  }
  return text;
}

bool takeMark(std::string_view& text, std::string_view marks) {
  if (text.empty() || marks.find(text[0]) == marks.npos) return false;
  text.remove_prefix(1);
  return true;
}

// Consumes a number of `least` to `most` digits.
bool takeDigits(std::string_view& text, size_t least, size_t most, int& number) {
  const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  if (digits < least || digits > most) return false;
  std::from_chars(text.data(), text.data() + digits, number);
  text.remove_prefix(digits);
  return true;
}

bool takeDay(std::string_view& text, double& date) {
  const bool isNegativeYear = text.starts_with('-');
  if (isNegativeYear || text.starts_with('Y')) text.remove_prefix(1);
  int years = 0, months = 0, dayOfMonth = 0;
  if (!takeDigits(text, 4, 5, years) || !takeMark(text, "-") || !takeDigits(text, 1, 2, months) ||
      !takeMark(text, "-") || !takeDigits(text, 1, 2, dayOfMonth) || years > int(year::max()))
    return false;
  const year_month_day calendar{year(isNegativeYear ? -years : years), month(months), day(dayOfMonth)};
  date = (sys_days(calendar) - kDayZero).count();
  return calendar.ok();
}

bool takeTime(std::string_view& text, double& time) {
  int hours = 0, minutes = 0, seconds = 0;
  if (!takeDigits(text, 1, 2, hours) || !takeMark(text, ":") || !takeDigits(text, 2, 2, minutes)) return false;
  if (takeMark(text, ":") && !takeDigits(text, 2, 2, seconds)) return false;
  if (hours > 23 || minutes > 59 || seconds > 59) return false;
  int64_t count = (hours * 60 + minutes) * 60 + seconds, perSecond = 1;
  if (takeMark(text, ".")) {
    constexpr int64_t kFinest = 1'000'000'000'000;  // further digits make no difference to a date
    const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    if (digits == 0) return false;
    for (size_t i = 0; i < digits && perSecond < kFinest; ++i, perSecond *= 10) count = count * 10 + (text[i] - '0');
    text.remove_prefix(digits);
  }
  time = partOfDay(count, kSecondsPerDay * perSecond);
  return true;
}

}  // namespace

double partOfDay(int64_t parts, int64_t partsPerDay) noexcept {
  constexpr int64_t kLargestExact = int64_t{1} << std::numeric_limits<double>::digits;
  if (partsPerDay < kLargestExact) return static_cast<double>(parts) / static_cast<double>(partsPerDay);
  return static_cast<double>(static_cast<long double>(parts) / partsPerDay);
}

std::string dateText(double date, DateParts parts) {
  if (!hasDateText(date)) throw Failure(E_INVALIDARG, u"The date is out of range.");
  const RoundedDate nearest = rounded(date);
  const std::string time = timeText(nearest);
  if (parts == DateParts::Time) return time;
  const year_month_day calendar = kDayZero + days(nearest.day);
  // The prefix Y makes five-digit years sort after four-digit ones.
  const int year(calendar.year());
  const std::string text = fmt::format("{}{:04}-{:02}-{:02}",
                                       year < 0      ? "-"
                                       : year > 9999 ? "Y"
                                                     : "",
                                       std::abs(year), unsigned(calendar.month()), unsigned(calendar.day()));
  return parts == DateParts::Day ? text : text + ' ' + time;
}

double roundedDate(double date, DateParts parts) noexcept {
  constexpr double kHalfMillisecond = 0.5 / kDay.count();
  if (!hasDateText(date)) return date;
  const RoundedDate nearest = rounded(date, kHalfMillisecond);
  if (parts == DateParts::Time) return nearest.time();
  return atTime(static_cast<double>(nearest.day), parts == DateParts::Day ? 0 : nearest.time());
}

std::optional<double> dateOfText(std::string_view text) noexcept {
  double date = 0, time = 0;
  const bool hasDay = text.find('-') != text.npos;
  if (hasDay && !takeDay(text, date)) return {};
  if (hasDay && text.empty()) return date;
  if (hasDay && !takeMark(text, " T")) return {};
  if (!takeTime(text, time)) return {};
  if (hasDay) takeMark(text, "Z");
  if (!text.empty()) return {};
  return atTime(date, time);
}

int64_t toUnixTime(double date) noexcept {
  const double whole = std::trunc(date);
  const double rest = std::round(std::abs(date - whole) * kDay.count());
  return kFirstDay.count() + static_cast<int64_t>(whole) * kDay.count() + static_cast<int64_t>(rest);
}

double fromUnixTime(int64_t time) noexcept {
  const milliseconds sinceFirst = milliseconds(time) - kFirstDay;
  const days whole = floor<days>(sinceFirst);
  const double rest = partOfDay((sinceFirst - whole).count(), kDay.count());
  return atTime(whole.count(), rest);
}

bool VariantTimeToSystemTime(double date, SystemTime& time) noexcept {
  if (!isDate(date)) return false;
  const sys_time<milliseconds> moment(milliseconds(toUnixTime(date)));
  const sys_days day = floor<days>(moment);
  const year_month_day calendar(day);
  const hh_mm_ss clock(moment - day);
  time = {.year = int32_t(calendar.year()),
          .month = int32_t(unsigned(calendar.month())),
          .day = int32_t(unsigned(calendar.day())),
          .weekday = int32_t(weekday(day).c_encoding()),
          .hour = int32_t(clock.hours().count()),
          .minute = int32_t(clock.minutes().count()),
          .second = int32_t(clock.seconds().count()),
          .millisecond = int32_t(clock.subseconds().count())};
  return true;
}

bool SystemTimeToVariantTime(const SystemTime& time, double& date) noexcept {
  const auto within = [](int32_t value, int32_t end) { return value >= 0 && value < end; };
  if (!within(time.year, 10000) || !within(time.month, 13) || !within(time.day, 32) || !within(time.hour, 24) ||
      !within(time.minute, 60) || !within(time.second, 60) || !within(time.millisecond, 1000))
    return false;
  const year_month_day calendar{year(time.year), month(time.month), day(time.day)};
  if (!calendar.ok()) return false;
  const milliseconds clock =
      hours(time.hour) + minutes(time.minute) + seconds(time.second) + milliseconds(time.millisecond);
  const double result = fromUnixTime((sys_days(calendar).time_since_epoch() + clock).count());
  if (!isDate(result)) return false;
  date = result;
  return true;
}

}  // namespace vorn

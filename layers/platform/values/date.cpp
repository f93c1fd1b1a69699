#include "platform/values/date.h"

#include <chrono>
#include <cmath>

namespace vorn {
namespace {

using namespace std::chrono;

constexpr milliseconds kDay = days(1);
constexpr milliseconds kFirstDay = sys_days(1899y / December / 30).time_since_epoch();

}  // namespace

int64_t toUnixTime(double date) noexcept {
  const double whole = std::trunc(date);
  const double rest = std::round(std::abs(date - whole) * kDay.count());
  return kFirstDay.count() + static_cast<int64_t>(whole) * kDay.count() + static_cast<int64_t>(rest);
}

double fromUnixTime(int64_t time) noexcept {
  const milliseconds sinceFirst = milliseconds(time) - kFirstDay;
  const days whole = floor<days>(sinceFirst);
  const double rest = static_cast<double>((sinceFirst - whole).count()) / kDay.count();
  return whole.count() < 0 ? whole.count() - rest : whole.count() + rest;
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

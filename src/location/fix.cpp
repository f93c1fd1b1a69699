#include "location/fix.h"

#include <algorithm>
#include <utility>

namespace vorn::nmea {
namespace {

// `next` has a new time, but the date of `last`. Returns how many days must be added to it.
int daysToAdd(double last, double next) noexcept {
  constexpr double kHour = 1.0 / 24;
  const double back = last - next;
  if (back > 0.5 && back < 1) return 1;           // a new day has begun
  return back > -1 && back < kHour - 1 ? -1 : 0;  // a late sentence comes from before midnight
}

}  // namespace

void Fix::updateDateTime(bool isDateNew) noexcept {
  dateTime.reset();
  SystemTime fields = lastValidDateTime;
  if (time) {
    if (*time < 0 || *time > INT32_MAX) return;
    const auto digits = static_cast<int32_t>(*time);
    fields.hour = digits / 10000 % 100;
    fields.minute = digits / 100 % 100;
    fields.second = digits % 100;
  }
  if (date) {
    fields.day = static_cast<int32_t>(*date / 10000 % 100);
    fields.month = static_cast<int32_t>(*date / 100 % 100);
    fields.year = static_cast<int32_t>(2000 + *date % 100);
  }
  double converted = 0, last = 0;
  if (!SystemTimeToVariantTime(fields, converted)) return;
  // Before the first date, there is only a time of day.
  if (!isDateNew && SystemTimeToVariantTime(lastValidDateTime, last) && last >= 1) {
    converted += daysToAdd(last, converted);
    if (!VariantTimeToSystemTime(converted, fields)) return;
    if (date) date = fields.day * 10000 + fields.month * 100 + fields.year % 100;
  }
  dateTime = converted;
  lastValidDateTime = fields;
}

void Fix::putSatellite(const Satellite& satellite) {
  constexpr size_t kMostSatellites = 256;
  const auto keyOf = [](const Satellite& each) { return std::pair(each.prn, each.system); };
  const auto place = std::ranges::lower_bound(satellites, keyOf(satellite), {}, keyOf);
  if (place != satellites.end() && keyOf(*place) == keyOf(satellite)) {
    *place = satellite;
    return;
  }
  satellites.insert(place, satellite);
  if (satellites.size() > kMostSatellites)
    satellites.erase(std::ranges::min_element(satellites, {}, &Satellite::updatedAt));
}

}  // namespace vorn::nmea

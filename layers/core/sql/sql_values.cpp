#include "core/sql/sql_values.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <limits>

#include <vorn/errors.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

bool sqlSucceeded(int result) {
  // Only a collation without memory interrupts statements.
  if (result == SQLITE_NOMEM || result == SQLITE_INTERRUPT) throw std::bad_alloc();
  return result == SQLITE_OK || result == SQLITE_ROW || result == SQLITE_DONE;
}

const char* sqlColumnType(vornFieldType type) noexcept {
  switch (type) {
    case vornFieldTypeSmallInteger:
    case vornFieldTypeInteger:
    case vornFieldTypeOID:
    case vornFieldTypeBigInteger:
      return "INTEGER";
    case vornFieldTypeSingle:
    case vornFieldTypeDouble:
      return "REAL";
    case vornFieldTypeGUID:
    case vornFieldTypeGlobalID:
      return "TEXT COLLATE NOCASE";
    case vornFieldTypeString:
    case vornFieldTypeDate:
    case vornFieldTypeDateOnly:
    case vornFieldTypeTimeOnly:
    case vornFieldTypeTimestampOffset:
      return "TEXT";
    case vornFieldTypeGeometry:
    case vornFieldTypeBlob:
    case vornFieldTypeRaster:
    case vornFieldTypeXML:
      break;
  }
  return "BLOB";
}

namespace {

using namespace std::chrono;

constexpr sys_days kDayZero = 1899y / December / 30;
constexpr int64_t kSecondsPerDay = 86400;
constexpr double kMaxDays = 11'000'000;  // from day zero; within the range of std::chrono::year

// Formats a time of day with the fewest fractional digits that match it within the tolerance. Clients compute
// times in different ways, and rounding differences must not give different strings. Increments `days` if the time
// rounds up to midnight.
std::string timeText(double time, double tolerance, int64_t& days) {
  constexpr int kMaxDigits = 9;
  int64_t unit = 1;
  for (int digits = 0;; digits += 3, unit *= 1000) {
    int64_t count = std::llround(time * kSecondsPerDay * static_cast<double>(unit));
    const double difference = time - static_cast<double>(count) / static_cast<double>(unit) / kSecondsPerDay;
    if (digits < kMaxDigits && std::abs(difference) > tolerance) continue;
    days += count / (kSecondsPerDay * unit);
    count %= kSecondsPerDay * unit;
    const int64_t second = count / unit;
    std::string text = fmt::format("{:02}:{:02}:{:02}", second / 3600, second / 60 % 60, second % 60);
    if (count % unit) {
      text += fmt::format(".{:0{}}", count % unit, digits);
      text.erase(text.find_last_not_of('0') + 1);
    }
    return text;
  }
}

// Consumes a non-negative integer and, if given, the character that must follow it.
bool take(std::string_view& text, int& number, char follows = 0) {
  const auto [end, result] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (result != std::errc() || number < 0) return false;
  text.remove_prefix(end - text.data());
  if (!follows) return true;
  if (text.empty() || text[0] != follows) return false;
  text.remove_prefix(1);
  return true;
}

}  // namespace

std::string sqlDate(double date, vornFieldType type) {
  if (!(std::abs(date) < kMaxDays)) throw Failure(E_INVALIDARG, u"The date is out of range.");
  // The fraction counts forward from midnight, for negative dates too.
  auto day = static_cast<int64_t>(date);
  const double tolerance = std::numeric_limits<double>::epsilon() * std::max(1.0, std::abs(date));
  const std::string time = timeText(std::abs(date - static_cast<double>(day)), tolerance, day);
  if (type == vornFieldTypeTimeOnly) return time;
  const year_month_day calendar = kDayZero + days(day);
  // The prefix Y makes five-digit years sort after four-digit ones.
  const int year(calendar.year());
  std::string text = fmt::format("{}{:04}-{:02}-{:02}",
                                 year < 0      ? "-"
                                 : year > 9999 ? "Y"
                                               : "",
                                 std::abs(year), unsigned(calendar.month()), unsigned(calendar.day()));
  return type == vornFieldTypeDateOnly ? text : text + ' ' + time;
}

std::optional<double> dateOfSql(std::string_view text) {
  double date = 0;
  if (text.find('-') != std::string_view::npos) {
    const bool isNegativeYear = text[0] == '-';
    if (isNegativeYear || text[0] == 'Y') text.remove_prefix(1);
    int years = 0, months = 0, dayOfMonth = 0;
    if (!take(text, years, '-') || !take(text, months, '-') || !take(text, dayOfMonth)) return {};
    if (years > int(year::max())) return {};
    const year_month_day calendar{year(isNegativeYear ? -years : years), month(months), day(dayOfMonth)};
    if (!calendar.ok()) return {};
    date = static_cast<double>((sys_days(calendar) - kDayZero).count());
    if (text.empty()) return date;
    if (text[0] != ' ' && text[0] != 'T') return {};
    text.remove_prefix(1);
  }
  int hours = 0, minutes = 0;
  double seconds = 0;
  if (!take(text, hours, ':') || !take(text, minutes)) return {};
  if (!text.empty()) {
    const auto [end, result] = std::from_chars(text.data() + 1, text.data() + text.size(), seconds);
    if (text[0] != ':' || result != std::errc() || end != text.data() + text.size()) return {};
  }
  if (hours > 23 || minutes > 59 || !(seconds >= 0 && seconds < 60)) return {};
  const double time = (hours * 3600 + minutes * 60 + seconds) / kSecondsPerDay;
  return date + (date < 0 ? -time : time);
}

void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type) {
  const auto bind = [&]() -> int {
    switch (value.vt) {
      case VT_EMPTY:
      case VT_NULL:
        return sqlite3_bind_null(statement, parameter);
      case VT_I1:
        return sqlite3_bind_int(statement, parameter, value.cVal);
      case VT_UI1:
        return sqlite3_bind_int(statement, parameter, value.bVal);
      case VT_I2:
      case VT_BOOL:
        return sqlite3_bind_int(statement, parameter, value.iVal);
      case VT_UI2:
        return sqlite3_bind_int(statement, parameter, value.uiVal);
      case VT_I4:
      case VT_INT:
        return sqlite3_bind_int(statement, parameter, value.lVal);
      case VT_UI4:
      case VT_UINT:
        return sqlite3_bind_int64(statement, parameter, value.ulVal);
      case VT_I8:
        return sqlite3_bind_int64(statement, parameter, value.llVal);
      case VT_R4:
        return sqlite3_bind_double(statement, parameter, value.fltVal);
      case VT_R8:
        return sqlite3_bind_double(statement, parameter, value.dblVal);
      case VT_DATE: {
        const std::string text = sqlDate(value.date, type);
        return sqlite3_bind_text64(statement, parameter, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
      }
      case VT_BSTR: {
        const std::u16string_view text = view(value.bstrVal);
        return sqlite3_bind_text64(statement, parameter, reinterpret_cast<const char*>(text.data()),
                                   text.size() * sizeof(char16_t), SQLITE_TRANSIENT, SQLITE_UTF16);
      }
      case VT_ARRAY | VT_UI1:
        if (!value.parray) return sqlite3_bind_null(statement, parameter);
        if (!value.parray->count) return sqlite3_bind_zeroblob(statement, parameter, 0);
        return sqlite3_bind_blob64(statement, parameter, value.parray->data, value.parray->count, SQLITE_TRANSIENT);
      default:
        throw Failure(DISP_E_TYPEMISMATCH);
    }
  };
  if (!sqlSucceeded(bind())) throw Failure(error::DatabaseError);
}

}  // namespace vorn

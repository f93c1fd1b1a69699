// Helpers for host programs: checking results, creating objects and formatting values.
#pragma once

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include <vorn/error_manager.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace host {

inline std::string utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }

// Takes the description from this thread's error information. It is empty if the failure set none.
inline std::string lastError() {
  vorn::Ref<vorn::IErrorInfo> info;
  vorn::BString text;
  if (vorn::GetErrorInfo(0, info.out()) != vorn::S_OK || vorn::failed(info->GetDescription(text.out()))) return {};
  return utf8(text.view());
}

// Exits with an error message if the result is a failure. S_FALSE is not a failure.
inline void check(vorn::HRESULT result) {
  if (vorn::succeeded(result)) return;
  std::string description = lastError();
  if (description.empty()) {  // ask for the general meaning of the code
    vorn::BString text;
    if (const auto errors = vorn::create<vorn::IFDOErrorManager>(vorn::CLSID_FdoErrorManager))
      static_cast<void>(errors->GetErrorDescription(result, text.out()));
    description = utf8(text.view());
  }
  std::fprintf(stderr, "Failed with 0x%08X: %s\n", static_cast<unsigned>(result), description.c_str());
  std::exit(1);
}

// The condition of a loop over a cursor or enumerator: true for an item, false at the end. Exits on a failure,
// which a plain comparison with S_OK would mistake for the end.
//
//   for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) ...
[[nodiscard]] inline bool fetched(vorn::HRESULT result) {
  check(result);
  return result == vorn::S_OK;
}

// Exits with an error message unless the condition holds.
inline void expect(bool condition, const char* message) {
  if (condition) return;
  std::fprintf(stderr, "%s\n", message);
  std::exit(1);
}

// Creates an object by class id, or exits with an error message.
template <class I>
vorn::Ref<I> make(const vorn::Guid& clsid) {
  vorn::Ref<I> object;
  check(vorn::create(clsid, object));
  return object;
}

// Returns another interface of an object, or exits if the object does not implement it.
template <class I, class J>
vorn::Ref<I> as(const vorn::Ref<J>& object) {
  vorn::Ref<I> result = vorn::query<I>(object);
  if (!result) check(vorn::E_NOINTERFACE);
  return result;
}

// Returns the index of a field in a table, a cursor or a collection of fields, or exits if there is none. FindField
// itself reports that as S_OK and -1.
template <class T>
int32_t indexOf(const vorn::Ref<T>& fields, const char16_t* field) {
  int32_t index = -1;
  check(fields->FindField(vorn::BString(field), &index));
  if (index >= 0) return index;
  std::fprintf(stderr, "There is no field named %s.\n", utf8(field).c_str());
  std::exit(1);
}

// Returns a value of a row by the name of its field. In a loop over many rows, call indexOf once and then get_Value.
template <class R>
vorn::Variant valueOf(const vorn::Ref<R>& row, const char16_t* field) {
  vorn::Ref<vorn::IFields> fields;
  vorn::Variant value;
  check(row->get_Fields(fields.out()));
  check(row->get_Value(indexOf(fields, field), value.out()));
  return value;
}

inline constexpr std::chrono::sys_days kDayZero(std::chrono::year(1899) / 12 / 30);  // of the dates in VARIANTs

// Converts a time, such as std::chrono::system_clock::now(), to the date of a VARIANT, in UTC. On earlier days than day
// zero, the number of days is negative, but the time of day still counts forwards from midnight.
template <class Duration>
vorn::Variant dateOf(std::chrono::sys_time<Duration> time) {
  const auto day = std::chrono::floor<std::chrono::days>(time);
  const double days = (day - kDayZero).count();
  const double timeOfDay = std::chrono::duration<double, std::chrono::days::period>(time - day).count();
  return vorn::Variant::ofDate(days < 0 ? days - timeOfDay : days + timeOfDay);
}

// Converts the date of a VARIANT, in UTC, to a time.
inline std::chrono::sys_time<std::chrono::milliseconds> timeOf(const vorn::VARIANT& date) {
  const std::chrono::days days(static_cast<int>(date.date));
  const double timeOfDay = std::abs(date.date - days.count());
  return kDayZero + days + std::chrono::milliseconds(std::llround(timeOfDay * 24 * 60 * 60 * 1000));
}

// Formats a value for display. A date is shown without its time.
inline std::string textOf(const vorn::VARIANT& value) {
  if (value.vt == vorn::VT_NULL) return "-";
  if (value.vt == vorn::VT_UNKNOWN || value.vt & vorn::VT_ARRAY) return "(object)";
  if (value.vt == vorn::VT_DATE && value.date >= 0 && value.date < 1) {  // a time of day
    const int minutes = static_cast<int>(value.date * 24 * 60 + 0.001);
    char text[8];
    std::snprintf(text, sizeof text, "%02d:%02d", minutes / 60 % 24, minutes % 60);
    return text;
  }
  if (value.vt == vorn::VT_DATE) {
    using namespace std::chrono;
    const year_month_day day(floor<days>(timeOf(value)));
    char text[16];
    std::snprintf(text, sizeof text, "%04d-%02u-%02u", int(day.year()), unsigned(day.month()), unsigned(day.day()));
    return text;
  }
  constexpr uint32_t kInvariantLocale = 0x7F;
  vorn::Variant text;
  check(vorn::VariantChangeTypeEx(&text, &value, kInvariantLocale, 0, vorn::VT_BSTR));
  return utf8(vorn::view(text.bstrVal));
}

}  // namespace host

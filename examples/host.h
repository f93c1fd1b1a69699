// Helpers for host programs: checking results, creating objects, and converting strings and values.
#pragma once

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <stdexcept>
#include <string>

#include <vorn/error_manager.h>
#include <vorn/errors.h>
#include <vorn/ref.h>
#include <vorn/tables.h>

namespace host {

// The library's strings are UTF-16. For a std::string in UTF-8, pass BString(utf16(text)). Both functions throw a
// std::filesystem::filesystem_error if the text is not valid.
inline std::string utf8(std::u16string_view text) { return std::filesystem::path(text).string(); }
inline std::u16string utf16(std::string_view text) {
  const std::u16string result = std::filesystem::path(text).u16string();
  static_cast<void>(utf8(result));  // throws for a lone surrogate (ED A0 80), which the line above accepts
  return result;
}

// Takes the description from this thread's error information. It is empty if the failure set none.
inline std::string lastError() {
  vorn::Ref<vorn::IErrorInfo> info;
  vorn::BString text;
  if (vorn::GetErrorInfo(0, info.out()) != vorn::S_OK || vorn::failed(info->GetDescription(text.out()))) return {};
  return utf8(text.view());
}

// Thrown by the functions below. If a program does not catch it, the message is printed, and the program ends.
struct Error : std::runtime_error {
  vorn::HRESULT code;
  Error(vorn::HRESULT result, const std::string& message) : std::runtime_error(message), code(result) {}
};
inline const std::terminate_handler runtimesHandler = std::set_terminate([] {
  try {
    if (std::current_exception()) throw;
  } catch (const Error& error) {
    std::fprintf(stderr, "%s\n", error.what());
    std::exit(1);
  } catch (...) {
  }
  runtimesHandler();
});

// Throws an Error if the result is a failure. S_FALSE is not a failure.
inline void check(vorn::HRESULT result) {
  if (vorn::succeeded(result)) return;
  std::string description = lastError();
  if (description.empty()) {  // ask for the general meaning of the code
    vorn::BString text;
    if (const auto errors = vorn::create<vorn::IFDOErrorManager>(vorn::CLSID_FdoErrorManager))
      static_cast<void>(errors->GetErrorDescription(result, text.out()));
    description = utf8(text.view());
  }
  char code[32];
  std::snprintf(code, sizeof code, "Failed with 0x%08X: ", static_cast<unsigned>(result));
  throw Error(result, code + description);
}

// The condition of a loop over a cursor or enumerator: true for an item, false at the end. Throws on a failure,
// which a plain comparison with S_OK would mistake for the end.
//
//   for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) ...
[[nodiscard]] inline bool fetched(vorn::HRESULT result) {
  check(result);
  return result == vorn::S_OK;
}

// Throws an Error with this message unless the condition holds.
inline void expect(bool condition, const char* message) {
  if (!condition) throw Error(vorn::E_FAIL, message);
}

// Creates an object by class id.
template <class I>
vorn::Ref<I> make(const vorn::Guid& clsid) {
  vorn::Ref<I> object;
  check(vorn::create(clsid, object));
  return object;
}

// Returns another interface of an object, or throws if the object does not implement it.
template <class I, class J>
vorn::Ref<I> as(const vorn::Ref<J>& object) {
  vorn::Ref<I> result = vorn::query<I>(object);
  if (!result) check(vorn::E_NOINTERFACE);
  return result;
}

// Returns the index of a field in a table, a cursor or a collection of fields, or throws if there is none. FindField
// itself reports that as S_OK and -1.
template <class T>
int32_t indexOf(const vorn::Ref<T>& fields, const char16_t* field) {
  int32_t index = -1;
  check(fields->FindField(vorn::BString(field), &index));
  if (index < 0) throw Error(vorn::error::FieldNotFound, "There is no field named " + utf8(field) + ".");
  return index;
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

// A time that is parsed from, or formatted as, the string value of a field.
#include <fmt/format.h>

#include <algorithm>

#include "core/persistence/named_values.h"
#include "core/time/time_formats.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

// Read in both directions: from code to pattern in patternOf, and from pattern to code in
// GetTimeStringFormatEnum. A pattern may use the letters that partOf knows; its other characters
// stand for themselves. Parse also relies on each pattern with a time of day ending in "ss".
constexpr NamedValue kFormats[] = {
    {vornTimeFormatStandard, u""},
    {vornTimeFormatYear, u"yyyy"},
    {vornTimeFormatYearMonth, u"yyyyMM"},
    {vornTimeFormatDay, u"yyyyMMdd"},
    {vornTimeFormatDaySeconds, u"yyyyMMddHHmmss"},
    {vornTimeFormatDashedMonth, u"yyyy-MM"},
    {vornTimeFormatDashedDay, u"yyyy-MM-dd"},
    {vornTimeFormatDashedSeconds, u"yyyy-MM-dd HH:mm:ss"},
    {vornTimeFormatSlashedDay, u"yyyy/MM/dd"},
    {vornTimeFormatSlashedSeconds, u"yyyy/MM/dd HH:mm:ss"},
    {vornTimeFormatDayFirst, u"dd.MM.yyyy"},
    {vornTimeFormatDayFirstSeconds, u"dd.MM.yyyy HH:mm:ss"},
    {vornTimeFormatMonthFirst, u"MM/dd/yyyy"},
    {vornTimeFormatMonthFirstSeconds, u"MM/dd/yyyy HH:mm:ss"},
};

// The standard format passes with an empty pattern, which is not null. Callers must treat that
// format apart, since an empty pattern describes no components.
const char16_t* patternOf(vornTimeStringFormat format) {
  const char16_t* pattern = nameOf(kFormats, format);
  if (!pattern) throw Failure(E_INVALIDARG, u"The time format is unknown.");
  return pattern;
}

// Returns the component that a pattern letter denotes, or null for a literal character.
int32_t* partOf(SystemTime& time, char16_t letter) {
  // Case matters: 'M' is the month and 'm' the minute.
  switch (letter) {
    case 'y':
      return &time.year;
    case 'M':
      return &time.month;
    case 'd':
      return &time.day;
    case 'H':
      return &time.hour;
    case 'm':
      return &time.minute;
    case 's':
      return &time.second;
    default:
      return nullptr;
  }
}

// Calls `part` with each component of a pattern and its number of digits, and `mark` with each literal character.
template <class Part, class Mark>
void forEachPart(std::u16string_view format, SystemTime& time, Part&& part, Mark&& mark) {
  while (!format.empty()) {
    // A run of one letter is one component, so "yyyyMMdd" gives lengths 4, 2 and 2. The search
    // finds no end for the last run, and the minimum then cuts the length to what is left. A run
    // of equal literals would reach `mark` only once; no pattern in the table has one.
    const size_t length = std::min(format.find_first_not_of(format[0]), format.size());
    if (int32_t* number = partOf(time, format[0]))
      part(*number, length);
    else
      mark(static_cast<char>(format[0]));
    format.remove_prefix(length);
  }
}

}  // namespace

vornTimeStringFormat MerivalUtil::GetTimeStringFormatEnum(std::u16string_view format) noexcept {
  // This stays the answer for a pattern that is not in the table.
  int32_t code = vornTimeFormatUnknown;
  valueOf(kFormats, format, code);
  return vornTimeStringFormat{code};
}

std::u16string MerivalUtil::GetStringFromVariant(const VARIANT& value) {
  std::string digits;
  withNumber(value, [&](auto number) { appendValue(digits, number); });
  return toUtf16(digits);
}

// Holds a date and whether it includes a time of day. TimeConverter returns a value without one
// unchanged, as a mere day cannot be moved between zones.
class TimeValue final : public Implements<TimeValue, ITimeValue> {
 public:
  static constexpr ClassInfo about{.clsid = CLSID_TimeValue, .name = u"TimeValue"};

  HRESULT Parse(BSTR text, vornTimeStringFormat format) noexcept override {
    return attempt<ITimeValue>([&] {
      const char16_t* pattern = patternOf(format);
      const std::string utf8 = toUtf8(view(text));
      double date = 0;
      // The standard format goes to readDate, because its empty pattern would match nothing but an
      // empty text. Either way the date must also pass isDate. The fields are assigned only after
      // this check, so a failed call keeps the earlier value.
      if (failed(format == vornTimeFormatStandard ? readDate(utf8, date) : parse(trimmed(utf8), pattern, date)) ||
          !isDate(date))
        throw Failure(E_INVALIDARG, u"The string is not a valid time in this format.");
      date_ = date;
      hasTimeOfDay_ = format == vornTimeFormatStandard || std::u16string_view(pattern).ends_with(u's');
    });
  }
  HRESULT Format(vornTimeStringFormat format, BSTR* text) noexcept override {
    return produce<ITimeValue>(text, [&] {
      const char16_t* pattern = patternOf(format);
      std::string utf8;
      SystemTime time;
      if (format == vornTimeFormatStandard) {
        appendDate(utf8, date_);
      } else {
        if (!VariantTimeToSystemTime(date_, time)) throw Failure(E_INVALIDARG, u"The date is out of range.");
        // Each number is padded with zeros to the length of its run: month 5 becomes "05" for
        // "MM".
        forEachPart(
            pattern, time,
            [&](int32_t number, size_t digits) { fmt::format_to(std::back_inserter(utf8), "{:0{}}", number, digits); },
            [&](char mark) { utf8 += mark; });
      }
      return toUtf16(utf8);
    });
  }
  HRESULT get_Date(double* date) noexcept override { return answer(date, date_); }
  HRESULT put_Date(double date) noexcept override {
    if (!isDate(date)) return refuse<ITimeValue>(E_INVALIDARG, u"The date is out of range.");
    date_ = date;
    // A bare number cannot tell midnight from a day without a time, so it counts as having one.
    hasTimeOfDay_ = true;
    return S_OK;
  }
  HRESULT get_HasTimeOfDay(VARIANT_BOOL* has) noexcept override { return answer(has, hasTimeOfDay_); }

 private:
  static HRESULT parse(std::string_view text, std::u16string_view format, double& date) noexcept {
    // Components that the pattern lacks keep these values, so "2024" read as "yyyy" is 1 January
    // 2024 at midnight.
    SystemTime time{.month = 1, .day = 1};
    bool fits = true;
    // Takes the next characters, or fewer if the text ends early. forEachPart cannot be stopped,
    // so a mismatch is only noted in `fits`, and the remaining calls work on a short or empty
    // piece without harm.
    const auto take = [&](size_t length) {
      const std::string_view taken = text.substr(0, length);
      text.remove_prefix(taken.size());
      fits &= taken.size() == length;
      return taken;
    };
    forEachPart(
        format, time,
        [&](int32_t& number, size_t digits) {
          const std::string_view taken = take(digits);
          // The digits are checked first, so that a sign or a space cannot stand in for one of
          // them.
          fits &= std::ranges::all_of(taken, [](char c) { return c >= '0' && c <= '9'; }) &&
                  succeeded(readValue(taken, number));
        },
        [&](char mark) { fits &= take(1) == std::string_view(&mark, 1); });
    // Text left over is an error: "20240506" read as "yyyyMM" leaves "06" and is refused.
    return fits && text.empty() && SystemTimeToVariantTime(time, date) ? S_OK : E_INVALIDARG;
  }

  double date_ = 0;
  bool hasTimeOfDay_ = true;
};

}  // namespace vorn

/*
 * Writes and reads values as locale-independent text. appendValue and the readValue that takes a
 * VARTYPE choose by type: numbers go through withNumber, dates to appendDate and readDate, byte
 * arrays to the Base64 pair. The append functions extend the caller's string and throw Failure for
 * types they do not support, while the read functions return an HRESULT.
 */
#include "framework/text/value_text.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <array>
#include <chrono>
#include <optional>

#include "platform/failure.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;
// Day 0 of a VARIANT date. Earlier days are negative.
constexpr sys_days kFirstDay = std::chrono::year(1899) / 12 / 30;
constexpr int64_t kSecondsADay = 86400;

enum : int8_t { kBlank = -1, kInvalid = -2 };
// Maps each byte to its six-bit value. The padding sign counts as invalid, so readBytes has to
// strip it first.
constexpr auto kBase64 = [] {
  std::array<int8_t, 256> values;
  values.fill(kInvalid);
  for (const char blank : {' ', '\t', '\r', '\n'}) values[blank] = kBlank;
  for (int i = 0; i < 26; ++i) values['A' + i] = i, values['a' + i] = 26 + i;
  for (int i = 0; i < 10; ++i) values['0' + i] = 52 + i;
  values['+'] = 62, values['/'] = 63;
  return values;
}();

}  // namespace

std::string_view trimmed(std::string_view text) noexcept {
  constexpr std::string_view blanks = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
  // For blank text the search gives npos, and adding 1 wraps to 0, so the result is empty.
  return text.substr(0, text.find_last_not_of(blanks) + 1);
}

double daysPassed(double date) noexcept {
  const double day = std::trunc(date);
  return day + std::abs(date - day);
}

// Writes the fewest decimals of a second (in steps of three) that parse back to the same value. A date outside
// the years 100 to 9999 is written as a plain number.
void appendDate(std::string& text, double date) {
  if (!isDate(date)) return appendValue(text, date);
  double day = std::trunc(date);
  const double time = std::abs(date - day);
  if (day == 0) date = time;  // -0.25 and 0.25 are the same time
  int64_t perDay = kSecondsADay, units = 0;
  size_t decimals = 0;
  // Tries whole seconds, then three more decimals each round, until the rounded time rebuilds the
  // date exactly. 0.5 succeeds at once with 43200 units. A time that rounds up to a full day is
  // refused, since it would print as 24:00:00.
  for (;; decimals += 3, perDay *= 1000) {
    units = std::llround(static_cast<long double>(time) * perDay);
    const double fraction = partOfDay(units, perDay);
    if ((day < 0 ? day - fraction : day + fraction) == date && units < perDay) break;
    // Twelve decimals are the limit: perDay is then 8.64e16, and another factor of 1000 would
    // overflow int64_t.
    if (decimals == 12) return appendDate(text, fraction);  // only day 0 has times that no text can hold exactly
  }
  // The fraction counts forward even for negative days: -1.25 is 1899-12-29T06:00:00.
  const year_month_day calendar = kFirstDay + std::chrono::days(static_cast<int>(day));
  const int64_t perSecond = perDay / kSecondsADay, seconds = units / perSecond;
  const auto end = std::back_inserter(text);
  fmt::format_to(end, "{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", static_cast<int>(calendar.year()),
                 static_cast<unsigned>(calendar.month()), static_cast<unsigned>(calendar.day()), seconds / 3600,
                 seconds / 60 % 60, seconds % 60);
  // With three decimals, 45296789 units are 45296 seconds, or 12:34:56, and the remainder gives
  // .789.
  if (decimals) fmt::format_to(end, ".{:0{}}", units % perSecond, decimals);
}

// A date always has its time, so that a number is never taken for a year.
HRESULT readDate(std::string_view text, double& date) noexcept {
  text = trimmed(text);
  constexpr size_t kShortest = std::string_view("0000-00-00T00:00:00").size();
  // Other text is read as a number, the form appendDate uses for dates outside the calendar range.
  // The length test must come first, as it makes text[10] valid.
  if (text.size() < kShortest || text[10] != 'T') return readValue(text, date);
  const std::optional<double> read = dateOfText(text);
  if (read) date = *read;
  return read ? S_OK : DISP_E_TYPEMISMATCH;
}

void appendBytes(std::string& text, const SAFEARRAY* bytes) {
  if (!bytes || bytes->count == 0) return;
  if (bytes->type != VT_UI1) throw Failure(DISP_E_BADVARTYPE);
  // Each started group of three bytes takes four characters, so 4 bytes need 8. Widening to size_t
  // keeps the addition from wrapping.
  const size_t start = text.size(), length = (size_t{bytes->count} + 2) / 3 * 4;
  if (length > 0x7FFFFFFF) throw Failure(DISP_E_OVERFLOW);
  text.resize(start + length + 1);  // the encoder appends a null terminator
  EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data() + start), static_cast<const unsigned char*>(bytes->data),
                  static_cast<int>(bytes->count));
  text.pop_back();
}

HRESULT readBytes(std::string_view text, SAFEARRAY*& bytes) noexcept {
  if (text.size() > UINT32_MAX) return DISP_E_OVERFLOW;
  text = trimmed(text);
  for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
  // The first pass validates and counts, so the array gets its exact size and malformed text fails
  // before anything is allocated.
  size_t digits = 0;
  for (const char c : text) {
    const int8_t value = kBase64[static_cast<uint8_t>(c)];
    if (value == kInvalid) return DISP_E_TYPEMISMATCH;
    digits += value != kBlank;
  }
  // A single leftover digit holds six bits, too few for a byte. Two or three leftover digits give
  // one or two bytes.
  if (digits % 4 == 1) return DISP_E_TYPEMISMATCH;
  SAFEARRAY* array = SafeArrayCreateVector(VT_UI1, 0, static_cast<uint32_t>(digits * 3 / 4));
  if (!array) return E_OUTOFMEMORY;
  auto* target = static_cast<uint8_t*>(array->data);
  uint32_t bits = 0, count = 0;
  for (const char c : text) {
    const int8_t value = kBase64[static_cast<uint8_t>(c)];
    if (value == kBlank) continue;
    // Old bits drop off the top, and count tells how many low bits are still unwritten. For "TWE"
    // the values 19, 22 and 4 give 77 after the second digit and 97 after the third; the last two
    // bits are dropped.
    bits = bits << 6 | value;
    count += 6;
    if (count >= 8) *target++ = static_cast<uint8_t>(bits >> (count -= 8));
  }
  bytes = array;
  return S_OK;
}

void appendValue(std::string& text, const VARIANT& value) {
  if (withNumber(value, [&](auto number) { appendValue(text, number); })) return;
  switch (value.vt) {
    case VT_BOOL:
      return appendValue(text, value.boolVal != VARIANT_FALSE);
    case VT_DATE:
      return appendDate(text, value.date);
    case VT_ARRAY | VT_UI1:
      return appendBytes(text, value.parray);
    default:
      throw Failure(DISP_E_BADVARTYPE);
  }
}

HRESULT readValue(std::string_view text, VARTYPE type, VARIANT& value) noexcept {
  VariantInit(&value);
  // The type is set first because withNumber picks the member by it. If it finds no number, the
  // result stays DISP_E_BADVARTYPE.
  value.vt = type;
  HRESULT result = DISP_E_BADVARTYPE;
  if (type == VT_BOOL) {
    bool yes = false;
    result = readValue(text, yes);
    value.boolVal = flag(yes);
  } else if (type == VT_DATE) {
    result = readDate(text, value.date);
  } else if (type == (VT_ARRAY | VT_UI1)) {
    result = readBytes(text, value.parray);
  } else {
    withNumber(value, [&](auto& number) { result = readValue(text, number); });
  }
  // Nothing needs freeing here, because readBytes stores its array only on success.
  if (failed(result)) VariantInit(&value);
  return result;
}

}  // namespace vorn

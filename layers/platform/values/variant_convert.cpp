// Conversion and comparison of VARIANT values.
//
// Numbers are converted through long double, which holds every 64-bit integer and every double exactly.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include <vorn/ref.h>

#include "platform/failure.h"
#include "platform/nesting.h"
#include "platform/system/locale.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

constexpr HRESULT kBelow = 0, kEqual = 1, kAbove = 2, kNull = 3;

constexpr size_t kLongestNumber = 40;

std::u16string_view trim(std::u16string_view text) {
  constexpr char16_t kBlanks[] = u" \t\r\n";
  const size_t start = text.find_first_not_of(kBlanks);
  return start == text.npos ? std::u16string_view() : text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// --- Strings to values --------------------------------------------------------------------------

std::optional<long double> parseNumber(std::u16string_view text, uint32_t localeId) {
  const Locale& locale = Locale::of(localeId);
  const bool negative = text.starts_with(u'-');
  const std::u16string_view digits = negative || text.starts_with(u'+') ? text.substr(1) : text;
  const auto isSimple = [&](char16_t c) {
    return (c >= '0' && c <= '9') || c == locale.decimalSign() || c == 'e' || c == 'E' || c == '-' || c == '+';
  };
  if (digits.empty() || digits.starts_with(u'-')) return {};
  if (digits.size() > kLongestNumber || !std::ranges::all_of(digits, isSimple)) return locale.parseNumber(text);

  char buffer[kLongestNumber];
  char* const end = std::ranges::transform(digits, buffer, [&](char16_t c) {
                      return c == locale.decimalSign() ? '.' : static_cast<char>(c);
                    }).out;
  uint64_t whole = 0;
  long double number = 0;
  if (const auto read = std::from_chars(buffer, end, whole); read.ec == std::errc() && read.ptr == end) {
    number = whole;
  } else {
    double real = 0;
    const auto readReal = std::from_chars(buffer, end, real);
    if (readReal.ptr != end) return {};
    if (readReal.ec != std::errc()) throw Failure(DISP_E_OVERFLOW);
    number = real;
  }
  return negative ? -number : number;
}

// Parses the ISO forms "2024-05-31", "2024-05-31 13:05" and "2024-05-31T13:05:07.25".
std::optional<double> parseIsoDate(std::u16string_view text) {
  constexpr std::u16string_view kForm = u"0000-00-00 00:00:00.000";
  const size_t length = text.size();
  if (length != 10 && length != 16 && (length < 19 || length == 20 || length > kForm.size())) return {};
  int32_t parts[7] = {};
  int32_t* part = parts;
  for (size_t i = 0; i < kForm.size(); ++i) {
    const char16_t c = i < length ? text[i] : kForm[i];
    if (kForm[i] != '0') {
      if (c != kForm[i] && !(i == 10 && c == 'T')) return {};
      ++part;
    } else {
      if (c < '0' || c > '9') return {};
      *part = *part * 10 + (c - '0');
    }
  }
  double date = 0;
  const SystemTime time{.year = parts[0],
                        .month = parts[1],
                        .day = parts[2],
                        .hour = parts[3],
                        .minute = parts[4],
                        .second = parts[5],
                        .millisecond = parts[6]};
  return SystemTimeToVariantTime(time, date) ? std::optional(date) : std::nullopt;
}

std::optional<long double> parse(std::u16string_view text, VARTYPE type, uint32_t locale) {
  text = trim(text);
  if (type == VT_DATE) {
    if (const auto date = parseIsoDate(text)) return date;
    return Locale::of(locale).parseDate(text);
  }
  if (type == VT_BOOL) {
    const auto is = [&](std::u16string_view word) {
      return std::ranges::equal(text, word, {}, [](char16_t c) { return c >= 'A' && c <= 'Z' ? c | 0x20 : c; });
    };
    if (is(u"true")) return VARIANT_TRUE;
    if (is(u"false")) return VARIANT_FALSE;
  }
  return parseNumber(text, locale);
}

// --- Values to strings --------------------------------------------------------------------------

template <class T, class... Form>
BString formatNumber(T value, char16_t decimalSign, Form... form) {
  char buffer[kLongestNumber];
  char* const end = std::to_chars(buffer, std::end(buffer), value, form...).ptr;
  char16_t text[kLongestNumber];
  const auto widened = std::transform(buffer, end, text, [&](char c) -> char16_t {
    return c == '.' ? decimalSign : c == 'e' ? 'E' : c;
  });
  return std::u16string_view(text, widened - text);
}

BString formatDate(double date, const Locale& locale) {
  SystemTime time;
  if (!VariantTimeToSystemTime(date, time)) throw Failure(DISP_E_OVERFLOW);
  const bool midnight = !time.hour && !time.minute && !time.second;
  if (midnight) return locale.formatDate(date);
  if (std::trunc(date) == 0) return locale.formatTime(date);  // day 0 means a time without a date
  return locale.formatDate(date) + u' ' + locale.formatTime(date);
}

BString format(const VARIANT& value, long double number, uint32_t locale) {
  switch (value.vt) {
    case VT_EMPTY:
      return u"";
    case VT_R4:
      return formatNumber(value.fltVal, Locale::of(locale).decimalSign(), std::chars_format::general, 7);
    case VT_R8:
      return formatNumber(value.dblVal, Locale::of(locale).decimalSign(), std::chars_format::general, 15);
    case VT_DATE:
      return formatDate(value.date, Locale::of(locale));
    case VT_UI8:
      return formatNumber(value.ullVal, u'.');
    default:
      return formatNumber(static_cast<int64_t>(number), u'.');
  }
}

// --- Numbers ------------------------------------------------------------------------------------

std::optional<long double> numberOf(const VARIANT& value) {
  if (value.vt == VT_EMPTY) return 0;
  if (value.vt == VT_BOOL) return value.boolVal ? VARIANT_TRUE : VARIANT_FALSE;
  std::optional<long double> number;
  withNumberOrDate(value, value.vt, [&](auto held) { number = held; });
  return number;
}

template <class T>
void store(T& target, long double number) {
  using Limits = std::numeric_limits<T>;
  if constexpr (Limits::is_integer) {
    number = std::rint(number);  // rounds ties to even
    if (!(number >= Limits::min() && number <= Limits::max())) throw Failure(DISP_E_OVERFLOW);
  } else if (std::isfinite(number) && std::abs(number) > Limits::max()) {
    throw Failure(DISP_E_OVERFLOW);
  }
  target = static_cast<T>(number);
}

void store(VARIANT& target, VARTYPE type, long double number) {
  if (type == VT_DATE && !isDate(static_cast<double>(number))) throw Failure(DISP_E_OVERFLOW);
  if (type == VT_BOOL)
    target.boolVal = flag(number != 0);
  else if (!withNumberOrDate(target, type, [&](auto& held) { store(held, number); }))
    throw Failure(DISP_E_TYPEMISMATCH);
  target.vt = type;
}

// Returns a non-owning copy of the value, following VT_BYREF.
VARIANT dereferenced(const VARIANT& source) {
  if (!(source.vt & VT_BYREF)) return source;
  if (!source.byref) throw Failure(E_INVALIDARG);
  if (source.vt == (VT_BYREF | VT_VARIANT)) return *source.pvarVal;
  VARIANT value{};
  value.vt = source.vt & ~VT_BYREF;
  std::memcpy(&value.llVal, source.byref, value.vt & VT_ARRAY ? sizeof value.parray : elementSize(value.vt));
  return value;
}

Variant convert(const VARIANT& source, VARTYPE type, uint32_t locale) {
  Variant result;
  if (source.vt == type || (isObjectType(source.vt) && isObjectType(type))) {
    check(VariantCopy(&result, &source));
    result.vt = type;
    return result;
  }
  const auto number = source.vt == VT_BSTR ? parse(view(source.bstrVal), type, locale) : numberOf(source);
  if (!number) throw Failure(DISP_E_TYPEMISMATCH);
  if (type != VT_BSTR) {
    store(result, type, *number);
    return result;
  }
  result.bstrVal = format(source, *number, locale).detach();
  if (!result.bstrVal) throw std::bad_alloc();
  result.vt = VT_BSTR;
  return result;
}

template <class T>
HRESULT order(const T& a, const T& b) {
  return a < b ? kBelow : a == b ? kEqual : kAbove;
}

HRESULT compareStrings(std::u16string_view a, std::u16string_view b, uint32_t locale) {
  if (a == b) return kEqual;
  const int collated = Locale::of(locale).compare(a, b);
  // Different strings never compare equal, even if the collation treats them as equal.
  return collated ? order(collated, 0) : order(a, b);
}

std::string_view bytesOf(const SAFEARRAY* array) {
  if (!array) return {};
  return {static_cast<const char*>(array->data), size_t{array->count} * array->elementSize};
}

// Objects are not ordered, but those that implement IClone can be tested for equality.
bool areEqual(IUnknown* a, IUnknown* b) {
  if (sameObject(a, b)) return true;
  const Nesting nesting;
  if (failed(nesting.check())) return false;
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto clone = query<IClone>(a), other = query<IClone>(b);
  return clone && other && clone->IsEqual(other.get(), &equal) == S_OK && equal;
}

HRESULT compare(const VARIANT& a, const VARIANT& b, uint32_t locale) {
  if (a.vt == VT_NULL || b.vt == VT_NULL) return kNull;
  if (a.vt == VT_BSTR && b.vt == VT_BSTR) return compareStrings(view(a.bstrVal), view(b.bstrVal), locale);
  if (isObjectType(a.vt) && isObjectType(b.vt)) return areEqual(a.punkVal, b.punkVal) ? kEqual : DISP_E_TYPEMISMATCH;
  if ((a.vt & VT_ARRAY) && a.vt == b.vt && isPlain(a.vt & VT_TYPEMASK))
    return order(bytesOf(a.parray), bytesOf(b.parray));
  const auto left = numberOf(a), right = numberOf(b);
  return left && right ? order(*left, *right) : DISP_E_TYPEMISMATCH;
}

}  // namespace

HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, uint32_t locale, uint16_t, VARTYPE type) noexcept {
  if (!target || !source) return E_INVALIDARG;
  return guard([&] {
    Variant result = convert(dereferenced(*source), type, locale);
    check(VariantClear(target));
    *target = result.detach();
  });
}

HRESULT VarCmp(const VARIANT* left, const VARIANT* right, uint32_t locale, uint32_t) noexcept {
  if (!left || !right) return E_INVALIDARG;
  return guard([&] { return compare(dereferenced(*left), dereferenced(*right), locale); });
}

}  // namespace vorn

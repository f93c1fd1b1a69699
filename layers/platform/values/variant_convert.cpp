// Conversion and comparison of VARIANT values.
//
// Numbers are converted through long double, which holds every 64-bit integer and every double exactly.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>

#include <vorn/ref.h>

#include "platform/failure.h"
#include "platform/nesting.h"
#include "platform/system/locale.h"
#include "platform/values/date.h"
#include "platform/values/number_text.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

// All four are success codes, so compare can return them in the same HRESULT as its errors.
constexpr HRESULT kBelow = 0, kEqual = 1, kAbove = 2, kNull = 3;

std::u16string_view trim(std::u16string_view text) {
  constexpr char16_t kBlanks[] = u" \t\r\n";
  const size_t start = text.find_first_not_of(kBlanks);
  return start == text.npos ? std::u16string_view() : text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

// --- Strings to values --------------------------------------------------------------------------

// Returns an empty string if there are characters that no number or date contains.
std::string asciiOf(std::u16string_view text) {
  // A null character is refused too.
  const bool isAscii = std::ranges::all_of(text, [](char16_t c) { return c > 0 && c < 0x80; });
  return isAscii ? std::string(text.begin(), text.end()) : std::string();
}

// Reads a number with a decimal point. A text without one may have the locale's decimal separator in its place. Group
// separators are refused: "1,234" would be a thousand times more in one country than in another.
std::optional<long double> parseNumber(std::u16string_view text, uint32_t locale) {
  std::u16string number(text);
  // With a decimal comma, "3,5" becomes "3.5". In "1,234.5" the point is already there, so the
  // comma stays and the text is refused below.
  if (const size_t separator = text.find(u'.') == text.npos ? text.find(Locale::of(locale).decimalSign()) : text.npos;
      separator != text.npos)
    number[separator] = u'.';
  std::string digits = asciiOf(number);
  const bool isNegative = digits.starts_with('-');
  if (isNegative || digits.starts_with('+')) digits.erase(0, 1);
  constexpr long double kInfinity = std::numeric_limits<long double>::infinity();
  if (digits == "INF") return isNegative ? -kInfinity : kInfinity;
  if (digits == "NaN") return std::numeric_limits<long double>::quiet_NaN();
  // One sign has been removed by now. A second minus must be refused here because from_chars would
  // accept it, and "--5" would become 5.
  if (digits.empty() || digits.find_first_not_of("0123456789.eE+-") != digits.npos || digits[0] == '-') return {};

  const char* const end = digits.data() + digits.size();
  uint64_t whole = 0;
  // Whole numbers are read as integers because a double would round 9007199254740993 to
  // 9007199254740992. Those beyond 64 bits fall through to the double.
  if (const auto read = std::from_chars(digits.data(), end, whole); read.ec == std::errc() && read.ptr == end)
    return isNegative ? -static_cast<long double>(whole) : whole;
  double real = 0;
  const auto read = std::from_chars(digits.data(), end, real);
  // The leftover check comes first, so "1e5-3" is no number at all, while "1e999" is a well-formed
  // number that overflows.
  if (read.ptr != end) return {};
  if (read.ec != std::errc()) throw Failure(DISP_E_OVERFLOW);
  return isNegative ? -real : real;
}

// Text for VT_BOOL that is neither word is read as a number, so "2" later becomes true. An empty
// result means that the text does not fit the type.
std::optional<long double> parse(std::u16string_view text, VARTYPE type, uint32_t locale) {
  text = trim(text);
  if (type == VT_DATE) return dateOfText(asciiOf(text));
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

// Omits the day of a time without a date, which is day 0, and otherwise the time at midnight.
std::string formatDate(double date) {
  if (!hasDateText(date)) throw Failure(DISP_E_OVERFLOW);
  // The value 0.5 is noon without a day, so only the time is written.
  if (std::trunc(date) == 0) return dateText(date, DateParts::Time);
  const std::string text = dateText(date);
  return text.ends_with(" 00:00:00") ? dateText(date, DateParts::Day) : text;
}

BString format(const VARIANT& value, long double number) {
  std::string text;
  switch (value.vt) {
    case VT_EMPTY:
      break;
    case VT_R4:
      appendValue(text, value.fltVal);
      break;
    case VT_R8:
      appendValue(text, value.dblVal);
      break;
    case VT_DATE:
      text = formatDate(value.date);
      break;
    case VT_UI8:
      appendValue(text, value.ullVal);
      break;
    default:
      appendValue(text, static_cast<int64_t>(number));
  }
  return std::u16string(text.begin(), text.end());
}

// --- Numbers ------------------------------------------------------------------------------------

std::optional<long double> numberOf(const VARIANT& value) {
  // An empty value counts as 0 here, although format writes it as an empty string.
  if (value.vt == VT_EMPTY) return 0;
  if (value.vt == VT_BOOL) return value.boolVal ? VARIANT_TRUE : VARIANT_FALSE;
  // Stays empty for types that withNumberOrDate does not handle, such as VT_NULL, strings and
  // objects, which callers report as a type mismatch.
  std::optional<long double> number;
  withNumberOrDate(value, value.vt, [&](auto held) { number = held; });
  return number;
}

template <class T>
void store(T& target, long double number) {
  using Limits = std::numeric_limits<T>;
  if constexpr (Limits::is_integer) {
    // Rounding precedes the range check: for VT_I2, 32767.4 is stored as 32767, but 32767.5
    // becomes 32768 and overflows. 2.5 becomes 2 and 3.5 becomes 4.
    number = std::rint(number);  // rounds ties to even
    // The condition is negated so that NaN, for which every comparison is false, is refused as
    // well.
    if (!(number >= Limits::min() && number <= Limits::max())) throw Failure(DISP_E_OVERFLOW);
  } else if (std::isfinite(number) && !std::isfinite(static_cast<T>(number))) {
    // Only a finite number can overflow here, such as 1e300 for VT_R4. Infinity and NaN are stored
    // as they are.
    throw Failure(DISP_E_OVERFLOW);
  }
  target = static_cast<T>(number);
}

// Booleans are not rounded, so 0.3 is true. The type is set last, so a failure leaves the target's
// old type in place.
void store(VARIANT& target, VARTYPE type, long double number) {
  if (type == VT_DATE && !hasDateText(static_cast<double>(number))) throw Failure(DISP_E_OVERFLOW);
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
  // The inner VARIANT is returned as it is; a reference inside it is not followed.
  if (source.vt == (VT_BYREF | VT_VARIANT)) return *source.pvarVal;
  VARIANT value{};
  value.vt = source.vt & ~VT_BYREF;
  // Only the bytes of the referenced type may be read, and the rest of the union stays zero. The
  // result shares strings, objects and arrays with the source, so it must not be cleared.
  std::memcpy(&value.llVal, source.byref, value.vt & VT_ARRAY ? sizeof value.parray : elementSize(value.vt));
  return value;
}

Variant convert(const VARIANT& source, VARTYPE type, uint32_t locale) {
  Variant result;
  // A value of the same type is copied without parsing or range checks. Between the two object
  // types only the label changes, and the object is not queried for another interface.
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
  result.bstrVal = format(source, *number).detach();
  if (!result.bstrVal) throw std::bad_alloc();
  // Set only after the allocation has succeeded, so that the result is never a VT_BSTR without its
  // text.
  result.vt = VT_BSTR;
  return result;
}

template <class T>
HRESULT order(const T& a, const T& b) {
  return a < b ? kBelow : a == b ? kEqual : kAbove;
}

// The locale decides the order; code units decide only where the collation sees no difference.
HRESULT compareStrings(std::u16string_view a, std::u16string_view b, uint32_t locale) {
  if (a == b) return kEqual;
  const int collated = Locale::of(locale).compare(a, b);
  // Different strings never compare equal, even if the collation treats them as equal.
  return collated ? order(collated, 0) : order(a, b);
}

// A null array gives the same view as an empty one, so the two compare equal.
std::string_view bytesOf(const SAFEARRAY* array) {
  if (!array) return {};
  return {static_cast<const char*>(array->data), size_t{array->count} * array->elementSize};
}

// Objects are not ordered, but those that implement IClone can be tested for equality.
bool areEqual(IUnknown* a, IUnknown* b) {
  if (sameObject(a, b)) return true;
  const Nesting nesting;
  // When the nesting check fails, the objects count as different and IsEqual is not called.
  if (failed(nesting.check())) return false;
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto clone = query<IClone>(a), other = query<IClone>(b);
  return clone && other && clone->IsEqual(other.get(), &equal) == S_OK && equal;
}

// Null is tested first, so even two nulls give kNull. A string is not parsed here: compared with a
// number it gives a type mismatch.
HRESULT compare(const VARIANT& a, const VARIANT& b, uint32_t locale) {
  if (a.vt == VT_NULL || b.vt == VT_NULL) return kNull;
  if (a.vt == VT_BSTR && b.vt == VT_BSTR) return compareStrings(view(a.bstrVal), view(b.bstrVal), locale);
  if (isObjectType(a.vt) && isObjectType(b.vt)) return areEqual(a.punkVal, b.punkVal) ? kEqual : DISP_E_TYPEMISMATCH;
  // Arrays compare byte by byte, and if one is the beginning of the other, the shorter is below.
  // The element type must be plain, because pointers would compare by address.
  if ((a.vt & VT_ARRAY) && a.vt == b.vt && isPlain(a.vt & VT_TYPEMASK))
    return order(bytesOf(a.parray), bytesOf(b.parray));
  // Mixed number types compare without loss: a VT_I8 of 9007199254740993 is above a VT_R8 of
  // 9007199254740992. True counts as -1 and is therefore below 0.
  const auto left = numberOf(a), right = numberOf(b);
  return left && right ? order(*left, *right) : DISP_E_TYPEMISMATCH;
}

}  // namespace

// The conversion is complete before the target is cleared, so the target may be the source itself
// and keeps its value if the conversion fails. The flags are ignored.
HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, uint32_t locale, uint16_t, VARTYPE type) noexcept {
  if (!target || !source) return E_INVALIDARG;
  return guard([&] {
    Variant result = convert(dereferenced(*source), type, locale);
    check(VariantClear(target));
    *target = result.detach();
  });
}

// References are followed on both sides first, so a value compares the same whether it is held
// directly or through VT_BYREF.
HRESULT VarCmp(const VARIANT* left, const VARIANT* right, uint32_t locale, uint32_t) noexcept {
  if (!left || !right) return E_INVALIDARG;
  return guard([&] { return compare(dereferenced(*left), dereferenced(*right), locale); });
}

}  // namespace vorn

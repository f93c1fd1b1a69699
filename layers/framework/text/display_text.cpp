/*
 * Turns a VARIANT into text in two ways. The display path formats dates and floating-point numbers
 * with the user's locale and leaves other types to convertValue. Its helpers throw, and guard
 * turns that into an HRESULT. The path for programs is a bare convertValue.
 */
#include "framework/text/display_text.h"

#include <algorithm>
#include <charconv>

#include <vorn/ref.h>

#include "platform/failure.h"
#include "platform/system/locale.h"
#include "platform/values/date.h"
#include "platform/values/variant.h"

namespace vorn {
namespace {

std::u16string displayDate(double date, const Locale& locale) {
  if (!isDate(date)) return u"<?>";
  SystemTime time;
  if (!VariantTimeToSystemTime(date, time)) throw Failure(E_FAIL);
  const bool midnight = !time.hour && !time.minute && !time.second;
  return midnight ? locale.formatDate(date) : locale.formatDate(date) + u' ' + locale.formatTime(date);
}

// The last digits of a number show only how computers round.
std::u16string displayNumber(double number, int digits, const Locale& locale) {
  // With 15 digits, sign, point and exponent the longest text has 22 characters, as in
  // -1.23456789012345e-308, so the buffer cannot overflow.
  char buffer[32];
  char* const end = std::to_chars(buffer, std::end(buffer), number, std::chars_format::general, digits).ptr;
  std::u16string text(buffer, end);
  std::ranges::replace(text, u'.', locale.decimalSign());
  return text;
}

Variant displayText(const VARIANT& value) {
  const Locale& locale = Locale::of(LOCALE_USER_DEFAULT);
  if (value.vt == VT_DATE) return Variant(displayDate(value.date, locale));
  // Seven digits show the float 0.1 as 0.1, where its exact value would give 0.100000001.
  if (value.vt == VT_R4) return Variant(displayNumber(value.fltVal, 7, locale));
  if (value.vt == VT_R8) return Variant(displayNumber(value.dblVal, 15, locale));
  Variant text;
  check(convertValue(&text, &value, VT_BSTR));
  return text;
}

}  // namespace

HRESULT VariantToDisplayText(VARIANT* target, const VARIANT* value) noexcept {
  if (!target || !value) return E_INVALIDARG;
  return guard([&] {
    Variant text = displayText(*value);
    if (text.vt == VT_BSTR && !text.bstrVal) throw std::bad_alloc();
    // The target is cleared only once the text exists. A failed conversion therefore leaves it
    // unchanged, and it may be the same VARIANT as the value.
    check(VariantClear(target));
    *target = text.detach();
  });
}

std::u16string VariantToString(const VARIANT& value) {
  Variant text;
  const bool converted = hasValue(convertValue(&text, &value, VT_BSTR));
  return std::u16string(converted ? view(text.bstrVal) : std::u16string_view());
}

}  // namespace vorn

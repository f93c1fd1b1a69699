#include "framework/text/display_text.h"

#include <vorn/ref.h>

#include "platform/failure.h"
#include "platform/system/locale.h"
#include "platform/values/date.h"

namespace vorn {
namespace {

constexpr double kYear1601 = -109205;  // earlier dates are formatted by VariantChangeTypeEx

std::u16string displayDate(double date) {
  if (!isDate(date)) return u"<?>";
  SystemTime time;
  if (!VariantTimeToSystemTime(date, time)) throw Failure(E_FAIL);
  const Locale& locale = Locale::of(LOCALE_USER_DEFAULT);
  const bool midnight = !time.hour && !time.minute && !time.second;
  return midnight ? locale.formatDate(date) : locale.formatDate(date) + u' ' + locale.formatTime(date);
}

}  // namespace

HRESULT VariantToDisplayText(VARIANT* target, const VARIANT* value, VARTYPE type) noexcept {
  if (!target || !value) return E_INVALIDARG;
  if (type != VT_BSTR || value->vt != VT_DATE || (isDate(value->date) && value->date < kYear1601))
    return VariantChangeTypeEx(target, value, LOCALE_USER_DEFAULT, 0, type);
  return guard([&] {
    Variant text(displayDate(value->date));
    if (!text.bstrVal) throw std::bad_alloc();
    check(VariantClear(target));
    *target = text.detach();
  });
}

std::u16string VariantToString(const VARIANT& value) {
  Variant text;
  const bool converted = hasValue(VariantChangeTypeEx(&text, &value, LOCALE_USER_DEFAULT, 0, VT_BSTR));
  return std::u16string(converted ? view(text.bstrVal) : std::u16string_view());
}

}  // namespace vorn

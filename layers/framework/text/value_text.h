// The locale-independent text form of values in documents: numbers with a decimal point, "true" and "false",
// dates as 2024-05-06T07:08:09, and bytes in Base64.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>
#include <string_view>
#include <type_traits>

#include <vorn/ref.h>

#include "platform/values/number_text.h"
#include "platform/values/variant.h"

namespace vorn {

void appendDate(std::string& text, double date);
void appendBytes(std::string& text, const SAFEARRAY* bytes);
void appendValue(std::string& text, const VARIANT& value);  // throws for a string or an object

// Returns false for the numbers that JSON does not have. They are written as strings there.
inline bool isFinite(const VARIANT& value) noexcept {
  return value.vt == VT_R8 ? std::isfinite(value.dblVal) : value.vt != VT_R4 || std::isfinite(value.fltVal);
}

// Removes leading and trailing white space.
std::string_view trimmed(std::string_view text) noexcept;

// The read functions ignore surrounding white space. They return DISP_E_TYPEMISMATCH for malformed text and
// DISP_E_OVERFLOW for a value out of range.
template <class T>
requires std::is_arithmetic_v<T>
[[nodiscard]] HRESULT readValue(std::string_view text, T& value) noexcept {
  text = trimmed(text);
  if constexpr (std::is_same_v<T, bool>) {
    value = text == "true" || text == "1";
    return value || text == "false" || text == "0" ? S_OK : DISP_E_TYPEMISMATCH;
  } else {
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
    T number{};
    const auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (problem == std::errc::invalid_argument || end != text.data() + text.size()) return DISP_E_TYPEMISMATCH;
    if (problem == std::errc::result_out_of_range) return DISP_E_OVERFLOW;
    value = number;
    return S_OK;
  }
}
[[nodiscard]] HRESULT readDate(std::string_view text, double& date) noexcept;
[[nodiscard]] HRESULT readBytes(std::string_view text, SAFEARRAY*& bytes) noexcept;
[[nodiscard]] HRESULT readValue(std::string_view text, VARTYPE type, VARIANT& value) noexcept;

// Calls `action` with the VARIANT's numeric member. Returns false if the value is not a number.
template <class AnyVariant, class Action>
bool withNumber(AnyVariant& value, Action&& action) {
  return value.vt != VT_DATE && withNumberOrDate(value, value.vt, action);
}

// Converts a date to a linear count of days since 30 December 1899. The two differ for earlier dates, whose
// fraction counts forward: the date -1.25 gives -0.75.
double daysPassed(double date) noexcept;

}  // namespace vorn

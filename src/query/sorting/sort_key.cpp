/*
 * Turns one field of a row into bytes that can be compared without knowing the field's type. The
 * constructor settles the key's type, the length limit and the descriptions of codes. After that,
 * `read` brings a row's value to that type, and `encode` or `forComparer` takes the result.
 * `encode` picks the encoding from the value's own type, so it must be given what `read` returned,
 * not a raw field value.
 */
#include "query/sorting/sort_key.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <bit>
#include <cmath>

#include <vorn/time_values.h>

#include "core/schema/field_lookup.h"
#include "framework/streams/big_endian.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"
#include "platform/values/variant.h"

namespace vorn::sorting {
namespace {

constexpr VARTYPE kOrderedTypes[] = {VT_UI1, VT_I2, VT_BOOL, VT_I4, VT_I8, VT_R4, VT_R8, VT_DATE, VT_BSTR};
constexpr uint64_t kSignBit = uint64_t{1} << 63;

// The first byte of every key.
enum KeyTag : char { kNullFirst, kNotNull, kNullLast };

void encodeInteger(int64_t number, std::string& bytes) {
  // Flipping the sign bit puts negative numbers below the others: -1 becomes 0x7FFFFFFFFFFFFFFF
  // and 0 becomes 0x8000000000000000.
  appendBigEndian<8>(bytes, static_cast<uint64_t>(number) ^ kSignBit);
}

// The two zeros are equal. All NaNs are equal, and greater than infinity.
void encodeReal(double number, std::string& bytes) {
  if (std::isnan(number)) return appendBigEndian<8>(bytes, UINT64_MAX);
  const auto bits = std::bit_cast<uint64_t>(number == 0 ? 0.0 : number);
  // A negative number has all its bits inverted, because a larger magnitude must come earlier.
  // Others only gain the sign bit. So -1.0 starts with 0x400F and 1.0 with 0xBFF0.
  appendBigEndian<8>(bytes, bits & kSignBit ? ~bits : bits | kSignBit);
}

// Distinct values of one type have distinct texts.
std::u16string textOfCode(const VARIANT& code) {
  if (code.vt == VT_BSTR) return std::u16string(view(code.bstrVal));
  std::string text;
  appendValue(text, code);
  return toUtf16(text);
}

}  // namespace

SortKey::SortKey(const SortRequest& request, IFields& fields, int32_t index, bool isAscending, const SortRules& rules)
    : rules_(rules), index_(index), isAscending_(isAscending) {
  const auto field = requireSortField(fields, index);
  const std::u16string name = ask(*field, &IField::get_Name).str();
  isTimestamp_ = ask(*field, &IField::get_Type) == vornFieldTypeTimestampOffset;
  const auto type = static_cast<VARTYPE>(isTimestamp_ ? int32_t{VT_DATE} : ask(*field, &IField::get_VarType));
  // Other types leave the key at VT_EMPTY, and `read` then returns no sortable value.
  if (std::ranges::count(kOrderedTypes, type)) type_ = type;

  if (type_ == VT_BSTR) {
    comparesCase_ = settingOf(request.caseSensitive, name).value_or(rules.comparesCase);
    // The smallest positive limit wins: a field length of 50 with a setting of 10 keeps 10
    // characters. Zero and negative numbers set no limit.
    for (const int32_t limit : {ask(*field, &IField::get_Length), settingOf(request.sortCharacters, name).value_or(0)})
      if (limit > 0) maxLength_ = std::min<size_t>(maxLength_, limit);
  }
  if (type_ == VT_EMPTY || isTimestamp_ || !settingOf(request.byDescription, name).value_or(false)) return;
  if (const auto codes = codesOfField(*field)) {
    isByDescription_ = true;
    type_ = VT_BSTR;
    // Replaces the limit found above, so descriptions are cut only at kLongestString.
    maxLength_ = kLongestString;
    // If a code occurs twice in the domain, its first description is kept.
    for (const auto& [code, description] : *codes) descriptions_.try_emplace(textOfCode(code), description);
  }
}

Variant SortKey::read(IRow& row) const {
  Variant value = valueAt(row, index_);
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) return Variant::null();
  if (type_ == VT_EMPTY) return {};
  if (isTimestamp_) {
    const auto stamp = objectIn<ITimestampOffset>(value);
    return Variant::ofDate(stamp ? ask(*stamp, &ITimestampOffset::get_DateValue) : 0);
  }
  if (isByDescription_) value = describe(value);
  // An ObjectID may be wider than its field's type, so integers are left as they are.
  if (value.vt != type_ && !(isWhole(value.vt) && isWhole(type_))) {
    Variant converted;
    check(convertValue(&converted, &value, type_));
    value = std::move(converted);
  }
  if (type_ == VT_BSTR && view(value.bstrVal).size() > maxLength_) return view(value.bstrVal).substr(0, maxLength_);
  return value;
}

// A code without a description sorts by its own text, among the descriptions of the others.
Variant SortKey::describe(const VARIANT& code) const {
  const std::u16string text = textOfCode(code);
  const auto found = descriptions_.find(text);
  return found == descriptions_.end() ? text : found->second;
}

void SortKey::encode(const VARIANT& value, std::string& bytes) const {
  const size_t start = bytes.size();
  bytes += value.vt != VT_NULL ? kNotNull : rules_.nullsFirst ? kNullFirst : kNullLast;
  switch (value.vt) {
    case VT_BSTR:
      encodeString(view(value.bstrVal), bytes);
      break;
    case VT_DATE:
      // A raw DATE below zero does not follow time: -1.75 is 18:00 and -1.25 is 06:00 of the same
      // day, although -1.75 is the smaller number.
      encodeReal(daysPassed(value.date), bytes);
      break;
    case VT_R4:
      encodeReal(value.fltVal, bytes);
      break;
    case VT_R8:
      encodeReal(value.dblVal, bytes);
      break;
    case VT_BOOL:
      encodeInteger(value.boolVal, bytes);
      break;
    default:
      withNumber(value, [&](auto number) { encodeInteger(static_cast<int64_t>(number), bytes); });
  }
  // The tag is inverted too, so a descending sort also moves the nulls to the other end:
  // kNullFirst becomes 0xFF, after the 0xFE of kNotNull.
  if (!isAscending_)
    for (size_t i = start; i < bytes.size(); ++i) bytes[i] = static_cast<char>(~bytes[i]);
}

void SortKey::encodeString(std::u16string_view text, std::string& bytes) const {
  if (rules_.usesLocale) {
    locale_.appendSortKey(bytes, text, !comparesCase_);
    appendBigEndian<4>(bytes, text.size());  // of strings that collate alike, the shorter comes first
    return;
  }
  constexpr uint32_t kMoreFollows = 0x10000;  // sorts after the zero that ends a shorter string
  // Each unit takes three bytes, the first of them 1. "a" gives 01 00 61 00 and "ab" gives 01 00
  // 61 01 00 62 00, so "a" comes first at the fourth byte.
  for (const char16_t unit : text) appendBigEndian<3>(bytes, kMoreFollows | (comparesCase_ ? unit : u_tolower(unit)));
  bytes += '\0';
}

Variant SortKey::forComparer(Variant value) const {
  if (value.vt != VT_NULL) return value;
  if (type_ == VT_BSTR) return u"";
  // The 64-bit zero clears the whole number, so it still reads as zero once the type is changed to
  // a narrower or a real one.
  Variant zero(int64_t{0});
  zero.vt = type_;
  return zero;
}

}  // namespace vorn::sorting

#include "core/relationships/relation_key.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>

#include <vorn/errors.h>
#include <vorn/time_values.h>
#include <vorn/workspace.h>

#include "core/schema/field_types.h"
#include "core/sql/sql.h"
#include "core/sql/sql_values.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"

namespace vorn {
namespace {

bool holdsNumbers(vornFieldType type) {
  const std::string_view column = sqlColumnType(type);
  return column == "INTEGER" || column == "REAL";
}

// Equal numbers give the same text, whatever their type. A fraction gets 17 digits, because SQLite does not always
// read the shortest form back to the same double.
template <class Number>
std::optional<std::u16string> numberText(Number number) {
  if constexpr (std::is_integral_v<Number>) {
    return toUtf16(fmt::to_string(+number));
  } else {
    const double wide = number;
    if (std::isnan(wide)) return std::nullopt;
    if (std::isinf(wide)) return wide > 0 ? u"9e999" : u"-9e999";
    if (wide == std::trunc(wide) && std::abs(wide) < 0x1p63) return numberText(static_cast<int64_t>(wide));
    return toUtf16(fmt::format("{:.17g}", wide));
  }
}

template <class Number>
std::optional<std::u16string> parsedNumberText(std::string_view text) {
  Number number{};
  const auto [end, result] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (result != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) return std::nullopt;
  return numberText(number);
}

// Returns the characters of a string or of a timestamp with an offset.
std::u16string charactersOf(const VARIANT& value) {
  if (value.vt == VT_BSTR) return std::u16string(view(value.bstrVal));
  const auto timestamp = value.vt == VT_UNKNOWN ? query<ITimestampOffset>(value.punkVal) : nullptr;
  if (!timestamp) throw Failure(error::ValueTypeMismatch, u"A value of this type cannot be a key.");
  return ask(*timestamp, &ITimestampOffset::get_Text).str();
}

bool comparesWithoutCase(ITable& table, vornFieldType type) {
  if (type == vornFieldTypeGUID || type == vornFieldTypeGlobalID) return true;
  const auto dataset = type == vornFieldTypeString ? query<IDataset>(&table) : nullptr;
  const auto syntax = dataset ? query<ISQLSyntax>(ask(*dataset, &IDataset::get_Workspace)) : nullptr;
  return syntax && !ask(*syntax, &ISQLSyntax::GetStringComparisonCase);
}

int32_t indexOfKey(auto& tableOrFields, std::u16string_view name) {
  int32_t index = -1;
  check(tableOrFields.FindField(BString(name), &index));
  if (index < 0) throw Failure(error::FieldNotFound, std::u16string(name));
  return index;
}

}  // namespace

std::optional<std::u16string> exactSqlText(const VARIANT& value, vornFieldType type) {
  if (value.vt == VT_DATE) return toUtf16(sqlDate(value.date, type));
  std::optional<std::u16string> text;
  withNumber(value, [&](auto number) { text = numberText(number); });
  return text;
}

bool canBeKey(const VARIANT& value) noexcept {
  if (value.vt == VT_UNKNOWN) return query<ITimestampOffset>(value.punkVal) != nullptr;
  return value.vt == VT_BSTR || value.vt == VT_DATE || withNumber(value, [](auto) {});
}

bool RelationKey::operator==(const RelationKey& other) const noexcept {
  return ignoresCase_ ? FoldCaseEqual{}(literal_, other.literal_) : literal_ == other.literal_;
}

size_t RelationKey::Hash::operator()(const RelationKey& key) const noexcept {
  return key.ignoresCase_ ? FoldCaseHash{}(key.literal_) : std::hash<std::u16string>{}(key.literal_);
}

KeyField::KeyField(ITable& table, std::u16string_view name) : KeyField(table, indexOfKey(table, name)) {}

KeyField::KeyField(ITable& table, int32_t index)
    : table_(&table), fields_(ask(table, &ITable::get_Fields)), index_(index) {
  Ref<IField> field;
  if (failed(fields_->get_Field(index, field.out())) || !field) throw Failure(error::FieldNotFound, u"The key field");
  name_ = ask(*field, &IField::get_Name).str();
  type_ = ask(*field, &IField::get_Type);
  ignoresCase_ = comparesWithoutCase(table, type_);
}

Variant KeyField::valueIn(IRowBuffer& row) const {
  Variant value;
  const Ref<IFields> fields = ask(row, &IRowBuffer::get_Fields);
  check(row.get_Value(!fields || fields == fields_ ? index_ : indexOfKey(*fields, name_), value.out()));
  return value;
}

std::optional<RelationKey> KeyField::keyOf(const VARIANT& value) const {
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return std::nullopt;
  const bool isNumber = withNumber(value, [](auto) {});
  std::optional<std::u16string> text =
      isNumber || value.vt == VT_DATE ? exactSqlText(value, type_) : charactersOf(value);
  if (text && !holdsNumbers(type_)) {
    text = sqlText(*text);
  } else if (text && !isNumber) {
    const std::string digits = toUtf8(*text);
    text = parsedNumberText<int64_t>(digits);
    if (!text) text = parsedNumberText<double>(digits);
  }
  if (!text) return std::nullopt;
  return RelationKey(*std::move(text), ignoresCase_);
}

std::optional<RelationKey> KeyField::keyOf(IRowBuffer& row, int32_t index) const {
  Variant value;
  check(row.get_Value(index, value.out()));
  return keyOf(value);
}

std::optional<RelationKey> KeyField::usableKeyOf(const VARIANT& value) const {
  return canBeKey(value) ? keyOf(value) : std::nullopt;
}

std::u16string KeyField::condition(std::span<const RelationKey> keys) const {
  std::u16string clause = sqlName(name_);
  if (keys.size() == 1) return clause + u" = " + keys.front().literal();
  std::u16string_view separator = u" IN (";
  for (const RelationKey& key : keys) (clause += std::exchange(separator, u",")) += key.literal();
  return clause += u')';
}

}  // namespace vorn

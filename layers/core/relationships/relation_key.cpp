/*
 * Converts field values to keys that can be hashed, compared and written as SQL literals. A
 * KeyField takes its name, type and case rule from the table, and relateTo adapts it to the type
 * at the other end. That call has to come before keys are made, because it changes how values
 * convert. keyOf passes each value to the conversion for numbers, strings or dates, which yields
 * an integer or a literal, and condition writes those keys into a where clause with a matching
 * conversion of the column.
 */
#include "core/relationships/relation_key.h"

#include <fmt/format.h>

#include <cmath>
#include <utility>

#include <vorn/errors.h>
#include <vorn/time_values.h>
#include <vorn/workspace.h>

#include "core/schema/field_lookup.h"
#include "core/schema/field_types.h"
#include "core/schema/stored_values.h"
#include "core/schema/values.h"
#include "core/sql/sql.h"
#include "core/sql/sql_values.h"
#include "core/workspace/workspaces.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "framework/text/value_text.h"
#include "platform/answer.h"

namespace vorn {
namespace {

// Goes by the SQL column type, so all field types that are stored in a numeric column compare as
// numbers.
bool holdsNumbers(vornFieldType type) {
  const std::string_view column = sqlColumnType(type);
  return column == "INTEGER" || column == "REAL";
}

// Returns nullopt unless the number is whole and in range.
template <class Number>
std::optional<int64_t> exactInteger(Number number) noexcept {
  if constexpr (std::is_integral_v<Number>) {
    // The plus promotes small types such as bool and char, which std::in_range does not accept.
    if (!std::in_range<int64_t>(+number)) return std::nullopt;
  } else {
    // The upper bound is excluded, because 2^63 is a valid double but one more than the largest
    // int64_t. NaN fails the comparisons and is refused too.
    if (!(number >= -0x1p63 && number < 0x1p63 && number == std::trunc(number))) return std::nullopt;
  }
  return static_cast<int64_t>(number);
}

// Equal numbers give the same text, whatever their type. A fraction gets 17 digits, because SQLite does not always
// read the shortest form back to the same double.
std::optional<std::u16string> numberText(auto number) {
  if (const auto integer = exactInteger(number)) return toUtf16(fmt::to_string(*integer));
  const auto wide = static_cast<double>(number);
  if (std::isnan(wide)) return std::nullopt;
  // These literals exceed the range of a double, so SQLite reads them as infinities.
  if (std::isinf(wide)) return wide > 0 ? u"9e999" : u"-9e999";
  return toUtf16(fmt::format("{:.17g}", wide));
}

// Returns the number that a Single stands for when it is written with a few digits: 0.3, and not 0.30000001192092896.
double decimalOf(float single) {
  std::string digits;
  appendValue(digits, single);
  double decimal = 0;
  check(readValue(digits, decimal));
  return decimal;
}

Ref<ITimestampOffset> timestampIn(const VARIANT& value) {
  return value.vt == VT_UNKNOWN ? query<ITimestampOffset>(value.punkVal) : nullptr;
}

// Returns the characters of a string or of a timestamp with an offset.
std::u16string charactersOf(const VARIANT& value) {
  if (value.vt == VT_BSTR) return std::u16string(view(value.bstrVal));
  const auto timestamp = timestampIn(value);
  if (!timestamp) throw Failure(error::ValueTypeMismatch, u"A value of this type cannot be a key.");
  return ask(*timestamp, &ITimestampOffset::get_Text).str();
}

bool isGuid(vornFieldType type) noexcept { return type == vornFieldTypeGUID || type == vornFieldTypeGlobalID; }

// GUIDs ignore the case in any database. For strings the workspace decides, and a table whose
// workspace cannot be asked compares them exactly.
bool comparesWithoutCase(ITable& table, vornFieldType type) {
  if (isGuid(type)) return true;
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
  if (const auto timestamp = timestampIn(value)) return ask(*timestamp, &ITimestampOffset::get_Text).str();
  std::optional<std::u16string> text;
  withNumber(value, [&](auto number) { text = numberText(number); });
  return text;
}

bool canBeKey(const VARIANT& value) noexcept {
  if (value.vt == VT_UNKNOWN) return query<ITimestampOffset>(value.punkVal) != nullptr;
  // The empty callback is enough, because only the answer whether the value is a number matters.
  return value.vt == VT_BSTR || value.vt == VT_DATE || withNumber(value, [](auto) {});
}

// The hash has to follow the comparison: if the case is ignored, "Oak" and "oak" must get the same
// number. It is computed before the literal is moved, since number_ is declared first.
RelationKey::RelationKey(std::u16string literal, bool ignoresCase) noexcept
    : number_(static_cast<int64_t>(ignoresCase ? FoldCaseHash{}(literal) : std::hash<std::u16string>{}(literal))),
      literal_(std::move(literal)),
      ignoresCase_(ignoresCase) {}

// Also separates an integer key from a literal whose hash happens to be the same number, because
// the integer's literal is empty.
bool RelationKey::hasSameLiteral(const RelationKey& other) const noexcept {
  return ignoresCase_ ? FoldCaseEqual{}(literal_, other.literal_) : literal_ == other.literal_;
}

void RelationKey::appendTo(std::u16string& sql) const {
  if (isInteger()) {
    const fmt::format_int digits(number_);
    for (const char digit : std::string_view(digits.data(), digits.size())) sql += static_cast<char16_t>(digit);
  } else {
    sql += literal_;
  }
}

KeyField::KeyField(ITable& table, std::u16string_view name) : KeyField(table, indexOfKey(table, name)) {}

KeyField::KeyField(ITable& table, int32_t index)
    : table_(&table), fields_(ask(table, &ITable::get_Fields)), index_(index) {
  Ref<IField> field;
  if (!hasValue(fields_->get_Field(index, field.out())) || !field)
    throw Failure(error::FieldNotFound, u"The key field");
  name_ = ask(*field, &IField::get_Name).str();
  // Until relateTo is called, the other end counts as having the same type.
  type_ = other_ = ask(*field, &IField::get_Type);
  comparesNumbers_ = holdsNumbers(type_);
  takesSqliteClauses_ = vorn::takesSqliteClauses(table);
  ignoresCase_ = comparesWithoutCase(table, type_);
}

// Only a string field adapts to the other end. Related to a field of whole numbers, it compares as
// numbers, so its "12" meets the other end's 12.
void KeyField::relateTo(const KeyField& other) noexcept {
  other_ = other.type_;
  if (type_ != vornFieldTypeString) return;
  comparesNumbers_ = holdsNumbers(other_);
  isConverted_ = comparesNumbers_ || isGuid(other_);
  ignoresCase_ |= isGuid(other_);
}

int32_t KeyField::indexIn(IRowBuffer& row) const {
  const Ref<IFields> fields = ask(row, &IRowBuffer::get_Fields);
  // Comparing the pointers is cheap, so only a row with another field collection pays for a lookup
  // by name.
  return !fields || fields == fields_ ? index_ : indexOfKey(*fields, name_);
}

Variant KeyField::valueIn(IRowBuffer& row) const { return valueAt(row, indexIn(row)); }

std::u16string KeyField::idAndKeyColumns() const {
  const BString id = ask(*table_, &ITable::get_OIDFieldName);
  // If the key is the ObjectID itself, the column is listed only once.
  return id.view() == name_ ? sqlName(name_) : sqlName(id.view()) + u',' + sqlName(name_);
}

template <class Number>
std::optional<RelationKey> KeyField::keyOfNumber(Number number) const {
  if (!comparesNumbers_) return std::nullopt;
  // Whole numbers take the integer form whatever their type, so 5 and 5.0 give the same key. 0.5
  // becomes a literal.
  if (const auto integer = exactInteger(number)) return RelationKey(*integer);
  std::optional<std::u16string> literal = numberText(number);
  return literal ? std::optional(RelationKey(*std::move(literal), false)) : std::nullopt;
}

std::optional<RelationKey> KeyField::keyOfString(std::u16string_view text) const {
  if (!comparesNumbers_) {
    constexpr size_t kDayLength = std::u16string_view(u"2024-05-31").size();
    // Adds midnight to a date without a time, so "2024-05-31" and "2024-05-31 00:00:00" give the
    // same key.
    if (relatesStringTo(vornFieldTypeDate) && text.size() == kDayLength)
      return RelationKey(sqlText(std::u16string(text) += u" 00:00:00"), ignoresCase_);
    if (isGuid(type_) && !takesSqliteClauses_ && !FdaCoreUtil::ValidateGuidFormat(text))
      return std::nullopt;  // other databases refuse to compare it
    return RelationKey(sqlText(text), ignoresCase_);
  }
  const std::string digits = toUtf8(text);
  float single = 0;
  // If the text is the short form of a Single, the key is made from the Single. "0.3" then gives
  // 0.30000001192092896, as the Single field itself does, while "0.30000001" differs from the
  // short form and stays a double.
  if (relatesStringTo(vornFieldTypeSingle) && succeeded(readValue(digits, single)) && std::isfinite(single)) {
    double written = 0;
    if (succeeded(readValue(digits, written)) && written == decimalOf(single)) return keyOfNumber(single);
  }
  // Tried before the double, which would turn 9007199254740993 into 9007199254740992.
  int64_t integer = 0;
  if (succeeded(readValue(digits, integer))) return RelationKey(integer);
  double real = 0;
  return succeeded(readValue(digits, real)) && std::isfinite(real) ? keyOfNumber(real) : std::nullopt;
}

std::optional<RelationKey> KeyField::keyOfDate(double date) const {
  // A field without a date type is compared by text, so the date is written in the form of the
  // other end's type.
  if (!isDateType(type_)) return keyOfString(toUtf16(sqlDate(date, other_)));
  const auto moment = [](double each) { return sqlDate(each, vornFieldTypeDate); };
  // A field of days holds no date with another time.
  if (type_ != other_ && moment(date) != moment(dateForField(date, type_))) return std::nullopt;
  return keyOfString(toUtf16(sqlDate(date, type_)));
}

std::optional<RelationKey> KeyField::keyOf(const VARIANT& value) const {
  if (value.vt == VT_I4 && comparesNumbers_) return RelationKey(value.lVal);  // by far the most common case
  if (value.vt == VT_EMPTY || value.vt == VT_NULL) return std::nullopt;
  std::optional<RelationKey> key;
  // Returns for every number, even one without a key such as NaN, which charactersOf would
  // otherwise refuse with an exception.
  if (withNumber(value, [&](auto number) { key = keyOfNumber(number); })) return key;
  return value.vt == VT_DATE ? keyOfDate(value.date) : keyOfString(charactersOf(value));
}

std::optional<RelationKey> KeyField::keyOf(IRowBuffer& row, int32_t index) const { return keyOf(valueAt(row, index)); }

std::optional<RelationKey> KeyField::usableKeyOf(const VARIANT& value) const {
  return canBeKey(value) ? keyOf(value) : std::nullopt;
}

std::u16string KeyField::condition(std::span<const RelationKey> keys) const {
  if (needsMemory()) throw Failure(error::NotSupported, u"The database cannot compare the keys in " + name_ + u'.');
  const std::u16string column = columnInClause(*table_, name_);
  std::u16string clause = column;
  // For a string column Code related to whole numbers, the keys 5 and 7 give CAST(Code AS NUMERIC)
  // IN (5,7) AND CAST(Code AS NUMERIC) = Code.
  if (isConverted_) clause = comparesNumbers_ ? u"CAST(" + column + u" AS NUMERIC)" : column + u" COLLATE NOCASE";
  const std::u16string converted = clause;
  const bool holdsSingles = type_ == vornFieldTypeString && other_ == vornFieldTypeSingle;
  // Dates and Singles in a string column may add a second form of a key, so even one key needs a
  // list.
  const bool isList = keys.size() > 1 || mayLackTime() || holdsSingles;
  clause += isList ? u" IN (" : u" = ";
  for (const RelationKey& key : keys) {
    if (&key != keys.data()) clause += u',';
    key.appendTo(clause);
    constexpr std::u16string_view kEnd = u" 00:00:00'";
    // The key '2024-05-31 00:00:00' also adds '2024-05-31', for rows stored without a time. The
    // literal includes its quotes, so the closing one is put back.
    if (mayLackTime() && key.literal_.ends_with(kEnd))
      clause += u',' + key.literal_.substr(0, key.literal_.size() - kEnd.size()) + u'\'';
    if (!holdsSingles) continue;
    // The string may stand for the exact value or, as one that the library has copied, for the short one.
    std::u16string number;
    key.appendTo(number);
    // The key 0.30000001192092896 reads back as the Single 0.3, whose short form is then added as
    // 0.29999999999999999, the 17-digit text of the double 0.3.
    if (float single = 0; succeeded(readValue(toUtf8(number), single)))
      clause += u',' + numberText(decimalOf(single)).value();
  }
  if (isList) clause += u')';
  // The cast takes "5 oaks" for 5, but this comparison does not.
  if (isConverted_ && comparesNumbers_) clause += u" AND " + converted + u" = " + column;
  return clause;
}

// With a string at one end, a plain comparison misses what the keys allow for: the case of GUIDs,
// dates without a time and the short forms of Singles.
bool KeyField::comparesInSql(const KeyField& other) const noexcept {
  if (type_ == vornFieldTypeString || other.type_ == vornFieldTypeString) {
    const vornFieldType related = type_ == vornFieldTypeString ? other.type_ : type_;
    return !isGuid(related) && related != vornFieldTypeDate && related != vornFieldTypeSingle;
  }
  // Two different date types are refused, because the keys write a date in the form of the field's
  // own type.
  return type_ == other.type_ || !isDateType(type_) || !isDateType(other.type_);
}

}  // namespace vorn

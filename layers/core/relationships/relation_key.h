// Key values that relate rows. They compare in memory exactly as the database compares them in a search.
// Keys of different types compare as vorn/memory_relationships.h describes.
#pragma once

#include <optional>
#include <span>
#include <string>

#include <vorn/ref.h>
#include <vorn/tables.h>

#include "core/schema/field_types.h"

namespace vorn {

// A key value that is not null. Keys are comparable only if the same KeyField made them.
class RelationKey {
 public:
  bool operator==(const RelationKey& other) const noexcept {
    return number_ == other.number_ && ((isInteger() && other.isInteger()) || hasSameLiteral(other));
  }

  struct Hash {
    size_t operator()(const RelationKey& key) const noexcept { return static_cast<size_t>(key.number_); }
  };

 private:
  friend class KeyField;
  explicit RelationKey(int64_t integer) noexcept : number_(integer) {}
  RelationKey(std::u16string literal, bool ignoresCase) noexcept;

  bool isInteger() const noexcept { return literal_.empty(); }
  bool hasSameLiteral(const RelationKey& other) const noexcept;
  // Appends the value as an exact SQL literal, independent of the locale.
  void appendTo(std::u16string& sql) const;

  int64_t number_;          // the integer, or else the hash of the literal
  std::u16string literal_;  // empty for an integer of a number field, so that the most common keys need no string
  bool ignoresCase_ = false;
};

// The field of a table in which keys are looked up. It is a snapshot of the schema: make a new one for each task.
// All functions throw Failure.
class KeyField {
 public:
  // Throws error::FieldNotFound.
  KeyField(ITable& table, std::u16string_view name);
  KeyField(ITable& table, int32_t index);

  ITable& table() const { return *table_; }
  int32_t index() const noexcept { return index_; }
  const std::u16string& name() const noexcept { return name_; }
  vornFieldType type() const noexcept { return type_; }
  // Makes the keys comparable with those of this field at the other end. Without this call, both ends must have keys of
  // the same type, or both numbers.
  void relateTo(const KeyField& other) noexcept;
  // Whether a search for keys reads the whole table, even if the field has an index.
  bool needsAllRows() const noexcept { return isConverted_ || needsMemory(); }
  // Whether only keyOf can compare the keys, because the table's database does not convert values as SQLite does.
  bool needsMemory() const noexcept {
    return !takesSqliteClauses_ && (isConverted_ || (isDateType(type_) && !isDateType(other_)));
  }
  // Whether strings that differ only in their case are the same key.
  bool ignoresCase() const noexcept { return ignoresCase_; }
  // The columns that a search needs to find rows by this key: the ObjectID and this field.
  std::u16string idAndKeyColumns() const;
  // These find this field in a row of its table, which may have been read before the table gained or lost other fields.
  int32_t indexIn(IRowBuffer& row) const;
  Variant valueIn(IRowBuffer& row) const;

  // Converts a value, of this field or of the other end's key, to a key of this field. Returns nullopt for null, and
  // for a value that the field cannot hold, such as the string "abc" for a number field.
  std::optional<RelationKey> keyOf(const VARIANT& value) const;
  // Like keyOf, but returns nullopt instead of throwing for a value that can never be a key, such as a blob.
  std::optional<RelationKey> usableKeyOf(const VARIANT& value) const;
  // Like keyOf, for the value at `index` in a row.
  std::optional<RelationKey> keyOf(IRowBuffer& row, int32_t index) const;

  // Whether `a = b` compares the columns of both fields in SQL as their keys compare, whichever of them comes first.
  bool comparesInSql(const KeyField& other) const noexcept;
  // Returns the where clause that selects the rows with one of these keys. There must be at least one. Throws
  // error::NotSupported if needsMemory.
  std::u16string condition(std::span<const RelationKey> keys) const;

 private:
  template <class Number>
  std::optional<RelationKey> keyOfNumber(Number number) const;
  std::optional<RelationKey> keyOfString(std::u16string_view text) const;
  std::optional<RelationKey> keyOfDate(double date) const;
  bool relatesStringTo(vornFieldType type) const noexcept {
    return (type_ == type && other_ == vornFieldTypeString) || (type_ == vornFieldTypeString && other_ == type);
  }
  // Whether the column holds dates of which some have no time.
  bool mayLackTime() const noexcept { return type_ == vornFieldTypeString && other_ == vornFieldTypeDate; }

  Ref<ITable> table_;
  Ref<IFields> fields_;
  int32_t index_;
  std::u16string name_;
  vornFieldType type_, other_;
  bool comparesNumbers_, ignoresCase_;
  bool takesSqliteClauses_;
  bool isConverted_ = false;  // strings that are compared as numbers or GUIDs
};

// False for null, and for values that KeyField::keyOf refuses, such as blobs and shapes.
bool canBeKey(const VARIANT& value) noexcept;

// Formats a number, a timestamp, or a date for a field of the given type, as exact SQL text without quotes. Returns
// nullopt for a value of any other type, and for NaN.
std::optional<std::u16string> exactSqlText(const VARIANT& value, vornFieldType type);

}  // namespace vorn

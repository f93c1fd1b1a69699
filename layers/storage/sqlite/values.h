// Converts between SQLite values and the VARIANT slots of a row.
#pragma once

#include <optional>
#include <string>

#include <vorn/ref.h>
#include <vorn/spatial_reference.h>

#include "storage/schema/schema.h"

struct sqlite3_stmt;
struct sqlite3_value;

namespace vorn::storage {

// Reads one field's value from many rows. It reuses the string or object in the slot where it can.
//
// SQLite does not enforce column types, and other programs store dates in other forms. Such a value is read if it is
// clear what it stands for: an empty string in a column for numbers or dates is null. SQL such as Pop * 1.02 leaves
// fractions in Integer and SmallInteger fields, which are rounded as by put_Value. Any other value fails with
// ValueTypeMismatch, because a copy of the row would store what was read.
class ValueReader {
 public:
  explicit ValueReader(vornFieldType type, Ref<ISpatialReference> reference = {},
                       std::optional<int16_t> timeOffset = {}) noexcept
      : type_(type), timeOffset_(timeOffset), reference_(std::move(reference)) {}
  void read(sqlite3_stmt* statement, int column, VARIANT& slot) const;
  // Reads a shape, blob or raster that is not null.
  void readObject(sqlite3_value* value, VARIANT& slot) const;

 private:
  // Both return false for a value that does not fit the type of the field.
  bool read(sqlite3_value* value, VARIANT& slot) const;
  bool readOtherType(sqlite3_value* value, VARIANT& slot) const;

  vornFieldType type_;
  std::optional<int16_t> timeOffset_;  // minutes from UTC; replaces the offset of the timestamps that are read
  Ref<ISpatialReference> reference_;   // assigned to the shapes that are read
};

// Returns the checksum of a stored shape, which is never 0; see RowValueSlot.
uint32_t checksumOf(const void* bytes, size_t size) noexcept;

// Stores an ObjectID as VT_I4 if it fits, otherwise as VT_I8.
void putObjectId(int64_t id, VARIANT& slot);

// Whether the value is stored as a number.
inline bool isNumber(const VARIANT& value) noexcept {
  return value.vt == VT_I2 || value.vt == VT_I4 || value.vt == VT_I8 || value.vt == VT_R4 || value.vt == VT_R8;
}

// Binds a field's value. Strings and bytes are not copied by SQLite: `value` and the buffer `memory` must stay
// valid until the statement has run.
void bindValue(Statement& statement, int index, vornFieldType type, const VARIANT& value, std::string& memory);
// Binds a GUID in upper case, the form in which all GUIDs are stored.
void bindGuid(Statement& statement, int index, std::u16string_view id, std::string& memory);

}  // namespace vorn::storage

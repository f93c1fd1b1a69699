// Values on their way between the columns of a statement and the slots of a row.
#pragma once

#include <string>

#include <vorn/ref.h>
#include <vorn/spatial_reference.h>

#include "storage/schema/schema.h"

struct sqlite3_stmt;
struct sqlite3_value;

namespace vorn::storage {

// Reads one field's values. Made once for many rows; what a slot holds is used again where it can be.
class ValueReader {
 public:
  explicit ValueReader(vornFieldType type, Ref<ISpatialReference> reference = {}) noexcept
      : type_(type), reference_(std::move(reference)) {}
  void read(sqlite3_stmt* statement, int column, VARIANT& slot) const;

 private:
  void readObject(sqlite3_value* value, VARIANT& slot) const;

  vornFieldType type_;
  Ref<ISpatialReference> reference_;  // of shapes
};

// Whether the database holds the value as a number.
inline bool isNumber(const VARIANT& value) noexcept {
  return value.vt == VT_I2 || value.vt == VT_I4 || value.vt == VT_I8 || value.vt == VT_R4 || value.vt == VT_R8;
}

// Binds a field's value. Texts and bytes are kept in `memory`, which must live until the statement ran.
void bindValue(Statement& statement, int index, vornFieldType type, const VARIANT& value, std::string& memory);
// In capitals, as all of them are stored.
void bindGuid(Statement& statement, int index, std::u16string_view id, std::string& memory);

}  // namespace vorn::storage

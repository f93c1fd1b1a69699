// The representation of field values in SQLite, shared by stored rows and rows that are evaluated in memory.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/schema.h>

struct sqlite3_stmt;

namespace vorn {

// Returns the column type for a field type. It determines how SQLite compares the values.
const char* sqlColumnType(vornFieldType type) noexcept;

// Formats a date so that string order is date order: 2024-02-29 13:05:00, or the part of that which the field type
// holds. Fractional seconds appear only if they are not zero. Throws Failure for a date that is out of range.
std::string sqlDate(double date, vornFieldType type = vornFieldTypeDate);
// Parses a stored date. Returns nullopt if the string is not a date.
std::optional<double> dateOfSql(std::string_view text);

// Whether SQLite has succeeded, by its result code. Throws std::bad_alloc if it has run out of memory, so that this is
// never mistaken for an invalid statement.
bool sqlSucceeded(int result);

// Binds a field value to a statement parameter. Throws for objects, which have no common representation.
void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type);

}  // namespace vorn

// The representation of field values in SQLite, shared by stored rows and rows that are evaluated in memory.
#pragma once

#include <string>

#include <vorn/schema.h>

struct sqlite3_stmt;

namespace vorn {

// Returns the column type for a field type. It determines how SQLite compares the values.
const char* sqlColumnType(vornFieldType type) noexcept;

// Returns the text of a date, or the part of it that the field type holds. Throws Failure for a date that is out of
// range. dateOfText reads it.
std::string sqlDate(double date, vornFieldType type = vornFieldTypeDate);

// Whether SQLite has succeeded, by its result code. Throws std::bad_alloc if it has run out of memory, so that this is
// never mistaken for an invalid statement.
bool sqlSucceeded(int result);

// Binds a field value to a statement parameter. Throws for objects, which have no common representation.
void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type);

}  // namespace vorn

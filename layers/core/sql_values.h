// The form in which the database holds field values. Stored rows and rows judged in memory share it.
#pragma once

#include <string>

#include "interfaces/schema.h"

struct sqlite3_stmt;

namespace vorn {

// The declaration of a field's column, which decides how the database compares its values.
const char* sqlColumnType(vornFieldType type) noexcept;

// Dates are text of fixed width, so that they sort as dates do: 2024-02-29 13:05:00, or the part
// of it that the field holds. Raises Failure for what is no date.
std::string sqlDate(double date, vornFieldType type = vornFieldTypeDate);

// Gives a statement's parameter a field's value. Objects have no common form and are refused.
void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type);

}  // namespace vorn

// The form in which the database holds field values. Stored rows and rows judged in memory share it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include <vorn/schema.h>

struct sqlite3_stmt;

namespace vorn {

// The declaration of a field's column, which decides how the database compares its values.
const char* sqlColumnType(vornFieldType type) noexcept;

// Dates are texts that sort as dates do: 2024-02-29 13:05:00, or the part of it that the field holds.
// Parts of a second follow only where there are any. Raises Failure for what is no date.
std::string sqlDate(double date, vornFieldType type = vornFieldTypeDate);
// None when the text is no date.
std::optional<double> dateOfSql(std::string_view text);

// Gives a statement's parameter a field's value. Objects have no common form and are refused.
void bindSqlValue(sqlite3_stmt* statement, int parameter, const VARIANT& value, vornFieldType type);

}  // namespace vorn

// Translates the statements that clients pass to ExecuteSQL into SQLite's dialect.
#pragma once

#include <string>
#include <string_view>

namespace vorn::storage {

// Returns the statement in UTF-8, without comments and trailing semicolons. Removes the table qualifiers
// from the targets of UPDATE ... SET, where SQLite rejects them, and replaces collations as sqlCollation does, except
// for NOCASE in a definition. Throws NotSupported for VACUUM and InvalidSql for chained collations.
std::string translateClientSql(std::u16string_view sql);

// Whether the statement deletes rows that conflict with those that it writes: REPLACE INTO, or OR REPLACE.
bool replacesRows(std::u16string_view sql);

}  // namespace vorn::storage

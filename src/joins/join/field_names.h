// Names of joined tables and their fields, such as Trees.Height. Functions throw Failure.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/tables.h>

namespace vorn::joins {

// Returns the table's name without its database and owner.
std::u16string bareNameOf(ITable& table);

// Returns the name as the table's workspace writes it in a query over several tables. A name that is qualified already
// is returned unchanged, and so is every name if the workspace has no SQL syntax.
std::u16string QualifyFieldName(IUnknown* table, std::u16string_view name);

// Finds a field of the table by a name as clauses and lists write it: it may be quoted, and qualified with the name of
// the table. Returns -1 if there is no such field.
int32_t FindFieldUnquoted(ITable& table, std::u16string_view name);

// Returns the indexes that `find` returns for the names in a list of fields, each once and without -1. Returns nullopt
// if the list means all fields: it is empty, or contains "*" or "Table.*".
std::optional<std::vector<int32_t>> findListedFields(std::u16string_view list,
                                                     const std::function<int32_t(std::u16string_view name)>& find);
// Returns the sub-fields of a filter that fetches the fields with these indexes.
std::u16string listFields(IFields& fields, std::span<const int32_t> indexes);

// Rewrites a where clause for the table to one for a join. Names that are not fields of the table stay.
std::u16string qualifyColumns(ITable& table, std::u16string_view whereClause);

}  // namespace vorn::joins

// Tables and views that were made with SQL. The system tables do not describe them, so their fields follow from the
// declarations of their columns, or from their first values. See vorn/undescribed_tables.h.
#pragma once

#include <optional>
#include <string_view>

#include "storage/schema/schema.h"

namespace vorn::storage {

// Describes such a table or view, given its name. Throws like a search if the query of a view is invalid.
void describeSqlTable(Connection& connection, TableSchema& table, UntypedColumns untyped);
// Returns a number that changes with the columns of a view, which may change with the view's tables.
int64_t versionOfView(Connection& connection, const TableSchema& view);

// Returns the type of a field whose column was declared like this with SQL, or nothing if it depends on the values.
std::optional<vornFieldType> typeOfDeclared(std::string_view declared);
// Whether the SQL, or a view that it reads, has a UNION, INTERSECT or EXCEPT. A column of its result can then show
// several stored ones, of which SQLite names only one.
bool readsCompound(Connection& connection, std::u16string_view sql);

// Returns the shape in a column that holds a blob, or null if it is something else.
Ref<IGeometry> shapeIn(sqlite3_stmt* row, int column);
// Throws E_INVALIDARG for a type that no feature class can have.
void requireShapeType(vornGeometryType type);
// Gives a table that the system tables do not describe a geometry definition, which says the same as an earlier one
// about Z and M values. The reference may be null.
void assumeShapes(TableSchema& table, vornGeometryType type, const Ref<ISpatialReference>& reference);
// The same for shapes of which nothing is known. They have Z or M values if one of the first has them. Their column
// must be the only one of the statement.
void describeShapes(TableSchema& table, Statement shapes);

}  // namespace vorn::storage

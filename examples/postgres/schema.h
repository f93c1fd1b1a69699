// The fields of a table, and the columns that hold their values.
//
//   objectid   the ObjectID: a unique key that the server numbers (bigserial, or GENERATED ... AS IDENTITY)
//   shape      optional, of type bytea: the shapes. The column has a comment with their type, the values that they have
//              beside X and Y, and their coordinate system, such as 'point EPSG:25832' or 'polygon z m EPSG:25832'.
//   shape_box  only with `shape`, of type box and with a GiST index: the bounds of the shapes. It is no field.
//
// Columns of any other name are fields. Those of type numeric become doubles, which keep 15 digits, and those of a type
// that the library lacks become strings.
#pragma once

#include <vorn/schema.h>

#include "connection.h"

namespace postgres {

struct TableName {
  std::string schema, name;  // as they are in the database
  std::string quoted() const { return quoteName(schema) + "." + quoteName(name); }
};
// Finds a table, a partitioned table or a view in the schemas of the search path. Like clients, it ignores the case of
// the name, but prefers one with exactly this name.
std::optional<TableName> findTable(Connection& connection, const std::string& name);

// Creates a table with these fields. All names become lower-case. Throws error::TableExists if findTable finds one, and
// also throws if a field has a type that the database lacks.
TableName createTable(Connection& connection, const std::string& name, IFields& fields, bool needsShapes = false);

// Describes the columns of a table, one in each row: the name, the type, whether it cannot be null, the comment,
// whether it is a boolean or an enum, the length of its strings, which is 0 if it is not limited, and whether only the
// server writes it.
Rows columnsOf(Connection& connection, const TableName& table);
Ref<IField> fieldOf(const Rows& columns, int column);

}  // namespace postgres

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

// The server ignores the case of names without quotes, and so do clients. Returns the name as it is in the database, or
// throws error::TableNotFound.
std::string findTable(Connection& connection, std::string_view name);

// Creates a table with these fields, whose names become lower-case. Throws if a field has a type that the database
// lacks.
void createTable(Connection& connection, const std::string& name, IFields& fields, bool needsShapes = false);

// Describes the columns of a table, one in each row: the name, the type, whether it cannot be null, the comment,
// whether it is a boolean or an enum, and the length of its strings, which is 0 if it is not limited.
Rows columnsOf(Connection& connection, const std::string& table);
Ref<IField> fieldOf(const Rows& columns, int column);

}  // namespace postgres

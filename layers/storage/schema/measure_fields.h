// The length and area fields of a feature class, such as Shape_Length. They are recognized by name and type.
//
// RowWriter writes them together with the shape. Triggers fill them when SQL writes a shape without them.
#pragma once

#include <vorn/geometry.h>

#include "storage/schema/schema.h"

namespace vorn::storage {

struct ShapeMeasures {
  double length = 0;
  double area = 0;
};
// A null shape measures 0.
ShapeMeasures measuresOf(IUnknown* shape);

// Sets the table's `length` and `area`. Its `shape` must be set already.
void locateMeasureFields(TableSchema& table);
// Fills a new field in the existing rows and creates its triggers. Does nothing for other kinds of fields.
void startMeasuring(Connection& connection, const TableSchema& table, int field);
// Drops the field's triggers, if it has any.
void stopMeasuring(Connection& connection, const TableSchema& table, int field);

void registerMeasureFunctions(sqlite3* database);

}  // namespace vorn::storage

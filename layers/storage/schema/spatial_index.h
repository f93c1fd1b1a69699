// The spatial index of a feature class: an R-tree with one bounding box for each non-empty shape.
//
// Its columns are vorn$id (the rowid), vorn$x0, vorn$x1, vorn$y0 and vorn$y1. The boxes are rounded outwards to
// 32-bit floats, so they can select candidates but do not give an exact extent. Both sides of a box can be infinite, if
// the shape lies beyond the range of a float.
#pragma once

#include <sqlite3.h>

#include <string>

#include <vorn/geometry.h>

#include "storage/schema/schema.h"

namespace vorn::storage {

std::string spatialIndexName(int32_t classId);
void createSpatialIndex(Connection& connection, const TableSchema& table);

// Returns a box for searching the index: it meets the box of every shape that meets `bounds`.
WKSEnvelope widenedForIndex(const WKSEnvelope& bounds) noexcept;

// Returns the exact bounds of all shapes, or an empty envelope if there are none. With a spatial index it reads
// only the outermost shapes. `condition` is SQL that selects rows; an empty one selects all.
WKSEnvelope extentOf(Connection& connection, const TableSchema& table, std::string_view condition = {});

// Returns SQL expressions for the sides of a box that contains all boxes of the index: XMin, YMin, XMax and YMax. They
// are null if the index is empty.
std::string outerBoxSql(int32_t classId);

// Registers two SQL functions. vorn_bound(shape, n), which the triggers call, returns XMin, YMin, XMax or YMax for
// n from 0 to 3, or null for an empty shape. `MATCH vorn_outermost(n)` makes the R-tree return its boxes sorted by
// that bound, outermost first. `waiting` may take the bounds that the triggers ask for.
void registerSpatialFunctions(sqlite3* database, WaitingBoxes& waiting);

}  // namespace vorn::storage

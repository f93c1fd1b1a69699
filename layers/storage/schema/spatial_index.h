// The index over the shapes of a feature class: one box for each shape that isn't empty.
//
// Its columns are vorn$id, the row's number, and vorn$x0, vorn$x1, vorn$y0, vorn$y1. The boxes are
// rounded outwards to 32 bits: good for finding, never for an extent.
#pragma once

#include <sqlite3.h>

#include <string>

#include <vorn/geometry.h>

#include "storage/schema/schema.h"

namespace vorn::storage {

std::string spatialIndexName(int32_t classId);
void createSpatialIndex(Connection& connection, const TableSchema& table);

// The exact bounds of all shapes, empty without any. Takes no longer when there are more of them.
WKSEnvelope extentOf(Connection& connection, const TableSchema& table);

// Gives a database the function vorn_bound(shape, n), which the index's triggers call: XMin, YMin,
// XMax, YMax for n from 0 to 3, null for an empty shape. And vorn_outermost(n), which has the index
// give its boxes in the order of that bound, the outermost first.
void registerSpatialFunctions(sqlite3* database);

}  // namespace vorn::storage

// The shapes that the spatial benchmarks share, as geometries of this library and of GEOS.
#pragma once

#include <geos_c.h>

#include <array>
#include <cmath>
#include <cstring>
#include <span>
#include <vector>

#include <vorn/geometry.h>

#include "workspace_file.h"

namespace vorn::bench {

// The offsets of the coordinates in a stored point and in a stored polygon with one ring.
inline constexpr size_t kPointOffset = 8, kRingOffset = 44;

// The ring is not closed.
inline std::vector<WKSPoint> star(double x, double y, double radius, int corners) {
  std::vector<WKSPoint> points(corners);
  for (int i = 0; i < corners; ++i) {
    const double angle = 2 * M_PI * i / corners, reach = i % 2 ? radius : radius * 0.7;
    points[i] = {x + reach * std::cos(angle), y + reach * std::sin(angle)};
  }
  return points;
}

// Covers an eighth of the 1000 by 1000 square over which the parcels are spread.
inline std::vector<WKSPoint> searchArea() { return star(500, 500, 230, 60); }

// Returns a point for one vertex, and otherwise a polygon.
inline Ref<IGeometry> geometryOf(const std::vector<WKSPoint>& points) {
  const auto shape = create<IGeometry>(points.size() == 1 ? CLSID_Point : CLSID_Polygon);
  must(points.size() == 1
           ? query<IPoint>(shape)->PutCoords(points[0].X, points[0].Y)
           : query<IPointCollection>(shape)->AddWKSPoints(static_cast<int32_t>(points.size()), points.data()));
  return shape;
}

// Like geometryOf, but a ring must be closed. The caller destroys the result.
inline GEOSGeometry* geosGeometryOf(GEOSContextHandle_t geos, std::span<const WKSPoint> points) {
  if (points.size() == 1) return GEOSGeom_createPointFromXY_r(geos, points[0].X, points[0].Y);
  GEOSCoordSequence* ring =
      GEOSCoordSeq_copyFromBuffer_r(geos, &points[0].X, static_cast<unsigned>(points.size()), 0, 0);
  return GEOSGeom_createPolygon_r(geos, GEOSGeom_createLinearRing_r(geos, ring), nullptr, 0);
}

inline Ref<IFieldEdit> newShapeField(vornGeometryType type) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  must(definition->put_GeometryType(type));
  auto field = newField(u"Shape", vornFieldTypeGeometry);
  must(field->putref_GeometryDef(definition.get()));
  return field;
}

// The fields are OBJECTID and Shape.
inline Ref<ITable> newShapeTable(const char16_t* name, vornGeometryType type,
                                 const std::vector<std::vector<WKSPoint>>& shapes) {
  auto table = newTable(name, {newField(u"OBJECTID", vornFieldTypeOID), newShapeField(type)});
  insertRows(*table, shapes.size(), [&](int32_t i) { return std::array{Variant(geometryOf(shapes[i]))}; });
  return table;
}

// The triggers that keep an R-tree current call vorn_bound for each side of a shape's bounds. The shapes must not be
// points.
inline sqlite3* withBoundFunction(sqlite3* database) {
  const auto bound = [](sqlite3_context* context, int, sqlite3_value** values) {
    double sides[4];
    std::memcpy(sides, static_cast<const char*>(sqlite3_value_blob(values[0])) + kPointOffset, sizeof sides);
    sqlite3_result_double(context, sides[sqlite3_value_int(values[1])]);
  };
  mustBe(sqlite3_create_function(database, "vorn_bound", 2, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr, bound, nullptr,
                                 nullptr));
  return database;
}

// Selects the rows whose bounds meet the parameters XMin, YMin, XMax and YMax. IN reads the table in the order of its
// pages, which is faster than a join in the order of the R-tree.
inline Statement preparedWindowSearch(const Database& database, const std::string& fields, const std::string& table) {
  // The trigger that fills the table's R-tree is named after that R-tree.
  const Statement trigger = prepared(database,
                                     "SELECT substr(name, 1, length(name) - 3) FROM sqlite_schema WHERE type = "
                                     "'trigger' AND tbl_name = ? AND name LIKE '%shapes%in'");
  mustBe(sqlite3_bind_text(trigger.get(), 1, table.c_str(), -1, SQLITE_STATIC));
  mustBe(sqlite3_step(trigger.get()), SQLITE_ROW);
  const std::string sql = "SELECT " + fields + " FROM " + table + " WHERE OBJECTID IN (SELECT vorn$id FROM " +
                          text(trigger.get(), 0) +
                          " WHERE vorn$x1 >= ? AND vorn$y1 >= ? AND vorn$x0 <= ? AND vorn$y0 <= ?)";
  return prepared(database, sql.c_str());
}

// Binds the bounds of the filter to a statement from preparedWindowSearch.
inline void bindWindow(sqlite3_stmt* search, GEOSContextHandle_t geos, const GEOSGeometry* filter) {
  double bounds[4];
  GEOSGeom_getExtent_r(geos, filter, &bounds[0], &bounds[1], &bounds[2], &bounds[3]);
  for (int i = 0; i < 4; ++i) mustBe(sqlite3_bind_double(search, i + 1, bounds[i]));
}

}  // namespace vorn::bench

// Compares searches between points and large polygons with the R-tree and prepared GEOS geometries, used by hand on
// the same file. The hand-written side neither validates nor repairs a polygon. Neither side keeps a row's shape
// from one search to the next.
#include <fmt/format.h>
#include <geos_c.h>
#include <sqlite3.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <random>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

#include "pairs.h"
#include "platform/answer.h"

namespace vorn {
namespace {

using Ring = std::vector<WKSPoint>;

constexpr int kCountries = 16, kCorners = 20'000, kCities = 100'000;
constexpr size_t kPointOffset = 8, kRingOffset = 44;  // of the coordinates in a stored point and single-ring polygon

// The countries lie in a 4 by 4 grid of cells of size 100. Every fourth one has a small twist in its border.
Ring country(int number) {
  Ring ring(kCorners);
  for (int i = 0; i < kCorners; ++i) {
    const double angle = 2 * M_PI * i / kCorners;
    const double reach = 45 + 8 * std::sin(7 * angle + number) + std::sin(300 * angle);
    ring[i] = {number % 4 * 100 + 50 + reach * std::cos(angle), number / 4 * 100 + 50 + reach * std::sin(angle)};
  }
  if (number % 4 == 0) std::swap(ring[100], ring[110]);
  ring.push_back(ring[0]);
  return ring;
}
// Some of the cities lie on the borders of countries.
std::vector<WKSPoint> cities() {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 400);
  std::vector<WKSPoint> points(kCities);
  for (WKSPoint& point : points) point = {place(random), place(random)};
  for (int number = 0; number < kCountries; ++number) points.push_back(country(number)[5000]);
  return points;
}

Ref<IGeometry> geometryOf(const Ring& points) {
  const auto shape = create<IGeometry>(points.size() == 1 ? CLSID_Point : CLSID_Polygon);
  check(points.size() == 1
            ? query<IPoint>(shape)->PutCoords(points[0].X, points[0].Y)
            : query<IPointCollection>(shape)->AddWKSPoints(static_cast<int32_t>(points.size()), points.data()));
  return shape;
}

class Atlas {
 public:
  Atlas() {
    create_directories(path.parent_path());
    const auto factory = create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory);
    check(factory->Create(BString(path.parent_path().u16string()), BString(path.filename().u16string()), nullptr, 0,
                          nullptr));
    check(factory->OpenFromFile(BString(path.u16string()), 0, workspace_.out()));
    std::vector<Ring> borders, places;
    for (int number = 0; number < kCountries; ++number) borders.push_back(country(number));
    for (const WKSPoint city : cities()) places.push_back({city});
    polygons = newTable(u"Countries", vornGeometryPolygon, borders);
    points = newTable(u"Cities", vornGeometryPoint, places);
  }
  ~Atlas() { remove_all(path.parent_path()); }

  const std::filesystem::path path = std::filesystem::temp_directory_path() / fmt::format("atlas{}", getpid()) / "a.db";
  Ref<ITable> polygons, points;

 private:
  Ref<ITable> newTable(const char16_t* name, vornGeometryType type, const std::vector<Ring>& shapes) {
    const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
    check(definition->put_GeometryType(type));
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const bool isShape : {false, true}) {
      const auto field = create<IFieldEdit>(CLSID_Field);
      check(field->put_Name(BString(isShape ? u"Shape" : u"OBJECTID")));
      check(field->put_Type(isShape ? vornFieldTypeGeometry : vornFieldTypeOID));
      if (isShape) check(field->putref_GeometryDef(definition.get()));
      check(fields->AddField(field.get()));
    }
    Ref<ITable> table;
    check(query<IWorkspaceOpen>(workspace_)
              ->CreateTable(BString(name), fields.get(), nullptr, nullptr, nullptr, table.out()));
    Ref<ICursor> cursor;
    check(table->Insert(VARIANT_TRUE, cursor.out()));
    const Ref<IRowBuffer> buffer = ask(*table, &ITable::CreateRowBuffer);
    for (const Ring& shape : shapes) {
      const Variant value(geometryOf(shape));
      check(buffer->put_Value(1, &value));
      check(cursor->InsertRow(buffer.get(), nullptr));
    }
    check(cursor->Flush());
    return table;
  }

  Ref<IWorkspace> workspace_;
};
const Atlas& atlas() {
  static const Atlas made;
  return made;
}

// A hundred points search the countries that contain them. Four countries, one of them invalid, search the cities.
std::vector<Ring> filtersFor(vornSpatialRelEnum relation) {
  if (relation != vornSpatialRelContains) return {country(4), country(5), country(6), country(7)};
  std::vector<Ring> points;
  for (const WKSPoint city : cities())
    if (points.size() < 100) points.push_back({city});
  return points;
}

class TableSearch {
 public:
  explicit TableSearch(vornSpatialRelEnum relation)
      : table_(relation == vornSpatialRelContains ? atlas().polygons : atlas().points) {
    check(filter_->put_SpatialRel(relation));
    check(filter_->put_SubFields(BString(u"OBJECTID")));
  }

  int count(const Ring& shape) {
    check(filter_->putref_Geometry(geometryOf(shape).get()));
    Ref<ICursor> cursor;
    check(table_->Search(filter_.get(), VARIANT_TRUE, cursor.out()));
    int found = 0;
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out())); ++found)
      benchmark::DoNotOptimize(ask(*row, &IRow::get_OID));
    return found;
  }

 private:
  const Ref<ITable> table_;
  const Ref<ISpatialFilter> filter_ = create<ISpatialFilter>(CLSID_SpatialFilter);
};

class BareSearch {
 public:
  explicit BareSearch(vornSpatialRelEnum relation) : relation_(relation) {
    const char* table = relation == vornSpatialRelContains ? "Countries" : "Cities";
    require(sqlite3_open_v2(atlas().path.c_str(), &database_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr));
    // The trigger that fills the table's R-tree is named after that R-tree.
    prepare(
        fmt::format("SELECT substr(name, 1, length(name) - 3) FROM sqlite_schema WHERE type = 'trigger' AND "
                    "tbl_name = '{}' AND name LIKE '%shapes%in'",
                    table));
    require(sqlite3_step(statement_), SQLITE_ROW);
    // IN reads the table in the order of its pages, which is faster than a join in the order of the R-tree.
    prepare(
        fmt::format("SELECT OBJECTID, Shape FROM {} WHERE OBJECTID IN (SELECT vorn$id FROM {} WHERE vorn$x1 >= ? AND "
                    "vorn$y1 >= ? AND vorn$x0 <= ? AND vorn$y0 <= ?)",
                    table, reinterpret_cast<const char*>(sqlite3_column_text(statement_, 0))));
  }
  ~BareSearch() {
    sqlite3_finalize(statement_);
    sqlite3_close(database_);
    GEOS_finish_r(geos_);
  }

  int count(const Ring& shape) {
    GEOSGeometry* filter = geometry(&shape[0].X, shape.size());
    const GEOSPreparedGeometry* prepared = GEOSPrepare_r(geos_, filter);
    double bounds[4];
    GEOSGeom_getExtent_r(geos_, filter, &bounds[0], &bounds[1], &bounds[2], &bounds[3]);
    for (int i = 0; i < 4; ++i) require(sqlite3_bind_double(statement_, i + 1, bounds[i]));
    const size_t offset = relation_ == vornSpatialRelContains ? kRingOffset : kPointOffset;
    int found = 0, stepped;
    while ((stepped = sqlite3_step(statement_)) == SQLITE_ROW) {
      const char* blob = static_cast<const char*>(sqlite3_column_blob(statement_, 1));
      points_.resize((sqlite3_column_bytes(statement_, 1) - offset) / sizeof(WKSPoint));
      std::memcpy(points_.data(), blob + offset, points_.size() * sizeof(WKSPoint));
      GEOSGeometry* row = geometry(&points_[0].X, points_.size());
      if (holds(prepared, row)) {
        ++found;
        benchmark::DoNotOptimize(sqlite3_column_int64(statement_, 0));
      }
      GEOSGeom_destroy_r(geos_, row);
    }
    require(stepped, SQLITE_DONE);
    sqlite3_reset(statement_);
    GEOSPreparedGeom_destroy_r(geos_, prepared);
    GEOSGeom_destroy_r(geos_, filter);
    return found;
  }

 private:
  static void require(int result, int expected = SQLITE_OK) {
    if (result != expected) std::abort();
  }
  void prepare(const std::string& sql) {
    sqlite3_finalize(statement_);
    require(sqlite3_prepare_v2(database_, sql.c_str(), -1, &statement_, nullptr));
  }
  GEOSGeometry* geometry(const double* values, size_t count) const {
    if (count == 1) return GEOSGeom_createPointFromXY_r(geos_, values[0], values[1]);
    GEOSCoordSequence* ring = GEOSCoordSeq_copyFromBuffer_r(geos_, values, static_cast<unsigned>(count), 0, 0);
    return GEOSGeom_createPolygon_r(geos_, GEOSGeom_createLinearRing_r(geos_, ring), nullptr, 0);
  }
  // Uses only the predicates that locate a point, none of which computes a full relation. A polygon row is tested
  // only once, so it is scanned instead of indexed.
  bool holds(const GEOSPreparedGeometry* filter, const GEOSGeometry* row) const {
    const auto meets = [&](const GEOSGeometry* other) { return GEOSPreparedIntersects_r(geos_, filter, other) == 1; };
    if (relation_ == vornSpatialRelContains) return meets(row) && !meets(GEOSGetExteriorRing_r(geos_, row));
    const auto isInside = [&] { return GEOSPreparedContainsProperly_r(geos_, filter, row) == 1; };
    return relation_ == vornSpatialRelWithin ? isInside() : meets(row) && !isInside();
  }

  const vornSpatialRelEnum relation_;
  const GEOSContextHandle_t geos_ = GEOS_init_r();
  sqlite3* database_ = nullptr;
  sqlite3_stmt* statement_ = nullptr;
  Ring points_;
};

template <class Search, vornSpatialRelEnum... relations>
void runSearches(benchmark::State& state) {
  Search searches[] = {Search(relations)...};
  const std::vector<Ring> filters[] = {filtersFor(relations)...};
  for (auto _ : state) {
    int found = 0;
    for (size_t i = 0; i < sizeof...(relations); ++i)
      for (const Ring& shape : filters[i]) found += searches[i].count(shape);
    state.counters["found"] = found;
  }
}
template <vornSpatialRelEnum... relations>
Pair searchPair(const char* name) {
  return Pair(name, runSearches<TableSearch, relations...>, runSearches<BareSearch, relations...>);
}

const Pair both = searchPair<vornSpatialRelContains, vornSpatialRelWithin>("point-in-polygon");
const Pair contains = searchPair<vornSpatialRelContains>("point-in-polygon contains");
const Pair within = searchPair<vornSpatialRelWithin>("point-in-polygon within");
const Pair touches = searchPair<vornSpatialRelTouches>("touches");

}  // namespace
}  // namespace vorn

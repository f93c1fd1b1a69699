// Compares searches between points and large polygons with the R-tree and prepared GEOS geometries, used by hand on
// the same file. The hand-written side neither validates nor repairs a polygon. Neither side keeps a row's shape
// from one search to the next.
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/query.h>
#include <vorn/ref.h>
#include <vorn/workspace.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

using Ring = std::vector<WKSPoint>;

constexpr int kCountries = 16, kCorners = 20'000, kCities = 100'000;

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

struct Atlas {
  Atlas() {
    std::vector<Ring> borders, places;
    for (int number = 0; number < kCountries; ++number) borders.push_back(country(number));
    for (const WKSPoint city : cities()) places.push_back({city});
    polygons = newShapeTable(u"Countries", vornGeometryPolygon, borders);
    points = newShapeTable(u"Cities", vornGeometryPoint, places);
  }

  Ref<ITable> polygons, points;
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
    static_cast<void>(atlas());
    search_ =
        preparedWindowSearch(database_, "OBJECTID, Shape", relation == vornSpatialRelContains ? "Countries" : "Cities");
  }
  ~BareSearch() { GEOS_finish_r(geos_); }

  int count(const Ring& shape) {
    GEOSGeometry* filter = geosGeometryOf(geos_, shape);
    const GEOSPreparedGeometry* prepared = GEOSPrepare_r(geos_, filter);
    sqlite3_stmt* const statement = search_.get();
    bindWindow(statement, geos_, filter);
    const size_t offset = relation_ == vornSpatialRelContains ? kRingOffset : kPointOffset;
    int found = 0;
    while (stepped(statement)) {
      const char* blob = static_cast<const char*>(sqlite3_column_blob(statement, 1));
      points_.resize((sqlite3_column_bytes(statement, 1) - offset) / sizeof(WKSPoint));
      std::memcpy(points_.data(), blob + offset, points_.size() * sizeof(WKSPoint));
      GEOSGeometry* row = geosGeometryOf(geos_, points_);
      if (holds(prepared, row)) {
        ++found;
        benchmark::DoNotOptimize(sqlite3_column_int64(statement, 0));
      }
      GEOSGeom_destroy_r(geos_, row);
    }
    sqlite3_reset(statement);
    GEOSPreparedGeom_destroy_r(geos_, prepared);
    GEOSGeom_destroy_r(geos_, filter);
    return found;
  }

 private:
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
  const Database database_{openDatabase(), sqlite3_close};
  Statement search_{nullptr, sqlite3_finalize};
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
}  // namespace vorn::bench

// Compares a search in the spatial cache with an STRtree of GEOS and a prepared filter geometry.
#include <random>

#include <vorn/query.h>
#include <vorn/spatial_cache.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

using Rings = std::vector<std::vector<WKSPoint>>;

// Returns closed stars, spread over a square of 1000 by 1000.
Rings stars(int count, double radius, int corners) {
  // Seeding with the count repeats the same stars on each call, so both sides get equal shapes and
  // windows.
  std::mt19937 random(count);
  // Centres stay one radius away from the edges, so that each star lies wholly inside the square.
  std::uniform_real_distribution<double> place(radius, 1000 - radius);
  Rings rings(count);
  for (auto& ring : rings) {
    // The order in which function arguments are evaluated is unspecified, so x is drawn first in a
    // statement of its own.
    const double x = place(random);
    ring = star(x, place(random), radius, corners);
    ring.push_back(ring[0]);
  }
  return rings;
}
Rings cachedShapes() { return stars(20'000, 3, 12); }
Rings cacheWindows() { return stars(100, 30, 20); }

void searchSpatialCache(benchmark::State& state) {
  // The benchmark library may call this function several times, but the table is to be made only
  // once.
  static const auto features = query<IFeatureClass>(newShapeTable(u"Cached", vornGeometryPolygon, cachedShapes()));
  const auto cache = create<ISpatialCache>(CLSID_SpatialCache);
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  const WKSEnvelope bounds{0, 0, 1000, 1000};
  check(extent->PutWKSCoords(&bounds));
  check(cache->putref_FeatureClass(features.get()));
  check(cache->put_Extent(extent.get()));
  // The cache is filled outside the timing, after its class and extent are set. The extent covers
  // all the stars.
  check(cache->FillCache(nullptr));
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  check(filter->put_SpatialRel(vornSpatialRelIntersects));
  const Rings windows = cacheWindows();
  for (auto _ : state) {
    int found = 0;
    for (const auto& window : windows) {
      check(filter->putref_Geometry(geometryOf(window).get()));
      Ref<ICursor> cursor;
      check(cache->Search(filter.get(), VARIANT_FALSE, cursor.out()));
      for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) ++found;
    }
    state.counters["found"] = found;
  }
}

void searchStrTree(benchmark::State& state) {
  // GEOS takes a plain function pointer and one context pointer, so the callback cannot capture
  // anything and finds what it needs here.
  struct Search {
    const GEOSContextHandle_t geos = GEOS_init_r();
    const GEOSPreparedGeometry* filter = nullptr;
    int found = 0;
  } search;
  const GEOSContextHandle_t geos = search.geos;
  GEOSSTRtree* const tree = GEOSSTRtree_create_r(geos, 10);
  std::vector<GEOSGeometry*> shapes;
  for (const auto& ring : cachedShapes()) shapes.push_back(geosGeometryOf(geos, ring));
  // The shape is passed both as the geometry to index and as the item that the callback gets back.
  // The tree does not own it.
  for (GEOSGeometry* shape : shapes) GEOSSTRtree_insert_r(geos, tree, shape, shape);
  const auto test = [](void* shape, void* context) {
    Search& current = *static_cast<Search*>(context);
    // The tree only compares bounding boxes, so each candidate still needs the exact test. GEOS
    // returns 2 on an error, which must not be added to the count.
    current.found += GEOSPreparedIntersects_r(current.geos, current.filter, static_cast<GEOSGeometry*>(shape)) == 1;
  };
  const auto run = [&](const std::vector<WKSPoint>& window) {
    GEOSGeometry* const filter = geosGeometryOf(geos, window);
    search.filter = GEOSPrepare_r(geos, filter);
    GEOSSTRtree_query_r(geos, tree, filter, test, &search);
    // The prepared geometry refers to filter, so it has to go first.
    GEOSPreparedGeom_destroy_r(geos, search.filter);
    GEOSGeom_destroy_r(geos, filter);
  };
  const Rings windows = cacheWindows();
  run(windows[0]);  // the first query builds the tree
  for (auto _ : state) {
    search.found = 0;
    for (const auto& window : windows) run(window);
    state.counters["found"] = search.found;
  }
  GEOSSTRtree_destroy_r(geos, tree);
  for (GEOSGeometry* shape : shapes) GEOSGeom_destroy_r(geos, shape);
  GEOS_finish_r(geos);
}

const Pair spatialCache("spatial-cache", searchSpatialCache, searchStrTree);

}  // namespace
}  // namespace vorn::bench

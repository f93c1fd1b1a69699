// Compares testing stored shapes against a polygon with a prepared GEOS geometry that is fed from the same blobs
// by hand-written code.
#include <geos_c.h>

#include <cstring>
#include <random>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/ref.h>

#include "pairs.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

using Blob = std::vector<char>;

// Makes 20,000 shapes as stored bytes. Zero corners stands for points, and any other number for
// stars of radius 5 with that many corners.
std::vector<Blob> makeParcels(int corners) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 1000);
  std::vector<Blob> blobs(20000);
  for (Blob& blob : blobs) {
    const double x = place(random), y = place(random);
    const auto shape = geometryOf(corners ? star(x, y, 5, corners) : std::vector{WKSPoint{x, y}});
    const auto bytes = query<IGeometryBytes>(shape);
    int32_t size = 0;
    // The size is asked for first, because ExportBytes writes into a buffer that must already be
    // large enough.
    static_cast<void>(bytes->get_ByteCount(&size));
    blob.resize(size);
    static_cast<void>(bytes->ExportBytes(size, blob.data()));
  }
  return blobs;
}

// Both sides use the same blobs, because memory placement affects the timing.
template <int corners>
const std::vector<Blob>& parcels() {
  // Each number of corners has its own static list, made on the first call.
  static const std::vector<Blob> blobs = makeParcels(corners);
  return blobs;
}

template <int corners>
void ours(benchmark::State& state) {
  const auto& blobs = parcels<corners>();
  const auto test = create<ISpatialTest>(CLSID_SpatialTest);
  static_cast<void>(test->Init(geometryOf(searchArea()).get(), vornSpatialRelIntersects, nullptr));
  for (auto _ : state) {
    int found = 0;
    VARIANT_BOOL passes = VARIANT_FALSE;
    for (const Blob& blob : blobs) {
      static_cast<void>(test->PassesBytes(blob.data(), static_cast<uint32_t>(blob.size()), &passes));
      found += passes != VARIANT_FALSE;
    }
    state.counters["found"] = found;
  }
}

template <int corners>
void bare(benchmark::State& state) {
  const auto& blobs = parcels<corners>();
  const GEOSContextHandle_t geos = GEOS_init_r();
  auto border = searchArea();
  // searchArea leaves its ring open, but geosGeometryOf needs a closed one.
  border.push_back(border[0]);
  GEOSGeometry* area = geosGeometryOf(geos, border);
  const GEOSPreparedGeometry* prepared = GEOSPrepare_r(geos, area);
  double xMin, yMin, xMax, yMax;
  GEOSGeom_getExtent_r(geos, area, &xMin, &yMin, &xMax, &yMax);
  for (auto _ : state) {
    int found = 0;
    std::vector<WKSPoint> points(corners + 1);
    for (const Blob& blob : blobs) {
      double bounds[4];
      // From byte 8 on, a polygon holds its four bounds and a point its two coordinates.
      std::memcpy(bounds, blob.data() + 8, corners ? 32 : 16);
      // A point becomes a box without extent, so (3, 4) gives 3, 4, 3, 4 and the test below works
      // for both kinds.
      if (!corners) std::memcpy(bounds + 2, bounds, 16);
      // Skips a shape whose box misses the area's box, before any GEOS object is made for it.
      // Boxes that only touch go on to the exact test.
      if (bounds[0] > xMax || bounds[2] < xMin || bounds[1] > yMax || bounds[3] < yMin) continue;
      GEOSGeometry* shape = nullptr;
      if (corners) {
        // The stored ring includes its closing point, so 6 corners give 7 points, or 112 bytes.
        std::memcpy(points.data(), blob.data() + kRingOffset, points.size() * sizeof(WKSPoint));
        shape = geosGeometryOf(geos, points);
      } else {
        shape = GEOSGeom_createPointFromXY_r(geos, bounds[0], bounds[1]);
      }
      found += GEOSPreparedIntersects_r(geos, prepared, shape) == 1;
      GEOSGeom_destroy_r(geos, shape);
    }
    state.counters["found"] = found;
  }
  // The prepared geometry goes before the area it refers to, and the context goes last.
  GEOSPreparedGeom_destroy_r(geos, prepared);
  GEOSGeom_destroy_r(geos, area);
  GEOS_finish_r(geos);
}

const Pair points("search points by polygon", ours<0>, bare<0>);
const Pair small("search polygons by polygon", ours<6>, bare<6>);
const Pair large("search large polygons by polygon", ours<200>, bare<200>);

}  // namespace
}  // namespace vorn::bench

// Conversion between shapes and GEOS geometries, and spatial relations.
#pragma once

#include <geos_c.h>

#include <memory>
#include <string>
#include <type_traits>
#include <unordered_map>

#include "geometry/formats/blob.h"
#include "platform/failure.h"

namespace vorn::geometry {

// Returns the calling thread's GEOS context. The first call of a thread throws std::bad_alloc without memory.
GEOSContextHandle_t geos();
// Returns how many GEOS functions have failed in the calling thread.
uint32_t geosFailures() noexcept;

// Leaks the geometry if this is the first use of GEOS by the thread, and there is no memory for it.
struct GeosDeleter {
  void operator()(GEOSGeometry* geometry) const noexcept {
    static_cast<void>(guard([&] { GEOSGeom_destroy_r(geos(), geometry); }));
  }
  void operator()(const GEOSPreparedGeometry* geometry) const noexcept {
    static_cast<void>(guard([&] { GEOSPreparedGeom_destroy_r(geos(), geometry); }));
  }
};
using GeosGeometry = std::unique_ptr<GEOSGeometry, GeosDeleter>;
using GeosPrepared = std::unique_ptr<const GEOSPreparedGeometry, GeosDeleter>;

// Throws the failure of the last GEOS function: std::bad_alloc if memory ran out, and otherwise E_FAIL.
[[noreturn]] void throwGeosFailure();
// Calls a GEOS function that has no result to check. Throws if it fails.
template <class... Parameters>
void run(void (*function)(GEOSContextHandle_t, Parameters...), std::type_identity_t<Parameters>... arguments) {
  const uint32_t before = geosFailures();
  function(geos(), arguments...);
  if (geosFailures() != before) throwGeosFailure();
}
// Takes ownership of the result of a GEOS function. Throws E_FAIL if it is null.
GeosGeometry own(GEOSGeometry* geometry);
// A GEOS predicate returns 0, 1 or kGeosFailed. `checked` throws E_FAIL for the last.
inline constexpr char kGeosFailed = 2;
inline bool checked(char result) {
  if (result == kGeosFailed) throwGeosFailure();
  return result;
}
// The geometry must outlive the result.
GeosPrepared prepare(const GEOSGeometry* geometry);
inline int dimensionOf(const GEOSGeometry* geometry) noexcept { return GEOSGeom_getDimensions_r(geos(), geometry); }

// The conversions drop Z and M, which GEOS would otherwise interpolate into its results.
GeosGeometry toGeos(const Shape& shape);
GeosGeometry toGeos(const PlanarShape& shape);
GeosGeometry rectangleToGeos(const WKSEnvelope& bounds);
GeosGeometry ringsToGeos(const PlanarShape& shape);  // its rings or paths, as lines

// Finds the Z and M of a shape's vertices by their X and Y. The shape must outlive this object.
class VertexMeasures {
 public:
  explicit VertexMeasures(const Shape& shape);
  const Shape& shape() const noexcept { return shape_; }
  // Returns NaN for a place without a vertex.
  Measures at(WKSPoint place) const;

 private:
  const Shape& shape_;
  std::unordered_map<WKSPoint, size_t, PointHash> vertices_;  // empty if the shape has neither Z nor M
};
// Collects the polygons of a GEOS result. Vertices that occur in `source` get their Z and M back; new ones get
// NaN.
Shape polygonsOf(const GEOSGeometry* geometry, const VertexMeasures& source);
inline Shape polygonsOf(const GEOSGeometry* geometry, const Shape& source) {
  return polygonsOf(geometry, VertexMeasures(source));
}
// Returns the areas that lines enclose, as a collection. The lines may meet only at their ends, like those of a union.
GeosGeometry facesBetween(const GeosGeometry& lines);
// Collects the lines of a GEOS result as a polyline.
Shape linesOf(const GEOSGeometry* geometry);

// Returns a valid geometry that covers the same area or line.
GeosGeometry repaired(const GEOSGeometry* geometry);
// Returns the geometry itself if it is valid, and otherwise repairs it. A polygon without any area becomes its lines,
// and a line without any length becomes its points.
GeosGeometry madeValid(GeosGeometry geometry);
GeosGeometry unionOf(std::vector<GeosGeometry> members);
// Copies the members of a geometry that meet the bounds, and one of the others if there are any. Whatever lies within
// the bounds touches, overlaps and crosses the copy as it does the whole geometry.
GeosGeometry membersNear(const GEOSGeometry* geometry, const WKSEnvelope& bounds);
// Returns a valid geometry rounded to a grid, with a vertex wherever it meets the other valid geometry.
GeosGeometry nodedOnGrid(const GEOSGeometry* geometry, const GEOSGeometry* other, double step);

// Returns, for each vertex, whether it must be kept so that the shape stays within the offset and does not cross
// itself.
std::vector<bool> neededVertices(const Shape& shape, double offset);

// GEOS may fail to evaluate a relation on invalid shapes; it is then retried on repaired copies. Throws E_FAIL if
// that fails too.
using Relation = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
bool relates(const Shape& a, Relation relation, const Shape& b);
bool relates(const Shape& a, const char* pattern, const Shape& b);

// Validates a DE-9IM pattern (nine characters from TF*012) and returns it as ASCII. Throws E_INVALIDARG.
std::string readPattern(std::u16string_view text);

}  // namespace vorn::geometry

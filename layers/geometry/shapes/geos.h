// Shapes as geometries of the topology library, and how they lie to each other.
#pragma once

#include <geos_c.h>

#include <memory>
#include <string>

#include "geometry/formats/blob.h"

namespace vorn::geometry {

// The calling thread's.
GEOSContextHandle_t geos() noexcept;

struct GeosDeleter {
  void operator()(GEOSGeometry* geometry) const noexcept { GEOSGeom_destroy_r(geos(), geometry); }
  void operator()(const GEOSPreparedGeometry* geometry) const noexcept { GEOSPreparedGeom_destroy_r(geos(), geometry); }
};
using GeosGeometry = std::unique_ptr<GEOSGeometry, GeosDeleter>;
using GeosPrepared = std::unique_ptr<const GEOSPreparedGeometry, GeosDeleter>;

// Without Z and M, which the library would mix into its results.
GeosGeometry toGeos(const Shape& shape);
GeosGeometry toGeos(const PlanarShape& shape);
GeosGeometry rectangleToGeos(const WKSEnvelope& bounds);

// The polygons within a result, with Z and M of the source's vertices; new vertices have none.
Shape polygonsOf(const GEOSGeometry* geometry, const Shape& source);

// The same area or line without what makes it invalid.
GeosGeometry repaired(const GEOSGeometry* geometry);

// For each vertex, whether the shape needs it to stay within the offset without crossing itself.
std::vector<bool> neededVertices(const Shape& shape, double offset);

// Invalid shapes may break a question: then their repaired forms answer. Raises E_FAIL when those
// can't either.
using Relation = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
bool relates(const Shape& a, Relation relation, const Shape& b);
bool relates(const Shape& a, const char* pattern, const Shape& b);

// How the insides, borders and outsides of two geometries meet: nine characters. Raises E_INVALIDARG.
std::string readPattern(std::u16string_view text);

}  // namespace vorn::geometry

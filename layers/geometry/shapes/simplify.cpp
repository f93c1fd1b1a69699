#include "geometry/shapes/simplify.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "geometry/shapes/geos.h"
#include "geometry/shapes/heights.h"
#include "geometry/shapes/measure.h"
#include "geometry/shapes/near_sides.h"

namespace vorn::geometry {
namespace {

// Keeps the points that `keep` accepts, and drops parts that are left with fewer than `least` points. Returns true
// if anything was removed.
template <class Keep>
bool filterPoints(Shape& shape, size_t least, Keep&& keep) {
  Shape result = shape.emptyLike();
  result.makeRoomFor(shape.points.size());
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    const size_t begin = result.points.size();
    for (size_t i = range.begin; i < range.end; ++i) {
      if (keep(range, i)) result.append(shape.points[i], shape.measuresAt(i));
    }
    if (result.points.size() - begin < least) {
      result.points.resize(begin);
      if (shape.hasZ) result.z.resize(begin);
      if (shape.hasM) result.m.resize(begin);
    } else if (begin) {
      result.breaks.push_back(static_cast<uint32_t>(begin));
    }
  }
  if (result.points.size() == shape.points.size()) return false;
  shape = std::move(result);
  return true;
}

// Returns the places of the vertices, each once.
std::vector<WKSPoint> placesOf(const Shape& shape) {
  std::vector<WKSPoint> places = shape.points;
  std::ranges::sort(places, {}, [](WKSPoint place) { return std::pair(place.X, place.Y); });
  places.erase(std::unique(places.begin(), places.end()), places.end());
  return places;
}

// Makes common borders the same to the last digit: unites places that are within the tolerance of each other, and gives
// a side a vertex at each other place within the tolerance of it.
Shape withCommonVertices(Shape shape, double tolerance) {
  if (shape.breaks.empty()) return shape;
  const std::vector<WKSPoint> places = placesOf(shape);
  const auto areNear = [&](WKSPoint a, WKSPoint b) { return distance(a, b) <= tolerance; };
  std::unordered_map<WKSPoint, WKSPoint, PointHash> united;  // where to move each place that has others near it
  std::vector<AddedVertex> added;
  forEachNearSide(shape, places, tolerance, [&](size_t side, size_t i, const Nearest& nearest) {
    const WKSPoint start = shape.points[side], end = shape.points[side + 1], place = places[i];
    if (place == start) return;
    if (areNear(start, place)) {
      // A place that moves attracts no others, or they would move farther than the tolerance.
      if (united.try_emplace(start, start).first->second == start) united.try_emplace(place, start);
    } else if (!areNear(end, place)) {
      added.push_back({side, nearest.ratio, place});
    }
  });
  if (!united.empty()) {
    for (WKSPoint& point : shape.points)
      if (const auto found = united.find(point); found != united.end()) point = found->second;
    // No two places are within the tolerance of each other any more, but the moved sides may be near other places.
    return withCommonVertices(std::move(shape), tolerance);
  }
  const VertexMeasures measures(shape);
  for (AddedVertex& vertex : added) vertex.measures = measures.at(vertex.point);
  return withVertices(shape, std::move(added));
}

// Returns the polygons that GEOS has made of these rings. New corners, where rings cross, get an interpolated Z and M.
Shape rebuilt(const GEOSGeometry* geometry, const Shape& rings) {
  Shape result = polygonsOf(geometry, rings);
  interpolateAtCut({&result, 1}, rings);
  return result;
}

// Returns false only if the bounds of all rings are farther apart than the tolerance.
bool mayHaveCommonBorders(const Shape& shape, double tolerance) {
  std::vector<WKSEnvelope> rings;
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const auto [xMin, yMin, xMax, yMax] = boundsOf(shape.partPoints(part));
    rings.push_back({xMin, yMin, xMax + tolerance, yMax + tolerance});
  }
  std::ranges::sort(rings, {}, &WKSEnvelope::XMin);
  // If there are many rings one above the other, it is faster to look at their sides than to compare all bounds.
  size_t comparisons = 100 * shape.points.size();
  for (auto ring = rings.begin(); ring != rings.end(); ++ring)
    for (auto next = ring + 1; next != rings.end() && next->XMin <= ring->XMax; ++next)
      if (next->Intersects(*ring) || !comparisons--) return true;
  return false;
}

// Joins those parts of a valid polygon that only rounding errors separate. Returns false if there are none.
bool joinParts(Shape& shape, double tolerance) {
  if (!mayHaveCommonBorders(shape, tolerance)) return false;
  const int parts = GEOSGetNumGeometries_r(geos(), toGeos(shape).get());
  if (parts < 2) return false;
  const Shape noded = withCommonVertices(shape, tolerance);
  if (noded == shape) return false;
  const GeosGeometry joined = repaired(toGeos(noded).get());
  Shape result = rebuilt(joined.get(), noded);
  if (GEOSGetNumGeometries_r(geos(), joined.get()) >= parts || result.isEmpty()) return false;
  shape = std::move(result);
  return true;
}

bool simplifyRings(Shape& shape, double tolerance) {
  constexpr size_t kTriangle = 4;  // including the closing vertex
  bool changed = filterPoints(shape, kTriangle, [&](Range ring, size_t i) {
    return i == ring.begin || !(shape.points[i] == shape.points[i - 1]);
  });
  if (shape.points.empty()) return changed;
  if (GEOSisValid_r(geos(), toGeos(shape).get()) != 1) {
    const Shape noded = withCommonVertices(shape, tolerance);
    const GeosGeometry geometry = toGeos(noded);
    // A single self-intersecting ring is split into its loops. Overlapping parts are merged, so the overlap stays
    // inside.
    const GeosGeometry valid =
        shape.breaks.empty() ? own(GEOSMakeValid_r(geos(), geometry.get())) : repaired(geometry.get());
    shape = rebuilt(valid.get(), noded);
    changed = true;
  }
  while (joinParts(shape, tolerance)) changed = true;
  return changed;
}

}  // namespace

bool simplify(Shape& shape, double tolerance) {
  switch (shape.type) {
    case vornGeometryMultipoint: {
      const auto hash = [&](size_t i) { return PointHash()(shape.points[i]); };
      const auto same = [&](size_t a, size_t b) { return shape.sameVertex(a, b); };
      std::unordered_set<size_t, decltype(hash), decltype(same)> seen(shape.points.size(), hash, same);
      return filterPoints(shape, 1, [&](Range, size_t i) { return seen.insert(i).second; });
    }
    case vornGeometryPolyline:
    case vornGeometryPath:
      return filterPoints(shape, 2,
                          [&](Range part, size_t i) { return i == part.begin || !shape.sameVertex(i, i - 1); });
    case vornGeometryPolygon:
      return simplifyRings(shape, tolerance);
    default:
      return false;
  }
}

bool generalize(Shape& shape, double offset) {
  const std::vector<bool> needed = neededVertices(shape, offset);
  return filterPoints(shape, 1, [&](Range, size_t i) { return needed[i]; });
}

}  // namespace vorn::geometry

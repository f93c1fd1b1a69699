#include "geometry/shapes/simplify.h"

#include <algorithm>
#include <unordered_set>

#include "geometry/shapes/geos.h"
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

// Makes the common borders of rings the same to the last digit: unites vertices of different rings that are within the
// tolerance of each other, and gives a side a vertex wherever one of another ring is within the tolerance of it.
Shape withCommonVertices(Shape shape, double tolerance) {
  if (shape.breaks.empty()) return shape;
  const auto areNear = [&](size_t a, size_t b) { return distance(shape.points[a], shape.points[b]) <= tolerance; };
  const auto ringOf = [&](size_t i) { return std::ranges::upper_bound(shape.breaks, i); };
  std::vector<WKSPoint> united = shape.points;
  bool haveCommonBorders = false;
  forEachNearSide(shape, shape.points, tolerance, [&](size_t side, size_t i, const Nearest&) {
    if (ringOf(side) == ringOf(i)) return;
    haveCommonBorders = true;
    if (side < i && areNear(side, i)) united[i] = united[side];
  });
  if (!haveCommonBorders) return shape;
  shape.points = std::move(united);
  std::vector<AddedVertex> added;
  forEachNearSide(shape, shape.points, tolerance, [&](size_t side, size_t i, const Nearest& nearest) {
    if (ringOf(side) != ringOf(i) && !areNear(side, i) && !areNear(side + 1, i))
      added.push_back({side, nearest.ratio, shape.points[i], shape.measuresAt(i)});
  });
  return withVertices(shape, std::move(added));
}

// Joins those parts of a valid polygon that only rounding errors separate. Returns false if there are none.
bool joinParts(Shape& shape, double tolerance) {
  const int parts = GEOSGetNumGeometries_r(geos(), toGeos(shape).get());
  if (parts < 2) return false;
  const Shape noded = withCommonVertices(shape, tolerance);
  if (noded == shape) return false;
  const GeosGeometry joined = repaired(toGeos(noded).get());
  Shape result = polygonsOf(joined.get(), noded);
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
    shape = polygonsOf(valid.get(), noded);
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

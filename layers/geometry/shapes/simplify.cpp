#include "geometry/shapes/simplify.h"

#include <unordered_set>

#include <vorn/geometry_editing.h>

#include "geometry/shapes/geos.h"
#include "platform/failure.h"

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

bool simplifyRings(Shape& shape) {
  constexpr size_t kTriangle = 4;  // including the closing vertex
  bool changed = filterPoints(shape, kTriangle, [&](Range ring, size_t i) {
    return i == ring.begin || !(shape.points[i] == shape.points[i - 1]);
  });
  if (shape.points.empty()) return changed;
  const GeosGeometry geometry = toGeos(shape);
  if (GEOSisValid_r(geos(), geometry.get()) == 1) return changed;
  // A single self-intersecting ring is split into its loops. Overlapping parts are merged, so the overlap stays
  // inside.
  const GeosGeometry valid =
      shape.breaks.empty() ? own(GEOSMakeValid_r(geos(), geometry.get())) : repaired(geometry.get());
  shape = polygonsOf(valid.get(), shape);
  return true;
}

}  // namespace

bool simplify(Shape& shape) {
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
      return simplifyRings(shape);
    default:
      return false;
  }
}

bool generalize(Shape& shape, double offset) {
  const std::vector<bool> needed = neededVertices(shape, offset);
  return filterPoints(shape, 1, [&](Range, size_t i) { return needed[i]; });
}

HRESULT isSimple(const Shape& shape, int32_t* reason, VARIANT_BOOL* simple) noexcept {
  constexpr int32_t kWouldChange = 1;
  if (!reason || !simple) return E_POINTER;
  return attempt<ISimplicity>([&] {
    Shape copy = shape;
    const bool changes = simplify(copy);
    *reason = changes ? kWouldChange : 0;
    *simple = flag(!changes);
  });
}

}  // namespace vorn::geometry

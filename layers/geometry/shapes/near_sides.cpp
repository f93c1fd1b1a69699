/*
 * Pairs vertices with the sides they lie close to, and merges new vertices into a copy of a shape.
 * A PointIndex proposes candidates for each side, and the exact distance from `nearestOnSegment`
 * decides which are visited. The side and ratio passed to the visitor are the same keys by which
 * `withVertices` places a vertex.
 */
#include "geometry/shapes/near_sides.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "geometry/shapes/measure.h"
#include "geometry/shapes/point_index.h"

namespace vorn::geometry {

Nearest nearestOnSegment(WKSPoint a, WKSPoint b, WKSPoint point) {
  Nearest nearest{a, 0, distance(a, point)};
  // The start is already the best so far, and 1.0 tries the end itself. A tie keeps the earlier
  // place.
  for (const double ratio : {nearestRatio(a, b, point), 1.0}) {
    const WKSPoint place{std::lerp(a.X, b.X, ratio), std::lerp(a.Y, b.Y, ratio)};
    if (const double away = distance(place, point); away < nearest.distance) nearest = {place, ratio, away};
  }
  return nearest;
}

void forEachNearSide(const Shape& shape, std::span<const WKSPoint> vertices, double tolerance, const VisitNear& visit) {
  PointIndex index(vertices);
  for (size_t part = 0; part < shape.partCount(); ++part)
    for (size_t side = shape.part(part).begin; side + 1 < shape.part(part).end; ++side) {
      const WKSPoint a = shape.points[side], b = shape.points[side + 1];
      const auto [west, east] = std::minmax(a.X, b.X);
      const auto [south, north] = std::minmax(a.Y, b.Y);
      const GeosGeometry beside =
          rectangleToGeos({west - tolerance, south - tolerance, east + tolerance, north + tolerance});
      // The box also holds vertices near its corners that are beyond the tolerance, so each
      // distance is checked.
      for (const size_t vertex : index.within(beside.get())) {
        const Nearest nearest = nearestOnSegment(a, b, vertices[vertex]);
        if (nearest.distance <= tolerance) visit(side, vertex, nearest);
      }
    }
}

Shape withVertices(const Shape& shape, std::vector<AddedVertex> added) {
  // In this order, one forward pass over the sides can consume the list.
  std::ranges::sort(added, {}, [](const AddedVertex& vertex) { return std::tuple(vertex.side, vertex.ratio); });
  Shape result = shape.emptyLike();
  result.makeRoomFor(shape.points.size() + added.size());
  auto next = added.begin();
  for (size_t part = 0; part < shape.partCount(); ++part) {
    // Breaks are counted in the result, so they include the vertices added to earlier parts.
    if (part) result.breaks.push_back(static_cast<uint32_t>(result.points.size()));
    for (size_t i = shape.part(part).begin; i < shape.part(part).end; ++i) {
      result.append(shape.points[i], shape.measuresAt(i));
      for (; next != added.end() && next->side == i; ++next) result.append(next->point, next->measures);
    }
  }
  return result;
}

}  // namespace vorn::geometry

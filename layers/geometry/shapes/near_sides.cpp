#include "geometry/shapes/near_sides.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>

#include "geometry/shapes/measure.h"

namespace vorn::geometry {

Nearest nearestOnSegment(WKSPoint a, WKSPoint b, WKSPoint point) {
  Nearest nearest{a, 0, distance(a, point)};
  for (const double ratio : {nearestRatio(a, b, point), 1.0}) {
    const WKSPoint place{std::lerp(a.X, b.X, ratio), std::lerp(a.Y, b.Y, ratio)};
    if (const double away = distance(place, point); away < nearest.distance) nearest = {place, ratio, away};
  }
  return nearest;
}

// Compares each side only with the vertices beside it, which are sorted along the longer axis of their bounds.
void forEachNearSide(const Shape& shape, std::span<const WKSPoint> vertices, double tolerance, const VisitNear& visit) {
  const WKSEnvelope bounds = boundsOf(vertices);
  const bool isWide = bounds.XMax - bounds.XMin > bounds.YMax - bounds.YMin;
  const auto along = isWide ? &WKSPoint::X : &WKSPoint::Y, across = isWide ? &WKSPoint::Y : &WKSPoint::X;
  std::vector<size_t> sorted(vertices.size());
  std::iota(sorted.begin(), sorted.end(), size_t{0});
  const auto placeOf = [&](size_t vertex) { return vertices[vertex].*along; };
  std::ranges::sort(sorted, {}, placeOf);
  for (size_t part = 0; part < shape.partCount(); ++part)
    for (size_t side = shape.part(part).begin; side + 1 < shape.part(part).end; ++side) {
      const WKSPoint a = shape.points[side], b = shape.points[side + 1];
      const auto [first, last] = std::minmax(a.*along, b.*along);
      const auto [low, high] = std::minmax(a.*across, b.*across);
      for (auto i = std::ranges::lower_bound(sorted, first - tolerance, {}, placeOf);
           i != sorted.end() && placeOf(*i) <= last + tolerance; ++i) {
        const WKSPoint vertex = vertices[*i];
        if (vertex.*across < low - tolerance || vertex.*across > high + tolerance) continue;
        const Nearest nearest = nearestOnSegment(a, b, vertex);
        if (nearest.distance <= tolerance) visit(side, *i, nearest);
      }
    }
}

Shape withVertices(const Shape& shape, std::vector<AddedVertex> added) {
  std::ranges::sort(added, {}, [](const AddedVertex& vertex) { return std::tuple(vertex.side, vertex.ratio); });
  Shape result = shape.emptyLike();
  result.makeRoomFor(shape.points.size() + added.size());
  auto next = added.begin();
  for (size_t part = 0; part < shape.partCount(); ++part) {
    if (part) result.breaks.push_back(static_cast<uint32_t>(result.points.size()));
    for (size_t i = shape.part(part).begin; i < shape.part(part).end; ++i) {
      result.append(shape.points[i], shape.measuresAt(i));
      for (; next != added.end() && next->side == i; ++next) result.append(next->point, next->measures);
    }
  }
  return result;
}

}  // namespace vorn::geometry

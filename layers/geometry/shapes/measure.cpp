#include "geometry/shapes/measure.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/failure.h"

namespace vorn::geometry {
namespace {

template <class Visit>
void forEachSegment(const Shape& shape, Visit&& visit) {
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    for (size_t i = range.begin + 1; i < range.end; ++i)
      if (!visit(i)) return;
  }
}

enum class Side { Inside, Outside, Border };
Side sideOf(std::span<const WKSPoint> ring, WKSPoint point) {
  bool inside = false;
  for (size_t i = 1; i < ring.size(); ++i) {
    const WKSPoint a = ring[i - 1], b = ring[i];
    const double side = (b.X - a.X) * (point.Y - a.Y) - (point.X - a.X) * (b.Y - a.Y);
    if (side == 0 && std::min(a.X, b.X) <= point.X && point.X <= std::max(a.X, b.X) && std::min(a.Y, b.Y) <= point.Y &&
        point.Y <= std::max(a.Y, b.Y))
      return Side::Border;
    if ((a.Y > point.Y) != (b.Y > point.Y) && (side > 0) == (b.Y > a.Y)) inside = !inside;
  }
  return inside ? Side::Inside : Side::Outside;
}

// The rings of a polygon do not cross, so it is enough to test one point that is not on the boundary.
bool encloses(std::span<const WKSPoint> outer, std::span<const WKSPoint> inner) {
  for (const bool midway : {false, true})
    for (size_t i = 1; i < inner.size(); ++i) {
      const WKSPoint a = inner[i - 1], b = inner[i];
      const Side place = sideOf(outer, midway ? WKSPoint{(a.X + b.X) / 2, (a.Y + b.Y) / 2} : a);
      if (place != Side::Border) return place == Side::Inside;
    }
  return false;
}

}  // namespace

// Coordinates are taken relative to the first vertex, so that a small ring at large coordinates keeps its precision.
double doubleArea(std::span<const WKSPoint> ring) {
  double sum = 0;
  for (size_t i = 2; i < ring.size(); ++i)
    sum +=
        (ring[i - 1].X - ring[0].X) * (ring[i].Y - ring[0].Y) - (ring[i].X - ring[0].X) * (ring[i - 1].Y - ring[0].Y);
  return sum;
}

double lengthOf(const Shape& shape) noexcept {
  double length = 0;
  forEachSegment(shape, [&](size_t i) {
    length += distance(shape.points[i - 1], shape.points[i]);
    return true;
  });
  return length;
}

double lengthBetween(const Shape& shape, size_t first, size_t last) noexcept {
  double length = 0;
  for (size_t i = first + 1; i <= last; ++i) length += distance(shape.points[i - 1], shape.points[i]);
  return length;
}

double length3DOf(const Shape& shape) noexcept {
  if (!shape.hasZ) return lengthOf(shape);
  double length = 0;
  forEachSegment(shape, [&](size_t i) {
    const double rise = shape.z[i] - shape.z[i - 1];
    length += std::hypot(distance(shape.points[i - 1], shape.points[i]), std::isnan(rise) ? 0.0 : rise);
    return true;
  });
  return length;
}

double areaOf(const Shape& shape) {
  if (shape.type == vornGeometryEnvelope) return std::abs(boundsOf(shape).Area());
  if (!shape.hasRings()) return 0;
  if (shape.breaks.empty()) return std::abs(doubleArea(shape.points)) / 2;
  const std::vector<uint32_t> owners = ringOwners(shape.points, shape.breaks);
  double area = 0;
  for (size_t ring = 0; ring < owners.size(); ++ring)
    area += std::abs(doubleArea(shape.partPoints(ring))) / (owners[ring] == ring ? 2 : -2);
  return area;
}

WKSPoint centroidOf(const Shape& shape) {
  if (shape.isEmpty()) throw Failure(E_FAIL, u"An empty geometry has no centroid.");
  const WKSEnvelope bounds = boundsOf(shape);
  const WKSPoint middle{std::midpoint(bounds.XMin, bounds.XMax), std::midpoint(bounds.YMin, bounds.YMax)};
  if (!shape.hasRings()) return middle;
  const std::vector<uint32_t> owners = ringOwners(shape.points, shape.breaks);
  double weight = 0, x = 0, y = 0;  // relative to the middle
  for (size_t ring = 0; ring < owners.size(); ++ring) {
    const auto points = shape.partPoints(ring);
    const double sign = (doubleArea(points) > 0) == (owners[ring] == ring) ? 1 : -1;
    for (size_t i = 1; i < points.size(); ++i) {
      const WKSPoint a{points[i - 1].X - middle.X, points[i - 1].Y - middle.Y};
      const WKSPoint b{points[i].X - middle.X, points[i].Y - middle.Y};
      const double cross = sign * (a.X * b.Y - b.X * a.Y);
      weight += cross;
      x += cross * (a.X + b.X);
      y += cross * (a.Y + b.Y);
    }
  }
  return weight > 0 ? WKSPoint{middle.X + x / (3 * weight), middle.Y + y / (3 * weight)} : middle;
}

Shape pointAlong(const Shape& shape, double along, bool asRatio) {
  if (shape.points.empty() || std::isnan(along))
    throw Failure(E_INVALIDARG, u"The curve is empty, or the distance is not a number.");
  double left = std::max(0.0, asRatio ? along * lengthOf(shape) : along);
  size_t at = shape.points.size() - 1;
  double ratio = 1;
  forEachSegment(shape, [&](size_t i) {
    const double length = distance(shape.points[i - 1], shape.points[i]);
    if (left > length) {
      left -= length;
      return true;
    }
    at = i;
    ratio = length > 0 ? left / length : 0;
    return false;
  });
  Shape result = Shape::pointAt(shape, at);
  if (at == 0 || ratio == 1) return result;
  const auto between = [&](auto from, auto to) { return from + (to - from) * ratio; };
  const WKSPoint a = shape.points[at - 1], b = shape.points[at];
  result.points[0] = {between(a.X, b.X), between(a.Y, b.Y)};
  if (shape.hasZ) result.z[0] = between(shape.z[at - 1], shape.z[at]);
  if (shape.hasM) result.m[0] = between(shape.m[at - 1], shape.m[at]);
  return result;
}

// Sweeps the rings from left to right. A ring's parent is the latest earlier ring that encloses it; enclosing
// rings are nested, so that is the innermost one. A ring at an odd depth is a hole.
std::vector<uint32_t> ringOwners(std::span<const WKSPoint> points, std::span<const uint32_t> breaks) {
  struct Ring {
    std::span<const WKSPoint> points;
    WKSEnvelope bounds;
    double area;
  };
  const size_t count = points.empty() ? 0 : breaks.size() + 1;
  std::vector<Ring> rings(count);
  for (size_t i = 0; i < count; ++i) {
    const size_t begin = i ? breaks[i - 1] : 0, end = i < breaks.size() ? breaks[i] : points.size();
    const auto ring = points.subspan(begin, end - begin);
    rings[i] = {ring, boundsOf(ring), std::abs(doubleArea(ring))};
  }

  std::vector<uint32_t> order(count), owners(count);
  std::iota(order.begin(), order.end(), 0);
  std::iota(owners.begin(), owners.end(), 0);
  if (count < 2) return owners;

  // Horizontal strips limit the search. Each strip lists the rings that overlap it and may still reach the sweep
  // line, and a ring is compared only with those in the strip of its YMin.
  const size_t stripCount = static_cast<size_t>(std::sqrt(count));
  std::ranges::sort(order, {}, [&](uint32_t ring) { return rings[ring].bounds.YMin; });
  std::vector<double> strips(stripCount);
  for (size_t i = 0; i < stripCount; ++i) strips[i] = rings[order[i * count / stripCount]].bounds.YMin;
  const auto stripOf = [&](double y) { return std::ranges::upper_bound(strips, y) - strips.begin() - 1; };
  std::vector<std::vector<uint32_t>> open(stripCount);

  std::ranges::sort(order, [&](uint32_t a, uint32_t b) {  // enclosing rings sort first
    return std::pair(rings[a].bounds.XMin, -rings[a].area) < std::pair(rings[b].bounds.XMin, -rings[b].area);
  });
  std::vector<uint32_t> depth(count);
  for (const uint32_t ring : order) {
    const WKSEnvelope& bounds = rings[ring].bounds;
    const auto isAround = [&](uint32_t other) {
      return rings[other].bounds.Contains(bounds) && rings[other].area > rings[ring].area &&
             encloses(rings[other].points, rings[ring].points);
    };
    std::vector<uint32_t>& near = open[stripOf(bounds.YMin)];
    const auto parent = std::find_if(near.rbegin(), near.rend(), isAround);
    if (parent != near.rend()) {
      depth[ring] = depth[*parent] + 1;
      if (depth[ring] % 2) owners[ring] = *parent;
    }
    near.erase(std::remove_if(parent.base(), near.end(),
                              [&](uint32_t other) { return rings[other].bounds.XMax < bounds.XMin; }),
               near.end());
    for (auto strip = stripOf(bounds.YMin), last = stripOf(bounds.YMax); strip <= last; ++strip)
      open[strip].push_back(ring);
  }
  return owners;
}

}  // namespace vorn::geometry

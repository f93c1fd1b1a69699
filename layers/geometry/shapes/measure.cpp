#include "geometry/shapes/measure.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <ranges>
#include <unordered_map>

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

// Calls `visit` with each X at which the ring crosses a horizontal line.
template <class Visit>
void forEachCrossing(std::span<const WKSPoint> ring, double y, Visit&& visit) {
  for (size_t i = 1; i < ring.size(); ++i) {
    const WKSPoint a = ring[i - 1], b = ring[i];
    if ((a.Y > y) != (b.Y > y)) visit(a.X + (y - a.Y) / (b.Y - a.Y) * (b.X - a.X));
  }
}

using Rings = std::span<const std::span<const WKSPoint>>;

// Returns the largest gaps between the heights of the vertices: the size and the middle of each. A horizontal line
// through the middle of a large gap crosses the polygon away from the tips of narrow spikes.
std::vector<std::pair<double, double>> largestGaps(Rings rings) {
  constexpr size_t kMost = 8;
  std::vector<double> heights;
  for (const auto ring : rings)
    for (const WKSPoint point : ring) heights.push_back(point.Y);
  std::ranges::sort(heights);
  std::vector<std::pair<double, double>> gaps;
  for (size_t i = 1; i < heights.size(); ++i)
    gaps.emplace_back(heights[i] - heights[i - 1], std::midpoint(heights[i - 1], heights[i]));
  const size_t count = std::min(gaps.size(), kMost);
  std::ranges::partial_sort(gaps, gaps.begin() + count, std::greater());
  gaps.resize(count);
  return gaps;
}

// Returns a point well inside a polygon with these rings: the middle of its widest stretch at a few heights. Without an
// area, this is the middle of the first ring's longest segment. `crossings` is memory that many polygons share.
WKSPoint pointWithin(Rings rings, const WKSEnvelope& bounds, std::vector<double>& crossings) {
  WKSPoint result = rings[0][0];
  double widest = 0;
  const auto examine = [&](double y) {
    crossings.clear();
    for (const auto ring : rings) forEachCrossing(ring, y, [&](double x) { crossings.push_back(x); });
    std::ranges::sort(crossings);
    for (size_t i = 1; i < crossings.size(); i += 2)
      if (const double width = crossings[i] - crossings[i - 1]; width > widest) {
        widest = width;
        result = {crossings[i - 1] + width / 2, y};
      }
  };
  for (const double share : {0.49, 0.27, 0.71})  // uneven, since horizontal segments often lie halfway
    examine(std::lerp(bounds.YMin, bounds.YMax, share));
  constexpr double kNoWidth = 1e-9;  // a share of the width of the bounds
  if (widest > kNoWidth * (bounds.XMax - bounds.XMin)) return result;
  for (const auto& gap : largestGaps(rings)) examine(gap.second);
  if (widest > 0) return result;
  for (size_t i = 1; i < rings[0].size(); ++i)
    if (const double length = distance(rings[0][i - 1], rings[0][i]); length > widest) {
      widest = length;
      result = {std::midpoint(rings[0][i - 1].X, rings[0][i].X), std::midpoint(rings[0][i - 1].Y, rings[0][i].Y)};
    }
  return result;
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

WKSPoint pointInside(const Shape& polygon) {
  std::vector<std::span<const WKSPoint>> rings;
  for (size_t part = 0; part < polygon.partCount(); ++part) rings.push_back(polygon.partPoints(part));
  std::vector<double> crossings;
  return pointWithin(rings, boundsOf(polygon), crossings);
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

namespace {

struct PolygonRing {
  std::span<const WKSPoint> points;
  WKSEnvelope bounds;
  double area;
  const PolygonRing* outer = nullptr;  // the ring that this one is a hole of
  const PolygonRing* twin = nullptr;   // of an outer ring: the same ring of another polygon
};

// Returns true if two rings around the same point have the same area, so that neither is a hole of the other. The last
// digits of an area depend on the vertex at which the ring starts.
bool areTwins(const PolygonRing& a, const PolygonRing& b) {
  return std::abs(a.area - b.area) <= 1e-9 * b.bounds.Area();
}

// Returns true if the point is inside the ring. Sets `isNear` if the bounds, which contain the point, may meet the
// ring.
bool isInside(std::span<const WKSPoint> ring, WKSPoint point, const WKSEnvelope& bounds, bool& isNear) {
  bool inside = false;
  for (size_t i = 1; i < ring.size(); ++i) {
    const WKSPoint a = ring[i - 1], b = ring[i];
    if ((a.Y > bounds.YMax && b.Y > bounds.YMax) || (a.Y < bounds.YMin && b.Y < bounds.YMin)) continue;
    isNear |= std::max(a.X, b.X) >= bounds.XMin && std::min(a.X, b.X) <= bounds.XMax;
    if ((a.Y > point.Y) != (b.Y > point.Y)) inside ^= a.X + (point.Y - a.Y) / (b.Y - a.Y) * (b.X - a.X) > point.X;
  }
  return inside;
}

// Finds the rings around a point. There is a grid for each order of magnitude, and a ring is listed in the few cells
// that it overlaps of the first grid whose cells are as large as the ring.
class RingIndex {
 public:
  // Rings must be added in order of decreasing area.
  void add(const PolygonRing& ring) {
    // A ring without an area contains no point. It must be skipped: if it is a vertical or horizontal line far from the
    // origin, its cell numbers can be so large that ++ does not change them, and the loops below would never end.
    if (!(ring.area > 0)) return;
    const double size = std::max(ring.bounds.XMax - ring.bounds.XMin, ring.bounds.YMax - ring.bounds.YMin);
    const double step = 2 * std::ldexp(1, std::ilogb(size));  // infinite for an infinite size
    auto grid = std::ranges::lower_bound(grids_, step, {}, &Grid::step);
    if (grid == grids_.end() || grid->step != step) grid = grids_.insert(grid, {step, {}});
    const auto [xMin, yMin, xMax, yMax] = ring.bounds;
    for (double x = std::floor(xMin / step); x <= std::floor(xMax / step); ++x)
      for (double y = std::floor(yMin / step); y <= std::floor(yMax / step); ++y) grid->cells[{x, y}].push_back(&ring);
  }

  struct Parent {
    const PolygonRing* ring = nullptr;
    bool isNear = false;  // otherwise, the whole inner ring lies in it
  };
  // Returns the innermost ring around a point of `inner`, if there is one. Of twins, this is the last.
  Parent around(WKSPoint point, const PolygonRing& inner) const {
    for (const Grid& grid : grids_) {
      const auto cell = grid.cells.find({std::floor(point.X / grid.step), std::floor(point.Y / grid.step)});
      if (cell == grid.cells.end()) continue;
      const std::vector<const PolygonRing*>& rings = cell->second;
      for (auto ring = rings.rbegin(); ring != rings.rend(); ++ring)
        if ((*ring)->bounds.Contains({point.X, point.Y, point.X, point.Y})) {
          bool isNear = false;
          if (isInside((*ring)->points, point, inner.bounds, isNear)) return {*ring, isNear};
        }
    }
    return {};
  }

 private:
  struct Grid {
    double step;
    std::unordered_map<WKSPoint, std::vector<const PolygonRing*>, PointHash> cells;
  };
  std::vector<Grid> grids_;  // the finest first
};

// Returns true if more than a twentieth of the ring lies outside the other one. Both are compared along a few
// horizontal lines, because vertices that touch the other ring may be on its wrong side.
bool reachesBeyond(const PolygonRing& other, const PolygonRing& ring) {
  constexpr int kLines = 8, kInRing = 1, kInOther = 2;
  double width = 0, widthOutside = 0;
  std::vector<std::pair<double, int>> crossings;
  for (int line = 0; line < kLines; ++line) {
    const double y = std::lerp(ring.bounds.YMin, ring.bounds.YMax, (line + 0.49) / kLines);
    crossings.clear();
    forEachCrossing(ring.points, y, [&](double x) { crossings.emplace_back(x, kInRing); });
    forEachCrossing(other.points, y, [&](double x) { crossings.emplace_back(x, kInOther); });
    std::ranges::sort(crossings);
    int place = 0;
    for (size_t i = 1; i < crossings.size(); ++i) {
      place ^= crossings[i - 1].second;
      const double stretch = crossings[i].first - crossings[i - 1].first;
      if (place & kInRing) width += stretch;
      if (place == kInRing) widthOutside += stretch;
    }
  }
  return widthOutside > width / 20;
}

}  // namespace

// A ring lies in another one if a point well inside it does. Its vertices may touch the other ring, and rounding or
// projecting them moves some to the wrong side. A ring in an outer ring is a hole, and a ring in a hole is an outer
// ring again. But one that reaches clearly beyond the outer ring around that point is a part that overlaps it.
//
// The rings of joined polygons may coincide. If an outer ring is there twice, so may be its holes, and each of the two
// outer rings gets one. A ring that coincides with a hole, but has no such outer ring left, is a part that fills it.
std::vector<uint32_t> ringOwners(std::span<const WKSPoint> points, std::span<const uint32_t> breaks) {
  const size_t count = points.empty() ? 0 : breaks.size() + 1;
  std::vector<uint32_t> owners(count);
  std::iota(owners.begin(), owners.end(), 0);
  if (count < 2) return owners;

  std::vector<PolygonRing> rings(count);
  for (uint32_t i = 0; i < count; ++i) {
    const size_t begin = i ? breaks[i - 1] : 0, end = i < breaks.size() ? breaks[i] : points.size();
    const auto ring = points.subspan(begin, end - begin);
    rings[i] = {ring, boundsOf(ring), std::abs(doubleArea(ring))};
  }
  std::vector<uint32_t> order = owners;
  std::ranges::sort(order, std::greater(), [&](uint32_t ring) { return rings[ring].area; });
  RingIndex index;
  std::vector<double> crossings;
  for (const uint32_t i : order) {
    PolygonRing& ring = rings[i];
    const WKSPoint within = i == order[0] ? WKSPoint() : pointWithin({&ring.points, 1}, ring.bounds, crossings);
    if (const auto [parent, isNear] = index.around(within, ring); parent) {
      const bool isTwin = areTwins(*parent, ring);
      if (parent->outer)
        ring.outer = isTwin ? parent->outer->twin : nullptr;
      else if (isTwin)
        ring.twin = parent;
      else if (!isNear || !reachesBeyond(*parent, ring))
        ring.outer = parent;
      if (ring.outer) owners[i] = static_cast<uint32_t>(ring.outer - rings.data());
    }
    index.add(ring);
  }
  return owners;
}

}  // namespace vorn::geometry

#include "geometry/shapes/split.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <tuple>

#include "geometry/shapes/geos.h"
#include "geometry/shapes/heights.h"
#include "geometry/shapes/measure.h"
#include "geometry/shapes/near_sides.h"
#include "geometry/shapes/point_index.h"
#include "platform/failure.h"

namespace vorn::geometry {
namespace {

// A position on a line: a vertex, plus a fraction of the segment that starts there.
struct Place {
  size_t vertex;
  double ratio;
  std::optional<WKSPoint> point{};  // used in place of the point on that segment
};

void append(Shape& target, const Shape& source, const Place& place) {
  const auto& [i, ratio, point] = place;
  if (ratio == 0) return target.append(source.points[i], source.measuresAt(i));
  const WKSPoint a = source.points[i], b = source.points[i + 1];
  target.append(point.value_or(WKSPoint{std::lerp(a.X, b.X, ratio), std::lerp(a.Y, b.Y, ratio)}),
                between(source.measuresAt(i), source.measuresAt(i + 1), ratio));
}

// Converts distances to sorted positions, omitting those at the ends of parts. A distance within rounding error of
// a vertex maps to that vertex.
std::vector<Place> placesAt(const Shape& line, std::vector<CutPlace> cuts) {
  std::vector<double> along(line.points.size());
  for (size_t part = 0; part < line.partCount(); ++part) {
    const Range range = line.part(part);
    if (range.begin) along[range.begin] = along[range.begin - 1];
    for (size_t i = range.begin + 1; i < range.end; ++i)
      along[i] = along[i - 1] + distance(line.points[i - 1], line.points[i]);
  }
  std::vector<Place> places;
  if (along.empty()) return places;
  const double epsilon = along.back() * 1e-12;
  std::erase_if(cuts,
                [&](const CutPlace& cut) { return !(cut.along > epsilon && cut.along < along.back() - epsilon); });
  std::ranges::sort(cuts, {}, &CutPlace::along);
  double last = -1;
  for (const auto& [at, point] : cuts) {
    if (at - last <= epsilon) continue;
    size_t vertex = std::ranges::upper_bound(along, at) - along.begin() - 1;
    if (along[vertex + 1] - at <= epsilon) ++vertex;
    const size_t part = std::ranges::upper_bound(line.breaks, vertex) - line.breaks.begin();
    const Range range = line.part(part);
    if (at - along[range.begin] <= epsilon || along[range.end - 1] - at <= epsilon) continue;
    const double rest = at - along[vertex];
    places.push_back({vertex, rest > epsilon ? rest / (along[vertex + 1] - along[vertex]) : 0, point});
    last = at;
  }
  return places;
}

}  // namespace

std::vector<LinePosition> locationsNear(const Shape& line, WKSPoint point, double tolerance) {
  std::vector<LinePosition> found;
  double before = 0;
  for (size_t part = 0; part < line.partCount(); ++part) {
    const auto points = line.partPoints(part);
    bool passing = false;  // the previous vertex was within the tolerance, so this segment continues its pass
    for (size_t i = 1; i < points.size(); ++i) {
      const WKSPoint a = points[i - 1], b = points[i];
      const auto [place, ratio, away] = nearestOnSegment(a, b, point);
      const double length = distance(a, b);
      if (away <= tolerance) {
        const LinePosition location{place, before + ratio * length, part, i - 1, away};
        if (!passing)
          found.push_back(location);
        else if (away < found.back().distance)
          found.back() = location;
      }
      passing = distance(b, point) <= tolerance;
      before += length;
    }
  }
  return found;
}

std::vector<Cut> cutAt(Shape& line, std::vector<CutPlace> at, bool newParts) {
  const std::vector<Place> places = placesAt(line, std::move(at));
  std::vector<Cut> cuts;
  Shape result = line.emptyLike();
  result.makeRoomFor(line.points.size() + 2 * places.size());
  auto next = places.begin();
  for (size_t part = 0; part < line.partCount(); ++part) {
    const Range range = line.part(part);
    size_t begin = result.points.size();
    if (part) result.breaks.push_back(static_cast<uint32_t>(begin));
    for (size_t i = range.begin; i < range.end; ++i) {
      append(result, line, {i, 0});
      for (; next != places.end() && next->vertex == i; ++next) {
        if (next->ratio > 0) append(result, line, *next);
        if (newParts) {
          begin = result.points.size();
          result.breaks.push_back(static_cast<uint32_t>(begin));
          append(result, line, *next);
        }
        cuts.push_back({result.breaks.size(), result.points.size() - 1 - begin});
      }
    }
  }
  line = std::move(result);
  return cuts;
}

Shape densified(const Shape& shape, double longestSegment) {
  constexpr double kMaxAdded = 1e7;  // a tiny segment length must not exhaust memory
  const auto stepsFrom = [&](size_t i) {
    return std::max(1.0, std::ceil(distance(shape.points[i], shape.points[i + 1]) / longestSegment));
  };
  double added = 0;
  for (size_t part = 0; part < shape.partCount(); ++part)
    for (size_t i = shape.part(part).begin; i + 1 < shape.part(part).end; ++i) added += stepsFrom(i) - 1;
  if (added > kMaxAdded)
    throw Failure(E_INVALIDARG, u"The segment length is so small that too many vertices would be added.");

  Shape result = shape.emptyLike();
  result.makeRoomFor(shape.points.size() + static_cast<size_t>(added));
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    if (part) result.breaks.push_back(static_cast<uint32_t>(result.points.size()));
    for (size_t i = range.begin; i + 1 < range.end; ++i)
      for (double step = 0, steps = stepsFrom(i); step < steps; ++step) append(result, shape, {i, step / steps});
    append(result, shape, {range.end - 1, 0});
  }
  return result;
}

namespace {

// Returns the border of a polygon with a new vertex at each place where a vertex of the line is within the tolerance of
// a side, but not of a corner.
Shape withVerticesNear(const Shape& line, const Shape& border, double tolerance) {
  struct Touch {
    double distance = INFINITY;
    AddedVertex nearest{};
    bool isCorner = true;
  };
  std::vector<Touch> touches(line.points.size());
  forEachNearSide(border, line.points, tolerance, [&](size_t side, size_t vertex, const Nearest& nearest) {
    if (nearest.distance >= touches[vertex].distance) return;
    const auto isNear = [&](WKSPoint corner) { return distance(corner, line.points[vertex]) <= tolerance; };
    touches[vertex] = {nearest.distance,
                       {side, nearest.ratio, nearest.place},
                       isNear(border.points[side]) || isNear(border.points[side + 1])};
  });
  std::vector<AddedVertex> added;
  for (const Touch& touch : touches)
    if (!touch.isCorner) added.push_back(touch.nearest);
  return withVertices(border, std::move(added));
}

// GEOS compares the line with every vertex that it gets, so it gets only those near the line. Snapping may first move
// the line by one tolerance, so these are the vertices within two.
GeosGeometry snappedTo(const Shape& border, const Shape& line, double tolerance) {
  std::vector<bool> isNear(border.points.size());
  forEachNearSide(line, border.points, 2 * tolerance,
                  [&](size_t, size_t vertex, const Nearest&) { isNear[vertex] = true; });
  Shape near(vornGeometryMultipoint);
  for (size_t i = 0; i < border.points.size(); ++i)
    if (isNear[i]) near.points.push_back(border.points[i]);
  return own(GEOSSnap_r(geos(), toGeos(line).get(), toGeos(near).get(), tolerance));
}

}  // namespace

// Nodes the line with the polygon's boundary, builds the faces, and keeps those that lie inside the polygon. Rounding
// moves a line that was drawn from corner to corner, or along a side, a little off the border, so it is snapped first.
std::vector<Shape> cutBy(const Shape& polygon, const Shape& line, double tolerance) {
  const GeosGeometry whole = madeValid(toGeos(polygon)), border = own(GEOSBoundary_r(geos(), whole.get()));
  const Shape sides = withVerticesNear(line, linesOf(border.get()), tolerance);
  const GeosGeometry cutter = snappedTo(sides, line, tolerance);
  const GeosGeometry areas = facesBetween(own(GEOSUnion_r(geos(), toGeos(sides).get(), cutter.get())));

  const VertexMeasures given(polygon);
  std::vector<Shape> faces;
  std::vector<WKSPoint> places;  // one inside each face
  for (int i = 0; i < GEOSGetNumGeometries_r(geos(), areas.get()); ++i) {
    faces.push_back(polygonsOf(GEOSGetGeometryN_r(geos(), areas.get(), i), given));
    places.push_back(pointInside(faces.back()));
  }
  PointIndex index(places);

  std::vector<Shape> pieces;
  Shape untouched = polygon.emptyLike();
  for (int part = 0; part < GEOSGetNumGeometries_r(geos(), whole.get()); ++part) {
    const GEOSGeometry* area = GEOSGetGeometryN_r(geos(), whole.get(), part);
    const GeosPrepared prepared = prepare(area);
    std::vector<Shape> within;
    for (const size_t face : index.within(area))
      if (checked(GEOSPreparedContains_r(geos(), prepared.get(), index.at(face)))) within.push_back(faces[face]);
    if (within.size() < 2)
      untouched.addParts(polygonsOf(area, given));
    else
      std::ranges::move(within, std::back_inserter(pieces));
  }
  if (pieces.empty()) return pieces;
  interpolateAtCut(pieces, polygon);
  std::ranges::sort(pieces, {}, [](const Shape& piece) {
    const WKSEnvelope bounds = boundsOf(piece);
    return std::tuple(areaOf(piece), bounds.XMin, bounds.YMin);
  });
  pieces.back().addParts(untouched);
  return pieces;
}

}  // namespace vorn::geometry

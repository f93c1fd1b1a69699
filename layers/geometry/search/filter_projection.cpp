#include "geometry/search/filter_projection.h"

#include <algorithm>
#include <cmath>

#include "geometry/search/coverage.h"
#include "geometry/search/point_locator.h"
#include "geometry/search/tracing.h"
#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"

namespace vorn::geometry {
namespace {

// Stands in for a point that the target system cannot represent. No stored shape reaches it.
constexpr WKSPoint kUnreachable{1e30, 1e30};

// Returns the polygons or the lines of a GEOS result, whichever `like` consists of.
Shape partsLike(const Shape& like, const GeosGeometry& geometry) {
  return like.hasRings() ? polygonsOf(geometry.get(), Shape()) : linesOf(geometry.get());
}

// The filter takes two steps. The first leads to the longitudes and latitudes that the target system is based on,
// where it is cut to the target's box. The second is the target's own projection, which is continuous in that box.
class FilterProjection {
 public:
  FilterProjection(const System& from, const Reference& to)
      : source_(coverageOf(from)),
        target_(coverageOf(to.system)),
        isSourceGeographic_(from->kind == CoordinateSystem::Kind::Geographic),
        fromSource_(from, source_->geographic),
        datumShift_(source_->geographic, target_->geographic),
        toTarget_(target_->geographic, to.system),
        tolerance_(to.xyTolerance),
        angularTolerance_(to.xyTolerance / defaultTolerance(*to.system) * defaultTolerance(*target_->geographic)) {}

  // Returns true if straight segments between the projected vertices are close enough to the true image of the shape.
  bool keepsForm(const Shape& shape) const {
    if (overrunsMap(boundsOf(shape))) return false;
    for (size_t part = 0; part < shape.partCount(); ++part) {
      const auto points = shape.partPoints(part);
      Place last = placeOf(points[0]);
      if (!isFinite(last.image)) return false;
      double longitude = last.longitude;  // follows the part without jumping at the seam
      for (size_t i = 1; i < points.size(); ++i) {
        const Place middle = placeOf(between(points[i - 1], points[i])), next = placeOf(points[i]);
        if (!isFinite(middle.image) || !isFinite(next.image)) return false;
        if (crossesSeam(last, middle) || crossesSeam(middle, next)) return false;
        const double bend = distance(middle.image, between(last.image, next.image));
        if (bend > distance(last.image, next.image) / 4 + tolerance_) return false;
        longitude = target_->nearestLongitude(next.longitude, target_->nearestLongitude(middle.longitude, longitude));
        last = next;
      }
      // A ring around one pole is turned inside out by a projection around the other.
      const bool circlesPole = shape.hasRings() && std::abs(longitude - last.longitude) > target_->turn / 2;
      if (circlesPole && !enclosesTargetPole(points)) return false;
    }
    return true;
  }

  bool canCut() const noexcept { return source_->isComplete && target_->isComplete; }

  // The shape must be a valid polygon or polyline.
  Shape cutAndTraced(const Shape& shape) const {
    const Shape covered = partsLike(shape, cut(toGeos(shape), source_->outline));
    const Shape geographic = shape.hasRings() ? geographicArea(covered) : geographicLines(covered);
    const Shape image = traced(geographic, tolerance_, [&](WKSPoint point, WKSPoint) { return toTarget_(point); });
    return shape.hasRings() ? closedRings(image) : image;
  }

  bool isWholeEarth(const WKSEnvelope& bounds) const noexcept {
    const double turn = source_->turn;
    return isSourceGeographic_ && bounds.XMax - bounds.XMin >= turn && bounds.YMin <= -turn / 4 &&
           bounds.YMax >= turn / 4;
  }

  // Removes infinite and huge coordinates, with which a cut would lose its precision.
  WKSEnvelope limited(const WKSEnvelope& bounds) const {
    const WKSEnvelope all = boundsOf(source_->outline);
    if (!all.Intersects(bounds)) return {};
    return {std::max(bounds.XMin, all.XMin), std::max(bounds.YMin, all.YMin), std::min(bounds.XMax, all.XMax),
            std::min(bounds.YMax, all.YMax)};
  }

 private:
  struct Place {
    double longitude;
    WKSPoint image;  // not finite outside the target's box
  };
  Place placeOf(WKSPoint point) const {
    const WKSEnvelope& box = target_->box;
    const WKSPoint place = geographicPoint(point, {(box.XMin + box.XMax) / 2, 0});
    const double margin = angularTolerance_;
    const bool isCovered = box.Intersects({place.X - margin, place.Y - margin, place.X + margin, place.Y + margin});
    return {place.X, isCovered ? toTarget_(place) : WKSPoint{NAN, NAN}};
  }
  bool crossesSeam(const Place& a, const Place& b) const {
    return !target_->pole && std::abs(a.longitude - b.longitude) > 0.75 * target_->turn;
  }

  // A vertex beyond the edge of the source's map wraps around to the other side, which can fold a shape without
  // bending it. The margin admits vertices that were rounded across the edge.
  bool overrunsMap(const WKSEnvelope& bounds) const {
    constexpr double kMargin = 1e-3;
    if (isSourceGeographic_) return bounds.XMax - bounds.XMin > (1 + kMargin) * source_->turn;
    const WKSEnvelope map = boundsOf(source_->outline);
    const double margin = kMargin * (map.XMax - map.XMin);
    return !WKSEnvelope{map.XMin - margin, map.YMin - margin, map.XMax + margin, map.YMax + margin}.Contains(bounds);
  }
  bool enclosesTargetPole(std::span<const WKSPoint> ring) const {
    if (!target_->pole) return false;
    const WKSPoint pole = fromSource_.inverse({0, std::copysign(source_->turn / 4, target_->pole)});
    return isFinite(pole) && locate({.points = {ring.begin(), ring.end()}}, pole) != Location::Outside;
  }

  WKSPoint geographicPoint(WKSPoint point, WKSPoint nearby) const {
    const WKSPoint place = fromSource_(point);
    if (!isFinite(place)) return place;
    // A datum shift moves the poles, and scrambles the longitudes around them. Use the shift of a place further off.
    const double highest = 89.9 / 360 * source_->turn, latitude = std::clamp(place.Y, -highest, highest);
    WKSPoint result = datumShift_({place.X, latitude});
    if (latitude != place.Y) result.Y = place.Y * (target_->turn / source_->turn);
    result.X = target_->nearestLongitude(result.X, nearby.X);
    return result;
  }

  // The longitudes of each part are continuous, so they may run beyond the date line. Where the shape follows the
  // source's outline, the inverse projection magnifies every error, and refining would only trace that.
  Shape unwrapped(const Shape& shape) const {
    return traced(
        shape, angularTolerance_, [&](WKSPoint point, WKSPoint nearby) { return geographicPoint(point, nearby); },
        source_->outlineVertices);
  }

  static GeosGeometry cut(GeosGeometry geometry, const Shape& area) {
    return own(GEOSIntersection_r(geos(), geometry.get(), toGeos(area).get()));
  }

  // Moves the shape by whole turns, and returns what lies in the target's box at each position.
  std::vector<Shape> piecesInBox(const Shape& shape) const {
    const WKSEnvelope bounds = boundsOf(shape), &box = target_->box;
    if (box.Contains(bounds)) return {shape};
    std::vector<Shape> pieces;
    const double turn = target_->turn;
    for (double turns = std::ceil((box.XMin - bounds.XMax) / turn); bounds.XMin + turns * turn <= box.XMax; ++turns) {
      Shape moved = shape;
      for (WKSPoint& point : moved.points) point.X += turns * turn;
      pieces.push_back(partsLike(shape, cut(madeValid(toGeos(moved)), makeEnvelope(box))));
    }
    return pieces;
  }

  Shape geographicLines(const Shape& lines) const {
    Shape result(vornGeometryPolyline);
    for (size_t part = 0; part < lines.partCount(); ++part)
      for (const Shape& piece : piecesInBox(unwrapped(lines.extractPart(part)))) result.addParts(piece);
    return result;
  }

  GeosGeometry areaInside(const Shape& ring) const {
    Shape path = unwrapped(ring);
    std::vector<WKSPoint>& points = path.points;
    // A ring around a pole ends a full turn from its start, and is closed along the pole.
    if (!points.empty() && std::abs(points.back().X - points[0].X) > target_->turn / 2) {
      const double pole = std::copysign(target_->turn / 4, source_->pole ? source_->pole : points[0].Y);
      // With fewer digits, adding a turn is exact, and the two ends meet without a gap.
      const double start = points[0].X = std::ldexp(std::round(std::ldexp(points[0].X, 40)), -40);
      const double end = points.back().X = start + std::copysign(target_->turn, points.back().X - start);
      points.insert(points.end(), {{end, pole}, {start, pole}});
    }
    std::vector<GeosGeometry> pieces;
    for (const Shape& piece : piecesInBox(closedRings(path))) pieces.push_back(madeValid(toGeos(piece)));
    return unionOf(std::move(pieces));
  }

  Shape geographicArea(const Shape& polygon) const {
    const std::vector<uint32_t> owners = ringOwners(polygon.points, polygon.breaks);
    std::vector<GeosGeometry> areas;
    for (size_t ring = 0; ring < owners.size(); ++ring) areas.push_back(areaInside(polygon.extractPart(ring)));
    for (size_t ring = 0; ring < owners.size(); ++ring) {
      if (owners[ring] == ring) continue;
      GeosGeometry& outer = areas[owners[ring]];
      outer = own(GEOSDifference_r(geos(), outer.get(), areas[ring].get()));
      areas[ring].reset();
    }
    std::erase(areas, nullptr);
    return polygonsOf(unionOf(std::move(areas)).get(), Shape());
  }

  const std::shared_ptr<const Coverage> source_, target_;
  const bool isSourceGeographic_;
  const PointProjection fromSource_, datumShift_, toTarget_;
  const double tolerance_, angularTolerance_;
};

Shape projectedPoints(const Shape& shape, const System& from, const System& to) {
  const PointProjection projection(from, to);
  Shape result(vornGeometryMultipoint);
  for (const WKSPoint point : shape.points) {
    const WKSPoint image = projection(point);
    result.points.push_back(isFinite(image) ? image : kUnreachable);
  }
  return result;
}

// Without a cut, every point must have an image.
Shape tracedWhole(const Shape& shape, const System& from, const Reference& to) {
  const Shape image = traced(shape, to.xyTolerance, [&](WKSPoint point, WKSPoint) {
    Shape single(vornGeometryPoint);
    single.points = {point};
    project(single, from, to.system);
    return single.points[0];
  });
  return shape.hasRings() ? closedRings(image) : image;
}

}  // namespace

Shape projectedFilter(Shape filter, const System& from, const Reference& to) {
  if (filter.isEmpty() || !needsProjection(from, to.system)) return filter;
  const WKSEnvelope bounds = boundsOf(filter);
  if (filter.type == vornGeometryMultipoint || isOnePoint(bounds)) return projectedPoints(filter, from, to.system);

  const FilterProjection projection(from, to);
  if (filter.type == vornGeometryEnvelope) {
    // This also finds the rows that lie outside the target's box, or on its seam.
    if (projection.isWholeEarth(bounds)) return makeEnvelope({-INFINITY, -INFINITY, INFINITY, INFINITY});
    if (projection.canCut()) filter = makeEnvelope(projection.limited(bounds));
  } else if (!projection.canCut() || projection.keepsForm(filter)) {
    project(filter, from, to.system);
    return filter;
  }
  const GeosGeometry valid = madeValid(toGeos(filter));
  filter = dimensionOf(valid.get()) == 2 ? polygonsOf(valid.get(), Shape()) : linesOf(valid.get());
  return projection.canCut() ? projection.cutAndTraced(filter) : tracedWhole(filter, from, to);
}

}  // namespace vorn::geometry

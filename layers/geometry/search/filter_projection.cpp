#include "geometry/search/filter_projection.h"

#include <algorithm>
#include <cmath>

#include "framework/text/utf8.h"
#include "geometry/references/shape_projection.h"
#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"
#include "geometry/shapes/point_locator.h"
#include "platform/failure.h"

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
      : route_(from, to.system),
        source_(route_.source()),
        target_(route_.target()),
        sourceName_(from->name),
        targetName_(to.system->name),
        isTargetGeographic_(to.system->kind == CoordinateSystem::Kind::Geographic),
        tolerance_(to.xyTolerance),
        angularTolerance_(to.xyTolerance / defaultTolerance(*to.system) * defaultTolerance(*target_.geographic)) {}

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
        longitude = target_.nearestLongitude(next.longitude, target_.nearestLongitude(middle.longitude, longitude));
        last = next;
      }
      // A ring around one pole is turned inside out by a projection around the other.
      const bool circlesPole = shape.hasRings() && std::abs(longitude - last.longitude) > target_.turn / 2;
      if (circlesPole && !enclosesTargetPole(points)) return false;
    }
    return true;
  }

  bool isSourceKnown() const noexcept { return !source_.outline.isEmpty(); }

  // The shape must be a valid polygon or polyline.
  Shape cutAndTraced(const Shape& shape, Cuts cuts) const {
    Shape onMap = placesOnMap(isSourceKnown() ? partsLike(shape, cut(toGeos(shape), source_.outline)) : shape);
    if (target_.isComplete && !target_.box.Contains(boundsOf(onMap)))
      onMap = partsLike(shape, cut(madeValid(toGeos(onMap)), makeEnvelope(target_.box)));
    if (cuts == Cuts::Inside && isTargetGeographic_ && shape.hasRings())
      onMap = continued(onMap, route_.polesIn(shape));
    const Shape image = traced(onMap, tolerance_, [&](WKSPoint place, WKSPoint) {
      return onKnownMap(route_.imageOf(place), target_.isComplete);
    });
    return shape.hasRings() ? closedRings(image) : image;
  }

  bool isWholeEarth(const WKSEnvelope& bounds) const noexcept {
    const double turn = source_.turn;
    return route_.isSourceGeographic() && bounds.XMax - bounds.XMin >= turn && bounds.YMin <= -turn / 4 &&
           bounds.YMax >= turn / 4;
  }

  // Removes infinite and huge coordinates, with which a cut would lose its precision.
  WKSEnvelope limited(const WKSEnvelope& bounds) const {
    const WKSEnvelope all = boundsOf(source_.outline);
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
    const WKSEnvelope& box = target_.box;
    const WKSPoint place = route_.placeOf(point, {(box.XMin + box.XMax) / 2, 0});
    const double margin = angularTolerance_;
    const bool isCovered = box.Intersects({place.X - margin, place.Y - margin, place.X + margin, place.Y + margin});
    return {place.X, isCovered ? route_.imageOf(place) : WKSPoint{NAN, NAN}};
  }
  bool crossesSeam(const Place& a, const Place& b) const {
    return !target_.pole && std::abs(a.longitude - b.longitude) > 0.75 * target_.turn;
  }

  // A vertex beyond the edge of the source's map wraps around to the other side, which can fold a shape without
  // bending it. The margin admits vertices that were rounded across the edge.
  bool overrunsMap(const WKSEnvelope& bounds) const {
    constexpr double kMargin = 1e-3;
    if (route_.isSourceGeographic()) return bounds.XMax - bounds.XMin > (1 + kMargin) * source_.turn;
    const WKSEnvelope map = boundsOf(source_.outline);
    const double margin = kMargin * (map.XMax - map.XMin);
    return !WKSEnvelope{map.XMin - margin, map.YMin - margin, map.XMax + margin, map.YMax + margin}.Contains(bounds);
  }
  bool enclosesTargetPole(std::span<const WKSPoint> ring) const {
    if (!target_.pole) return false;
    const WKSPoint pole = route_.poleInSource(target_.pole > 0 ? 1 : -1);
    return isFinite(pole) && locate({.points = {ring.begin(), ring.end()}}, pole) != Location::Outside;
  }

  // A shape cannot be cut to a map of unknown extent, so it must lie on that map.
  WKSPoint onKnownMap(WKSPoint point, bool isKnown) const {
    if (!isKnown && !isFinite(point))
      throw Failure(E_FAIL,
                    toUtf16("A part of the area cannot be projected from " + sourceName_ + " to " + targetName_ + "."));
    return point;
  }

  // Returns the longitudes and latitudes of the shape, cut at the edge of the target's map.
  Shape placesOnMap(const Shape& shape) const {
    const WKSEnvelope bounds = boundsOf(shape);
    const double end = bounds.XMin + source_.turn;
    if (route_.isSourceGeographic() && bounds.XMax > end) {  // the shape overlaps itself on the earth
      const WKSEnvelope first{bounds.XMin, bounds.YMin, end, bounds.YMax},
          rest{end, bounds.YMin, bounds.XMax, bounds.YMax};
      std::vector<GeosGeometry> pieces;
      for (const WKSEnvelope& window : {first, rest})
        pieces.push_back(madeValid(toGeos(placesOnMap(partsLike(shape, cut(toGeos(shape), makeEnvelope(window)))))));
      return partsLike(shape, unionOf(std::move(pieces)));
    }
    // Where the shape follows the source's outline, the inverse projection magnifies every error, and refining would
    // only trace that.
    const Shape places = traced(
        shape, angularTolerance_,
        [&](WKSPoint point, WKSPoint nearby) { return onKnownMap(route_.placeOf(point, nearby), isSourceKnown()); },
        source_.outlineVertices);
    return cutAtSeam(places, shape.hasRings(), route_.seam(angularTolerance_), route_.polesIn(shape)).shape;
  }

  // Continues an area by a few metres beyond the edges of a geographic map, as it does on the earth.
  Shape continued(const Shape& onMap, Poles poles) const {
    const double margin = 1000 * angularTolerance_;
    const WKSEnvelope& map = target_.box;
    const WKSEnvelope wider{map.XMin - margin, map.YMin - margin, map.XMax + margin, map.YMax + margin};
    std::vector<GeosGeometry> pieces;
    for (const double shift : {0.0, -target_.turn, target_.turn}) {
      Shape copy = onMap;
      for (WKSPoint& point : copy.points) point.X += shift;
      if (wider.Intersects(boundsOf(copy))) pieces.push_back(madeValid(toGeos(copy)));
    }
    if (poles.south) pieces.push_back(rectangleToGeos({wider.XMin, wider.YMin, wider.XMax, map.YMin}));
    if (poles.north) pieces.push_back(rectangleToGeos({wider.XMin, map.YMax, wider.XMax, wider.YMax}));
    return pieces.size() > 1 ? polygonsOf(cut(unionOf(std::move(pieces)), makeEnvelope(wider)).get(), Shape()) : onMap;
  }

  static GeosGeometry cut(GeosGeometry geometry, const Shape& area) {
    return own(GEOSIntersection_r(geos(), geometry.get(), toGeos(area).get()));
  }

  const GeographicRoute route_;
  const Coverage &source_, &target_;
  const std::string &sourceName_, &targetName_;
  const bool isTargetGeographic_;
  const double tolerance_, angularTolerance_;
};

Shape projectedPoints(const Shape& shape, const System& from, const System& to) {
  const PointProjection projection(from, to);
  Shape result(vornGeometryMultipoint);
  for (const WKSPoint point : shape.points) {
    const WKSPoint image = projection(point);
    result.points.push_back(isFinite(image) ? image : kUnreachable);
  }
  moveToMap(result.points, to);
  return result;
}

}  // namespace

Shape followedImage(const Shape& shape, const System& from, const Reference& to, Cuts cuts) {
  const FilterProjection projection(from, to);
  const GeosGeometry valid = madeValid(toGeos(shape));
  const bool isArea = dimensionOf(valid.get()) == 2;
  const Shape parts = isArea ? polygonsOf(valid.get(), Shape()) : linesOf(valid.get());
  return projection.cutAndTraced(parts, cuts);
}

Shape projectedFilter(Shape filter, const System& from, const Reference& to, Cuts cuts) {
  if (filter.isEmpty() || !needsProjection(from, to.system)) return filter;
  const WKSEnvelope bounds = boundsOf(filter);
  if (filter.type == vornGeometryMultipoint || isOnePoint(bounds)) return projectedPoints(filter, from, to.system);

  const FilterProjection projection(from, to);
  if (filter.type == vornGeometryEnvelope) {
    // This also finds the rows that lie outside the target's box, or on its seam.
    if (projection.isWholeEarth(bounds)) return makeEnvelope({-INFINITY, -INFINITY, INFINITY, INFINITY});
    if (projection.isSourceKnown()) filter = makeEnvelope(projection.limited(bounds));
  } else if (projection.keepsForm(filter)) {
    project(filter, from, to.system);
    return filter;
  }
  return followedImage(filter, from, to, cuts);
}

}  // namespace vorn::geometry

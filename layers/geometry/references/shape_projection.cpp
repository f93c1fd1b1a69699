#include "geometry/references/shape_projection.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "framework/text/utf8.h"
#include "geometry/shapes/measure.h"
#include "geometry/shapes/point_locator.h"
#include "geometry/shapes/simplify.h"
#include "platform/failure.h"
#include "platform/system/this_thread.h"

namespace vorn::geometry {
namespace {

constexpr double kNearPole = 1 - 1e-10;  // a share of the pole's latitude

bool isGeographic(const System& system) noexcept { return system->kind == CoordinateSystem::Kind::Geographic; }

// Finds out at little cost that a shape stays clear of the edge of the target's map, as almost every shape does.
class EdgeTest {
 public:
  EdgeTest(const System& from, const System& to)
      : source_(isGeographic(from) ? from : geographicSystemOf(*from)),
        isSourceGeographic_(isGeographic(from)),
        isTargetGeographic_(isGeographic(to)) {
    const System target = isTargetGeographic_ ? to : geographicSystemOf(*to);
    const double centre = isTargetGeographic_ ? 0 : originOf(*to).X / target->unitFactor;
    turn_ = turnOf(*source_);
    edge_ = PointProjection(target, source_)({centre, 0}).X - turn_ / 2;
    const PointProjection projection(source_, to);
    for (const double latitude : {-turn_ / 4, turn_ / 4}) poles_.push_back(projection({0, latitude}));
    if (!isSourceGeographic_ && !isTargetGeographic_) findClearArea(from);
  }

  bool isClear(const Shape& shape, const std::vector<WKSPoint>& images) const {
    if (shape.hasRings() && !isTargetGeographic_ && mayCirclePole(boundsOf(images))) return false;
    if (isSourceGeographic_) return isBetweenEdges(boundsOf(shape));
    return isTargetGeographic_ ? !jumps(shape, images) : clear_.Contains(boundsOf(shape));
  }

 private:
  // A ring around the earth may be closed by one long side, which does not cross the edge.
  bool mayCirclePole(const WKSEnvelope& image) const noexcept {
    return std::ranges::any_of(poles_, [&](WKSPoint pole) {
      return image.Intersects({pole.X, pole.Y, pole.X, pole.Y});
    });
  }

  bool isBetweenEdges(const WKSEnvelope& bounds) const noexcept {
    const double margin = turn_ / 3600;  // more than a datum shift moves a place
    const double map = std::floor((bounds.XMin - margin - edge_) / turn_);
    // PROJ may leave a longitude of another turn as it is, unless it also projects it.
    return map == std::floor((bounds.XMax + margin - edge_) / turn_) && (map == 0 || !isTargetGeographic_);
  }

  // A segment on a local map spans less than half a turn, unless it crosses the date line. A pole has no longitude.
  bool jumps(const Shape& shape, const std::vector<WKSPoint>& images) const noexcept {
    for (size_t part = 0; part < shape.partCount(); ++part) {
      const Range range = shape.part(part);
      for (size_t i = range.begin + 1; i < range.end; ++i)
        if (std::abs(images[i].X - images[i - 1].X) > turn_ / 2 || std::abs(images[i].Y) > kNearPole * turn_ / 4)
          return true;
    }
    return false;
  }

  // Looks for a large rectangle in the source's area of use that the edge does not cross.
  void findClearArea(const System& from) {
    const PointProjection projection(source_, from);
    const WKSEnvelope use = areaOfUse(*from);
    const double degree = turn_ / 360;
    std::vector<WKSPoint> images;
    forEachOfGrid({use.XMin * degree, use.YMin * degree, use.XMax * degree, use.YMax * degree}, [&](WKSPoint place) {
      if (const WKSPoint image = projection(place); isFinite(image)) images.push_back(image);
      return true;
    });
    const WKSEnvelope all = boundsOf(images);
    constexpr int kShares = 16;
    for (int share = kShares; share > 0; --share) {
      const double width = (all.XMax - all.XMin) * share / kShares, height = (all.YMax - all.YMin) * share / kShares;
      for (const WKSEnvelope& area : {WKSEnvelope{all.XMin, all.YMin, all.XMin + width, all.YMax},
                                      {all.XMax - width, all.YMin, all.XMax, all.YMax},
                                      {all.XMin, all.YMin, all.XMax, all.YMin + height},
                                      {all.XMin, all.YMax - height, all.XMax, all.YMax}})
        if (isClearArea(area, projection)) {
          clear_ = area;
          return;
        }
    }
  }
  bool isClearArea(const WKSEnvelope& area, const PointProjection& projection) const {
    for (const double latitude : {-turn_ / 4, turn_ / 4}) {  // the edge may end at a pole between two points
      const WKSPoint pole = projection({0, latitude});
      if (area.XMin < pole.X && pole.X < area.XMax && area.YMin < pole.Y && pole.Y < area.YMax) return false;
    }
    double last = NAN;
    return !area.IsEmpty() && forEachOfGrid(area, [&](WKSPoint point) {
      const double longitude = projection.inverse(point).X;
      const double fromEdge = longitude - edge_ - turn_ * std::floor((longitude - edge_) / turn_);
      const bool jumps = std::abs(fromEdge - last) > turn_ / 4;
      last = fromEdge;
      return !jumps && fromEdge > turn_ / 360 && fromEdge < turn_ * 359 / 360;
    });
  }
  // Visits a grid of points row by row, in alternating directions, until the visitor returns false.
  template <class Visit>
  static bool forEachOfGrid(const WKSEnvelope& area, Visit&& visit) {
    constexpr int kSteps = 16;
    for (int row = 0; row <= kSteps; ++row)
      for (int step = 0; step <= kSteps; ++step) {
        const int column = row % 2 ? kSteps - step : step;
        if (!visit(WKSPoint{std::lerp(area.XMin, area.XMax, double(column) / kSteps),
                            std::lerp(area.YMin, area.YMax, double(row) / kSteps)}))
          return false;
      }
    return true;
  }

  const System source_;
  const bool isSourceGeographic_, isTargetGeographic_;
  double turn_;
  std::vector<WKSPoint> poles_;  // in the target
  double edge_;                  // the longitude of the target's western edge in the source's geographic system
  WKSEnvelope clear_;            // in the source system, if both are projected
};

const EdgeTest& edgeTest(const System& from, const System& to) {
  constexpr size_t kCapacity = 64;
  auto& known = ofThisThread<std::map<std::pair<uint64_t, uint64_t>, EdgeTest>>();
  const std::pair key(from->number, to->number);
  if (const auto found = known.find(key); found != known.end()) return found->second;
  if (known.size() >= kCapacity) known.clear();
  return known.emplace(key, EdgeTest(from, to)).first->second;
}

// Cuts a shape whose vertices have the given images at the edge of the target's map.
class ShapeCutter {
 public:
  ShapeCutter(const System& from, const System& to, const Shape& shape, const std::vector<WKSPoint>& images)
      : route_(from, to),
        isTargetGeographic_(isGeographic(to)),
        tolerance_(defaultTolerance(*to)),
        shape_(shape),
        images_(images),
        places_(shape.emptyLike()),
        targetName_(to->name) {}

  // Returns nothing if the map has no edge at which it could tear the shape, or if a vertex lies nowhere on the earth.
  std::optional<Shape> run() {
    if (route_.target().pole) requireNoFarPole();
    if (!route_.target().hasSeam) return std::nullopt;
    if (route_.isSourceGeographic()) requireFewTurns();
    for (size_t part = 0; part < shape_.partCount(); ++part) findPlaces(shape_.part(part));
    if (!std::ranges::all_of(places_.points, isFinite)) return std::nullopt;
    const Seam seam = route_.seam(2 * angularTolerance());
    return imageOf(cutAtSeam(places_, shape_.hasRings(), seam, route_.polesIn(shape_)));
  }

 private:
  // A map around one pole would turn a polygon around the other inside out.
  void requireNoFarPole() const {
    constexpr double kRoundedPole = 1 - 1e-5;  // a share of its latitude, which rounded vertices miss by a little
    const double farPole = -route_.target().pole;
    const Poles inside = route_.polesIn(shape_);
    const auto isFarPole = [&](WKSPoint point) {
      const WKSPoint place = route_.placeOf(point, {0, 0});
      return place.Y / farPole > kRoundedPole;
    };
    if ((farPole < 0 ? inside.south : inside.north) || std::ranges::any_of(shape_.points, isFarPole) ||
        (!inside.south && !inside.north && circlesFarPole()))
      throw Failure(E_FAIL, toUtf16("The shape reaches a pole that is not on the map of " + targetName_ + "."));
  }

  // In a system that has no place for the poles, such as a geographic one, a ring around the earth is closed by one
  // long side. It surrounds the pole of the hemisphere in which it lies. Two such rings are the borders of a zone,
  // which keeps its form.
  bool circlesFarPole() const {
    const double pole = route_.target().pole;
    const WKSPoint middle = route_.imageOf({0, pole});
    const auto isFar = [&](WKSPoint point) { return route_.placeOf(point, {0, 0}).Y * pole < 0; };
    int rings = 0;
    for (size_t part = 0; shape_.hasRings() && part < shape_.partCount(); ++part) {
      if (!std::ranges::all_of(shape_.partPoints(part), isFar)) continue;
      const auto [begin, end] = shape_.part(part);
      const PlanarShape image{.type = vornGeometryRing, .points = {images_.begin() + begin, images_.begin() + end}};
      rings += locate(image, middle) == Location::Inside;
    }
    return rings % 2;
  }

  // A shape is cut once for each turn around the earth. Coordinates that are no longitudes would make countless pieces.
  void requireFewTurns() const {
    constexpr double kMostTurns = 10;
    const WKSEnvelope bounds = boundsOf(shape_);
    if (std::max(-bounds.XMin, bounds.XMax) > kMostTurns * route_.source().turn)
      throw Failure(E_FAIL, toUtf16("The shape circles the earth too often for the map of " + targetName_ + "."));
  }

  // Finds the longitudes and latitudes of a part. A pole lies at the longitudes of both its neighbours, so it becomes a
  // segment along the edge of the map. A ring through a pole starts there.
  void findPlaces(Range part) {
    const bool isRing = shape_.hasRings();
    const size_t segments = part.size() - 1;
    size_t start = 0;
    if (isRing && !route_.isSourceGeographic())
      while (start < segments && !isPole(placeOfFirst(part.begin + start))) ++start;
    if (start == segments) start = 0;
    const auto indexAt = [&](size_t step) {
      const size_t i = start + step;
      return part.begin + (i < part.size() ? i : i - segments);
    };

    if (!places_.points.empty()) places_.breaks.push_back(static_cast<uint32_t>(places_.points.size()));
    const size_t begin = places_.points.size();
    WKSPoint last = placeOfFirst(indexAt(0));
    bool wasPole = isPole(last);
    if (wasPole && segments) last.X = placeAfterPole(indexAt(0), indexAt(1), last).X;
    addPlace(last, indexAt(0));
    for (size_t step = 1; step <= segments; ++step) {
      const size_t from = indexAt(step - 1), to = indexAt(step);
      WKSPoint place = wasPole ? placeAfterPole(from, to, last)
                               : follow(shape_.points[from], last, shape_.points[to], kMostHalvings);
      const bool isAtPole = isPole(place);
      if (isAtPole) place.X = last.X;
      if (wasPole && place.X != last.X) {
        if (!isRing) places_.breaks.push_back(static_cast<uint32_t>(places_.points.size()));
        addPlace({place.X, last.Y}, from);
      }
      addPlace(place, to);
      last = place;
      wasPole = isAtPole;
    }
    if (isRing && wasPole && last.X != places_.points[begin].X) addPlace(places_.points[begin], indexAt(0));
  }
  // On a map with a seam, the vertex after a pole may lie on either edge. It is on the same one as the middle of the
  // side.
  WKSPoint placeAfterPole(size_t pole, size_t next, WKSPoint last) const {
    const auto& [xMin, yMin, xMax, yMax] = route_.source().box;
    const WKSPoint nearby = route_.source().hasSeam ? inTargetUnit({(xMin + xMax) / 2, 0}) : last;
    const WKSPoint middle = route_.placeOf(between(shape_.points[pole], shape_.points[next]), nearby);
    return route_.placeOf(shape_.points[next], isFinite(middle) ? middle : last);
  }
  void addPlace(WKSPoint place, size_t vertex) {
    places_.append(place, shape_.measuresAt(vertex));
    vertices_.push_back(isOnPoleEdge(place) ? kOnEdge : static_cast<uint32_t>(vertex));
  }
  bool isOnPoleEdge(WKSPoint place) const noexcept { return std::abs(place.Y) > kNearPole * route_.target().turn / 4; }
  bool isPole(WKSPoint place) const noexcept {
    return isOnPoleEdge(place) && !route_.isLineInSource(place.Y < 0 ? -1 : 1);
  }

  static constexpr int kMostHalvings = 12;
  static constexpr double kEdgeDeviation = 0.0001;  // per length
  static constexpr double kStripDeviation = 0.001;  // per width
  static constexpr double kInverseError = 3e-7;     // of half a turn

  double angularTolerance() const noexcept { return defaultTolerance(*route_.target().geographic); }
  WKSPoint placeOfFirst(size_t vertex) const {
    const WKSPoint point = shape_.points[vertex];
    const WKSEnvelope& box = route_.target().box;
    return route_.placeOf(point,
                          route_.isSourceGeographic() ? inTargetUnit(point) : WKSPoint{(box.XMin + box.XMax) / 2, 0});
  }
  WKSPoint inTargetUnit(WKSPoint point) const noexcept {
    const double factor = route_.target().turn / route_.source().turn;
    return {point.X * factor, point.Y * factor};
  }
  // Returns the place of `to`, with the longitude that the segment from `from` leads to.
  WKSPoint follow(WKSPoint from, WKSPoint place, WKSPoint to, int halvings) const {
    if (route_.isSourceGeographic()) return route_.placeOf(to, inTargetUnit(to));
    const WKSPoint middle = between(from, to);
    const WKSPoint halfway = route_.placeOf(middle, place), end = route_.placeOf(to, halfway);
    const double limit = route_.target().turn / 8;
    if (!halvings || (std::abs(halfway.X - place.X) <= limit && std::abs(end.X - halfway.X) <= limit)) return end;
    return follow(middle, follow(from, place, middle, halvings - 1), to, halvings - 1);
  }

  // Keeps the images of the given vertices. The edges of the map are followed wherever they are curved.
  Shape imageOf(const SeamCut& pieces) const {
    const WKSEnvelope& box = route_.target().box;
    // Snapping must not move a vertex across the edge of a map, where it could not be projected back.
    const double margin = isTargetGeographic_ ? 0 : angularTolerance();
    const auto onMap = [&](WKSPoint place) {
      return WKSPoint{std::clamp(place.X, box.XMin + margin, box.XMax - margin),
                      std::clamp(place.Y, box.YMin, box.YMax)};
    };
    const auto vertexOf = [&](size_t i) {
      return pieces.sources[i] == kOnEdge ? kOnEdge : vertices_[pieces.sources[i]];
    };
    Shape result = pieces.shape.emptyLike();
    for (size_t part = 0; part < pieces.shape.partCount(); ++part) {
      const Range range = pieces.shape.part(part);
      Shape path = pieces.shape.extractPart(part);
      path.clear();
      for (size_t i = range.begin; i < range.end; ++i) {
        const Measures measures = pieces.shape.measuresAt(i);
        if (const uint32_t vertex = vertexOf(i); vertex != kOnEdge) {
          WKSPoint image = images_[vertex];
          if (isTargetGeographic_) image.X = route_.target().nearestLongitude(image.X, pieces.shape.points[i].X);
          path.append(image, measures);
          continue;
        }
        const WKSPoint place = onMap(pieces.shape.points[i]);
        if (i > range.begin && vertexOf(i - 1) == kOnEdge && !isTargetGeographic_ &&
            isAlongEdge(pieces.shape.points[i - 1], pieces.shape.points[i]))
          followEdge(path, onMap(pieces.shape.points[i - 1]), place, pieces.shape.partPoints(part), measures);
        const WKSPoint image = imageOnEdge(place);
        if (i + 1 == range.end || !repeatsLast(path, image)) path.append(image, measures);
      }
      result.addParts(path);
    }
    return result;
  }

  // A side between two vertices on edges may also cross the whole map.
  bool isAlongEdge(WKSPoint a, WKSPoint b) const noexcept {
    return a.X == b.X || (isOnPoleEdge(a) && isOnPoleEdge(b) && a.Y * b.Y > 0);
  }

  // The inverse of some projections is off by metres at certain latitudes, and fails if that leads off the map.
  WKSPoint imageOnEdge(WKSPoint place) const {
    const WKSPoint image = route_.imageOf(place);
    if (isTargetGeographic_ || isFinite(route_.placeOfImage(image))) return image;
    const WKSEnvelope& box = route_.target().box;
    const double share = 1 - kInverseError;
    const double centre = (box.XMin + box.XMax) / 2;
    return route_.imageOf({centre + (place.X - centre) * share, place.Y});
  }

  // The edge of a pole may be a single point of the map.
  bool repeatsLast(const Shape& path, WKSPoint image) const noexcept {
    return !path.points.empty() && distance(path.points.back(), image) <= tolerance_;
  }

  void followEdge(Shape& path, WKSPoint from, WKSPoint to, std::span<const WKSPoint> piece, Measures measures) const {
    const Shape curve = from.X == to.X ? meridian(from, to) : edgeOfPole(from, to, piece);
    const Measures last = path.measuresAt(path.points.size() - 1);
    for (size_t i = 1; i + 1 < curve.points.size(); ++i) {
      const double ratio = static_cast<double>(i) / static_cast<double>(curve.points.size() - 1);
      if (!repeatsLast(path, curve.points[i])) path.append(curve.points[i], between(last, measures, ratio));
    }
  }

  Shape meridian(WKSPoint from, WKSPoint to) const {
    Shape edge(vornGeometryPath);
    edge.points = {from, to};
    Shape curve = traced(edge, tolerance_, [&](WKSPoint place, WKSPoint) { return imageOnEdge(place); });
    generalize(curve, std::max(tolerance_, kEdgeDeviation * lengthOf(curve)));
    return curve;
  }
  // The piece may be a narrow strip along the edge. So the edge gets a vertex at the longitude of each vertex of the
  // piece, and both sides of the strip bend alike.
  Shape edgeOfPole(WKSPoint from, WKSPoint to, std::span<const WKSPoint> piece) const {
    std::vector<WKSPoint> places = {from, to};
    double width = INFINITY;
    for (const WKSPoint place : piece) {
      if (!((place.X - from.X) * (place.X - to.X) < 0)) continue;
      places.push_back({place.X, from.Y});
      if (place.Y != from.Y) width = std::min(width, distance(route_.imageOf(place), route_.imageOf(places.back())));
    }
    const double direction = to.X - from.X;
    std::ranges::sort(places, {}, [&](WKSPoint place) { return place.X * direction; });
    Shape edge(vornGeometryPath);
    for (const WKSPoint place : places) edge.points.push_back(route_.imageOf(place));
    if (std::isfinite(width)) generalize(edge, std::max(tolerance_, kStripDeviation * width));
    return edge;
  }

  const GeographicRoute route_;
  const bool isTargetGeographic_;
  const double tolerance_;
  const Shape& shape_;
  const std::vector<WKSPoint>& images_;
  Shape places_;                    // longitudes and latitudes
  std::vector<uint32_t> vertices_;  // the vertex of each place, or kOnEdge for a pole
  const std::string& targetName_;
};

}  // namespace

GeographicRoute::GeographicRoute(const System& from, const System& to)
    : source_(coverageOf(from)),
      target_(coverageOf(to)),
      isSourceGeographic_(isGeographic(from)),
      fromSource_(from, source_->geographic),
      datumShift_(source_->geographic, target_->geographic),
      toTarget_(target_->geographic, to) {
  constexpr double kLongestPoint = 1000;  // in metres; PROJ makes the poles of Mollweide's map 200 metres long
  const auto isLine = [&](int hemisphere) {
    const double latitude = hemisphere * source_->turn / 4;
    const WKSPoint pole = poleInSource(hemisphere), other = fromSource_.inverse({source_->turn / 4, latitude});
    // On some conic maps, the pole is an arc, and a side between two of its places leaves the map.
    return distance(pole, other) * from->unitFactor > kLongestPoint &&
           std::abs(fromSource_(between(pole, other)).Y - latitude) < source_->turn / 36000;
  };
  linePoles_ = {isSourceGeographic_ || isLine(-1), isSourceGeographic_ || isLine(1)};
}

WKSPoint GeographicRoute::placeOf(WKSPoint point, WKSPoint nearby) const {
  const WKSPoint place = fromSource_(point);
  if (!isFinite(place)) return place;
  // A datum shift moves the poles, and scrambles the longitudes around them. Use the shift of a place further off.
  const double highest = 89.9 / 360 * source_->turn, latitude = std::clamp(place.Y, -highest, highest);
  WKSPoint result = datumShift_({place.X, latitude});
  if (latitude != place.Y) result.Y = place.Y * (target_->turn / source_->turn);
  result.X = target_->nearestLongitude(result.X, nearby.X);
  return result;
}

WKSPoint GeographicRoute::poleInSource(int hemisphere) const {
  return fromSource_.inverse({0, hemisphere * source_->turn / 4});
}

// On a map with a seam, such as a geographic one, a pole lies on the edge.
Poles GeographicRoute::polesIn(const Shape& shape) const {
  if (source_->hasSeam || !shape.hasRings()) return {};
  const PlanarShape planar = planarOf(shape);
  const auto has = [&](int hemisphere) {
    const WKSPoint pole = poleInSource(hemisphere);
    return isFinite(pole) && locate(planar, pole) == Location::Inside;
  };
  return {has(-1), has(1)};
}

Seam GeographicRoute::seam(double tolerance) const noexcept {
  const WKSEnvelope& box = target_->box;
  return {(box.XMin + box.XMax) / 2 - target_->turn / 2, target_->turn, tolerance};
}

void moveToMap(std::span<WKSPoint> points, const System& system) {
  if (!isGeographic(system)) return;
  const std::shared_ptr<const Coverage> coverage = coverageOf(system);
  for (WKSPoint& point : points) point.X = coverage->nearestLongitude(point.X, 0);
}

bool project(Shape& shape, const System& from, const System& to) {
  if (!needsProjection(from, to) || shape.isEmpty()) return false;
  std::vector<WKSPoint> images = projectedVertices(shape, from, to);
  if (shape.type == vornGeometryPoint || shape.type == vornGeometryMultipoint) moveToMap(images, to);
  if (typeHasParts(shape.type) && !edgeTest(from, to).isClear(shape, images)) {
    if (std::optional<Shape> pieces = ShapeCutter(from, to, shape, images).run()) {
      std::swap(shape, *pieces);
      return !(shape == *pieces);
    }
  }
  const bool changed = images != shape.points;
  shape.points = std::move(images);
  return changed;
}

}  // namespace vorn::geometry

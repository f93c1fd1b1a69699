#include "geometry/references/coverage.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "geometry/shapes/geos.h"
#include "geometry/shapes/measure.h"
#include "platform/system/this_thread.h"

namespace vorn::geometry {
namespace {

// All in degrees.
constexpr double kProbeStep = 5, kFinestProbeStep = 0.05;
constexpr double kRoundTripError = 0.01;
constexpr double kReach = 180 - 1e-10;  // keeps PROJ from moving a point on one edge of the map to the other
constexpr double kEdgeMargin = 1e-6;    // where the edge itself cannot be inverted, as in Hammer's projection
constexpr double kPoleMargin = 1e-4;    // keeps the outline off the poles, where longitude is undefined
// Limits for what a globe and an oblique map of the whole earth show around their middle, in radii of the earth.
constexpr double kGlobeRadius = 1.01, kObliqueRadius = 100;

// Finds the box by growing it from the projection's origin, since PROJ does not say where a projection works.
class CoverageProbe {
 public:
  CoverageProbe(const System& system, Coverage& coverage)
      : coverage_(coverage),
        projection_(coverage.geographic, system),
        degree_(coverage.turn / 360),
        areaOfUse_(areaOfUse(*system)),
        isInterrupted_(isInterrupted(*system)) {
    const WKSPoint radians = originOf(*system);
    const double factor = coverage.geographic->unitFactor;
    origin_ = {radians.X / factor, std::clamp(radians.Y / factor, -89 * degree_, 89 * degree_)};
    besideOrigin_ = origin_.Y - std::copysign(degree_, origin_.Y);
    centre_ = projection_(origin_);
    hasInverse_ = isFinite(projection_.inverse(centre_));
    earthRadius_ = distance(centre_, projection_({origin_.X, besideOrigin_})) * 180 / M_PI;
  }

  void run() {
    // The projection jumps at the gaps of an interrupted map, but a filter may span them, since nothing lies there.
    if (isInterrupted_) {
      const double reach = kReach * degree_;
      coverage_.box = {origin_.X - reach, -90 * degree_, origin_.X + reach, 90 * degree_};
      return;
    }
    growBox();
    WKSEnvelope box = coverage_.box;
    coverage_.isComplete = box.Area() >= 0.9 * areaOfUse_.Area() * degree_ * degree_;
    // Not measured at the origin's latitude: if that is the equator, the point opposite to the origin lies there, too,
    // and an oblique map is torn at that point.
    const double west = origin_.X - kReach * degree_, east = origin_.X + kReach * degree_;
    const double gap = distance(projection_({west, besideOrigin_}), projection_({east, besideOrigin_}));
    const bool isWholeCircle = box.XMax - box.XMin > 359 * degree_, sidesMeet = isWholeCircle && gap < 1;
    const bool isPolar = sidesMeet && surroundsPole();
    if (!isPolar && isGlobe()) {
      coverage_.isComplete = false;
      coverage_.outline = discWithin(kGlobeRadius);
      return;
    }
    if (!isPolar && sidesMeet) {  // an oblique map of the whole earth
      coverage_.outline = discWithin(kObliqueRadius);
      return;
    }
    Shape border(vornGeometryPath);
    if (isPolar) {
      coverage_.pole = std::copysign(90 * degree_, origin_.Y);
      coverage_.box.XMin = origin_.X - 180 * degree_;
      coverage_.box.XMax = origin_.X + 180 * degree_;
      const double farthest = origin_.Y > 0 ? box.YMin : box.YMax;
      border.points = {{box.XMin, farthest}, {box.XMax, farthest}};
    } else {
      coverage_.hasSeam = isWholeCircle;
      if (coverage_.hasSeam && std::isfinite(gap)) {  // the probes may have failed right at the edges
        box.XMin = coverage_.box.XMin = west;
        box.XMax = coverage_.box.XMax = east;
      }
      if (coverage_.hasSeam && hasInverse_ && !isFinite(projection_.inverse(projection_({box.XMin, besideOrigin_})))) {
        box.XMin += kEdgeMargin * degree_;
        box.XMax -= kEdgeMargin * degree_;
      }
      box.YMin = std::max(box.YMin, (kPoleMargin - 90) * degree_);
      box.YMax = std::min(box.YMax, (90 - kPoleMargin) * degree_);
      border = rectangleOf(box);
    }
    const Shape outline = closedRings(traced(border, 1, [&](WKSPoint point, WKSPoint) { return projection_(point); }));
    if (coverage_.isComplete && hasInverse_) coverage_.outline = polygonsOf(madeValid(toGeos(outline)).get(), outline);
  }

 private:
  // Starts with the area of use if possible, since one side that advances far may block its neighbours.
  WKSEnvelope startingBox(double reach) const {
    const WKSEnvelope origin{origin_.X, origin_.Y, origin_.X, origin_.Y}, &area = areaOfUse_;
    if (area.IsEmpty()) return origin;
    const double middle = coverage_.nearestLongitude((area.XMin + area.XMax) / 2 * degree_, origin_.X);
    const double half = (area.XMax - area.XMin) / 2 * degree_;
    const WKSEnvelope box{
        std::clamp(middle - half, origin_.X - reach, origin_.X), std::min(area.YMin * degree_, origin_.Y),
        std::clamp(middle + half, origin_.X, origin_.X + reach), std::max(area.YMax * degree_, origin_.Y)};
    return worksAround(box) ? box : origin;
  }

  // The four sides advance in turn. A side that meets an obstacle halves its step.
  void growBox() {
    const double reach = kReach * degree_;
    WKSEnvelope& box = coverage_.box = startingBox(reach);
    struct {
      double WKSEnvelope::*bound;
      double WKSEnvelope::*opposite;
      double limit;
      double step = kProbeStep;
    } sides[] = {{&WKSEnvelope::YMin, &WKSEnvelope::YMax, -90 * degree_},
                 {&WKSEnvelope::YMax, &WKSEnvelope::YMin, 90 * degree_},
                 {&WKSEnvelope::XMin, &WKSEnvelope::XMax, origin_.X - reach},
                 {&WKSEnvelope::XMax, &WKSEnvelope::XMin, origin_.X + reach}};
    for (bool isGrowing = true; std::exchange(isGrowing, false);)
      for (auto& [bound, opposite, limit, step] : sides) {
        if (box.*bound == limit || step < kFinestProbeStep) continue;
        isGrowing = true;
        WKSEnvelope strip = box;
        strip.*opposite = box.*bound;
        strip.*bound = std::clamp(limit, box.*bound - step * degree_, box.*bound + step * degree_);
        if (worksAround(strip))
          box.*bound = strip.*bound;
        else
          step /= 2;
      }
  }

  // Returns true if a parallel is a circle around the nearer pole. The sides of the box also meet on an oblique map,
  // where the pole lies beside the middle.
  bool surroundsPole() const {
    const WKSPoint pole = projection_({origin_.X, std::copysign(90 * degree_, origin_.Y)});
    const auto radius = [&](double longitude) {
      return distance(pole, projection_({origin_.X + longitude * degree_, std::copysign(45 * degree_, origin_.Y)}));
    };
    const double first = radius(0);
    return std::abs(radius(90) - first) < 1e-6 * first && std::abs(radius(179) - first) < 1e-6 * first;
  }

  // A view from space, such as an orthographic map, shows one side of the earth as a disc that is no larger than the
  // earth itself. Its poles may lie inside, so no box describes what it shows.
  bool isGlobe() const {
    if (!isShown(0, 0)) return false;
    const double radius = shownRadius(0, kGlobeRadius);
    for (double direction = 0; direction < 2 * M_PI; direction += M_PI / 12)
      if (isShown(direction, kGlobeRadius) || std::abs(shownRadius(direction, kGlobeRadius) - radius) > 0.02 * radius)
        return false;
    return true;
  }
  // Returns what the map shows around its middle, up to the given radius.
  Shape discWithin(double limit) const {
    Shape circle(vornGeometryPath);
    circle.points = {{0, 0}, {2 * M_PI, 0}};
    return closedRings(traced(circle, 1e-5 * limit * earthRadius_, [&](WKSPoint direction, WKSPoint) {
      return pointAt(direction.X, shownRadius(direction.X, limit));
    }));
  }
  double shownRadius(double direction, double limit) const {
    double radius = 0;
    for (double step = limit / 2; step > 1e-9; step /= 2)
      if (isShown(direction, radius + step)) radius += step;
    return radius;
  }
  WKSPoint pointAt(double direction, double radius) const {
    return {centre_.X + radius * earthRadius_ * std::cos(direction),
            centre_.Y + radius * earthRadius_ * std::sin(direction)};
  }
  bool isShown(double direction, double radius) const {
    const WKSPoint point = pointAt(direction, radius);
    return distance(projection_(projection_.inverse(point)), point) < 1e-6 * earthRadius_;
  }

  bool worksAround(const WKSEnvelope& strip) const {
    const std::vector<WKSPoint> corners = rectangleOf(strip).points;
    for (size_t i = 1; i < corners.size(); ++i) {
      const WKSPoint from = corners[i - 1], to = corners[i];
      const double pieces = std::ceil(distance(from, to) / (kProbeStep * degree_));
      for (int piece = 1; piece <= pieces; ++piece) {
        const WKSPoint point = between(from, to, piece / pieces);
        if (!roundTrips(point) || !isContinuous(between(from, to, (piece - 1) / pieces), point)) return false;
      }
    }
    return true;
  }

  bool roundTrips(WKSPoint point) const {
    if (!hasInverse_) return true;
    const WKSPoint back = projection_.inverse(projection_(point));
    const double shortening = std::cos(point.Y * coverage_.geographic->unitFactor);
    return std::hypot((coverage_.nearestLongitude(back.X, point.X) - point.X) * shortening, back.Y - point.Y) <
           kRoundTripError * degree_;
  }

  // Halving a segment shortens its image, unless the image jumps.
  bool isContinuous(WKSPoint a, WKSPoint b) const {
    WKSPoint from = projection_(a), to = projection_(b);
    for (int halvings = 0; halvings < 30; ++halvings) {
      const WKSPoint middle = between(a, b), image = projection_(middle);
      if (!isFinite(from) || !isFinite(image) || !isFinite(to)) return false;
      const double first = distance(from, image), second = distance(image, to);
      if (std::max(first, second) <= 0.75 * distance(from, to) + 1) return true;
      (first > second ? b : a) = middle;
      (first > second ? to : from) = image;
    }
    return false;
  }

  Coverage& coverage_;
  const PointProjection projection_;
  const double degree_;
  const WKSEnvelope areaOfUse_;
  const bool isInterrupted_;
  WKSPoint origin_;
  double besideOrigin_;  // a latitude one degree away, towards the equator if possible
  WKSPoint centre_;      // the origin's image
  bool hasInverse_;
  double earthRadius_;  // on the map
};

Coverage findCoverage(const System& system) {
  const bool isProjected = system->kind == CoordinateSystem::Kind::Projected;
  Coverage coverage{.geographic = isProjected ? geographicSystemOf(*system) : system, .outline = Shape()};
  const double turn = coverage.turn = turnOf(*coverage.geographic);
  if (isProjected) {
    CoverageProbe(system, coverage).run();
  } else {
    coverage.box = {-turn / 2, -turn / 4, turn / 2, turn / 4};
    coverage.hasSeam = true;
    // A window on a map may continue beyond the date line on either side.
    coverage.outline = rectangleOf({-1.5 * turn, -turn / 4, 1.5 * turn, turn / 4});
  }
  coverage.outlineVertices.insert(coverage.outline.points.begin(), coverage.outline.points.end());
  return coverage;
}

}  // namespace

double Coverage::nearestLongitude(double longitude, double other) const noexcept {
  return std::abs(other - longitude) > turn / 2 ? longitude + turn * std::round((other - longitude) / turn) : longitude;
}

std::shared_ptr<const Coverage> coverageOf(const System& system) {
  constexpr size_t kCapacity = 64;
  auto& known = ofThisThread<std::map<uint64_t, std::shared_ptr<const Coverage>>>();
  if (const auto found = known.find(system->number); found != known.end()) return found->second;
  if (known.size() >= kCapacity) known.clear();
  return known.emplace(system->number, std::make_shared<Coverage>(findCoverage(system))).first->second;
}

}  // namespace vorn::geometry

#include "geometry/references/tracing.h"

#include <algorithm>
#include <cmath>

#include "geometry/shapes/measure.h"

namespace vorn::geometry {
namespace {

// A segment is first cut into pieces of at most this share of the shape's diagonal, since the middle of a long
// S-shaped curve lies on its chord. Each piece is then halved as long as its middle deviates.
constexpr double kLongestPiece = 1.0 / 16;
constexpr double kDeviationPerLength = 2e-6;  // of a piece
constexpr int kMostHalvings = 12;             // limits the recursion where the projection is not continuous

struct Sample {
  WKSPoint point, image;
};

double distanceToSegment(WKSPoint point, WKSPoint a, WKSPoint b) {
  return distance(point, between(a, b, nearestRatio(a, b, point)));
}

// Appends the vertices that are needed between two samples.
void refine(Sample from, Sample to, double tolerance, int halvings, const PointImage& image,
            std::vector<WKSPoint>& path) {
  const WKSPoint point = between(from.point, to.point);
  const Sample middle{point, image(point, from.image)};
  if (!halvings || !isFinite(middle.image) || distanceToSegment(middle.image, from.image, to.image) <= tolerance)
    return;
  refine(from, middle, tolerance, halvings - 1, image, path);
  path.push_back(middle.image);
  refine(middle, to, tolerance, halvings - 1, image, path);
}

}  // namespace

Shape traced(const Shape& shape, double tolerance, const PointImage& image, const PointSet& settled) {
  const WKSEnvelope bounds = boundsOf(shape);
  const double longest = kLongestPiece * distance({bounds.XMin, bounds.YMin}, {bounds.XMax, bounds.YMax});
  Shape result(vornGeometryPolyline);
  for (size_t part = 0; part < shape.partCount(); ++part) {
    Shape path(vornGeometryPath);
    Sample last{{}, {NAN, NAN}};
    const auto advanceTo = [&](WKSPoint point) {
      const bool isRefined = !path.points.empty() && !(settled.contains(last.point) && settled.contains(point));
      // The longitude may change by almost a full turn, for example close to a pole on a sinusoidal map. It is
      // followed by way of the middle, because one step cannot be told from its opposite.
      const WKSPoint middle = isRefined ? image(between(last.point, point), last.image) : last.image;
      const Sample next{point, image(point, isFinite(middle) ? middle : last.image)};
      if (!isFinite(next.image)) return;
      if (isRefined)
        refine(last, next, std::max(tolerance, kDeviationPerLength * distance(last.image, next.image)), kMostHalvings,
               image, path.points);
      path.points.push_back(next.image);
      last = next;
    };
    const auto points = shape.partPoints(part);
    advanceTo(points[0]);
    for (size_t i = 1; i < points.size(); ++i) {
      const double pieces = std::ceil(distance(points[i - 1], points[i]) / longest);
      for (int piece = 1; piece <= pieces; ++piece) advanceTo(between(points[i - 1], points[i], piece / pieces));
    }
    result.addParts(path);
  }
  return result;
}

Shape closedRings(const Shape& lines) {
  Shape polygon(vornGeometryPolygon);
  for (size_t part = 0; part < lines.partCount(); ++part) {
    Shape ring = lines.extractPart(part);
    ring.type = vornGeometryRing;
    if (ring.points.size() == 1 || ring.points.front() != ring.points.back()) ring.points.push_back(ring.points[0]);
    polygon.addParts(ring);
  }
  return polygon;
}

}  // namespace vorn::geometry

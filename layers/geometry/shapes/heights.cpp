/*
 * Fills in missing Z values, gives Z and M to vertices that a cut has added, finds vertical
 * segments and fits a plane to heights. NaN marks a missing Z, and gaps are interpolated by the
 * length along the part in X and Y. At cuts, values are collected in one map by place that all
 * pieces share: first for vertices on the polygon's boundary, then along each ring between known
 * vertices, and finally they are written into the pieces.
 */
#include "geometry/shapes/heights.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "geometry/shapes/measure.h"
#include "geometry/shapes/near_sides.h"

namespace vorn::geometry {
namespace {

auto countMissing(const Shape& shape) {
  return std::ranges::count_if(shape.z, [](double z) { return std::isnan(z); });
}

// Gives a ring's first and closing vertex the same Z. If it is missing, it is interpolated between the last and
// the first vertex that have one.
void closeRing(Shape& shape, Range ring) {
  const auto hasZ = [&](size_t i) { return !std::isnan(shape.z[i]); };
  size_t next = ring.begin, last = ring.end - 1;
  while (next < ring.end && !hasZ(next)) ++next;
  // Without any Z in the ring there is nothing to spread. This return also guarantees that the
  // backward search below ends.
  if (next == ring.end) return;
  while (!hasZ(last)) --last;
  if (next > ring.begin) {
    // The gap runs across the closing point. If the last known Z is 10 at a distance of 1 before
    // it, and the next is 20 at a distance of 3 after it, the ratio is 1 / 4 and the Z becomes
    // 12.5.
    const double before = lengthBetween(shape, last, ring.end - 1), after = lengthBetween(shape, ring.begin, next);
    // A `before` of 0 means that the last known vertex lies at the closing point, so its Z is
    // taken. The test also avoids 0 / 0.
    const double ratio = before > 0 ? before / (before + after) : 0;
    shape.z[ring.begin] = std::lerp(shape.z[last], shape.z[next], ratio);
  }
  // The first vertex wins, even if the closing one had a different Z.
  shape.z[ring.end - 1] = shape.z[ring.begin];
}

}  // namespace

bool fillMissingZs(Shape& shape) {
  const auto missing = countMissing(shape);
  if (!missing) return false;
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    // This must come first, so that a ring's gaps have known values at both ends, unless it has no
    // Z at all.
    if (shape.hasRings()) closeRing(shape, range);
    std::optional<size_t> last;  // the latest vertex that has a Z
    for (size_t i = range.begin; i < range.end; ++i) {
      if (std::isnan(shape.z[i])) continue;
      // Each known vertex fills the gap before it. Z values of 10, NaN, NaN, 40 at equal distances
      // become 10, 20, 30, 40.
      const size_t first = last ? *last + 1 : range.begin;
      const double length = last ? lengthBetween(shape, *last, i) : 0;
      double along = 0;
      for (size_t gap = first; gap < i; ++gap) {
        if (last) along += lengthBetween(shape, gap - 1, gap);
        // `length` is 0 without an earlier known vertex, or if the vertices coincide. The gap then
        // copies the Z that follows it.
        shape.z[gap] = length > 0 ? std::lerp(shape.z[*last], shape.z[i], along / length) : shape.z[i];
      }
      last = i;
    }
    // Vertices after the last known Z copy it. In a part without any Z, the loop starts at its end
    // and does nothing.
    for (size_t gap = last ? *last + 1 : range.end; gap < range.end; ++gap) shape.z[gap] = shape.z[*last];
  }
  return countMissing(shape) < missing;
}

namespace {

// The vertices that a cut has added, with their values as far as they are known.
using AddedVertices = std::unordered_map<WKSPoint, std::optional<Measures>, PointHash>;

void measureOnBoundary(AddedVertices& added, const Shape& polygon) {
  std::vector<WKSPoint> places;
  for (const auto& [place, values] : added) places.push_back(place);
  const WKSEnvelope bounds = boundsOf(polygon);
  // The tolerance grows with the largest absolute coordinate: at 5,000,000 it is 0.000005.
  const double rounding = 1e-12 * std::max({-bounds.XMin, -bounds.YMin, bounds.XMax, bounds.YMax});
  forEachNearSide(polygon, places, rounding, [&](size_t side, size_t i, const Nearest& nearest) {
    std::optional<Measures>& values = added.at(places[i]);
    // The first side reported for a place sets its values, and later ones do not change them.
    if (!values) values = between(polygon.measuresAt(side), polygon.measuresAt(side + 1), nearest.ratio);
  });
}

// Interpolates along the ring between the vertices that have values.
void measureAlong(AddedVertices& added, const Shape& piece, Range ring) {
  // The closing vertex repeats the first, so steps wrap at one less than the size: in a ring of
  // five vertices, step 5 is vertex 1.
  const size_t count = ring.size() - 1;
  const auto indexAt = [&](size_t step) { return ring.begin + step % count; };
  const auto valuesAt = [&](size_t step) -> std::optional<Measures> {
    const auto vertex = added.find(piece.points[indexAt(step)]);
    // A vertex that is not in the map was not added, and the piece holds its values. An added one
    // may still be unknown, which is an empty optional.
    return vertex == added.end() ? piece.measuresAt(indexAt(step)) : vertex->second;
  };
  size_t start = 0;
  while (start < count && !valuesAt(start)) ++start;
  if (start == count) return;
  const auto lengthBetweenSteps = [&](size_t from, size_t to) {
    double length = 0;
    for (size_t step = from; step < to; ++step)
      length += distance(piece.points[indexAt(step)], piece.points[indexAt(step + 1)]);
    return length;
  };
  // Goes once around the ring and ends at the starting vertex, so that a gap across the closing
  // point is filled too.
  for (size_t from = start, to = start + 1; to <= start + count; ++to) {
    const auto last = valuesAt(to);
    if (!last) continue;
    const Measures first = *valuesAt(from);
    const double length = to > from + 1 ? lengthBetweenSteps(from, to) : 0;
    double along = 0;
    for (size_t step = from + 1; step < to; ++step) {
      along += lengthBetweenSteps(step - 1, step);
      // `length` is not 0 here, because an unknown vertex lies at another place than a known one.
      // Storing the result in the shared map makes it a known value for the pieces that follow.
      added[piece.points[indexAt(step)]] = between(first, *last, along / length);
    }
    from = to;
  }
}

}  // namespace

void interpolateAtCut(std::span<Shape> pieces, const Shape& polygon) {
  if (!polygon.hasZ && !polygon.hasM) return;
  // Vertices are recognized by their exact coordinates; everything else in the pieces counts as
  // added.
  const std::unordered_set<WKSPoint, PointHash> given(polygon.points.begin(), polygon.points.end());
  AddedVertices added;
  for (const Shape& piece : pieces)
    for (const WKSPoint point : piece.points)
      if (!given.contains(point)) added.emplace(point, std::nullopt);
  // Must precede the loop below, which interpolates along a cut between the values found on the
  // boundary.
  measureOnBoundary(added, polygon);
  for (Shape& piece : pieces) {
    for (size_t part = 0; part < piece.partCount(); ++part) measureAlong(added, piece, piece.part(part));
    for (size_t i = 0; i < piece.points.size(); ++i) {
      const auto vertex = added.find(piece.points[i]);
      // Vertices that are still unknown keep what the piece has for them.
      if (vertex == added.end() || !vertex->second) continue;
      if (piece.hasZ) piece.z[i] = vertex->second->z;
      if (piece.hasM) piece.m[i] = vertex->second->m;
    }
  }
}

bool hasVerticalSegments(const Shape& shape) noexcept {
  if (!shape.hasZ) return false;
  for (size_t part = 0; part < shape.partCount(); ++part) {
    const Range range = shape.part(part);
    for (size_t i = range.begin + 1; i < range.end; ++i)
      if (shape.points[i] == shape.points[i - 1] && std::abs(shape.z[i] - shape.z[i - 1]) > 0) return true;
  }
  return false;
}

// Fits z = a x + b y + c by least squares. The coordinates are taken relative to their mean, because large map
// coordinates would use up the precision.
bool takeZsFromPlane(Shape& shape, const Shape& source) {
  if (!source.hasZ) return false;
  double count = 0, x = 0, y = 0, z = 0;
  const auto forEachHeight = [&](auto&& visit) {
    // Vertices without a Z are skipped in both passes, so the mean and the sums cover the same
    // points.
    for (size_t vertex = 0; vertex < source.vertexCount(); ++vertex)
      if (const size_t i = source.vertexIndex(vertex); !std::isnan(source.z[i])) visit(source.points[i], source.z[i]);
  };
  forEachHeight([&](WKSPoint p, double height) { ++count, x += p.X, y += p.Y, z += height; });
  if (count < 3) return false;
  x /= count, y /= count, z /= count;
  double xx = 0, xy = 0, yy = 0, xz = 0, yz = 0;
  forEachHeight([&](WKSPoint p, double height) {
    const double dx = p.X - x, dy = p.Y - y, dz = height - z;
    xx += dx * dx, xy += dx * dy, yy += dy * dy, xz += dx * dz, yz += dy * dz;
  });
  // The determinant of the two equations for a and b. It is 0 if the points are collinear in X and
  // Y, as the slope across their line is then undetermined.
  const double determinant = xx * yy - xy * xy;
  constexpr double kFlat = 1e-12;  // below this, the points count as collinear
  // Comparing with the squared spread makes the limit independent of the scale. The points (0, 0),
  // (1, 0), (0, 1) give 1/3 against a spread of 16/9 and pass. The negation also rejects NaN.
  if (!(determinant > kFlat * (xx + yy) * (xx + yy))) return false;
  const double a = (xz * yy - yz * xy) / determinant, b = (yz * xx - xz * xy) / determinant;
  // Done after the last check, so that a shape stays unchanged when the function returns false.
  shape.setZAware(true);
  for (size_t i = 0; i < shape.points.size(); ++i)
    shape.z[i] = z + a * (shape.points[i].X - x) + b * (shape.points[i].Y - y);
  return true;
}

}  // namespace vorn::geometry

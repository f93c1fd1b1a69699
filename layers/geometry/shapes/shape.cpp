/*
 * Stores and edits a shape as flat arrays: all vertices in `points`, parallel `z` and `m` values
 * when the shape is aware of them, and in `breaks` the start of each part after the first. Every
 * edit has to keep these arrays in step. Rings are stored closed, with the first vertex repeated
 * at the end, and `add` maintains that while vertices arrive one by one.
 */
#include "geometry/shapes/shape.h"

#include <algorithm>
#include <cmath>

#include "platform/failure.h"

namespace vorn::geometry {
namespace {

// Marks a vertex that has no Z or M in an aware shape.
constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

// NaN equals NaN here, so two missing values match.
bool sameNumber(double a, double b) { return a == b || (a != a && b != b); }

// Switching on gives each existing vertex a NaN, and switching off discards the values. An
// unchanged flag returns early, which keeps values already set.
void setAware(bool& flag, std::vector<double>& values, size_t count, bool aware) {
  if (flag == aware) return;
  aware ? values.assign(count, kNone) : values.clear();
  flag = aware;
}

// Adds exactly `count` values to an aware shape, NaN where the other shape has none, so the array
// stays as long as `points`.
void appendValues(bool aware, std::vector<double>& values, bool otherAware, const std::vector<double>& others,
                  size_t count) {
  if (!aware) return;
  if (otherAware)
    values.insert(values.end(), others.begin(), others.end());
  else
    values.resize(values.size() + count, kNone);
}

// Returns the minimum and the maximum, ignoring NaN, as the values for an envelope's two corners.
std::vector<double> rangeOf(const std::vector<double>& values) {
  std::vector<double> range{kNone, kNone};
  for (const double value : values) {
    // `fmin` and `fmax` return the other operand if one is NaN. The values NaN, 5, 3 give 3 and 5,
    // and the result stays NaN only if no value is a number.
    range[0] = std::fmin(range[0], value);
    range[1] = std::fmax(range[1], value);
  }
  return range;
}

template <class T>
void makeRoom(std::vector<T>& values, size_t more) {
  // At least doubling keeps repeated small requests from reallocating each time: a full vector of
  // 100 asked for 2 more reserves 200, not 102.
  if (values.capacity() - values.size() < more) values.reserve(std::max(values.size() * 2, values.size() + more));
}

}  // namespace

bool isFinite(WKSPoint point) noexcept { return std::isfinite(point.X) && std::isfinite(point.Y); }

bool Shape::isEmpty() const noexcept {
  // A point or an envelope can hold vertices and still be empty, which a NaN coordinate marks.
  if (type == vornGeometryPoint || type == vornGeometryEnvelope)
    return points.empty() || std::ranges::any_of(points, [](WKSPoint p) { return std::isnan(p.X) || std::isnan(p.Y); });
  return points.empty();
}

bool Shape::isValidVertex(WKSPoint point) const noexcept {
  // An envelope may have infinite corners, but not NaN, which would make it empty.
  return type == vornGeometryEnvelope ? !std::isnan(point.X) && !std::isnan(point.Y) : isFinite(point);
}

void Shape::clear() noexcept {
  points.clear();
  z.clear();
  m.clear();
  breaks.clear();
  closing.reset();
}

Shape Shape::emptyLike() const noexcept {
  Shape result(type);
  result.hasZ = hasZ;
  result.hasM = hasM;
  return result;
}

void Shape::setZAware(bool aware) { setAware(hasZ, z, points.size(), aware); }
void Shape::setMAware(bool aware) { setAware(hasM, m, points.size(), aware); }

void Shape::makeRoomFor(size_t count) {
  makeRoom(points, count);
  if (hasZ) makeRoom(z, count);
  if (hasM) makeRoom(m, count);
}

size_t Shape::vertexIndex(size_t vertex) const noexcept {
  if (!hasRings()) return vertex;
  // Binary search for the vertex's ring. Ring i is preceded by i closing vertices, which callers do not count.
  size_t low = 0, high = breaks.size();
  while (low < high) {
    const size_t middle = (low + high) / 2;
    // Two triangles are stored as 8 points with a break at 4. Vertex 3 is the first of the second
    // ring: 4 - 1 <= 3 moves `low` to 1, giving index 4. Vertex 2 stays at 2.
    breaks[middle] - (middle + 1) <= vertex ? low = middle + 1 : high = middle;
  }
  return vertex + low;
}

void Shape::add(WKSPoint point, Measures measures) {
  if (!isFinite(point)) throw Failure(E_INVALIDARG, u"X and Y must be finite.");
  // One call stores up to two vertices: a new ring's start and its copy, or a held-back vertex and
  // the new one.
  makeRoomFor(2);
  if (!hasRings()) {
    // A point has one vertex, so a new one replaces it.
    if (type == vornGeometryPoint) clear();
    return append(point, measures);
  }
  if (points.empty()) {
    append(point, measures);
    return append(point, measures);
  }
  const Range ring = part(partCount() - 1);
  const size_t first = ring.begin;
  // Overwrites the old closing vertex and appends a new copy of the first, so the ring is closed
  // after each call: A A becomes A B A, then A B C A.
  const auto insert = [&](WKSPoint p, Measures pm) {
    const size_t last = points.size() - 1;
    append(points[first], measuresAt(first));
    points[last] = p;
    if (hasZ) z[last] = pm.z;
    if (hasM) m[last] = pm.m;
  };
  // The held-back vertex turned out not to be the last of the ring, so it is stored as an ordinary
  // one before the new vertex.
  if (closing) insert(points[first], *closing);
  closing.reset();
  // With A B C A stored, adding A only repeats the closing vertex, so just its measures are kept.
  // If D follows, the ring becomes A B C A D A. A shorter ring stores the repeated vertex at once.
  if (ring.size() > 3 && point == points[first])
    closing = measures;
  else
    insert(point, measures);
}

Shape Shape::extractPart(size_t index) const {
  const Range range = part(index);
  Shape result(hasRings() ? vornGeometryRing : vornGeometryPath);
  result.hasZ = hasZ;
  result.hasM = hasM;
  result.points.assign(points.begin() + range.begin, points.begin() + range.end);
  if (hasZ) result.z.assign(z.begin() + range.begin, z.begin() + range.end);
  if (hasM) result.m.assign(m.begin() + range.begin, m.begin() + range.end);
  return result;
}

void Shape::addParts(const Shape& other) {
  if (other.points.empty()) return;
  // A held-back vertex belongs to the ring that was last until now, and must not end up in an
  // added one.
  closing.reset();
  const size_t own = points.size();
  if (own + other.points.size() > std::numeric_limits<int32_t>::max()) throw Failure(E_OUTOFMEMORY);
  makeRoomFor(other.points.size());
  makeRoom(breaks, other.partCount());
  // The first added part needs its own break unless it starts the shape. With 5 points here and a
  // break at 4 in the other shape, the new breaks are 5 and 9.
  if (own && type != vornGeometryMultipoint) breaks.push_back(static_cast<uint32_t>(own));
  for (const uint32_t begin : other.breaks) breaks.push_back(static_cast<uint32_t>(own + begin));
  points.insert(points.end(), other.points.begin(), other.points.end());
  appendValues(hasZ, z, other.hasZ, other.z, other.points.size());
  appendValues(hasM, m, other.hasM, other.m, other.points.size());
}

// The index counts stored vertices, including closing ones, unlike the argument of `vertexIndex`.
Shape Shape::pointAt(const Shape& shape, size_t index) {
  Shape result(vornGeometryPoint);
  result.points = {shape.points[index]};
  result.hasZ = shape.hasZ;
  result.hasM = shape.hasM;
  if (shape.hasZ) result.z = {shape.z[index]};
  if (shape.hasM) result.m = {shape.m[index]};
  return result;
}

bool Shape::sameVertex(size_t a, size_t b) const noexcept {
  return points[a] == points[b] && (!hasZ || sameNumber(z[a], z[b])) && (!hasM || sameNumber(m[a], m[b]));
}

bool operator==(const Shape& a, const Shape& b) noexcept {
  if (a.type != b.type || a.hasZ != b.hasZ || a.hasM != b.hasM) return false;
  // Empty shapes of the same type and awareness are equal whatever vertices they hold, since NaN
  // coordinates would not compare equal.
  if (a.isEmpty() || b.isEmpty()) return a.isEmpty() == b.isEmpty();
  return a.breaks == b.breaks && a.points == b.points && std::ranges::equal(a.z, b.z, sameNumber) &&
         std::ranges::equal(a.m, b.m, sameNumber);
}

WKSEnvelope boundsOf(std::span<const WKSPoint> points) noexcept {
  WKSEnvelope bounds;
  if (points.empty()) return bounds;
  bounds = {points[0].X, points[0].Y, points[0].X, points[0].Y};
  for (const WKSPoint& point : points) {
    bounds.XMin = std::min(bounds.XMin, point.X);
    bounds.YMin = std::min(bounds.YMin, point.Y);
    bounds.XMax = std::max(bounds.XMax, point.X);
    bounds.YMax = std::max(bounds.YMax, point.Y);
  }
  return bounds;
}

WKSEnvelope boundsOf(const Shape& shape) noexcept {
  // Tests the shape, not just its vector, so that NaN coordinates do not reach the bounds.
  return shape.isEmpty() ? WKSEnvelope() : boundsOf(std::span(shape.points));
}

Shape makeEnvelope(const WKSEnvelope& bounds) {
  Shape result(vornGeometryEnvelope);
  result.points = {{bounds.XMin, bounds.YMin}, {bounds.XMax, bounds.YMax}};
  return result;
}

Shape envelopeOf(const Shape& shape) {
  Shape result = makeEnvelope(boundsOf(shape));
  result.hasZ = shape.hasZ;
  result.hasM = shape.hasM;
  // The minimum goes with the lower left corner and the maximum with the upper right, in the order
  // of `makeEnvelope`.
  if (shape.hasZ) result.z = rangeOf(shape.z);
  if (shape.hasM) result.m = rangeOf(shape.m);
  return result;
}

Shape rectangleOf(const WKSEnvelope& bounds) {
  Shape result(vornGeometryPolygon);
  if (bounds.IsEmpty()) return result;
  // Swapped corners are put in order, which keeps the ring below clockwise.
  const auto [xMin, xMax] = std::minmax(bounds.XMin, bounds.XMax);
  const auto [yMin, yMax] = std::minmax(bounds.YMin, bounds.YMax);
  // Five vertices, because a ring repeats its first one at the end.
  result.points = {{xMin, yMin}, {xMin, yMax}, {xMax, yMax}, {xMax, yMin}, {xMin, yMin}};
  return result;
}

}  // namespace vorn::geometry

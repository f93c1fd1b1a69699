// The value of a geometry: vertices in parts, with optional Z and M values. Each geometry object holds one Shape,
// and the algorithms of this layer work on it.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include <vorn/geometry.h>

namespace vorn::geometry {

struct Range {
  size_t begin, end;
  size_t size() const noexcept { return end - begin; }
};

constexpr bool typeHasRings(vornGeometryType type) noexcept {
  return type == vornGeometryPolygon || type == vornGeometryRing;
}
constexpr bool typeHasParts(vornGeometryType type) noexcept {
  return type == vornGeometryPolyline || type == vornGeometryPolygon || type == vornGeometryMultiPatch;
}
// The Z and M of a vertex. A missing value is NaN.
struct Measures {
  double z = std::numeric_limits<double>::quiet_NaN();
  double m = std::numeric_limits<double>::quiet_NaN();
};
inline Measures between(Measures a, Measures b, double ratio) noexcept {
  return {std::lerp(a.z, b.z, ratio), std::lerp(a.m, b.m, ratio)};
}
inline bool isOnePoint(const WKSEnvelope& bounds) noexcept {
  return bounds.XMin == bounds.XMax && bounds.YMin == bounds.YMax;
}

// Rings, including a polygon's, are stored closed: the last vertex repeats the first. An envelope is stored as its
// lower left and upper right corners. A point or envelope with a NaN coordinate is empty. In all other shapes X
// and Y are finite.
struct Shape {
  explicit Shape(vornGeometryType type = vornGeometryNull) noexcept : type(type) {}

  vornGeometryType type;
  bool hasZ = false;
  bool hasM = false;
  std::vector<WKSPoint> points;
  std::vector<double> z;  // one for each point if hasZ; NaN where missing
  std::vector<double> m;
  std::vector<uint32_t> breaks;  // the index of the first point of each part but the first
  // Set if the latest call of `add` closed the last ring. That vertex counts only if another one follows it.
  std::optional<Measures> closing;

  bool isEmpty() const noexcept;
  bool hasRings() const noexcept { return typeHasRings(type); }
  bool isValidVertex(WKSPoint point) const noexcept;  // only an envelope may have infinite coordinates
  size_t partCount() const noexcept { return points.empty() ? 0 : breaks.size() + 1; }
  Range part(size_t index) const noexcept {
    return {index ? breaks[index - 1] : 0, index < breaks.size() ? breaks[index] : points.size()};
  }
  std::span<const WKSPoint> partPoints(size_t index) const noexcept {
    const Range range = part(index);
    return {points.data() + range.begin, range.size()};
  }

  void clear() noexcept;             // keeps Z and M awareness
  Shape emptyLike() const noexcept;  // has the same type and Z and M awareness
  void setZAware(bool aware);
  void setMAware(bool aware);
  // Reserves memory, so that adding this many points cannot fail halfway.
  void makeRoomFor(size_t count);

  // The number of vertices that callers see, which excludes the closing vertex of each ring.
  size_t vertexCount() const noexcept { return points.size() - (hasRings() ? partCount() : 0); }
  size_t vertexIndex(size_t vertex) const noexcept;  // maps a caller's vertex number to an index into points

  // Appends a vertex to the last part. A ring may be given with or without its closing vertex. Throws E_INVALIDARG
  // unless X and Y are finite.
  void add(WKSPoint point, Measures measures = {});
  // Appends a vertex as it is, also to a ring, which the caller closes.
  void append(WKSPoint point, Measures measures) {
    points.push_back(point);
    if (hasZ) z.push_back(measures.z);
    if (hasM) m.push_back(measures.m);
  }
  Measures measuresAt(size_t i) const noexcept {
    Measures measures;
    if (hasZ) measures.z = z[i];
    if (hasM) measures.m = m[i];
    return measures;
  }
  // Returns a copy of one part, as a path or a ring.
  Shape extractPart(size_t index) const;
  // Appends all parts of another shape.
  void addParts(const Shape& other);
  // Returns one vertex of a shape as a point shape.
  static Shape pointAt(const Shape& shape, size_t index);

  // Compares X, Y, Z and M of two vertices. A missing value equals a missing value.
  bool sameVertex(size_t a, size_t b) const noexcept;
  // Compares type, Z and M awareness and coordinates. A missing value equals a missing value.
  friend bool operator==(const Shape& a, const Shape& b) noexcept;
};

// The bounds of an empty shape are empty. They are always ordered, even for an envelope with swapped corners.
WKSEnvelope boundsOf(std::span<const WKSPoint> points) noexcept;
WKSEnvelope boundsOf(const Shape& shape) noexcept;
// Returns the shape's envelope, including its Z and M ranges if it has those values.
Shape envelopeOf(const Shape& shape);
Shape makeEnvelope(const WKSEnvelope& bounds);
// Returns the bounds as a polygon with one closed ring.
Shape rectangleOf(const WKSEnvelope& bounds);

bool isFinite(WKSPoint point) noexcept;

struct PointHash {
  size_t operator()(WKSPoint point) const noexcept {
    return std::hash<double>()(point.X) * 31 + std::hash<double>()(point.Y);
  }
};

}  // namespace vorn::geometry

// What a geometry is: its vertices, in parts, with optional Z and M values. The component classes
// keep one of these, and all the functions of this layer work on it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include <vorn/geometry.h>

namespace vorn::geometry {

struct Range {
  size_t begin, end;
  size_t size() const noexcept { return end - begin; }
};

// Rings, a polygon's too, are kept closed: the last vertex is the first one again. An envelope is
// its lower left and its upper right corner; a point or an envelope with a NaN is empty.
// Everywhere else X and Y are finite.
struct Shape {
  explicit Shape(vornGeometryType type = vornGeometryNull) noexcept : type(type) {}

  vornGeometryType type;
  bool hasZ = false;
  bool hasM = false;
  std::vector<WKSPoint> points;
  std::vector<double> z;  // one a point while hasZ; NaN where it is missing
  std::vector<double> m;
  std::vector<uint32_t> breaks;  // the first points of the second and all later parts

  bool isEmpty() const noexcept;
  bool hasRings() const noexcept { return type == vornGeometryPolygon || type == vornGeometryRing; }
  bool mayHold(WKSPoint point) const noexcept;  // only an envelope's bounds may be without an end
  size_t partCount() const noexcept { return points.empty() ? 0 : breaks.size() + 1; }
  Range part(size_t index) const noexcept {
    return {index ? breaks[index - 1] : 0, index < breaks.size() ? breaks[index] : points.size()};
  }
  std::span<const WKSPoint> partPoints(size_t index) const noexcept {
    const Range range = part(index);
    return {points.data() + range.begin, range.size()};
  }

  void clear() noexcept;             // keeps Z and M awareness
  Shape emptyLike() const noexcept;  // of the same type and awareness
  void setZAware(bool aware);
  void setMAware(bool aware);
  // Adding so many points then can't fail half way.
  void makeRoomFor(size_t count);

  // The vertices that callers count: all but those that close a ring.
  size_t vertexCount() const noexcept { return points.size() - (hasRings() ? partCount() : 0); }
  size_t vertexIndex(size_t vertex) const noexcept;  // into points

  // At the end of the last part. Raises E_INVALIDARG for a place that isn't one.
  void add(WKSPoint point, double z, double m);
  // Whether the point would end the last ring where it began. Rings are closed by themselves.
  bool endsRing(WKSPoint point) const noexcept;
  // Part `index` as a shape of its own: a path or a ring.
  Shape extractPart(size_t index) const;
  // All parts of another shape behind the own ones.
  void addParts(const Shape& other);
  // Another shape's vertex as a point.
  static Shape pointAt(const Shape& shape, size_t index);

  // Two vertices with the same numbers, or with the same ones missing.
  bool sameVertex(size_t a, size_t b) const noexcept;
  // The same coordinates; a missing Z or M equals a missing one.
  friend bool operator==(const Shape& a, const Shape& b) noexcept;
};

// Empty for an empty shape. Also an envelope's are in order, however its own were put.
WKSEnvelope boundsOf(std::span<const WKSPoint> points) noexcept;
WKSEnvelope boundsOf(const Shape& shape) noexcept;
// With the bounds of Z and M where the shape has them.
Shape envelopeOf(const Shape& shape);
Shape makeEnvelope(const WKSEnvelope& bounds);
// The rectangle that an envelope stands for, as rings are kept.
Shape rectangleOf(const WKSEnvelope& bounds);

bool isFinite(WKSPoint point) noexcept;

struct PointHash {
  size_t operator()(WKSPoint point) const noexcept {
    return std::hash<double>()(point.X) * 31 + std::hash<double>()(point.Y);
  }
};

}  // namespace vorn::geometry

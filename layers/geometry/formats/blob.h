// The binary format in which shapes are stored (a blob). All numbers are little-endian.
//
//   offset 0  version (1 byte), geometry type (1), flags (1), zero (1), point count (4)
//   offset 8  the bounds (XMin, YMin, XMax, YMax), except for a point
//             for types with parts: the part count (4), and the start index of each part but the first (4 each)
//             the points (X, Y), then the Z values, then the M values
//
// The highest bit of a ring's start index marks the ring as a hole of the preceding outer ring. If the flag
// kBlobUnordered is set, the rings are not in that order and the bits cannot be relied on.
#pragma once

#include <bit>
#include <cstring>
#include <span>

#include "geometry/shapes/shape.h"

namespace vorn::geometry {

static_assert(std::endian::native == std::endian::little);

inline constexpr uint8_t kBlobVersion = 1;
enum BlobFlag : uint8_t { kBlobZ = 1, kBlobM = 2, kBlobUnordered = 4 };

struct BlobHeader {
  uint8_t version, type, flags, reserved;
  uint32_t pointCount;
};
static_assert(sizeof(BlobHeader) == 8);

inline vornGeometryType blobType(const void* data, size_t size) noexcept {
  return size < sizeof(BlobHeader) ? vornGeometryNull : vornGeometryType{static_cast<const uint8_t*>(data)[1]};
}

// Returns the bounds of a stored shape without reading its vertices. The bounds are empty if the shape is empty,
// or if the blob is too short or has an unknown version.
inline WKSEnvelope blobBounds(const void* data, size_t size) noexcept {
  BlobHeader header;
  if (size < sizeof header + sizeof(WKSPoint)) return {};
  std::memcpy(&header, data, sizeof header);
  if (header.version != kBlobVersion || header.pointCount == 0) return {};
  const char* body = static_cast<const char*>(data) + sizeof header;
  if (header.type == vornGeometryPoint) {
    WKSPoint point;
    std::memcpy(&point, body, sizeof point);
    return {point.X, point.Y, point.X, point.Y};
  }
  WKSEnvelope bounds;
  if (size >= sizeof header + sizeof bounds) std::memcpy(&bounds, body, sizeof bounds);
  return bounds;
}

size_t blobSize(const Shape& shape) noexcept;
void writeBlob(const Shape& shape, void* data);

// The X and Y values of a stored shape, which is all that spatial relations need. Reuse one object for many shapes
// to avoid allocations.
struct PlanarShape {
  vornGeometryType type = vornGeometryNull;
  WKSEnvelope bounds;
  std::vector<WKSPoint> points;
  std::vector<uint32_t> breaks;
  std::vector<uint32_t> owners;  // the result of ringOwners; empty unless there are several rings

  bool hasRings() const noexcept { return typeHasRings(type); }
};
PlanarShape planarOf(Shape shape);
// Both overloads throw E_FAIL for a damaged blob and leave the shape unchanged. Time and memory are bounded by the
// size of the blob, whatever counts it claims.
void readBlob(const void* data, size_t size, PlanarShape& shape);
// Throws E_INVALIDARG if the blob holds a shape of another type.
void readBlob(const void* data, size_t size, vornGeometryType type, Shape& shape);

}  // namespace vorn::geometry

// Shapes as bytes. All numbers are little-endian.
//
//   0  version 1 | geometry type | flags | 0 | number of points (4)
//   8  a point: X, Y. Everything else: the bounds (XMin, YMin, XMax, YMax), then with parts their
//      number (4) and where the second and later ones begin (4 each); last the points (X, Y)
//      then the Z values, then the M values
//
// The highest bit of a ring's begin marks a hole of the last outer ring before it, unless the flags
// say that the rings stand in no such order.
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

// The bounds of a stored shape, without looking at the rest of it. Empty for an empty shape, and for
// bytes that can't be one.
inline WKSEnvelope blobBounds(const void* data, size_t size) noexcept {
  BlobHeader header;
  if (size < sizeof header + sizeof(WKSPoint)) return {};
  std::memcpy(&header, data, sizeof header);
  if (header.version != kBlobVersion || header.pointCount == 0) return {};
  const char* behind = static_cast<const char*>(data) + sizeof header;
  if (header.type == vornGeometryPoint) {
    WKSPoint point;
    std::memcpy(&point, behind, sizeof point);
    return {point.X, point.Y, point.X, point.Y};
  }
  WKSEnvelope bounds;
  if (size >= sizeof header + sizeof bounds) std::memcpy(&bounds, behind, sizeof bounds);
  return bounds;
}

size_t blobSize(const Shape& shape) noexcept;
void writeBlob(const Shape& shape, void* data);

// The planar part of a stored shape, as relations need it. The memory is used again for the next one.
struct PlanarShape {
  vornGeometryType type = vornGeometryNull;
  WKSEnvelope bounds;
  std::vector<WKSPoint> points;
  std::vector<uint32_t> breaks;
  std::vector<uint32_t> owners;  // as ringOwners gives them; only for several rings
};
// Both raise E_FAIL for damaged bytes, in time and memory that follow their size, and then leave the
// shape as it was.
void readBlob(const void* data, size_t size, PlanarShape& shape);
// Raises E_INVALIDARG for a shape of another type.
void readBlob(const void* data, size_t size, vornGeometryType type, Shape& shape);

}  // namespace vorn::geometry

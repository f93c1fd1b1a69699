/*
 * Turns shapes into blobs and back. Writing takes the buffer size from blobSize, then writeBlob
 * fills the buffer front to back. Reading goes through Reader, whose constructor checks sizes and
 * values before either readBlob touches its target. Hole bits let a reader rebuild ring owners
 * without calling ringOwners, unless a flag says the rings are out of order. The field order and
 * sizes in blobSize, writeBlob and Reader::findValues must change together.
 */
#include "geometry/formats/blob.h"

#include "geometry/shapes/measure.h"
#include "platform/failure.h"

namespace vorn::geometry {
namespace {

constexpr uint32_t kHole = 0x80000000;

[[noreturn]] void throwDamaged() { throw Failure(E_FAIL, u"The bytes of the shape are damaged."); }
void require(bool condition) {
  if (!condition) throwDamaged();
}

struct Writer {
  char* at;
  void put(const void* data, size_t size) {
    // An empty vector may return a null data pointer, which memcpy must not get even for zero
    // bytes.
    if (size) std::memcpy(at, data, size);
    at += size;
  }
  template <class T>
  void put(const std::vector<T>& values, size_t count) {
    put(values.data(), count * sizeof(T));
  }
};

// An array at an address that may be unaligned.
template <class T>
struct Packed {
  const char* at = nullptr;
  // With one part, the points start at 8 + 32 + 4 = 44, which is no multiple of 8, so values are
  // copied out instead of read through a typed pointer.
  T operator[](size_t index) const {
    T value;
    std::memcpy(&value, at + index * sizeof(T), sizeof(T));
    return value;
  }
  void copy(std::vector<T>& values, size_t count) const {
    values.resize(count);
    if (count) std::memcpy(values.data(), at, count * sizeof(T));
  }
};

// Parses a blob. The constructor validates all input, so the members are safe to use afterwards.
class Reader {
 public:
  Reader(const void* data, size_t size) {
    require(size >= sizeof header);
    std::memcpy(&header, data, sizeof header);
    // The known flags add up to 1 + 2 + 4 = 7, so a larger value has a bit this code doesn't know.
    require(header.version == kBlobVersion && header.flags <= (kBlobZ | kBlobM | kBlobUnordered));
    switch (type()) {
      case vornGeometryPoint:
        require(header.pointCount <= 1);
        break;
      case vornGeometryEnvelope:
      case vornGeometryLine:
        require(header.pointCount == 0 || header.pointCount == 2);
        break;
      case vornGeometryMultipoint:
      case vornGeometryPolyline:
      case vornGeometryPolygon:
      case vornGeometryPath:
      case vornGeometryRing:
      case vornGeometryMultiPatch:
        break;
      default:
        throwDamaged();
    }
    // An empty shape is the header alone. partCount then stays 1, so copyBreaks asks for 1 - 1 = 0
    // entries.
    if (header.pointCount)
      findValues(static_cast<const char*>(data), size);
    else
      require(size == sizeof header);
  }

  vornGeometryType type() const { return vornGeometryType{header.type}; }
  bool hasZ() const { return header.flags & kBlobZ; }
  bool hasM() const { return header.flags & kBlobM; }

  void copyBreaks(std::vector<uint32_t>& to) const {
    breaks.copy(to, partCount - 1);
    for (uint32_t& begin : to) begin &= ~kHole;
  }
  // Only valid without kBlobUnordered. A ring without the hole bit becomes the current outer ring
  // and owns itself; a hole gets the last outer ring. If parts 1 and 3 of four are marked, the
  // result is {0, 0, 2, 2}.
  std::vector<uint32_t> owners() const {
    std::vector<uint32_t> result(partCount);
    for (uint32_t part = 1, outer = 0; part < partCount; ++part) {
      if (!(breaks[part - 1] & kHole)) outer = part;
      result[part] = outer;
    }
    return result;
  }

  BlobHeader header;
  WKSEnvelope bounds;
  uint32_t partCount = 1;
  Packed<uint32_t> breaks;
  Packed<WKSPoint> points;
  Packed<double> z, m;

 private:
  void findValues(const char* data, size_t size) {
    const size_t count = header.pointCount;
    size_t at = sizeof header;
    bounds = blobBounds(data, size);
    if (type() != vornGeometryPoint) at += sizeof bounds;
    if (typeHasParts(type())) {
      require(size >= at + sizeof partCount);
      std::memcpy(&partCount, data + at, sizeof partCount);
      require(0 < partCount && partCount <= count);
      at += sizeof partCount;
    }
    const size_t perPoint = sizeof(WKSPoint) + (hasZ() + hasM()) * sizeof(double);
    // The size must match exactly, which ties the claimed counts to the bytes present before
    // anything is allocated from them. Two parts, three vertices and Z take 8 + 32 + 4 + 4 + 3 *
    // 24 = 120 bytes.
    require(size == at + (partCount - 1) * sizeof(uint32_t) + count * perPoint);
    breaks.at = data + at;
    points.at = breaks.at + (partCount - 1) * sizeof(uint32_t);
    z.at = points.at + count * sizeof(WKSPoint);
    m.at = z.at + hasZ() * count * sizeof(double);
    if (type() != vornGeometryEnvelope) checkValues();
  }

  void checkValues() const {
    const size_t count = header.pointCount;
    require(isFinite({bounds.XMin, bounds.YMin}) && isFinite({bounds.XMax, bounds.YMax}));
    bool inside = true;  // false for a NaN too
    for (size_t i = 0; i < count; ++i) {
      const WKSPoint p = points[i];
      inside &= (p.X >= bounds.XMin) & (p.X <= bounds.XMax) & (p.Y >= bounds.YMin) & (p.Y <= bounds.YMax);
    }
    require(inside);
    // Starts must rise strictly and stay between 0 and count, so no part is empty. With 7 points,
    // a single break of 4 gives 0 to 4 and 4 to 7; a break of 7 fails because the last part would
    // be empty.
    size_t begin = 0;
    for (uint32_t part = 1; part <= partCount; ++part) {
      const size_t end = part < partCount ? breaks[part - 1] & ~kHole : count;
      require(begin < end && end <= count);
      // A ring repeats its first vertex at the end. A lone vertex equals itself, so the length is
      // tested too.
      require(!typeHasRings(type()) || (end - begin > 1 && points[begin] == points[end - 1]));
      begin = end;
    }
  }
};

}  // namespace

size_t blobSize(const Shape& shape) noexcept {
  if (shape.isEmpty()) return sizeof(BlobHeader);
  // For n parts, the part count and the n - 1 starts take n numbers together, hence partCount() *
  // 4 bytes.
  return sizeof(BlobHeader) + (shape.type == vornGeometryPoint ? 0 : sizeof(WKSEnvelope)) +
         (typeHasParts(shape.type) ? shape.partCount() * sizeof(uint32_t) : 0) +
         shape.points.size() * (sizeof(WKSPoint) + (shape.hasZ + shape.hasM) * sizeof(double));
}

// data must have room for blobSize(shape) bytes; Writer doesn't check for the end.
void writeBlob(const Shape& shape, void* data) {
  const size_t count = shape.isEmpty() ? 0 : shape.points.size();
  BlobHeader header{kBlobVersion, static_cast<uint8_t>(shape.type), 0, 0, static_cast<uint32_t>(count)};
  header.flags = (shape.hasZ ? kBlobZ : 0) | (shape.hasM ? kBlobM : 0);

  std::vector<uint32_t> breaks;
  if (count) breaks = shape.breaks;
  if (shape.hasRings() && !breaks.empty()) {
    const std::vector<uint32_t> owners = ringOwners(shape.points, breaks);
    uint32_t outer = 0;
    // Owners {0, 0, 2, 2} mark rings 1 and 3 as holes. With {0, 1, 0}, ring 2 belongs to ring 0
    // while the current outer ring is 1, so the flag is set. Ring 0 can't reach breaks[ring - 1]:
    // outer is still 0 then, so an owner equal to it takes the first branch.
    for (uint32_t ring = 0; ring < owners.size(); ++ring) {
      if (owners[ring] == ring)
        outer = ring;
      else if (owners[ring] == outer)
        breaks[ring - 1] |= kHole;
      else
        header.flags |= kBlobUnordered;
    }
  }

  Writer writer{static_cast<char*>(data)};
  writer.put(&header, sizeof header);
  if (count == 0) return;
  if (shape.type != vornGeometryPoint) {
    const WKSEnvelope bounds = boundsOf(shape);
    writer.put(&bounds, sizeof bounds);
  }
  if (typeHasParts(shape.type)) {
    const uint32_t parts = static_cast<uint32_t>(shape.partCount());
    writer.put(&parts, sizeof parts);
    writer.put(breaks, breaks.size());
  }
  writer.put(shape.points, count);
  if (shape.hasZ) writer.put(shape.z, count);
  if (shape.hasM) writer.put(shape.m, count);
}

// Bounds and owners are computed before the points are moved out of the by-value argument.
PlanarShape planarOf(Shape shape) {
  PlanarShape planar{.type = shape.type, .bounds = boundsOf(shape)};
  if (shape.isEmpty()) return planar;
  if (shape.hasRings() && !shape.breaks.empty()) planar.owners = ringOwners(shape.points, shape.breaks);
  planar.points = std::move(shape.points);
  planar.breaks = std::move(shape.breaks);
  return planar;
}

void readBlob(const void* data, size_t size, PlanarShape& shape) {
  const Reader reader(data, size);
  shape.type = reader.type();
  shape.bounds = reader.bounds;
  reader.points.copy(shape.points, reader.header.pointCount);
  reader.copyBreaks(shape.breaks);
  // A reused object may still hold the owners of the previous shape.
  shape.owners.clear();
  if (shape.hasRings() && !shape.breaks.empty())
    shape.owners = reader.header.flags & kBlobUnordered ? ringOwners(shape.points, shape.breaks) : reader.owners();
}

void readBlob(const void* data, size_t size, vornGeometryType type, Shape& shape) {
  const Reader reader(data, size);
  // Checked before the clear below, so a mismatch leaves the shape as it was.
  if (reader.type() != type) throw Failure(E_INVALIDARG, u"The bytes hold another kind of shape.");
  const size_t count = reader.header.pointCount;
  // Clear and reserve first: if an allocation fails, the shape is empty instead of half filled.
  shape.clear();
  shape.type = type;
  shape.hasZ = reader.hasZ();
  shape.hasM = reader.hasM();
  if (shape.hasZ) shape.z.reserve(count);
  if (shape.hasM) shape.m.reserve(count);
  shape.breaks.reserve(reader.partCount - 1);
  reader.points.copy(shape.points, count);
  reader.copyBreaks(shape.breaks);
  if (shape.hasZ) reader.z.copy(shape.z, count);
  if (shape.hasM) reader.m.copy(shape.m, count);
}

}  // namespace vorn::geometry

#include "shapes.h"

#include <bit>
#include <charconv>
#include <cstring>
#include <vector>

namespace postgres {
namespace {

static_assert(std::endian::native == std::endian::little, "The bytes would have to be reversed.");
constexpr uint8_t kLittleEndian = 1;
enum Type : uint32_t { Point = 1, LineString = 2, Polygon = 3, MultiLineString = 5 };

class Writer {
 public:
  template <class T>
  void put(T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void begin(Type type) {
    put(kLittleEndian);
    put<uint32_t>(type);
  }
  std::string bytes;
};

class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}
  template <class T>
  T take() {
    T value;
    if (bytes_.size() < sizeof value) throw Failure{error::DatabaseError, "A shape is truncated."};
    std::memcpy(&value, bytes_.data(), sizeof value);
    bytes_.remove_prefix(sizeof value);
    return value;
  }
  uint32_t begin() {
    if (take<uint8_t>() != kLittleEndian) throw Failure{error::DatabaseError, "A shape has another byte order."};
    return take<uint32_t>();
  }
  std::vector<WKSPoint> takePoints() {
    std::vector<WKSPoint> points;
    for (uint32_t left = take<uint32_t>(); left > 0; --left) points.push_back(take<WKSPoint>());
    return points;
  }

 private:
  std::string_view bytes_;
};

// The last point of a ring repeats the first one in WKB, but not in an IPointCollection.
std::vector<WKSPoint> pointsOf(IGeometry& part, bool isRing) {
  const auto collection = query<IPointCollection>(&part);
  int32_t count = 0;
  check(collection->get_PointCount(&count));
  std::vector<WKSPoint> points(count);
  check(collection->QueryWKSPoints(0, count, points.data()));
  if (isRing && count > 0) points.push_back(points.front());
  return points;
}

}  // namespace

std::string toWkb(IGeometry& shape) {
  Writer out;
  vornGeometryType type{};
  check(shape.get_GeometryType(&type));
  if (type == vornGeometryPoint) {
    WKSPoint point;
    check(query<IPoint>(&shape)->QueryCoords(&point.X, &point.Y));
    out.begin(Point);
    out.put(point);
    return out.bytes;
  }
  const bool isPolygon = type == vornGeometryPolygon;
  if (!isPolygon && type != vornGeometryPolyline) throw Failure{error::NotSupported, "The shape has another type."};
  const auto parts = query<IGeometryCollection>(&shape);
  int32_t count = 0;
  check(parts->get_GeometryCount(&count));
  out.begin(isPolygon ? Polygon : MultiLineString);
  out.put<uint32_t>(count);
  for (int32_t i = 0; i < count; ++i) {
    Ref<IGeometry> part;
    check(parts->get_Geometry(i, part.out()));
    const std::vector<WKSPoint> points = pointsOf(*part, isPolygon);
    if (!isPolygon) out.begin(LineString);
    out.put(static_cast<uint32_t>(points.size()));
    for (const WKSPoint& point : points) out.put(point);
  }
  return out.bytes;
}

Ref<IGeometry> fromWkb(std::string_view bytes) {
  Reader in(bytes);
  const uint32_t type = in.begin();
  if (type == Point) {
    const auto [x, y] = in.take<WKSPoint>();
    const auto point = make<IPoint>(CLSID_Point);
    check(point->PutCoords(x, y));
    return point;
  }
  const bool isPolygon = type == Polygon;
  if (!isPolygon && type != MultiLineString) throw Failure{error::NotSupported, "A stored shape has another type."};
  const auto shape = make<IGeometry>(isPolygon ? CLSID_Polygon : CLSID_Polyline);
  for (uint32_t left = in.take<uint32_t>(); left > 0; --left) {
    if (!isPolygon) in.begin();
    std::vector<WKSPoint> points = in.takePoints();
    if (isPolygon && !points.empty()) points.pop_back();
    const auto part = make<IGeometry>(isPolygon ? CLSID_Ring : CLSID_Path);
    check(query<IPointCollection>(part)->AddWKSPoints(static_cast<int32_t>(points.size()), points.data()));
    check(query<IGeometryCollection>(shape)->AddGeometry(part.get(), nullptr, nullptr));
  }
  return shape;
}

std::string boxText(const WKSEnvelope& bounds) {
  std::string text;
  for (const double each : {bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax}) {
    char number[32];
    text += text.empty() ? "" : ",";
    text.append(number, std::to_chars(number, std::end(number), each).ptr);
  }
  return text;
}

}  // namespace postgres

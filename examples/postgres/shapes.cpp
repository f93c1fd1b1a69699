/*
 * Converts shapes to well-known binary (WKB) and back, and writes bounds as the text of a
 * PostgreSQL box. Writer takes its Z and M flags from the shape once, whereas Reader takes them
 * from the header that it read last, so begin must come before any points. Both sides walk the
 * same structure: a header, the number of parts, then the points of each part.
 */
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
// A polygon with Z and M is thus 3 + 1000 + 2000 = 3003.
constexpr uint32_t kWithZ = 1000, kWithM = 2000;  // are added to the type

class Writer {
 public:
  explicit Writer(IGeometry& shape) {
    check(query<IZAware>(&shape)->get_ZAware(&hasZ_));
    check(query<IMAware>(&shape)->get_MAware(&hasM_));
  }
  template <class T>
  void put(T value) {
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void begin(Type type) {
    put(kLittleEndian);
    put<uint32_t>(type + (hasZ_ ? kWithZ : 0) + (hasM_ ? kWithM : 0));
  }
  void putPoint(IPoint& point) {
    double x = 0, y = 0, z = 0, m = 0;
    check(point.QueryCoords(&x, &y));
    check(point.get_Z(&z));
    check(point.get_M(&m));
    put(x), put(y);
    if (hasZ_) put(z);
    if (hasM_) put(m);
  }
  // The last point of a ring repeats the first one in WKB, but not in an IPointCollection.
  void putPoints(IGeometry& part, bool isRing) {
    const auto points = query<IPointCollection>(&part);
    int32_t count = 0;
    check(points->get_PointCount(&count));
    // A ring of 4 points is written as 5, and i % count turns index 4 into 0, the first point. An
    // empty ring stays at 0, so the loop never divides by zero.
    const int32_t written = isRing && count > 0 ? count + 1 : count;
    put<uint32_t>(written);
    for (int32_t i = 0; i < written; ++i) {
      Ref<IPoint> point;
      check(points->get_Point(i % count, point.out()));
      putPoint(*point);
    }
  }
  std::string bytes;

 private:
  VARIANT_BOOL hasZ_ = VARIANT_FALSE, hasM_ = VARIANT_FALSE;
};

class Reader {
 public:
  // Only a view is kept, so the bytes must outlive the reader.
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}
  // Checks the length before it copies, so truncated input throws instead of being read past its
  // end. The copy is needed because values in WKB are not aligned.
  template <class T>
  T take() {
    T value;
    if (bytes_.size() < sizeof value) throw Failure{error::DatabaseError, "A shape is truncated."};
    std::memcpy(&value, bytes_.data(), sizeof value);
    bytes_.remove_prefix(sizeof value);
    return value;
  }
  Type begin() {
    if (take<uint8_t>() != kLittleEndian) throw Failure{error::DatabaseError, "A shape has another byte order."};
    const auto type = take<uint32_t>();
    // For 3003, both divisions give an odd number, 3 and 1, so both flags are set. For 2003 they
    // give 2 and 1: only M. The remainder of 1000 is the plain type, 3.
    hasZ_ = type / kWithZ % 2 == 1;
    hasM_ = type / kWithM % 2 == 1;
    return static_cast<Type>(type % kWithZ);
  }
  template <class I>
  Ref<I> makeShape(const Guid& clsid) const {
    const auto shape = make<I>(clsid);
    if (hasZ_) check(query<IZAware>(shape)->put_ZAware(VARIANT_TRUE));
    if (hasM_) check(query<IMAware>(shape)->put_MAware(VARIANT_TRUE));
    return shape;
  }
  Ref<IPoint> takePoint() {
    const auto point = makeShape<IPoint>(CLSID_Point);
    // Relies on WKSPoint being just X and Y as two doubles, as in WKB. Z must be taken before M,
    // the order in which putPoint writes them.
    const auto [x, y] = take<WKSPoint>();
    check(point->PutCoords(x, y));
    if (hasZ_) check(point->put_Z(take<double>()));
    if (hasM_) check(point->put_M(take<double>()));
    return point;
  }
  Ref<IGeometry> takePart(bool isRing) {
    const auto part = makeShape<IGeometry>(isRing ? CLSID_Ring : CLSID_Path);
    const auto points = query<IPointCollection>(part);
    std::vector<WKSPoint> positions;  // which are much faster to add than points, but have no Z and M
    for (auto left = take<uint32_t>(); left > 0; --left) {
      // The closing point must be consumed, or the next part would start at the wrong byte, but it
      // is not added: 5 stored points make a ring of 4.
      const bool isRepeated = isRing && left == 1;
      if (!hasZ_ && !hasM_) {
        positions.push_back(take<WKSPoint>());
        if (isRepeated) positions.pop_back();
      } else if (const Ref<IPoint> point = takePoint(); !isRepeated) {
        check(points->AddPoint(point.get(), nullptr, nullptr));
      }
    }
    // With Z or M, the points were added one by one and positions is empty here.
    check(points->AddWKSPoints(static_cast<int32_t>(positions.size()), positions.data()));
    return part;
  }

 private:
  std::string_view bytes_;
  bool hasZ_ = false, hasM_ = false;
};

}  // namespace

std::string toWkb(IGeometry& shape) {
  Writer out(shape);
  vornGeometryType type{};
  check(shape.get_GeometryType(&type));
  if (type == vornGeometryPoint) {
    out.begin(Point);
    out.putPoint(*query<IPoint>(&shape));
    return out.bytes;
  }
  const bool isPolygon = type == vornGeometryPolygon;
  if (!isPolygon && type != vornGeometryPolyline)
    throw Failure{error::GeometryTypeUnsupported, "Only points, polylines and polygons can be stored."};
  const auto parts = query<IGeometryCollection>(&shape);
  int32_t count = 0;
  check(parts->get_GeometryCount(&count));
  out.begin(isPolygon ? Polygon : MultiLineString);
  out.put<uint32_t>(count);
  for (int32_t i = 0; i < count; ++i) {
    Ref<IGeometry> part;
    check(parts->get_Geometry(i, part.out()));
    // Each line of a MultiLineString has a header of its own, but the rings of a polygon have
    // none.
    if (!isPolygon) out.begin(LineString);
    out.putPoints(*part, isPolygon);
  }
  return out.bytes;
}

Ref<IGeometry> fromWkb(std::string_view bytes) {
  Reader in(bytes);
  const Type type = in.begin();
  if (type == Point) return in.takePoint();
  const bool isPolygon = type == Polygon;
  if (!isPolygon && type != MultiLineString)
    throw Failure{error::GeometryTypeUnsupported, "A stored shape has another type."};
  const auto shape = in.makeShape<IGeometry>(isPolygon ? CLSID_Polygon : CLSID_Polyline);
  for (auto left = in.take<uint32_t>(); left > 0; --left) {
    // Skips the header of the line, and sets the flags anew from it for the points that follow.
    if (!isPolygon) in.begin();
    check(query<IGeometryCollection>(shape)->AddGeometry(in.takePart(isPolygon).get(), nullptr, nullptr));
  }
  return shape;
}

// Gives the corners as XMin,YMin,XMax,YMax, such as 1.5,2,3,4. std::to_chars ignores the locale,
// so a decimal comma cannot mix with the separators, and its shortest form reads back as the same
// double. That form has at most 24 characters, so 32 suffice.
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

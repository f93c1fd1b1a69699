// One-line helpers that create and inspect geometries through the public interfaces.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <vector>

#include <vorn/geometry.h>
#include <vorn/geometry_editing.h>
#include <vorn/ref.h>

#include "platform/failure.h"

namespace vorn {

using Points = std::vector<WKSPoint>;

// Builds geometries from plain coordinates and reads them back as plain values, so that tests can
// compare vectors instead of calling interfaces. Builders create an object by its type and fill it
// through an interface that it offers; readers query the interface they need from the geometry
// passed in. HRESULTs are checked with nonfatal expectations, so a failure is recorded in the
// running test and the helper carries on. The templates ask and get do this for single out values,
// and other helpers build on them.
inline Ref<IGeometry> newGeometry(vornGeometryType type) { return create<IGeometry>(geometryClassId(type)); }

// Takes one list of points for each part. Rings need not be closed.
inline Ref<IGeometry> shape(vornGeometryType type, std::initializer_list<Points> parts) {
  auto result = newGeometry(type);
  // A point takes just the first coordinate of the first list, which must exist.
  if (type == vornGeometryPoint) {
    EXPECT_EQ(query<IPoint>(result)->PutCoords(parts.begin()->at(0).X, parts.begin()->at(0).Y), S_OK);
    return result;
  }
  for (const Points& points : parts) {
    const auto collection = query<IGeometryCollection>(result);
    // A geometry that is a collection gets a new ring or path for each list. Otherwise part is the
    // result itself, and the points of all lists go straight into it.
    const auto part =
        collection ? newGeometry(type == vornGeometryPolygon ? vornGeometryRing : vornGeometryPath) : result;
    EXPECT_EQ(query<IPointCollection>(part)->AddWKSPoints(static_cast<int32_t>(points.size()), points.data()), S_OK);
    if (collection) {
      EXPECT_EQ(collection->AddGeometry(part.get(), nullptr, nullptr), S_OK);
    }
  }
  return result;
}
inline Ref<IGeometry> point(double x, double y) { return shape(vornGeometryPoint, {{{x, y}}}); }
inline Ref<IGeometry> multipoint(Points points) { return shape(vornGeometryMultipoint, {points}); }
inline Ref<IGeometry> line(Points points) { return shape(vornGeometryPolyline, {points}); }
inline Ref<IGeometry> polygon(Points points) { return shape(vornGeometryPolygon, {points}); }
// For a positive size, the corners run clockwise from the lower left, and the first is not
// repeated: square(0, 0, 5) gives (0, 0), (0, 5), (5, 5), (5, 0).
inline Points square(double x, double y, double size) {
  return {{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}};
}
// A polygon with a row of square parts. Each is 5 wide, and the next one starts 10 further east.
inline Ref<IGeometry> islands(int count) {
  auto result = newGeometry(vornGeometryPolygon);
  const auto part = newGeometry(vornGeometryRing);
  for (int i = 0; i < count; ++i) {
    // One ring is emptied and refilled for each part, so the parts differ only if AddGeometry
    // takes over the values and not the object. A count of 3 spans x from 0 to 5, 10 to 15 and 20
    // to 25.
    EXPECT_EQ(part->SetEmpty(), S_OK);
    EXPECT_EQ(query<IPointCollection>(part)->AddWKSPoints(4, square(i * 10, 0, 5).data()), S_OK);
    EXPECT_EQ(query<IGeometryCollection>(result)->AddGeometry(part.get(), nullptr, nullptr), S_OK);
  }
  return result;
}
inline Ref<IGeometry> envelope(double xMin, double yMin, double xMax, double yMax) {
  auto result = newGeometry(vornGeometryEnvelope);
  // The bounds are passed on as given, even if a minimum exceeds its maximum.
  const WKSEnvelope bounds{xMin, yMin, xMax, yMax};
  EXPECT_EQ(query<IEnvelope>(result)->PutWKSCoords(&bounds), S_OK);
  return result;
}

// The vector of a move. It does not start at the origin, because only the difference of its ends counts.
inline Ref<ILine> vectorOf(double dx, double dy) {
  auto vector = create<ILine>(CLSID_Line);
  // For example, vectorOf(3, 4) runs from (1, 1) to (4, 5).
  EXPECT_EQ(vector->PutCoords(query<IPoint>(point(1, 1)).get(), query<IPoint>(point(1 + dx, 1 + dy)).get()), S_OK);
  return vector;
}

// Returns all vertices. For an envelope, these are its two corners.
inline Points pointsOf(const Ref<IGeometry>& geometry) {
  // Points and envelopes are handled first, because the code at the end relies on
  // IPointCollection.
  if (const auto place = query<IPoint>(geometry)) {
    WKSPoint at{};
    EXPECT_EQ(place->QueryCoords(&at.X, &at.Y), S_OK);
    return {at};
  }
  if (const auto bounds = query<IEnvelope>(geometry)) {
    WKSEnvelope box;
    EXPECT_EQ(bounds->QueryWKSCoords(&box), S_OK);
    return {{box.XMin, box.YMin}, {box.XMax, box.YMax}};
  }
  const auto collection = query<IPointCollection>(geometry);
  int32_t count = 0;
  EXPECT_EQ(collection->get_PointCount(&count), S_OK);
  Points points(count);
  // With a count of 0 the vector is empty, and data() may be null.
  EXPECT_EQ(collection->QueryWKSPoints(0, count, points.data()), S_OK);
  return points;
}
inline WKSEnvelope boundsOf(const Ref<IGeometry>& geometry) {
  WKSEnvelope bounds;
  EXPECT_EQ(query<IEnvelopeQuery>(geometry)->QueryWKSEnvelope(&bounds), S_OK);
  return bounds;
}

inline std::vector<char> bytesOf(const Ref<IGeometry>& geometry) {
  const auto bytes = query<IGeometryBytes>(geometry);
  int32_t size = 0;
  EXPECT_EQ(bytes->get_ByteCount(&size), S_OK);
  std::vector<char> result(size);
  EXPECT_EQ(bytes->ExportBytes(size, result.data()), S_OK);
  return result;
}

// Calls a method whose last parameter is a VARIANT_BOOL out value, and returns that value.
template <class I, class... Arguments, class... Given>
bool ask(const Ref<I>& object, HRESULT (I::*method)(Arguments...) noexcept, Given... given) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  EXPECT_GE((object.get()->*method)(given..., &answer), S_OK);  // some methods return S_FALSE for false
  // VARIANT_TRUE is -1, so a method that writes a plain 1 fails here.
  EXPECT_TRUE(answer == VARIANT_TRUE || answer == VARIANT_FALSE);
  return answer;
}
// Takes the interface and the value type from the getter and queries the object for that
// interface, so the caller can pass a reference to another one.
template <class I, class Object, class T>
T get(const Object& object, HRESULT (I::*getter)(T*) noexcept) {
  T value{};
  EXPECT_EQ((query<I>(object).get()->*getter)(&value), S_OK);
  return value;
}

inline std::vector<Points> partsOf(const Ref<IGeometry>& geometry) {
  const auto collection = query<IGeometryCollection>(geometry);
  std::vector<Points> parts(get(collection, &IGeometryCollection::get_GeometryCount));
  for (size_t i = 0; i < parts.size(); ++i) {
    Ref<IGeometry> part;
    EXPECT_EQ(collection->get_Geometry(static_cast<int32_t>(i), part.out()), S_OK);
    parts[i] = pointsOf(part);
  }
  return parts;
}

// Stands for a missing Z or M. As NaN it is unequal even to itself, so vectors that hold it do not
// compare equal with ==.
inline constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

// M may be left out and is then NaN, whereas a Z that is left out becomes 0.
struct Vertex {
  double x, y, z, m = kNone;
};
inline Ref<IGeometry> withZs(vornGeometryType type, const std::vector<Vertex>& vertices) {
  const auto geometry = newGeometry(type);
  // Z and M are switched on for the geometry before the first vertex arrives, and for each point
  // before its values are set.
  EXPECT_EQ(query<IZAware>(geometry)->put_ZAware(VARIANT_TRUE), S_OK);
  EXPECT_EQ(query<IMAware>(geometry)->put_MAware(VARIANT_TRUE), S_OK);
  for (const auto& [x, y, z, m] : vertices) {
    const auto place = point(x, y);
    EXPECT_EQ(query<IZAware>(place)->put_ZAware(VARIANT_TRUE), S_OK);
    EXPECT_EQ(query<IMAware>(place)->put_MAware(VARIANT_TRUE), S_OK);
    EXPECT_EQ(query<IPoint>(place)->put_Z(z), S_OK);
    EXPECT_EQ(query<IPoint>(place)->put_M(m), S_OK);
    EXPECT_EQ(query<IPointCollection>(geometry)->AddPoint(query<IPoint>(place).get(), nullptr, nullptr), S_OK);
  }
  return geometry;
}
// The getter chooses which value is read, so Z and M share one loop.
inline std::vector<double> valuesOf(const Ref<IGeometry>& geometry, HRESULT (IPoint::*getter)(double*) noexcept) {
  const auto points = query<IPointCollection>(geometry);
  std::vector<double> values(get(points, &IPointCollection::get_PointCount));
  for (size_t i = 0; i < values.size(); ++i) {
    Ref<IPoint> point;
    EXPECT_EQ(points->get_Point(static_cast<int32_t>(i), point.out()), S_OK);
    values[i] = get(point, getter);
  }
  return values;
}
inline std::vector<double> zsOf(const Ref<IGeometry>& geometry) { return valuesOf(geometry, &IPoint::get_Z); }
inline std::vector<double> msOf(const Ref<IGeometry>& geometry) { return valuesOf(geometry, &IPoint::get_M); }

inline Ref<ISpatialReference> reference(int32_t code) {
  Ref<ISpatialReference> result;
  EXPECT_EQ(create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory)->CreateFromCode(code, result.out()), S_OK);
  return result;
}
// These are EPSG codes. The first system counts in degrees, the other two in metres.
inline constexpr int32_t kWgs84 = 4326, kWebMercator = 3857, kUtm32 = 32632;

inline bool isModified(const Ref<IGeometry>& geometry) { return get(geometry, &IChangeMark::get_IsModified); }
inline void resetMark(const Ref<IGeometry>& geometry) {
  EXPECT_EQ(query<IChangeMark>(geometry)->put_IsModified(VARIANT_FALSE), S_OK);
}
inline bool isEqual(const Ref<IGeometry>& a, const Ref<IGeometry>& b) {
  return ask(query<IClone>(a), &IClone::IsEqual, query<IClone>(b).get());
}
inline Ref<IGeometry> clone(const Ref<IGeometry>& geometry) {
  Ref<IClone> copy;
  EXPECT_EQ(query<IClone>(geometry)->Clone(copy.out()), S_OK);
  // Clone hands out an IClone, so the copy is queried for IGeometry before it is returned.
  return query<IGeometry>(copy);
}

}  // namespace vorn

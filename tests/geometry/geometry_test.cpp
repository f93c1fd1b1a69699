// Behaviour common to all geometries: changes in place, the modified flag, and equality by coordinates.
#include <algorithm>
#include <cmath>

#include <vorn/errors.h>

#include "shapes.h"

namespace vorn {
namespace {

// Makes a fresh point, multipoint, polyline, polygon and envelope near 9 degrees east and 50
// north, so that tests can check rules common to all types in one loop. The tests change a
// geometry through one interface and read it back through helpers such as pointsOf, boundsOf and
// isEqual. Many call resetMark just before the step in question, because building a shape or
// assigning a reference may already have marked it as modified. Others check projection,
// measuring, merging of rings, and what callers get on failure. Expected areas and lengths are
// mostly small enough to work out by hand.
std::vector<Ref<IGeometry>> oneOfEach() {
  return {point(9, 50), multipoint({{9, 50}, {9.5, 50.5}}), line({{9, 50}, {9.5, 50.5}, {10, 50}}),
          polygon(square(9, 50, 0.5)), envelope(9, 50, 9.5, 50.5)};
}

TEST(GeometryTest, ProjectingThereAndBackRestoresTheCoordinates) {
  for (const auto& geometry : oneOfEach()) {
    const auto wgs84 = reference(kWgs84), utm = reference(kUtm32);
    const Points before = pointsOf(geometry);
    ASSERT_EQ(geometry->Project(wgs84.get()), S_OK);  // without a reference, this only assigns one
    EXPECT_EQ(pointsOf(geometry), before);
    resetMark(geometry);
    ASSERT_EQ(geometry->Project(utm.get()), S_OK);
    EXPECT_TRUE(isModified(geometry));
    EXPECT_EQ(get(geometry, &IGeometry::get_SpatialReference), utm.get());
    utm->Release();                                     // the reference that get returned
    EXPECT_NEAR(pointsOf(geometry)[0].X, 500000, 100);  // the zone's central meridian
    EXPECT_NEAR(pointsOf(geometry)[0].Y, 5538630, 100);
    ASSERT_EQ(geometry->Project(wgs84.get()), S_OK);
    // The projected sides of a rectangle are curved, and the new rectangle has to enclose them.
    // Going there and back therefore widens it a little, which the larger tolerance allows for.
    const double near = query<IEnvelope>(geometry) ? 0.01 : 1e-9;  // a rectangle grows each time
    for (size_t i = 0; i < before.size(); ++i) {
      EXPECT_NEAR(pointsOf(geometry)[i].X, before[i].X, near);
      EXPECT_NEAR(pointsOf(geometry)[i].Y, before[i].Y, near);
    }
  }
}

TEST(GeometryTest, ANeedlessProjectionChangesNothing) {
  const auto unknown = create<ISpatialReference>(CLSID_SpatialReference), wgs84 = reference(kWgs84),
             equal = reference(kWgs84);
  const struct {
    const char* what;
    // The expected reference is compared by identity below. An equal reference still replaces the
    // old object, while projecting to null keeps it.
    Ref<ISpatialReference> from, to, after;
  } cases[] = {{"none before", nullptr, wgs84, wgs84}, {"to null", wgs84, nullptr, wgs84},
               {"to itself", wgs84, wgs84, wgs84},     {"to an equal one", wgs84, equal, equal},
               {"undefined", unknown, wgs84, wgs84},   {"to undefined", wgs84, unknown, unknown}};
  for (const auto& [what, from, to, after] : cases)
    for (const auto& geometry : oneOfEach()) {
      SCOPED_TRACE(what);
      const auto before = clone(geometry);
      ASSERT_EQ(geometry->putref_SpatialReference(from.get()), S_OK);
      // Assigning the reference comes first and may mark the geometry, so the mark is reset before
      // the projection. Replacing the reference alone must not count as a modification.
      resetMark(geometry);
      ASSERT_EQ(geometry->Project(to.get()), S_OK);
      EXPECT_FALSE(isModified(geometry));
      EXPECT_EQ(pointsOf(geometry), pointsOf(before));
      Ref<ISpatialReference> now;
      ASSERT_EQ(geometry->get_SpatialReference(now.out()), S_OK);
      EXPECT_EQ(now, after);
    }
}

TEST(GeometryTest, AFailedProjectionLeavesTheShapeUnchanged) {
  // The first vertex can be projected and only the second fails. So the new coordinates may not be
  // written into the line until all of them are known.
  const auto geometry = line({{0, 0}, {0, 95}, {10, 10}});  // no such latitude
  const auto wgs84 = reference(kWgs84);
  ASSERT_EQ(geometry->putref_SpatialReference(wgs84.get()), S_OK);
  resetMark(geometry);
  EXPECT_EQ(geometry->Project(reference(kWebMercator).get()), E_FAIL);
  EXPECT_EQ(pointsOf(geometry), (Points{{0, 0}, {0, 95}, {10, 10}}));
  EXPECT_FALSE(isModified(geometry));
  Ref<ISpatialReference> now;
  ASSERT_EQ(geometry->get_SpatialReference(now.out()), S_OK);
  EXPECT_EQ(now, wgs84);
}

TEST(GeometryTest, AProjectedEnvelopeCoversTheArea) {
  const auto bounds = envelope(0, 40, 20, 60);
  ASSERT_EQ(bounds->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  // On this conic projection parallels become arcs, so the southern edge reaches further south
  // near its middle than at its corners. The points at 9 degrees lie there. A box around the four
  // projected corners alone would leave one of them out.
  const auto corners = multipoint({{0, 40}, {0, 60}, {9, 60}, {20, 40}, {20, 60}, {9, 40}});
  ASSERT_EQ(corners->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  const auto lambert = reference(3034);
  ASSERT_EQ(bounds->Project(lambert.get()), S_OK);
  ASSERT_EQ(corners->Project(lambert.get()), S_OK);
  EXPECT_TRUE(boundsOf(bounds).Contains(boundsOf(corners)));

  // The widest points of the projected circle lie between the points that coarse sampling would hit.
  const auto antarctica = envelope(-180, -90, 180, -60), cape = point(90, -60);
  for (const auto& each : {antarctica, cape}) {
    ASSERT_EQ(each->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    ASSERT_EQ(each->Project(reference(3031).get()), S_OK);
  }
  EXPECT_TRUE(boundsOf(antarctica).Contains(boundsOf(cape)));

  const auto fiji = envelope(1800000, 3900000, 2200000, 4300000);  // crosses the date line
  ASSERT_EQ(fiji->putref_SpatialReference(reference(3460).get()), S_OK);
  ASSERT_EQ(fiji->Project(reference(kWgs84).get()), S_OK);
  // The area lies on both sides of the date line, which one rectangle in degrees can't express. It
  // has to span all longitudes.
  EXPECT_NEAR(boundsOf(fiji).XMin, -180, 1e-9);
  EXPECT_NEAR(boundsOf(fiji).XMax, 180, 1e-9);
}

TEST(GeometryTest, ACutAtTheDateLineInterpolatesHeightsAndMeasures) {
  // Heights and measures depend only on the longitude: per degree, the height grows by 5 and the
  // measure by 10. At the date line, 1 degree from the start, they must be 5 and 11.
  const std::vector<Vertex> corners = {{179, 0, 0, 1}, {181, 0, 10, 21}, {181, 1, 10, 21}, {179, 1, 0, 1}};
  for (const auto type : {vornGeometryPolyline, vornGeometryPolygon}) {
    const auto geometry = withZs(type, corners);
    ASSERT_EQ(geometry->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    ASSERT_EQ(geometry->Project(reference(kWebMercator).get()), S_OK);
    // The polygon becomes two rings of four corners. The polyline goes across and comes back,
    // which makes three parts with 2, 4 and 2 vertices. Both have 8 in total.
    EXPECT_EQ(partsOf(geometry).size(), type == vornGeometryPolygon ? 2u : 3u);
    const Points places = pointsOf(geometry);
    const std::vector<double> heights = zsOf(geometry), measures = msOf(geometry);
    ASSERT_EQ(places.size(), 8u);
    for (size_t i = 0; i < places.size(); ++i) {
      // Half the width of the world in Web Mercator stands for 180 degrees, so this turns X back
      // into a longitude. Places beyond the date line come out negative, and adding 360 makes -179
      // the 181 of the input again.
      const double longitude = places[i].X / 20037508.342789244 * 180, east = longitude + (longitude < 0 ? 360 : 0);
      EXPECT_NEAR(heights[i], (east - 179) * 5, 1e-6);
      EXPECT_NEAR(measures[i], 1 + (east - 179) * 10, 1e-6);
    }
  }
}

TEST(GeometryTest, OnlyAFewTurnsAroundTheEarthAreCutAtTheDateLine) {
  const struct {
    double end;
    HRESULT result;
    // From 0 to 700 degrees the road crosses the date line at 180 and 540, which makes three
    // parts. Four million degrees would be about 11,000 turns, so the projection refuses and
    // leaves the line whole.
    size_t parts;
  } cases[] = {{700, S_OK, 3}, {4e6, E_FAIL, 1}};  // the second is in metres, and was declared wrongly
  for (const auto& [end, result, parts] : cases) {
    const auto road = line({{0, 50}, {end, 50}});
    ASSERT_EQ(road->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    EXPECT_EQ(road->Project(reference(4258).get()), result);
    EXPECT_EQ(partsOf(road).size(), parts);
  }
}

TEST(GeometryTest, SnappingIsIdempotentAndKeepsShortDecimals) {
  for (const int32_t code : {kUtm32, kWgs84}) {
    // The second vertex differs from 9.1 by far less than a grid cell, in metres as well as in
    // degrees, so its X must become 9.1.
    const auto geometry = line({{9.1, 50.0003}, {9.10000000001234, 50.12345678901}});
    ASSERT_EQ(geometry->SnapToSpatialReference(), S_OK);  // no spatial reference, so no grid
    ASSERT_EQ(geometry->putref_SpatialReference(reference(code).get()), S_OK);
    resetMark(geometry);
    ASSERT_EQ(geometry->SnapToSpatialReference(), S_OK);
    const Points snapped = pointsOf(geometry);
    // This compares without a tolerance. Snapping must return the very double that the literal 9.1
    // gives, not a neighbour that arises from multiplying by the cell size.
    EXPECT_EQ(snapped[0], (WKSPoint{9.1, 50.0003}));
    EXPECT_EQ(snapped[1].X, 9.1);
    EXPECT_TRUE(isModified(geometry));
    resetMark(geometry);
    ASSERT_EQ(geometry->SnapToSpatialReference(), S_OK);
    // The second call finds the coordinates on the grid and must not even set the flag.
    EXPECT_FALSE(isModified(geometry));
    EXPECT_EQ(pointsOf(geometry), snapped);
  }
}

TEST(GeometryTest, CopiesAreEqualAndIndependent) {
  for (const auto& geometry : oneOfEach()) {
    const auto wgs84 = reference(kWgs84);
    ASSERT_EQ(geometry->putref_SpatialReference(wgs84.get()), S_OK);
    ASSERT_EQ(query<IZAware>(geometry)->put_ZAware(VARIANT_TRUE), S_OK);  // missing Zs are equal too
    const auto copy = clone(geometry);
    EXPECT_TRUE(isEqual(geometry, copy));
    // IsIdentical asks whether both are the same object, while isEqual compares their contents.
    EXPECT_FALSE(ask(query<IClone>(geometry), &IClone::IsIdentical, query<IClone>(copy).get()));
    EXPECT_TRUE(ask(query<IClone>(geometry), &IClone::IsIdentical, query<IClone>(geometry).get()));
    Ref<ISpatialReference> its;
    ASSERT_EQ(copy->get_SpatialReference(its.out()), S_OK);
    // The copy refers to the same spatial reference object, not to a copy of it.
    EXPECT_EQ(its, wgs84);
    ASSERT_EQ(copy->putref_SpatialReference(nullptr), S_OK);
    EXPECT_TRUE(isEqual(geometry, copy)) << "IsEqual ignores the spatial reference";
    ASSERT_EQ(copy->SetEmpty(), S_OK);
    EXPECT_FALSE(isEqual(geometry, copy));
    // Emptying the copy must leave the original alone, so the two can't share their vertices.
    EXPECT_FALSE(ask(geometry, &IGeometry::get_IsEmpty));
    ASSERT_EQ(query<IClone>(copy)->Assign(query<IClone>(geometry).get()), S_OK);
    EXPECT_TRUE(isEqual(geometry, copy));
  }
  // A point can't take over the contents of a line, and a point and a multipoint differ even with
  // the same coordinates.
  EXPECT_EQ(query<IClone>(point(1, 1))->Assign(query<IClone>(line({{0, 0}, {1, 1}})).get()), E_INVALIDARG);
  EXPECT_FALSE(isEqual(point(1, 1), multipoint({{1, 1}})));
}

TEST(GeometryTest, OnlyEmptyGeometriesHaveEmptyBounds) {
  const struct {
    Ref<IGeometry> geometry;
    WKSEnvelope bounds;
  } cases[] = {{newGeometry(vornGeometryPolygon), {}},
               {newGeometry(vornGeometryPoint), {}},
               {newGeometry(vornGeometryEnvelope), {}},
               {point(3, 4), {3, 4, 3, 4}},
               {shape(vornGeometryPolyline, {{{1, 9}, {2, 2}}, {{-5, 3}, {0, 0}}}), {-5, 0, 2, 9}}};
  // There are two ways to ask for the bounds: get_Envelope makes a new envelope and QueryEnvelope
  // fills a given one. Both must agree, for empty geometries too.
  for (const auto& [geometry, bounds] : cases) {
    Ref<IEnvelope> fresh;
    ASSERT_EQ(geometry->get_Envelope(fresh.out()), S_OK);
    const auto given = newGeometry(vornGeometryEnvelope);
    ASSERT_EQ(geometry->QueryEnvelope(query<IEnvelope>(given).get()), S_OK);
    EXPECT_TRUE(isEqual(query<IGeometry>(fresh), given));
    EXPECT_EQ(boundsOf(given).IsEmpty(), bounds.IsEmpty());
    EXPECT_EQ(ask(geometry, &IGeometry::get_IsEmpty), bounds.IsEmpty());
    // A point has bounds without width or height, and yet these aren't empty. The bounds of the
    // polyline cover both of its parts.
    if (!bounds.IsEmpty()) {
      EXPECT_EQ(pointsOf(given), (Points{{bounds.XMin, bounds.YMin}, {bounds.XMax, bounds.YMax}}));
    }
    EXPECT_TRUE(std::isnan(get(given, &IEnvelope::get_ZMin)));
  }
}

TEST(GeometryTest, ZsMayBeMissing) {
  const auto geometry = newGeometry(vornGeometryPolyline);
  const auto aware = query<IZAware>(geometry);
  EXPECT_FALSE(ask(aware, &IZAware::get_HasAllZs));
  ASSERT_EQ(aware->put_ZAware(VARIANT_TRUE), S_OK);
  const auto high = point(0, 0);
  // A height can be set only after the point has been made Z aware, so the same call fails here
  // and succeeds two steps later.
  EXPECT_EQ(query<IPoint>(high)->put_Z(5), error::GeometryHasNoZ);
  ASSERT_EQ(query<IZAware>(high)->put_ZAware(VARIANT_TRUE), S_OK);
  ASSERT_EQ(query<IPoint>(high)->put_Z(5), S_OK);
  ASSERT_EQ(query<IPointCollection>(geometry)->AddPoint(query<IPoint>(high).get(), nullptr, nullptr), S_OK);
  EXPECT_TRUE(ask(aware, &IZAware::get_HasAllZs));
  // This point isn't Z aware, so the line accepts it but has no height for its second vertex.
  ASSERT_EQ(query<IPointCollection>(geometry)->AddPoint(query<IPoint>(point(3, 4)).get(), nullptr, nullptr), S_OK);
  EXPECT_FALSE(ask(aware, &IZAware::get_HasAllZs));
  Ref<IPoint> vertex;
  ASSERT_EQ(query<IPointCollection>(geometry)->get_Point(0, vertex.out()), S_OK);
  EXPECT_EQ(get(vertex, &IPoint::get_Z), 5);
  Ref<IEnvelope> bounds;
  ASSERT_EQ(geometry->get_Envelope(bounds.out()), S_OK);
  EXPECT_EQ(get(bounds, &IEnvelope::get_ZMax), 5);
  // The vertices are 3 and 4 apart along the axes, which gives 5. The known height of 5 at one end
  // must not be taken as a slope, nor may the missing one spoil the sum.
  EXPECT_EQ(get(geometry, &ILength3D::get_Length3D), 5) << "flat where a Z is missing";
  ASSERT_EQ(aware->put_ZAware(VARIANT_FALSE), S_OK);
  EXPECT_FALSE(ask(aware, &IZAware::get_ZAware));
}

TEST(GeometryTest, MeasuresArePlanarAndAccountForHoles) {
  // The area is 100 - 4 + 100 = 196. The hole's outline does count towards the length: 40 + 8 + 40
  // = 88.
  const auto holed = shape(vornGeometryPolygon, {square(0, 0, 10), square(1, 1, 2), square(20, 0, 10)});
  EXPECT_EQ(get(holed, &IArea::get_Area), 196);
  EXPECT_EQ(get(holed, &ICurve::get_Length), 88);
  Ref<IPoint> centre;
  ASSERT_EQ(query<IArea>(polygon(square(1e6, 1e6, 10)))->get_Centroid(centre.out()), S_OK);
  // The centre must be exact even this far from the origin, where sums of products of the full
  // coordinates would lose digits.
  EXPECT_EQ(pointsOf(query<IGeometry>(centre)), (Points{{1e6 + 5, 1e6 + 5}}));
  EXPECT_EQ(get(envelope(0, 0, 2, 3), &IArea::get_Area), 6);
  EXPECT_FALSE(query<IArea>(line({{0, 0}, {1, 1}})));

  // Each part is 10 long and the gap isn't counted, so the total is 20. A ratio of 0.75 means 15,
  // which is 5 into the second part, at (105, 0). Distances before the start or beyond the end
  // give the nearest end.
  const auto road = shape(vornGeometryPolyline, {{{0, 0}, {0, 10}}, {{100, 0}, {110, 0}}});
  const struct {
    double along;
    VARIANT_BOOL asRatio;
    WKSPoint place;
  } places[] = {{5, VARIANT_FALSE, {0, 5}},
                {0.75, VARIANT_TRUE, {105, 0}},
                {-1, VARIANT_FALSE, {0, 0}},
                {99, VARIANT_FALSE, {110, 0}}};
  for (const auto& [along, asRatio, place] : places) {
    const auto found = newGeometry(vornGeometryPoint);
    ASSERT_EQ(query<ICurve>(road)->QueryPointAlong(0, along, asRatio, query<IPoint>(found).get()), S_OK);
    EXPECT_EQ(pointsOf(found)[0], place);
  }
}

// If the index of rings listed such a ring, the numbers of its cells would be so large that adding 1 does not change
// them, and the loop over the cells would never end.
TEST(GeometryTest, ARingWithoutAWidthHasNoArea) {
  // One ring has a height of just 1e-16. The other has none and lies at 1e20, where neighbouring
  // doubles are 16384 apart, so adding 1 there changes nothing.
  const Points thin = {{10, 0}, {10, 1e-16}}, flat = {{0, 1e20}, {1, 1e20}};
  EXPECT_EQ(get(shape(vornGeometryPolygon, {square(0, 0, 10), thin, flat}), &IArea::get_Area), 100);
}

TEST(GeometryTest, PartsAndVerticesAreListedInOrder) {
  // The first ring is given without its closing point and the second with it. Both must be listed
  // with three vertices.
  const auto rings = shape(vornGeometryPolygon, {{{0, 0}, {0, 5}, {5, 0}}, {{9, 9}, {9, 12}, {12, 9}, {9, 9}}});
  EXPECT_EQ(get(rings, &IGeometryCollection::get_GeometryCount), 2);
  EXPECT_EQ(pointsOf(rings), (Points{{0, 0}, {0, 5}, {5, 0}, {9, 9}, {9, 12}, {12, 9}}))
      << "closing points don't count";
  Ref<IGeometry> second;
  ASSERT_EQ(query<IGeometryCollection>(rings)->get_Geometry(1, second.out()), S_OK);
  EXPECT_EQ(pointsOf(second), (Points{{9, 9}, {9, 12}, {12, 9}}));
  Ref<IPoint> end;
  ASSERT_EQ(query<ICurve>(second)->get_EndPoint(end.out()), S_OK);
  // The end of a ring is its first vertex, although the list of vertices doesn't repeat it.
  EXPECT_EQ(pointsOf(query<IGeometry>(end)), (Points{{9, 9}}));
  ASSERT_EQ(second->SetEmpty(), S_OK);
  EXPECT_EQ(pointsOf(rings).size(), 6u) << "get_Geometry returns a copy";

  Ref<IEnumVertex> vertices;
  ASSERT_EQ(query<IPointCollection>(rings)->get_EnumVertices(vertices.out()), S_OK);
  Ref<IPoint> vertex;
  int32_t part = 0, index = 0;
  std::string places;
  // Next numbers the vertices anew in each part. The digits in the text are the part and the index
  // within it, so "10" is the first vertex of the second ring.
  while (fetched(vertices->Next(vertex.out(), &part, &index)))
    places += std::to_string(part) + std::to_string(index) + " ";
  EXPECT_EQ(places, "00 01 02 10 11 12 ");

  const auto collection = query<IPointCollection>(rings);
  // Automation clients pass a VARIANT of type VT_ERROR for an omitted optional argument. AddPoint
  // must accept it like a null pointer.
  VARIANT missing{VT_ERROR};
  EXPECT_EQ(collection->AddPoint(query<IPoint>(point(1, 1)).get(), &missing, &missing), S_OK);
  EXPECT_EQ(collection->AddPoint(query<IPoint>(newGeometry(vornGeometryPoint)).get(), nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(collection->AddPoint(nullptr, nullptr, nullptr), E_POINTER);
  // With the added point the rings have seven vertices, so 6 is the last valid index and 7 is just
  // beyond it.
  EXPECT_EQ(collection->get_Point(7, vertex.out()), E_INVALIDARG);
  EXPECT_EQ(collection->get_Point(-1, vertex.out()), E_INVALIDARG);
}

// Two triangles that meet at the ring's first vertex. Only its last occurrence closes the ring.
TEST(GeometryTest, ARingMayPassItsFirstVertexAgain) {
  const Points butterfly = {{5, 5}, {0, 0}, {0, 10}, {5, 5}, {10, 10}, {10, 0}, {5, 5}};
  const auto wings = polygon(butterfly);
  // The first vertex also occurs in the middle, at index 3, where it has to stay. A search for the
  // first repetition would end the ring after one wing.
  EXPECT_EQ(pointsOf(wings), Points(butterfly.begin(), butterfly.end() - 1));
  std::vector<Vertex> oneByOne;
  // The size is read before the vertex is appended, so the heights run from 1 to 7. The closing
  // vertex has height 7 and the first one 1, yet it still closes the ring, as only X and Y decide,
  // and its height is dropped.
  for (const WKSPoint corner : butterfly) oneByOne.push_back({corner.X, corner.Y, 1.0 + oneByOne.size()});
  const auto added = withZs(vornGeometryPolygon, oneByOne);
  EXPECT_EQ(pointsOf(added), pointsOf(wings));
  EXPECT_EQ(zsOf(added), (std::vector<double>{1, 2, 3, 4, 5, 6}));
  ASSERT_EQ(query<IPolygon>(wings)->SimplifyPolygon(), S_OK);
  // Each wing is a triangle with a base of 10 and a height of 5, so the area is 2 * 25.
  EXPECT_EQ(get(wings, &IArea::get_Area), 50);
}

TEST(GeometryTest, AFailingGetterClearsItsOutPointer) {
  const auto nothing = newGeometry(vornGeometryPolygon);
  // The first argument only passes on the interface's type. The pointer starts with an invalid,
  // non-null value, so the test notices a getter that fails without writing to it. A client that
  // releases its pointer after a failure would crash otherwise.
  const auto expectNull = [&](auto interface, auto&& ask) {
    decltype(interface) stale = reinterpret_cast<decltype(interface)>(8);
    EXPECT_LT(ask(&stale), 0);
    EXPECT_EQ(stale, nullptr);
  };
  expectNull(static_cast<IPoint*>(nullptr), [&](IPoint** out) { return query<IArea>(nothing)->get_Centroid(out); });
  expectNull(static_cast<IPoint*>(nullptr), [&](IPoint** out) { return query<ICurve>(nothing)->get_EndPoint(out); });
  expectNull(static_cast<IPoint*>(nullptr),
             [&](IPoint** out) { return query<IPointCollection>(nothing)->get_Point(0, out); });
  expectNull(static_cast<IGeometry*>(nullptr),
             [&](IGeometry** out) { return query<IGeometryCollection>(nothing)->get_Geometry(0, out); });
}

TEST(GeometryTest, EnvelopeBoundsAreStoredAsGiven) {
  const auto geometry = newGeometry(vornGeometryEnvelope);
  const auto bounds = query<IEnvelope>(geometry);
  ASSERT_EQ(bounds->put_XMin(10), S_OK);
  ASSERT_EQ(bounds->put_YMin(10), S_OK);
  // The maximum may be smaller than the minimum while the bounds are set one by one. The envelope
  // counts as empty until the fourth bound is known, and then it returns the corners as they were
  // given, even though they are swapped.
  ASSERT_EQ(bounds->put_XMax(0), S_OK);
  EXPECT_TRUE(ask(geometry, &IGeometry::get_IsEmpty));
  ASSERT_EQ(bounds->put_YMax(20), S_OK);
  EXPECT_FALSE(ask(geometry, &IGeometry::get_IsEmpty));
  EXPECT_EQ(pointsOf(geometry), (Points{{10, 10}, {0, 20}}));
  ASSERT_EQ(bounds->put_XMax(30), S_OK);

  // Applies the change to a copy, so each check starts from the same envelope, (10, 10) to (30,
  // 20). An empty result is returned as no points.
  const auto changed = [&](auto&& change) {
    const auto copy = clone(geometry);
    EXPECT_EQ(change(query<IEnvelope>(copy).get()), S_OK);
    return ask(copy, &IGeometry::get_IsEmpty) ? Points() : pointsOf(copy);
  };
  const auto other = query<IEnvelope>(envelope(25, 0, 50, 15)), apart = query<IEnvelope>(envelope(90, 90, 99, 99));
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Intersect(other.get()); }), (Points{{25, 10}, {30, 15}}));
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Intersect(apart.get()); }), Points());
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Union(other.get()); }), (Points{{10, 0}, {50, 20}}));
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Expand(1, 2, VARIANT_FALSE); }), (Points{{9, 8}, {31, 22}}));
  // With the last argument set, the numbers are factors for the size about the centre. The width
  // of 20 becomes 40 and the height of 10 becomes 20, around (20, 15). Without it, they are added
  // on each side.
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Expand(2, 2, VARIANT_TRUE); }), (Points{{0, 5}, {40, 25}}));

  // An envelope with swapped corners denotes the same rectangle.
  const auto swapped = query<IEnvelope>(envelope(30, 20, 10, 10));
  EXPECT_EQ(boundsOf(query<IGeometry>(swapped)).Area(), 200);
  EXPECT_EQ(changed([&](IEnvelope* e) { return e->Intersect(swapped.get()); }), (Points{{10, 10}, {30, 20}}));
  // Expanding sorts the corners first. Otherwise, growing a swapped envelope would shrink it.
  ASSERT_EQ(swapped->Expand(1, 1, VARIANT_FALSE), S_OK);
  EXPECT_EQ(pointsOf(query<IGeometry>(swapped)), (Points{{9, 9}, {31, 21}}));

  const auto place = envelope(5, 5, 5, 5);
  ASSERT_EQ(query<IEnvelope>(place)->Expand(1, 1, VARIANT_FALSE), S_OK);
  EXPECT_EQ(get(place, &IArea::get_Area), 4);
}

TEST(GeometryTest, TheUnionOfEnvelopesIncludesTheirZRanges) {
  const auto low = query<IEnvelope>(envelope(0, 0, 1, 1)), high = query<IEnvelope>(envelope(5, 5, 6, 6));
  for (const auto& [bounds, z] : {std::pair{low, 10.0}, {high, 50.0}}) {
    ASSERT_EQ(query<IZAware>(bounds)->put_ZAware(VARIANT_TRUE), S_OK);
    ASSERT_EQ(bounds->put_ZMin(z), S_OK);
    ASSERT_EQ(bounds->put_ZMax(z + 5), S_OK);
  }
  // The height ranges are 10 to 15 and 50 to 55. The union spans both, including the gap between
  // them.
  ASSERT_EQ(low->Union(high.get()), S_OK);
  EXPECT_EQ(get(low, &IEnvelope::get_ZMin), 10);
  EXPECT_EQ(get(low, &IEnvelope::get_ZMax), 55);
}

TEST(GeometryTest, SimplifyingKeepsPartsAndIsIdempotent) {
  const struct {
    const char* what;
    Ref<IGeometry> before, after;
  } cases[] = {
      {"repeated points", shape(vornGeometryPolyline, {{{0, 0}, {0, 0}, {5, 5}}, {{9, 9}, {9, 9}}}),
       line({{0, 0}, {5, 5}})},
      {"a line across itself", line({{0, 0}, {10, 10}, {10, 0}, {0, 10}}), line({{0, 0}, {10, 10}, {10, 0}, {0, 10}})},
      {"a valid polygon, any direction", polygon({{0, 0}, {9, 0}, {9, 9}}), polygon({{0, 0}, {9, 0}, {9, 9}})},
      {"a ring of no area", shape(vornGeometryPolygon, {square(0, 0, 5), {{7, 7}, {8, 8}}}), polygon(square(0, 0, 5))},
  };
  for (const auto& [what, before, after] : cases) {
    SCOPED_TRACE(what);
    // Polygons and lines are simplified through different interfaces, so the one that the geometry
    // supports is used.
    const auto simplify = [&] {
      const auto area = query<IPolygon>(before);
      return area ? area->SimplifyPolygon() : query<IPolylineSimplify>(before)->Simplify();
    };
    // This has to be determined first, since simplifying changes the geometry in place. The flag
    // must be set exactly if the shape differed from the expected one.
    const bool changes = !isEqual(before, after);
    resetMark(before);
    ASSERT_EQ(simplify(), S_OK);
    EXPECT_TRUE(isEqual(before, after));
    EXPECT_EQ(isModified(before), changes);
  }

  // The squares of 100 and 100 overlap in 25, so 200 becomes 175. Those of 100 and 81 overlap in
  // 49, so 181 becomes 132. Before simplifying, the overlap counts twice.
  for (const auto& [second, sum, merged] : {std::tuple{square(5, 5, 10), 200, 175}, {square(3, 3, 9), 181, 132}}) {
    const auto twoFields = shape(vornGeometryPolygon, {square(0, 0, 10), second});
    EXPECT_EQ(get(twoFields, &IArea::get_Area), sum) << "an overlapping part is not a hole";
    ASSERT_EQ(query<IPolygon>(twoFields)->SimplifyPolygon(), S_OK);
    EXPECT_EQ(get(twoFields, &IArea::get_Area), merged) << "nor is the overlap";
  }

  const Points along = {{3, 7}, {7, 3}, {3, 7}, {1, 5}, {4, 5}, {7, 3}};  // one of its sides three times
  const auto retraced = shape(vornGeometryPolygon, {along, square(20, 0, 1)});
  ASSERT_EQ(query<IPolygon>(retraced)->SimplifyPolygon(), S_OK);
  // Two of the three passes cancel each other out and the third remains as a border. What is left
  // is the quadrilateral without the detour, plus 1 for the separate square.
  EXPECT_NEAR(get(retraced, &IArea::get_Area), get(polygon({{3, 7}, {1, 5}, {4, 5}, {7, 3}}), &IArea::get_Area) + 1,
              1e-9);

  const auto bow = polygon({{0, 0}, {10, 10}, {10, 0}, {0, 10}});
  // The two halves of the bow run in opposite directions, so their areas of 25 cancel out.
  // Simplifying separates them at (5, 5) and turns them the same way, which gives 50.
  EXPECT_EQ(get(bow, &IArea::get_Area), 0);
  ASSERT_EQ(query<IPolygon>(bow)->SimplifyPolygon(), S_OK);
  EXPECT_EQ(get(bow, &IArea::get_Area), 50);
  resetMark(bow);
  ASSERT_EQ(query<IPolygon>(bow)->SimplifyPolygon(), S_OK);
  EXPECT_FALSE(isModified(bow));
}

// A crooked heptagon, as surveys and maps give them.
Points border(WKSPoint middle, double radius) {
  Points corners;
  // Seven steps of 0.88 radians stay just short of a full turn, as the last corner is at 5.28, so
  // the border doesn't overlap itself. The shape depends only on the index, so borders with the
  // same middle and smaller radii are scaled copies that lie inside the larger ones.
  for (int i = 0; i < 7; ++i) {
    const double reach = radius * (1 + 0.1618 * std::sin(5.3 * i));
    corners.push_back({middle.X + reach * std::cos(0.88 * i), middle.Y + reach * std::sin(0.88 * i)});
  }
  return corners;
}

// The same border often starts at another corner in another polygon, or runs the other way. Then the last digits of its
// area differ.
TEST(GeometryTest, JoinedPolygonsCoverWhatTheirPartsCover) {
  const auto areaOf = [](const Ref<IGeometry>& shape) { return get(shape, &IArea::get_Area); };
  // The first border is in metres at large coordinates and the second in degrees and tiny. The
  // tolerances below are therefore relative to the area.
  for (const auto& [middle, radius] :
       {std::pair{WKSPoint{512346.7183, 5400217.3941}, 137.31}, {WKSPoint{12.457821, 43.942364}, 0.0614}})
    for (int variant = 0; variant < 14; ++variant) {
      // The 14 variants combine the seven possible first corners with both directions: half the
      // number tells how far to rotate, and odd ones are reversed. Variant 5 starts at the third
      // corner and then runs backwards.
      const auto again = [&](Points ring) {
        std::ranges::rotate(ring, ring.begin() + variant / 2);
        if (variant % 2) std::ranges::reverse(ring);
        return ring;
      };
      const auto joined = [](std::initializer_list<Points> rings) { return shape(vornGeometryPolygon, rings); };
      const Points land = border(middle, radius), lake = border(middle, radius / 2), pond = border(middle, radius / 5);
      const Points smaller = border(middle, radius * 0.49);
      // Both halves contain the corners 0 and 3, so the line between these is their common border.
      const Points west(land.begin(), land.begin() + 4), east{land[3], land[4], land[5], land[6], land[0]};
      const double all = areaOf(polygon(land)), inLake = areaOf(polygon(lake)), inPond = areaOf(polygon(pond));
      // The smaller ring fills 0.49² / 0.5², or about 96 percent, of the lake. The narrow strip
      // around it must stay a hole and not be closed as if it were a rounding error.
      const double shore = inLake - areaOf(polygon(smaller));
      const struct {
        const char* what;
        Ref<IGeometry> shape;
        // The first number is the area as given, where parts that cover each other count
        // separately. The second is what they cover together. For the part with and without a
        // hole, the second copy also covers the lake, so the hole disappears.
        double area, simplified;
      } cases[] = {
          {"a part fills a hole", joined({land, lake, again(lake)}), all, all},
          {"that part has a hole", joined({again(lake), pond, land, lake}), all - inPond, all - inPond},
          {"which is filled, too", joined({land, lake, again(lake), pond, again(pond)}), all, all},
          {"a part fills most of a hole", joined({land, lake, again(smaller)}), all - shore, all - shore},
          {"the same part twice", joined({land, again(land)}), 2 * all, all},
          {"the same part with a hole twice", joined({land, lake, again(land), again(lake)}), 2 * (all - inLake),
           all - inLake},
          {"the same part with and without a hole", joined({land, lake, again(land)}), 2 * all - inLake, all},
          {"neighbours", joined({west, east}), all, all},
      };
      for (const auto& [what, shape, area, simplified] : cases) {
        SCOPED_TRACE(testing::Message() << what << ", variant " << variant << " at " << middle.X);
        EXPECT_NEAR(areaOf(shape), area, 1e-8 * all);
        ASSERT_EQ(query<IPolygon>(shape)->SimplifyPolygon(), S_OK);
        EXPECT_NEAR(areaOf(shape), simplified, 1e-8 * all);
      }
    }
}

}  // namespace
}  // namespace vorn

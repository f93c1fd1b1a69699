// Splitting, cutting, moving, and Z values that are filled in.
#include <numbers>

#include "interfaces/geometry_editing.h"
#include "shapes.h"

namespace vorn {

static std::vector<Points> partsOf(const Ref<IGeometry>& geometry) {
  const auto collection = query<IGeometryCollection>(geometry);
  std::vector<Points> parts(get(collection, &IGeometryCollection::get_GeometryCount));
  for (size_t i = 0; i < parts.size(); ++i) {
    Ref<IGeometry> part;
    EXPECT_EQ(collection->get_Geometry(static_cast<int32_t>(i), part.out()), S_OK);
    parts[i] = pointsOf(part);
  }
  return parts;
}

static Ref<ILine> vectorOf(double dx, double dy) {
  const auto line = create<ILine>(CLSID_Line);
  EXPECT_EQ(line->PutCoords(query<IPoint>(point(1, 1)).get(), query<IPoint>(point(1 + dx, 1 + dy)).get()), S_OK);
  return line;
}

static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

struct Vertex {
  double x, y, z, m = kNone;
};
static Ref<IGeometry> withZs(vornGeometryType type, const std::vector<Vertex>& vertices) {
  const auto geometry = newGeometry(type);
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
static std::vector<double> zsOf(const Ref<IGeometry>& geometry) {
  const auto points = query<IPointCollection>(geometry);
  std::vector<double> zs(get(points, &IPointCollection::get_PointCount));
  for (size_t i = 0; i < zs.size(); ++i) {
    Ref<IPoint> point;
    EXPECT_EQ(points->get_Point(static_cast<int32_t>(i), point.out()), S_OK);
    zs[i] = get(point, &IPoint::get_Z);
  }
  return zs;
}

TEST(GeometryEditingTest, LinesAreSplitAtDistances) {
  const auto twoParts = [] { return shape(vornGeometryPolyline, {{{0, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}); };
  const struct {
    std::vector<double> distances;
    std::vector<Points> parts;
  } cases[] = {
      {{5}, {{{0, 0}, {5, 0}}, {{5, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}},
      {{25, 10}, {{{0, 0}, {10, 0}}, {{10, 0}, {10, 10}}, {{50, 0}, {55, 0}}, {{55, 0}, {60, 0}}}},
      {{0, 20, 30, -1, 99}, {{{0, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}},  // ends cut nothing
      {{5, 5, 5}, {{{0, 0}, {5, 0}}, {{5, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}},
      {{5, 25, kNone, 10},
       {{{0, 0}, {5, 0}}, {{5, 0}, {10, 0}}, {{10, 0}, {10, 10}}, {{50, 0}, {55, 0}}, {{55, 0}, {60, 0}}}},
  };
  for (const auto& [distances, parts] : cases) {
    const auto line = twoParts();
    Ref<ISplitInformation> result;
    ASSERT_EQ(query<ISplitAtDistances>(line)->SplitAtDistances(static_cast<int32_t>(distances.size()), distances.data(),
                                                               VARIANT_FALSE, VARIANT_TRUE, result.out()),
              S_OK);
    EXPECT_EQ(partsOf(line), parts);
    EXPECT_EQ(ask(result, &ISplitInformation::get_SplitHappened), parts.size() > 2);
    EXPECT_EQ(get(line, &ICurve::get_Length), 30);
    Ref<IPoint> point;
    int32_t part = 0;
    while (result->Next(point.out(), &part, nullptr) == S_OK) EXPECT_EQ(pointsOf(point)[0], parts[part][0]);
  }
}

TEST(GeometryEditingTest, ALoopThatPassesAPointTwiceIsSplitTwice) {
  const auto loop = line({{-10, 0}, {10, 0}, {10, 10}, {0, 10}, {0, -10}});
  Ref<IEnumLocation> locations;
  ASSERT_EQ(query<ILocationQuery>(loop)->FindLocations(0, 0.1, query<IPoint>(point(0, 0.05)).get(), VARIANT_FALSE,
                                                       nullptr, locations.out()),
            S_OK);
  std::vector<double> distances;
  for (Ref<IPoint> place; locations->Next(place.out(), nullptr, nullptr) == S_OK;)
    distances.push_back(get(locations, &IEnumLocation::get_DistanceAlong));
  EXPECT_EQ(distances, (std::vector<double>{10, 49.95}));

  Ref<IEnumVertex> places;
  ASSERT_EQ(query<IPointCollection>(multipoint({{0, 0}}))->get_EnumVertices(places.out()), S_OK);
  Ref<ISplitInformation> result;
  ASSERT_EQ(query<ISplitAtPoints>(loop)->SplitAtPoints(places.get(), VARIANT_TRUE, VARIANT_TRUE, 0.1, result.out()),
            S_OK);
  EXPECT_EQ(partsOf(loop).size(), 3u);
}

TEST(GeometryEditingTest, SplittingAtAPointTakesTheNearestPlace) {
  const auto road = line({{0, 0}, {10, 0}});
  VARIANT_BOOL happened = VARIANT_FALSE;
  int32_t part = -1, segment = -1;
  const auto beside = query<IPoint>(point(4, 3));
  ASSERT_EQ(query<IPolyline>(road)->SplitAtPoint(beside.get(), VARIANT_FALSE, VARIANT_TRUE, &happened, &part, &segment),
            S_OK);
  EXPECT_FALSE(happened);
  ASSERT_EQ(query<IPolyline>(road)->SplitAtPoint(beside.get(), VARIANT_TRUE, VARIANT_FALSE, &happened, &part, &segment),
            S_OK);
  EXPECT_TRUE(happened);
  EXPECT_EQ(part, 0);
  EXPECT_EQ(segment, 1);
  EXPECT_EQ(partsOf(road), (std::vector<Points>{{{0, 0}, {4, 0}, {10, 0}}}));
}

TEST(GeometryEditingTest, LinesCutPolygons) {
  const auto cut = [](const Ref<IGeometry>& area, const Ref<IGeometry>& cutter) {
    Ref<IGeometryCollection> pieces;
    EXPECT_EQ(query<IPolygonTopology>(area)->Cut(query<IPolyline>(cutter).get(), pieces.out()), S_OK);
    std::vector<double> areas(get(pieces, &IGeometryCollection::get_GeometryCount));
    for (size_t i = 0; i < areas.size(); ++i) {
      Ref<IGeometry> piece;
      EXPECT_EQ(pieces->get_Geometry(static_cast<int32_t>(i), piece.out()), S_OK);
      EXPECT_TRUE(query<IPolygon>(piece));
      areas[i] = get(piece, &IArea::get_Area);
    }
    return areas;
  };
  using Areas = std::vector<double>;
  const auto field = polygon(square(0, 0, 10));
  EXPECT_EQ(cut(field, line({{3, -1}, {3, 11}})), (Areas{30, 70}));
  EXPECT_EQ(cut(field, line({{3, -1}, {3, 5}})), Areas{});    // ends inside
  EXPECT_EQ(cut(field, line({{20, 0}, {20, 10}})), Areas{});  // passes by
  EXPECT_EQ(cut(field, line({{-1, 2}, {11, 2}, {11, 9}, {-1, 9}})), (Areas{10, 20, 70}));
  // A hole stays a hole, and an island that the line doesn't reach stays with the largest piece.
  EXPECT_EQ(
      cut(shape(vornGeometryPolygon, {square(0, 0, 10), square(6, 4, 2), square(100, 0, 1)}), line({{3, -1}, {3, 11}})),
      (Areas{30, 67}));
}

TEST(GeometryEditingTest, ShapesMoveAndTurn) {
  const auto sign = point(3, 4);
  resetMark(sign);
  ASSERT_EQ(query<ITransform2D>(sign)->Move(vectorOf(2, -1).get()), S_OK);
  EXPECT_EQ(pointsOf(sign), (Points{{5, 3}}));
  EXPECT_TRUE(isModified(sign));
  const auto road = line({{1, 0}, {2, 0}});
  ASSERT_EQ(query<ITransform2D>(road)->Rotate(query<IPoint>(point(1, 0)).get(), std::numbers::pi / 2), S_OK);
  EXPECT_NEAR(pointsOf(road)[1].X, 1, 1e-12);
  EXPECT_NEAR(pointsOf(road)[1].Y, 1, 1e-12);
  EXPECT_EQ(query<ITransform2D>(road)->Move(nullptr), E_POINTER);
  EXPECT_EQ(query<ITransform2D>(road)->Transform(0, sign.get()), E_NOINTERFACE);
}

TEST(GeometryEditingTest, MissingZsAreFilledIn) {
  const auto path = withZs(vornGeometryPolyline,
                           {{10, 0, kNone}, {20, 0, 10}, {30, 0, kNone}, {40, 0, kNone}, {50, 0, 40}, {60, 0, kNone}});
  ASSERT_EQ(query<IZValues>(path)->FillMissingZs(), S_OK);
  EXPECT_EQ(zsOf(path), (std::vector<double>{10, 10, 20, 30, 40, 40}));
  EXPECT_TRUE(ask(query<IZAware>(path), &IZAware::get_HasAllZs));

  // A ring has no ends: its first vertex lies between two others as well.
  const auto field = withZs(vornGeometryPolygon, {{0, 0, kNone}, {0, 10, 10}, {10, 10, kNone}, {10, 0, 30}});
  ASSERT_EQ(query<IZValues>(field)->FillMissingZs(), S_OK);
  EXPECT_EQ(zsOf(field), (std::vector<double>{20, 10, 20, 30}));
  Ref<IPoint> end;
  ASSERT_EQ(query<ICurve>(field)->get_EndPoint(end.out()), S_OK);
  EXPECT_EQ(get(end, &IPoint::get_Z), 20);

  // A slope at map coordinates, where plain sums would lose the digits that matter.
  const auto piece = line({{6000005, 5}, {6000001, 1}});
  const auto slope =
      withZs(vornGeometryMultipoint, {{6000000, 0, 1}, {6000010, 0, 3}, {6000000, 10, 1}, {6000010, 10, 3}});
  EXPECT_TRUE(ask(query<IZSurface>(piece), &IZSurface::TakeZsFromPlane, slope.get()));
  EXPECT_NEAR(zsOf(piece)[0], 2, 1e-9);
  EXPECT_NEAR(zsOf(piece)[1], 1.2, 1e-9);
  const auto dented = withZs(vornGeometryPolygon, {{0, 0, 0}, {0, 10, 0}, {10, 10, 4}, {10, 0, 0}}),
             middle = multipoint({{5, 5}});
  EXPECT_TRUE(ask(query<IZSurface>(middle), &IZSurface::TakeZsFromPlane, dented.get()));
  EXPECT_NEAR(zsOf(middle)[0], 1, 1e-9) << "each corner counts once";
  EXPECT_FALSE(ask(query<IZSurface>(piece), &IZSurface::TakeZsFromPlane, path.get()));  // all on one line
}

TEST(GeometryEditingTest, SimplifyingLosesNoHeightAndNoMeasure) {
  const std::vector<Vertex> places = {{0, 0, 1, 0},  {5, 5, 2, 10}, {5, 5, 8, 10},
                                      {5, 5, 8, 70}, {5, 5, 8, 70}, {9, 9, 8, 80}};
  for (const auto type : {vornGeometryMultipoint, vornGeometryPolyline}) {
    const auto geometry = withZs(type, places);
    const auto line = query<IPolyline>(geometry);
    ASSERT_EQ(line ? line->SimplifyLine() : query<ISimplify>(geometry)->Simplify(), S_OK);
    EXPECT_EQ(zsOf(geometry), (std::vector<double>{1, 2, 8, 8, 8})) << type;
  }
}

}  // namespace vorn

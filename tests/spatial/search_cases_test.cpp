// Small searches that depend on the grid, on projections, and on shapes that are not valid.
#include <gmock/gmock.h>

#include "spatial/classes.h"

namespace vorn {
namespace {

using namespace stored;
using testing::HasSubstr;
using Shapes = std::vector<Ref<IGeometry>>;

// Within and Contains describe the row, not the filter: kWithin selects rows that lie in the
// filter, kContains rows that hold it.
constexpr auto kMeets = vornSpatialRelIntersects, kByBounds = vornSpatialRelEnvelopeIntersects,
               kTouches = vornSpatialRelTouches, kOverlaps = vornSpatialRelOverlaps, kCrosses = vornSpatialRelCrosses,
               kWithin = vornSpatialRelWithin, kContains = vornSpatialRelContains;
constexpr int32_t kEuropeUtm = 25832, kEuropeEqualArea = 3035, kUsAlbers = 5070, kSouthPolar = 3031,
                  kUtm60South = 32760;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// The class is created in system, but rows and filter may carry systems of their own. The ids in
// expected count from 1 in the order of rows. An empty list demands that no row is found, while a
// relation that is left out is not tested at all.
struct SearchCase {
  const char* what;
  int32_t system;
  Shapes rows;
  Ref<IGeometry> filter;
  std::vector<std::pair<vornSpatialRelEnum, Oids>> expected;
};

// Builds one class per case and asks for each relation twice, once by searching the table and once
// by testing the rows in memory, so that both ways must agree with the same list.
void expectRows(const std::vector<SearchCase>& cases) {
  for (const auto& [what, system, rows, geometry, expected] : cases) {
    const SearchedClass places(system, rows);
    // The filter refers to this geometry, so only a separate copy can show whether a search has
    // projected or snapped the caller's shape in place.
    const auto before = clone(geometry);
    for (const auto& [relation, oids] : expected) {
      SCOPED_TRACE(testing::Message() << what << ", in " << system << ", relation " << relation);
      const auto filter = lying(relation, geometry);
      EXPECT_EQ(places.searched(filter), oids);
      EXPECT_EQ(places.passingInMemory(filter), oids);
    }
    EXPECT_TRUE(isEqual(geometry, before)) << what;
  }
}

Ref<IGeometry> degrees(const Ref<IGeometry>& shape) { return in(kWgs84, shape); }
// Keeps the order of places, on which the expected ids rely.
Shapes pointsIn(int32_t system, const Points& places) {
  Shapes shapes;
  for (const WKSPoint place : places) shapes.push_back(in(system, point(place.X, place.Y)));
  return shapes;
}

TEST(SpatialSearchTest, FindsARowByTheCoordinatesThatWereInserted) {
  // Thirds have no finite decimal expansion, so storing them on a grid moves them a little. A
  // filter made from the original numbers must still meet the stored row, but not the decoy at
  // 3.3334, which is only 0.00007 away.
  const double third = 10.0 / 3;
  const auto place = point(third, 2 * third);
  // The plots share the slanted side from (third, 0) to (2 * third, third). If rows and filter
  // were rounded differently, the neighbours would overlap or come apart instead of touching.
  const Shapes plots = {polygon({{0, 0}, {third, 0}, {2 * third, third}, {0, third}}),
                        polygon({{third, 0}, {9, 0}, {9, third}, {2 * third, third}})};
  // The ring runs out to (9, 9) and back along the same line, which adds a spike without area.
  // Compared with itself it must still be equal, hence both within and containing, and not
  // overlapping.
  const auto spiked = polygon({{0, 0}, {0, third}, {third, third}, {9, 9}, {third, third}, {third, 0}});
  expectRows({
      {"a point", kUtm32, {place, point(3.3334, 6.6667)}, place, {{kMeets, {1}}, {kContains, {1}}, {kWithin, {1}}}},
      {"an envelope that ends at the point", kUtm32, {place}, envelope(third, 0, 9, 2 * third), {{kMeets, {1}}}},
      {"neighbours", kUtm32, plots, plots[0], {{kTouches, {2}}, {kOverlaps, {}}, {kWithin, {1}}, {kContains, {1}}}},
      {"a projected point", kWebMercator, {degrees(place)}, degrees(place), {{kMeets, {1}}}},
      {"projected neighbours",
       kEuropeEqualArea,
       {degrees(plots[0]), degrees(plots[1])},
       degrees(plots[0]),
       {{kTouches, {2}}, {kOverlaps, {}}, {kWithin, {1}}, {kContains, {1}}}},
      {"an invalid polygon", kUtm32, {spiked}, spiked, {{kWithin, {1}}, {kContains, {1}}, {kOverlaps, {}}}},
  });
}

TEST(SpatialSearchTest, FindsShapesThatReachTheTableWithoutBeingSet) {
  const auto place = point(10.0 / 3, 20.0 / 3);
  // Each class starts with one row, so the rows inserted below get the ids 2 and 3.
  const SearchedClass target(kWebMercator, {point(0, 0)}), source(kWgs84, {point(0, 0)});
  const auto cursor = openInsert(target.table, false);
  const auto moved = point(1, 1);
  const auto buffer = newBuffer(target.table, {Variant(), moved});
  // The point moves after the buffer has received it. The row must be found at the new place, so
  // neither the index entry nor the snapping may rest on the state at the time of assignment.
  ASSERT_EQ(query<IPoint>(moved)->PutCoords(10.0 / 3, 20.0 / 3), S_OK);
  ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
  // This buffer belongs to a class in degrees, so its point has to be projected on the way into
  // the Web Mercator table. Stored as it is, (7, 50) would mean a place a few metres from the
  // origin.
  ASSERT_EQ(cursor->InsertRow(newBuffer(source.table, {Variant(), point(7, 50)}).get(), nullptr), S_OK);
  EXPECT_EQ(target.searched(lying(kMeets, place)), Oids{2}) << "changed in place";
  EXPECT_EQ(target.searched(lying(kMeets, degrees(point(7, 50)))), Oids{3}) << "from another class's buffer";
}

// The spatial index rounds them to infinity.
TEST(SpatialSearchTest, FindsCoordinatesThatExceedA32BitNumber) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  // The largest 32-bit float is about 3.4e38, so 3.5e38 is just beyond it. The values 1e38 and 7
  // still fit and show that ordinary rows are told apart from the far ones.
  constexpr double kFar[] = {3.5e38, 1e39, 1e100, -1e39, -1e100, 1e38, 7};
  // Runs once with a buffered insert cursor and once without, each with a table of its own, so
  // that both ways of filling the index are covered.
  for (const bool buffered : {true, false}) {
    const auto places =
        newTable(workspace, buffered ? u"Loaded" : u"Inserted",
                 newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolygon)}));
    const auto cursor = openInsert(places, buffered);
    for (const double x : kFar)
      ASSERT_EQ(cursor->InsertRow(newBuffer(places, {{}, polygon(square(x, 1, std::abs(x) / 8))}).get(), nullptr),
                S_OK);
    ASSERT_GE(cursor->Flush(), S_OK);
    for (int64_t oid = 0; const double x : kFar) {
      SCOPED_TRACE(x);
      const double size = std::abs(x) / 8;
      // Reaches one size to the left of the square and one to the right, which excludes the other
      // squares. For 3.5e38 that is 3.0625e38 to 4.375e38, while the square at 1e38 ends at
      // 1.125e38.
      const auto around = envelope(x - size, -1e200, x + 2 * size, 1e200);
      // The id advances here and only here; the two checks below reuse it.
      EXPECT_EQ(oidsOf(search(places, lying(kByBounds, around))), Oids{++oid});
      EXPECT_EQ(oidsOf(search(places, lying(kMeets, around))), Oids{oid});
      EXPECT_EQ(oidsOf(search(places, lying(kMeets, point(x + size / 2, 1 + size / 2)))), Oids{oid});
    }
    Ref<IEnvelope> extent;
    ASSERT_EQ(query<IGeoDataset>(places)->get_Extent(extent.out()), S_OK) << lastError();
    // The extent has to come back as exact doubles, so it cannot be taken from index bounds that
    // were rounded to infinity.
    EXPECT_EQ(boundsOf(extent).XMin, -1e100);
    EXPECT_EQ(boundsOf(extent).XMax, 1e100 + 1e100 / 8);
  }
}

// Each filter covers the whole earth in its own way, so every place must be found in every class,
// even where the outline of the world has no sensible image in the projection of the class.
TEST(SpatialSearchTest, TheWholeWorldHoldsEveryRow) {
  const Points europe = {{6, 51}, {15, 51}, {9, 47.5}, {-9, 38}, {30, 70}};
  const std::pair<int32_t, Points> classes[] = {
      {kEuropeUtm, europe},
      {kEuropeEqualArea, europe},
      {27700, {{0, 51}, {-6, 58}}},    // another datum
      {27572, {{2, 48}, {7, 43}}},     // grads from another prime meridian
      {2056, {{8, 47}, {6, 46}}},      // an oblique projection
      {5513, {{12.5, 50}, {22, 48}}},  // a cone whose apex is near the data
      {kUsAlbers, {{-74, 41}, {-150, 61}, {173, 53}}},
      {kWebMercator, {{179.9, -17}, {-179.9, 65}, {0, 84}}},
      {3832, {{179.9, -17}, {180, 0}, {-179.9, 65}, {0, 0}}},  // centred on the Pacific
      {kSouthPolar, {{0, -89}, {166, -78}, {-60, -63}}},
      {4258, europe},
  };
  // Some filters go past the valid range on purpose. The southern limit of -89.9 still includes
  // the southernmost place, at -89. In Web Mercator that place lies about 3.02e7 m south of the
  // equator, which is within the 5e7 of the last filter.
  const Shapes worlds = {degrees(envelope(-180, -90, 180, 90)), degrees(envelope(-400, -89.9, 400, 200)),
                         degrees(envelope(-kInfinity, -kInfinity, kInfinity, kInfinity)),
                         degrees(polygon({{-180, -90}, {-180, 90}, {180, 90}, {180, -90}})),
                         in(kWebMercator, envelope(-5e7, -5e7, 5e7, 5e7))};
  for (const auto& [system, places] : classes) {
    const SearchedClass searched(system, pointsIn(kWgs84, places));
    for (const auto& world : worlds) {
      SCOPED_TRACE(testing::Message() << system << ", filter " << &world - worlds.data());
      // Comparing counts is enough here, because the expected result is the complete class.
      EXPECT_EQ(searched.searched(lying(kWithin, world)).size(), places.size());
      EXPECT_EQ(searched.passingInMemory(lying(kMeets, world)).size(), places.size());
    }
  }
}

TEST(SpatialSearchTest, AFilterInAnotherSystemKeepsItsArea) {
  // The first two points lie 0.001 degrees, about 111 m, on either side of the parallel of 50
  // degrees. They reveal a filter whose long side was projected as a straight line between its
  // ends.
  const Shapes germany = pointsIn(kWgs84, {{7, 50.001}, {7, 49.999}, {14, 53}});
  // The second ring cuts out 10 to 19 degrees east and 50 to 59 north. The third point of germany,
  // (14, 53), falls into that hole and must not be found.
  const auto frame = shape(vornGeometryPolygon, {{{-180, -90}, {-180, 90}, {180, 90}, {180, -90}}, square(10, 50, 9)});
  // In the first case the odd rows lie one metre inside a side and the even rows one metre
  // outside, so the curved sides must be followed that closely in degrees. For the multipoint,
  // (99, 0) has no image in the class: the other point still finds row 3, but no row may count as
  // containing the whole filter. The window from 170 to 190 must also find -179, which is the same
  // meridian as 181.
  expectRows({
      {"a metre inside and outside each side",
       kWgs84,
       pointsIn(kUsAlbers, {{1800001, 2150000},
                            {1799999, 2150000},
                            {1850000, 2199999},
                            {1850000, 2200001},
                            {1899999, 2130000},
                            {1900001, 2130000},
                            {1870000, 2100001},
                            {1870000, 2099999}}),
       in(kUsAlbers, envelope(1800000, 2100000, 1900000, 2200000)),
       {{kMeets, {1, 3, 5, 7}}, {kWithin, {1, 3, 5, 7}}, {kByBounds, {1, 3, 5, 7}}}},
      {"north of a parallel", kEuropeUtm, germany, degrees(envelope(-180, 50, 180, 90)), {{kMeets, {1, 3}}}},
      {"the world with a hole", kEuropeEqualArea, germany, degrees(frame), {{kMeets, {1, 2}}}},
      {"the other side of the earth", kEuropeUtm, germany, degrees(envelope(-175, -60, -165, 60)), {{kMeets, {}}}},
      {"a parallel around the world",
       kEuropeUtm,
       {degrees(polygon(square(7, 49.9, 0.2))), degrees(polygon(square(7, 51, 0.2)))},
       degrees(line({{-180, 50}, {180, 50}})),
       {{kCrosses, {1}}}},
      {"a point that the class cannot hold",
       kEuropeUtm,
       germany,
       degrees(multipoint({{99, 0}, {14, 53}})),
       {{kMeets, {3}}, {kContains, {}}}},
      {"an interrupted map", 54052, germany, degrees(envelope(0, 50, 20, 60)), {{kMeets, {1, 3}}}},
      {"from pole to pole on another datum",
       kWgs84,
       germany,
       in(31467, envelope(0, -3e7, 7e6, 3e7)),
       {{kMeets, {1, 2, 3}}}},
      {"across the date line",
       kWgs84,
       pointsIn(kWgs84, {{179, -17}, {-179, -17}, {0, -17}, {-170, -17}}),
       in(kUtm60South, envelope(500000, 8000000, 1100000, 8300000)),
       {{kMeets, {1, 2}}}},
      {"a window beyond the date line",
       kWebMercator,
       pointsIn(kWgs84, {{179, 0}, {-179, 0}, {0, 0}}),
       degrees(envelope(170, -10, 190, 10)),
       {{kMeets, {1, 2}}}},
      {"around the pole",
       kWgs84,
       pointsIn(kWgs84, {{0, -90}, {180, -85}, {45, -78}, {0, -78}, {-100, -89}}),
       in(kSouthPolar, envelope(-1e6, -1e6, 1e6, 1e6)),
       {{kMeets, {1, 2, 3, 5}}}},
      {"a polar cap",
       kSouthPolar,
       {degrees(line({{170, -80}, {-170, -80}})), degrees(line({{0, -80}, {0, -60}}))},
       degrees(envelope(-180, -90, 180, -70)),
       {{kWithin, {1}}, {kCrosses, {2}}}},
  });
}

TEST(SpatialSearchTest, AFilterIsNeitherFoldedNorTurnedInsideOut) {
  const Shapes equator = pointsIn(kWgs84, {{-175, 0}, {0, 0}, {120, 0}});
  // Makes a rectangle centred on the origin. With x = 200 its sides lie beyond the date line;
  // wrapped one by one, -200 and 200 would become 160 and -160, and the folded band would lose the
  // row at -175.
  const auto band = [](double x, double y) { return polygon({{-x, -y}, {-x, y}, {x, y}, {x, -y}}); };
  Points circle;
  // Places a vertex every 10 degrees on a circle of 2000 km around the pole. The row at -89 is
  // about 111 km from the south pole and thus inside; the one at -60 is over 3000 km away and
  // outside.
  for (int i = 0; i < 36; ++i) circle.push_back({2e6 * std::cos(i * M_PI / 18), 2e6 * std::sin(i * M_PI / 18)});
  const Shapes antarctica = pointsIn(kWgs84, {{0, -89}, {166, -60}});
  // The two circles look alike in numbers but surround opposite poles. Seen from the south, the
  // northern one must not turn into its complement, which would hold both rows.
  expectRows({
      {"wider than the map", kWgs84, equator, in(kWebMercator, band(3e7, 1e6)), {{kMeets, {1, 2, 3}}}},
      {"wider than the earth", kWebMercator, equator, degrees(band(200, 10)), {{kMeets, {1, 2, 3}}}},
      {"around the other pole", kSouthPolar, antarctica, in(3413, polygon(circle)), {{kMeets, {}}}},
      {"around the same pole", kSouthPolar, antarctica, in(3976, polygon(circle)), {{kMeets, {1}}}},
      {"the world, for rows far from the centre of the map",
       kEuropeEqualArea,
       antarctica,
       degrees(envelope(-180, -90, 180, 90)),
       {{kWithin, {1, 2}}}},
  });
}

TEST(SpatialSearchTest, BordersThatNearlyCoincideAreCompared) {
  // Each pair shares a piece of a line, whose decimal vertices are not quite collinear as doubles.
  const auto left = polygon({{-0.8, -0.4}, {-0.4, -0.1}, {0, 0.2}, {-10, 20}});
  // Both polygons have a side on the line of slope 0.75 through (0, 0.2) and share the piece from
  // (-0.8, -0.4) to there. The left one lies above the line and this one below, so they may only
  // touch.
  const auto right = polygon({{-0.8, -0.4}, {0.8, 0.8}, {1.2, 1.1}, {20, -10}});
  // This pair shares a side on the line y = 2.25x, and both lie to its left. Each also has area
  // that the other lacks, so they overlap and do not merely touch.
  const auto lower = polygon({{-0.4, -0.9}, {0, 0}, {0.4, 0.9}, {0.8, 1.8}, {-10, 20}});
  const auto upper = polygon({{-0.4, -0.9}, {0, 0}, {1.6, 3.6}, {-5, 20}});
  expectRows({{"on opposite sides", kUtm32, {right}, left, {{kTouches, {1}}, {kOverlaps, {}}}},
              {"on the same side", kUtm32, {upper}, lower, {{kTouches, {}}, {kOverlaps, {1}}}}});
}

TEST(SpatialSearchTest, ACollapsedFilterFindsWhatItMeets) {
  // The first polygon shrinks to the line from (1, 1) to (3, 3) and the second to the point (2,
  // 2). They are expected to behave as that line and that point, so the dot is within the flat
  // one.
  const auto flat = polygon({{1, 1}, {3, 3}, {2, 2}}), dot = polygon({{2, 2}, {2, 2}, {2, 2}});
  const auto still = line({{2, 2}, {2, 2}});
  const Shapes areas = {flat, dot, polygon(square(0, 0, 5)), polygon(square(7, 7, 1))};
  // The third line in "no length" is y = x + 1, which passes (2, 3) and misses (2, 2), though its
  // bounds include that point; hence it appears only under kByBounds. The tiny square has sides of
  // 1e-6 and may collapse when it is snapped, yet it must still find the area around it.
  expectRows({
      {"no area",
       kUtm32,
       areas,
       flat,
       {{kMeets, {1, 2, 3}}, {kByBounds, {1, 2, 3}}, {kContains, {1, 3}}, {kWithin, {1, 2}}}},
      {"one place",
       kUtm32,
       areas,
       dot,
       {{kMeets, {1, 2, 3}}, {kByBounds, {1, 2, 3}}, {kContains, {1, 2, 3}}, {kWithin, {2}}}},
      {"no length",
       kUtm32,
       {still, line({{0, 0}, {4, 4}}), line({{0, 1}, {4, 5}})},
       still,
       {{kMeets, {1, 2}}, {kByBounds, {1, 2, 3}}, {kContains, {1, 2}}}},
      {"smaller than the grid", kUtm32, areas, polygon(square(7.5, 7.5, 1e-6)), {{kMeets, {4}}}},
      {"in another system", kWebMercator, {degrees(still)}, degrees(still), {{kMeets, {1}}}},
  });
}

TEST(SpatialSearchTest, PointsAreLocatedInInvalidPolygons) {
  // The sides cross at (2, 2) and leave one triangle on the left and one on the right. So (3, 2)
  // is inside, (2, 1) lies in the gap below the crossing, and (0, 2) is on the left side.
  const auto bowTie = polygon({{0, 0}, {4, 4}, {4, 0}, {0, 4}});
  // The squares share the area from (2, 0) to (4, 3), which counts as inside and not as a hole, so
  // (3, 2) is within. The point (2, 1) is on a side of the second square but in the middle of the
  // first, so it is no border point.
  const auto overlapping = shape(vornGeometryPolygon, {square(0, 0, 4), square(2, -1, 4)});
  const Shapes places = {point(3, 2), point(2, 1), point(0, 2), point(9, 9)};
  // The first two cases take the points as rows and the last three as filters, so the same
  // locations are tested in both directions.
  expectRows({
      {"in a bow tie", kUtm32, places, bowTie, {{kWithin, {1}}, {kTouches, {3}}}},
      {"in overlapping parts", kUtm32, places, overlapping, {{kWithin, {1, 2}}, {kTouches, {3}}}},
      {"inside both", kUtm32, {bowTie, overlapping}, places[0], {{kContains, {1, 2}}, {kTouches, {}}}},
      {"on a ring inside the area", kUtm32, {bowTie, overlapping}, places[1], {{kContains, {2}}, {kTouches, {}}}},
      {"on the border", kUtm32, {bowTie, overlapping}, places[2], {{kContains, {}}, {kTouches, {1, 2}}}},
  });
}

TEST(SpatialSearchTest, AnInvalidShapeRelatesAlikeAsFilterAndAsRow) {
  // This five-pointed star winds twice around its centre. Counting crossings as even or odd would
  // put the centre outside, but it is expected to belong to the area.
  const auto star = polygon({{0, 10}, {6, -8}, {-10, 3}, {10, 3}, {-6, -8}});
  const auto spiked = polygon({{0, 0}, {0, 4}, {4, 4}, {9, 9}, {4, 4}, {4, 0}});
  const auto withFlatIsland = shape(vornGeometryPolygon, {{{7, 7}, {8, 8}, {7, 7}}, square(0, 0, 4)});
  // The ring returns over the same vertices and encloses nothing. It passes through the square
  // from 0.5 to 0.9 at heights of 0.125 to 0.175, and as it counts as a line there, it crosses the
  // square.
  const auto thereAndBack = polygon({{0.1, 0.7}, {0.3, 0.1}, {1.1, 0.2}, {1.3, 0.9}, {1.1, 0.2}, {0.3, 0.1}});
  const struct {
    const char* what;
    Ref<IGeometry> invalid, other;
    vornSpatialRelEnum relation;
    bool holds;
  } cases[] = {
      {"circled twice", star, polygon(square(-1, -1, 2)), kMeets, true},
      {"circled twice, with a line", star, line({{-1, 0}, {1, 0}}), kMeets, true},
      {"across a spike", spiked, line({{6, 8}, {8, 6}}), kMeets, true},
      {"on a spike", spiked, point(7, 7), kMeets, true},
      {"a spike is no border", spiked, point(7, 7), kTouches, false},
      {"a collapsed island", withFlatIsland, polygon(square(6, 6, 3)), kMeets, true},
      {"a path without length", shape(vornGeometryPolyline, {{{7, 7}, {7, 7}}, {{0, 0}, {1, 1}}}),
       polygon(square(6, 6, 3)), kMeets, true},
      {"a path with a single vertex", shape(vornGeometryPolyline, {{{7, 7}}, {{0, 0}, {1, 1}}}),
       multipoint({{7, 7}, {9, 0}}), kMeets, true},
      {"a ring that runs back along itself", thereAndBack, polygon(square(0.5, 0, 0.4)), kCrosses, true},
  };
  for (const auto& [what, invalid, other, relation, holds] : cases) {
    const Oids oids = holds ? Oids{1} : Oids{};
    // Swaps the roles of the two shapes and expects the same answer. That holds only because the
    // relations listed above are symmetric; within or contains could not be added to the table in
    // this form.
    expectRows(
        {{what, kUtm32, {invalid}, other, {{relation, oids}}}, {what, kUtm32, {other}, invalid, {{relation, oids}}}});
  }
}

TEST(SpatialSearchTest, DamagedBytesAreReported) {
  const SearchedClass plots(kUtm32, {polygon(square(0, 0, 5))});
  // Cuts the stored bytes short behind the back of the table, so that the shape ends before its
  // vertices do.
  ASSERT_EQ(plots.workspace->ExecuteSQL(BString(u"UPDATE Places SET Shape = substr(Shape, 1, 60)")), S_OK);
  int64_t rows = 0;
  // The point lies inside the plot, so the search has to read the damaged shape. It must fail
  // instead of returning a count of zero.
  EXPECT_EQ(plots.table->RowCount(lying(kMeets, point(1, 1)).get(), &rows), error::DatabaseError);
  EXPECT_THAT(lastError(), HasSubstr("A stored shape is damaged."));
}

TEST(SpatialSearchTest, AShapeThatCannotBeProjectedIsNamed) {
  // The second point is on the equator, 90 degrees east of the central meridian of UTM zone 32,
  // where the projection runs off to infinity. The first one projects normally.
  const SearchedClass places(kWgs84, {point(9, 50), point(99, 0)});
  // With only the shape selected, the caller never asks for the id, but the message must still
  // name row 2.
  for (const char16_t* fields : {u"*", u"Shape"}) {
    const auto filter = where(u"", fields);
    ASSERT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kEuropeUtm).get()), S_OK);
    const auto cursor = search(places.table, filter);
    // The first row must arrive intact; the error belongs to the row that causes it and not to the
    // opening of the cursor.
    Ref<IRow> row = next(cursor);
    EXPECT_EQ(cursor->NextRow(row.out()), E_FAIL);
    EXPECT_THAT(lastError(), HasSubstr("row 2 cannot be projected from WGS 84 to ETRS89 / UTM zone 32N"));
  }

  const auto filter = lying(kMeets, point(0, 0));
  CursorBase inMemory;
  // Sets up a cursor without a search, as if its rows came from a class in UTM. The system has to
  // be known before the filter is set up.
  ASSERT_EQ(inMemory.SetupSpatialReference(filter.get(), SearchedClass(kEuropeUtm, {point(0, 0)}).features.get()),
            S_OK);
  ASSERT_EQ(inMemory.SetupSpatialFilter(filter.get()), S_OK);
  bool passes = false;
  // Row 2 comes from the class in degrees, so it must be projected before it can be compared. The
  // failure is reported as an error, not as a row that fails the filter.
  EXPECT_EQ(inMemory.RowPassesFilter(query<IFeature>(getRow(places.table, 2)).get(), passes), E_FAIL);
  EXPECT_THAT(lastError(), HasSubstr("row 2 cannot be projected from WGS 84 to ETRS89 / UTM zone 32N"));
}

}  // namespace
}  // namespace vorn

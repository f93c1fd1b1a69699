// Shapes that cross the edge of a map, and holes that touch their outer ring.
#include <random>

#include <vorn/geometry_editing.h>

#include "framework/text/utf8.h"
#include "spatial/classes.h"

namespace vorn {
namespace {

using namespace stored;

// Coordinates in the projected systems are written as multiples of this, because their unit is the
// metre. Geographic systems such as kWgs84 take plain degrees, so a reach of 15 there means 15
// degrees.
constexpr double kKilometre = 1000;

// Returns a point between the centre and the corner, or beyond the corner.
WKSPoint towards(WKSPoint centre, WKSPoint corner, double share) {
  // Works on each axis alone: with the centre at 10 and the corner at 30, a share of 0.05 gives 11
  // and a share of 1.15 gives 33.
  return {centre.X + share * (corner.X - centre.X), centre.Y + share * (corner.Y - centre.Y)};
}

// Every star surrounds its centre, where it has a hole, so arithmetic tells which points it contains.
TEST(MapEdgesTest, AStoredShapeContainsTheSamePlacesAsBefore) {
  // The stars are drawn in the system `from` and stored in a class that uses `to`. The centre and
  // the reach are in the units of `from`.
  const struct {
    int32_t from, to;
    WKSPoint centre;
    double reach;
  } cases[] = {
      {32701, kWgs84, {165640, 8116000}, 300 * kKilometre},  // Fiji
      {2193, kWgs84, {2200 * kKilometre, 5100 * kKilometre}, 300 * kKilometre},
      {3832, kWgs84, {3340 * kKilometre, 1000 * kKilometre}, 900 * kKilometre},
      {3031, kWgs84, {0, 0}, 2500 * kKilometre},  // around the South Pole
      {3413, kWgs84, {300 * kKilometre, -200 * kKilometre}, 1500 * kKilometre},
      {3413, kWebMercator, {0, 0}, 1500 * kKilometre},
      {3413, 3034, {0, 0}, 1500 * kKilometre},  // the pole is the tip of a cone
      {3035, kWgs84, {4321 * kKilometre, 7400 * kKilometre}, 900 * kKilometre},
      {kWgs84, 3832, {-30, 10}, 15},           // the edge of a map of the Pacific
      {kWgs84, kWebMercator, {180, -10}, 15},  // longitudes beyond 180
      {kWebMercator, 3832, {-3340 * kKilometre, 1000 * kKilometre}, 900 * kKilometre},
      {3832, 54030, {3340 * kKilometre, 5000 * kKilometre}, 900 * kKilometre},
      {4167, kWgs84, {178, -40}, 15},  // PROJ leaves longitudes beyond 180 as they are
      {4230, kWgs84, {181, 60}, 15},
  };
  // A fixed seed gives the same stars in each run, so a failure can be repeated.
  std::mt19937 random(32);
  // The multiplication comes first and is done in double, so the division does not truncate. The
  // result runs from 0 to the limit, both included.
  const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
  for (const auto& [from, to, middle, reach] : cases) {
    std::vector<Points> stars(8);
    std::vector<WKSPoint> centres;
    std::vector<Ref<IGeometry>> given;
    for (Points& star : stars) {
      // The shift is at most a third of the reach on each axis, about 0.47 of the reach along the
      // diagonal. No corner is nearer than 0.6, so the outer ring still surrounds the middle, such
      // as a pole.
      const WKSPoint centre{middle.X + upTo(reach / 3), middle.Y + upTo(reach / 3)};
      for (int i = 0; i < 24; ++i) {
        // Corners are 15 degrees apart and move on by at most half a step: corner 0 lies between 0
        // and 7.5 degrees, corner 1 between 15 and 22.5. The angles therefore keep rising and the
        // ring cannot cross itself, whatever the radii are.
        const double angle = (i + upTo(0.5)) * M_PI / 12, radius = reach * (0.6 + upTo(0.4));
        star.push_back({centre.X + radius * std::cos(angle), centre.Y + radius * std::sin(angle)});
      }
      centres.push_back(centre);
      Points hole;
      // These corners are about 120 degrees apart, so the triangle surrounds the centre. It
      // reaches at most 0.05 of the reach, while a share of 0.1 is at least 0.06 of it, which puts
      // that place outside the hole.
      for (const int corner : {0, 8, 16}) hole.push_back(towards(centre, star[corner], 0.05));
      given.push_back(in(from, shape(vornGeometryPolygon, {star, hole})));
    }
    const SearchedClass places(to, given);
    for (size_t i = 0; i < stars.size(); ++i) {
      SCOPED_TRACE(testing::Message() << from << " to " << to << ", star " << i);
      const auto oid = static_cast<int64_t>(i + 1);
      // Six directions are tried for each star. The places lie on the ray to a corner, which meets
      // the ring just at that corner, so 0.85 is inside and 1.15 outside however long the
      // neighbouring radii are.
      for (size_t corner = 0; corner < stars[i].size(); corner += 4)
        for (const double share : {0.0, 0.1, 0.85, 1.15, 4.0}) {
          const WKSPoint place = towards(centres[i], stars[i][corner], share);
          const Oids found = places.searched(lying(vornSpatialRelIntersects, in(from, point(place.X, place.Y))));
          // The stars of a case overlap, so other ObjectIDs may be found too and only this one is
          // counted. The count must be 1 between hole and ring and 0 elsewhere; a share of 0 is
          // the centre, which lies in the hole.
          EXPECT_EQ(std::ranges::count(found, oid), share > 0 && share < 1) << place.X << " " << place.Y;
        }
      Ref<IGeometry> stored;
      ASSERT_EQ(query<IFeature>(getRow(places.table, oid))->get_ShapeCopy(stored.out()), S_OK);
      VARIANT_BOOL isSimple = VARIANT_FALSE;
      ASSERT_EQ(query<ISimplicity>(stored)->get_IsSimple(&isSimple), S_OK);
      EXPECT_TRUE(isSimple);
      // Areas can be compared only in one system, so the stored shape goes back to the one it was
      // drawn in.
      ASSERT_EQ(stored->Project(reference(from).get()), S_OK);
      const double area = get(given[i], &IArea::get_Area);
      EXPECT_NEAR(get(stored, &IArea::get_Area), area, 0.03 * area);
    }
  }
}

// Builds a polygon with a vertex at every degree around the origin of the system, which is the
// pole in the polar systems used here. The list stops at 359 degrees and does not repeat the first
// vertex.
Ref<IGeometry> disc(int32_t system, double radius) {
  Points border;
  for (int i = 0; i < 360; ++i)
    border.push_back({radius * std::cos(i * M_PI / 180), radius * std::sin(i * M_PI / 180)});
  return in(system, polygon(border));
}

// The system of the disc and the three targets are all equal-area, so the areas in square metres
// can be compared without projecting back.
TEST(MapEdgesTest, ASmallPolygonAroundAPoleKeepsItsArea) {
  for (const int32_t equalArea : {3577, 5070, 8857}) {
    const auto pole = disc(6931, 50 * kKilometre);
    const double area = get(pole, &IArea::get_Area);
    ASSERT_EQ(pole->Project(reference(equalArea).get()), S_OK);
    EXPECT_NEAR(get(pole, &IArea::get_Area), area, 0.02 * area) << equalArea;
  }
}

// Projecting the parallel moves its end a hair from its start.
TEST(MapEdgesTest, LandAroundAPoleIsCutAlongAParallel) {
  // The parallel at 82.3 degrees south is less than 900 km from the pole, well within this radius,
  // so the whole loop lies on the land.
  const auto land = disc(3031, 2000 * kKilometre);
  Points places;
  // Both ends are included. The first and last of the 361 points are the same place on the ground,
  // so the projected line forms a loop around the pole.
  for (int longitude = -180; longitude <= 180; ++longitude) places.push_back({double(longitude), -82.3});
  const auto parallel = in(kWgs84, line(places));
  ASSERT_EQ(parallel->Project(reference(3031).get()), S_OK);
  Ref<IGeometryCollection> pieces;
  ASSERT_EQ(query<IPolygonTopology>(land)->Cut(query<IPolyline>(parallel).get(), pieces.out()), S_OK);
  // One piece is the cap within the parallel, the other the ring around it. A loop taken as open
  // would not separate them.
  EXPECT_EQ(get(pieces, &IGeometryCollection::get_GeometryCount), 2);
}

// Returns land around a pole whose ring is closed by one side from the last longitude to the first.
Ref<IGeometry> landWithoutPole(double coast, double side, double lastLongitude) {
  // The ring runs along the side from east to west, then along the coast from west to east in
  // steps of 10 degrees. It reaches the last longitude only if twice that value is a multiple of
  // 10: 180 gives 37 coast vertices, 175 gives 36.
  Points border = {{lastLongitude, side}, {-lastLongitude, side}};
  for (double longitude = -lastLongitude; longitude <= lastLongitude; longitude += 10)
    border.push_back({longitude, coast});
  return in(kWgs84, polygon(border));
}

TEST(MapEdgesTest, AMapAroundOnePoleRefusesPolygonsAroundTheOther) {
  // This cap includes the pole as a side along latitude -90, unlike the bands from
  // landWithoutPole, which stop short of it.
  const Points cap = {{-180, -90}, {180, -90}, {180, -70}, {0, -70}, {-180, -70}};
  // The Mercator projection runs to infinity at the poles, so the land that goes through it has to
  // end before them, here at 85 degrees south.
  const auto inMercator = landWithoutPole(-70, -85, 180);
  ASSERT_EQ(inMercator->Project(reference(kWebMercator).get()), S_OK);
  const std::vector<int32_t> north = {3413, 3995, 6931, 3571, 3576}, south = {3031, 6932};
  const struct {
    Ref<IGeometry> land;
    // These members refer to the two vectors above, which must outlive the array. The last case
    // has land in the north and therefore swaps them.
    const std::vector<int32_t>&far, &near;
  } cases[] = {
      {disc(3031, 2000 * kKilometre), north, south},    {in(kWgs84, polygon(cap)), north, south},
      {landWithoutPole(-70, -85, 180), north, south},   {inMercator, north, south},
      {landWithoutPole(-70, -70.1, 175), north, south}, {landWithoutPole(60, 85, 180), south, north},
  };
  for (const auto& [land, far, near] : cases) {
    const double area = get(land, &IArea::get_Area);
    SCOPED_TRACE(area);
    for (const int32_t system : far) {
      // The same object is used for all the systems, so a refused projection must leave it as it
      // was. The exact comparison of the areas below checks that.
      EXPECT_EQ(land->Project(reference(system).get()), E_FAIL) << system;
      EXPECT_EQ(get(land, &IArea::get_Area), area);
    }
    // A projection that succeeds changes the shape, so each system gets its own copy.
    for (const int32_t system : near) EXPECT_EQ(clone(land)->Project(reference(system).get()), S_OK) << system;
  }
}

TEST(MapEdgesTest, AStraightSideAcrossTheWholeMapStaysStraight) {
  // The side that closes the ring runs from (180, 20) to (-180, -40), across all 360 degrees.
  const auto slope = in(kWgs84, polygon({{-180, -40}, {-180, 60}, {-60, 50}, {60, 70}, {180, 60}, {180, 20}}));
  for (const int32_t cylindrical : {kWebMercator, 3395, 4087}) {
    const auto image = clone(slope);
    ASSERT_EQ(image->Project(reference(cylindrical).get()), S_OK);
    // An equal number of vertices means that projecting added none along the sides and did not cut
    // the shape.
    EXPECT_EQ(pointsOf(image).size(), pointsOf(slope).size()) << cylindrical;
  }
}

// PROJ's inverse of this projection is off by metres at the latitudes that its table lists.
TEST(MapEdgesTest, AShapeThatWasCutCanBeProjectedBack) {
  for (const double latitude : {-65, 35, 45}) {
    const double south = latitude - 0.1, north = latitude + 0.1;
    // The island reaches one degree beyond longitude 180, so the edge of the map divides it. It is
    // 2 degrees wide and 0.2 high, hence the area of 0.4 expected after the way back.
    const auto island = in(kWgs84, polygon({{179, south}, {179, north}, {181, north}, {181, south}}));
    ASSERT_EQ(island->Project(reference(54030).get()), S_OK);
    EXPECT_EQ(island->Project(reference(kWgs84).get()), S_OK) << latitude;
    EXPECT_NEAR(get(island, &IArea::get_Area), 0.4, 0.001);
  }
}

// Rounding moves vertices off the map, above all at the poles, which are lines on some maps and points on others.
TEST(MapEdgesTest, AStoredMapOfTheWorldCanBeProjectedBack) {
  const Points island{{12.3, -7.1}, {17.9, 21.4}, {-31.2, 3.8}};
  const Points world{{-180, -90}, {-180, 0}, {-180, 90}, {180, 90}, {180, 0}, {180, -90}};
  const Ref<IGeometry> shapes[] = {
      polygon({{-180, -90}, {-180, -71.3}, {-97.2, -73.1}, {-12.4, -68.7}, {81.9, -66.2}, {180, -71.3}, {180, -90}}),
      shape(vornGeometryPolygon, {world, island}), polygon({{-180, -90}, {-180, 90}, {180, 90}, {180, -90}}),
      polygon({{15.3, -90}, {15.3, 0}, {15.3, 90}, {30.1, 90}, {30.1, 0}, {30.1, -90}}),  // a time zone
  };
  // Equal-area cylindrical, Mollweide, sinusoidal, Equal Earth, plate carree, Robinson and Eckert IV
  for (const int32_t map : {6933, 54009, 54008, 8857, 4087, 54030, 54012}) {
    SCOPED_TRACE(map);
    // Projects a copy to the map, rounds it to the grid of that system as storing would, and
    // projects it back. The given shape stays unchanged for the next map.
    const auto storedAndBack = [&](const Ref<IGeometry>& given) {
      const auto image = in(kWgs84, clone(given));
      EXPECT_EQ(image->Project(reference(map).get()), S_OK);
      EXPECT_EQ(image->SnapToSpatialReference(), S_OK);
      EXPECT_EQ(image->Project(reference(kWgs84).get()), S_OK);
      return image;
    };
    for (const auto& given : shapes) {
      const double area = get(given, &IArea::get_Area);
      EXPECT_NEAR(get(storedAndBack(given), &IArea::get_Area), area, 0.001 * area);
    }
    // Only the latitude is compared, since every longitude names the same place at a pole.
    for (const double pole : {-90, 90}) EXPECT_NEAR(pointsOf(storedAndBack(point(0, pole)))[0].Y, pole, 0.0001);
    // Longitudes 180 and -180 are the same meridian, so either sign is accepted.
    EXPECT_NEAR(std::abs(pointsOf(storedAndBack(point(180, -47.1)))[0].X), 180, 0.0001);
  }
}

// On this map, the pole is an arc.
TEST(MapEdgesTest, LandAroundAPoleReturnsFromAConicMap) {
  const auto land = in(
      kWgs84, polygon({{-180, 90}, {180, 90}, {180, 71.3}, {81.9, 66.2}, {-12.4, 68.7}, {-97.2, 73.1}, {-180, 71.3}}));
  const double area = get(land, &IArea::get_Area);
  // One object makes the whole trip: to the conic map, rounded there, then back to degrees, where
  // its area can be compared with the first one.
  for (const int32_t system : {3338, kWgs84}) {
    EXPECT_EQ(land->Project(reference(system).get()), S_OK);
    EXPECT_EQ(land->SnapToSpatialReference(), S_OK);
  }
  EXPECT_NEAR(get(land, &IArea::get_Area), area, 0.001 * area);
}

// Rounding has moved its vertices a little away from the poles.
TEST(MapEdgesTest, AStoredMapOfTheWorldFitsOnNoMapAroundAPole) {
  const auto world = in(kWgs84, polygon({{-180, -90}, {-180, 0}, {-180, 90}, {180, 90}, {180, 0}, {180, -90}}));
  ASSERT_EQ(world->Project(reference(8857).get()), S_OK);
  ASSERT_EQ(world->SnapToSpatialReference(), S_OK);
  // The world includes both poles, and each of these maps is centred on one of them, so neither
  // may accept it.
  for (const int32_t system : {3031, 3995}) EXPECT_EQ(world->Project(reference(system).get()), E_FAIL) << system;
}

TEST(MapEdgesTest, APointOnTheDateLineOrAPoleIsWithinAFilterAroundIt) {
  // The first two points are one place written with both longitudes, and the last two are poles
  // with arbitrary longitudes. A search has to treat them as places, not as pairs of numbers.
  const SearchedClass stations(kWgs84, {point(180, -17), point(-180, -17), point(70, -90), point(180, 90)});
  const struct {
    int32_t system;
    WKSPoint centre;
    Oids within;
  } cases[] = {{3832, {3340 * kKilometre, -1900 * kKilometre}, {1, 2}}, {3031, {0, 0}, {3}}, {3413, {0, 0}, {4}}};
  for (const auto& [system, centre, within] : cases) {
    const double west = centre.X - 100 * kKilometre, east = centre.X + 100 * kKilometre;
    const double south = centre.Y - 100 * kKilometre, north = centre.Y + 100 * kKilometre;
    const auto window = in(system, polygon({{west, south}, {west, north}, {east, north}, {east, south}}));
    EXPECT_EQ(stations.searched(lying(vornSpatialRelWithin, window)), within) << system;
    // The points are well inside the windows, 200 km wide, so none is on a border. The date line
    // must not count as one, although the map of the stored class ends there.
    EXPECT_EQ(stations.searched(lying(vornSpatialRelTouches, window)), Oids()) << system;
  }
}

TEST(MapEdgesTest, AFilterAroundTheDateLineIsComparedWithLinesOnItAndWithAreasThatEndThere) {
  const SearchedClass borders(kWgs84, {line({{180, -30}, {180, -17}}), line({{-180, -30}, {-180, -17}}),
                                       line({{180, -30}, {180, -25}}), line({{180, -17.1}, {180, -17}})});
  // The first zone goes around the world and contains the window. The second ends at the date line
  // and covers just its western half, so the two overlap.
  const SearchedClass zones(kWgs84, {polygon({{-180, -30}, {-180, 0}, {180, 0}, {180, -30}}),
                                     polygon({{170, -30}, {170, 0}, {180, 0}, {180, -30}})});
  const double west = 3240 * kKilometre, east = 3440 * kKilometre, south = -2000 * kKilometre;
  const auto window =
      in(3832, polygon({{west, south}, {west, south + 2e5}, {east, south + 2e5}, {east, south}}));  // around 17 S
  const struct {
    const SearchedClass& rows;
    vornSpatialRelEnum relation;
    // The window is the first operand of the pattern and the row the second. A row within the
    // window is thus asked for as a window that contains the row, T*****FF*.
    const char16_t* pattern;  // that asks the same
    Oids found;
  } cases[] = {{borders, vornSpatialRelCrosses, u"T*****T**", {1, 2}},
               {borders, vornSpatialRelWithin, u"T*****FF*", {4}},
               {zones, vornSpatialRelContains, u"T*F**F***", {1}},
               {zones, vornSpatialRelOverlaps, u"T*T***T**", {2}}};
  for (const auto& [rows, relation, pattern, found] : cases) {
    EXPECT_EQ(rows.searched(lying(relation, window)), found) << relation;
    const auto filter = lying(vornSpatialRelRelation, window);
    EXPECT_EQ(query<ISpatialFilter>(filter)->put_SpatialRelDescription(BString(pattern)), S_OK);
    EXPECT_EQ(rows.searched(filter), found) << relation << " as a pattern";
  }
}

Ref<ISpatialReference> mapWith(const std::string& projection) {
  // The argument is the inside of CONVERSION after its name: a METHOD and its PARAMETERs,
  // separated by commas, with none at the end.
  const std::string text = R"(PROJCRS["Map",BASEGEOGCRS["WGS 84",DATUM["World Geodetic System 1984",)"
                           R"(ELLIPSOID["WGS 84",6378137,298.257223563]]],CONVERSION["Map",)" +
                           projection + R"(],CS[Cartesian,2],AXIS["X",east],AXIS["Y",north],LENGTHUNIT["metre",1]])";
  const auto factory = create<ISpatialReferenceMaker>(CLSID_SpatialReferenceFactory);
  Ref<ISpatialReference> map;
  EXPECT_EQ(factory->CreateFromText(BString(toUtf16(text)), map.out()), S_OK) << projection;
  return map;
}

std::vector<Ref<IGeometry>> placesAllOverTheWorld() {
  std::vector<Ref<IGeometry>> places;
  // Gives 20 latitudes from -87 to 84 and 30 longitudes from -177 to 171, 600 places in all, none
  // of them on a pole or the date line.
  for (double latitude = -87; latitude < 90; latitude += 9)
    for (double longitude = -177; longitude < 180; longitude += 12)
      places.push_back(in(kWgs84, point(longitude, latitude)));
  return places;
}

// Their definitions do not say where they are meant to be used.
TEST(MapEdgesTest, AViewOfTheWorldFindsEveryPlaceThatItShowsOrFails) {
  const std::vector<Ref<IGeometry>> given = placesAllOverTheWorld();
  const SearchedClass cities(kWgs84, given);
  const struct {
    const char* projection;
    bool isInterrupted = false;  // a window must lie on one lobe
  } maps[] = {
      {R"(METHOD["Orthographic"],PARAMETER["Latitude of natural origin",40],)"
       R"(PARAMETER["Longitude of natural origin",-95])"},
      {R"(METHOD["Orthographic"],PARAMETER["Latitude of natural origin",-90])"},
      {R"(METHOD["Vertical Perspective"],PARAMETER["Latitude of topocentric origin",75],)"
       R"(PARAMETER["Longitude of topocentric origin",170],PARAMETER["Viewpoint height",3000000])"},
      {R"(METHOD["Stereographic"],PARAMETER["Latitude of natural origin",-50],)"
       R"(PARAMETER["Longitude of natural origin",20],PARAMETER["Scale factor at natural origin",1])"},
      {R"(METHOD["Lambert Azimuthal Equal Area"],PARAMETER["Latitude of natural origin",52],)"
       R"(PARAMETER["Longitude of natural origin",10])"},
      {R"(METHOD["PROJ hammer"],PARAMETER["lon_0",-100,ANGLEUNIT["degree",0.0174532925199433]])"},
      {R"(METHOD["Interrupted Goode Homolosine"],PARAMETER["Longitude of natural origin",-100])", true},
  };
  for (const auto& [projection, isInterrupted] : maps) {
    const Ref<ISpatialReference> map = mapWith(projection);
    std::vector<std::pair<int64_t, WKSPoint>> shown;
    for (size_t i = 0; i < given.size(); ++i) {
      const auto image = clone(given[i]);
      // A place that the map cannot show fails to project and is left out. The others keep their
      // ObjectID, which is the index plus 1.
      if (image->Project(map.get()) == S_OK) shown.emplace_back(i + 1, pointsOf(image)[0]);
    }
    // Guards against a map that shows next to nothing, for which the comparisons below would prove
    // little.
    EXPECT_GT(shown.size(), 50);
    int found = 0;
    // The sizes are half the width of a window, so the windows run from 1000 km to 60000 km
    // across, the largest wider than the Earth's circumference.
    for (const double size : {500 * kKilometre, 2500 * kKilometre, 8000 * kKilometre, 30000 * kKilometre})
      for (size_t i = 0; i < shown.size(); i += 37) {
        const WKSPoint centre = shown[i].second;
        const WKSEnvelope window{centre.X - size, centre.Y - size, centre.X + size, centre.Y + size};
        Oids expected;
        // The expected rows come from plain comparisons of map coordinates, independent of the
        // search. The places are in ascending order of ObjectID, as are the sorted results of
        // searched().
        for (const auto& [oid, place] : shown)
          if (window.Intersects({place.X, place.Y, place.X, place.Y})) expected.push_back(oid);
        const auto area = envelope(window.XMin, window.YMin, window.XMax, window.YMax);
        ASSERT_EQ(area->putref_SpatialReference(map.get()), S_OK);
        const auto filter = lying(vornSpatialRelIntersects, area);
        int64_t count = 0;
        // On an interrupted map a window across lobes may be refused, and it is then skipped.
        // Counting first finds this out before searched() is called. On the other maps a failure
        // is not excused.
        if (isInterrupted && cities.table->RowCount(filter.get(), &count) == E_FAIL) continue;
        EXPECT_EQ(cities.searched(filter), expected) << projection << ", " << size << " around " << shown[i].first;
        ++found;
      }
    // Without this, an interrupted map that refused nearly all windows would pass.
    EXPECT_GT(found, 4) << projection;
  }
}

// A slightly smaller window cuts off the tips of maps on which the poles are points.
TEST(MapEdgesTest, AWindowAroundAWorldMapFindsEverything) {
  const std::vector<Ref<IGeometry>> given = placesAllOverTheWorld();
  const SearchedClass cities(kWgs84, given);
  // Sinusoidal, Mollweide, Eckert IV and VI, Robinson, Winkel Tripel, Aitoff, Natural Earth and Equal Earth
  for (const int32_t map : {54008, 54009, 54012, 54010, 54030, 54042, 54043, 54077, 8857}) {
    // These two places give half the width and half the height of the map. Its centre is the
    // origin, so the window can be built symmetrically from them.
    const auto east = in(kWgs84, point(179.9999, 0)), north = in(kWgs84, point(0, 90));
    for (const auto& edge : {east, north}) ASSERT_EQ(edge->Project(reference(map).get()), S_OK) << map;
    const double width = pointsOf(east)[0].X, height = pointsOf(north)[0].Y;
    // The smallest window still holds every row, as the places stop at 177 degrees west and 87
    // degrees south, short of the edges.
    for (const double size : {0.9995, 0.99999, 1.0, 1.001, 2.0}) {
      const auto window = in(map, envelope(-size * width, -size * height, size * width, size * height));
      EXPECT_EQ(cities.searched(lying(vornSpatialRelIntersects, window)).size(), given.size()) << map << ", " << size;
    }
  }
  int64_t count = 0;
  const auto wagner = in(54076, envelope(0, 0, 1e6, 1e6));  // its projection has no inverse
  // The search must report the failure, not return a count that could be mistaken for an answer.
  EXPECT_EQ(cities.table->RowCount(lying(vornSpatialRelIntersects, wagner).get(), &count), E_FAIL);
}

TEST(MapEdgesTest, AHoleThatTouchesItsRingStaysAHole) {
  std::mt19937 random(2);
  const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
  constexpr int kPlots = 60;
  std::vector<Ref<IGeometry>> given;
  std::vector<WKSPoint> inHoles;
  double area = 0;
  // Plots start 100 m apart and are at most 60 m wide, so they never meet and a place in one hole
  // cannot lie in another plot.
  for (int i = 0; i < kPlots; ++i) {
    const double x = 500000 + i * 100, y = 5500000;
    const Points ring = {{x + upTo(9), y}, {x + 60, y + upTo(9)}, {x + 50 + upTo(9), y + 60}, {x, y + 50 + upTo(9)}};
    // The hole touches one side, or two, or it begins at a vertex of the ring.
    const WKSPoint touching = towards(ring[0], ring[1], i % 3 == 2 ? 0 : 0.2 + upTo(0.6));
    // The remainder of i selects the kind of hole: 0 touches one side and ends inside the plot, 1
    // reaches the opposite side as well, and 2 starts exactly at ring[0], because a share of 0
    // returns that vertex.
    const WKSPoint opposite = i % 3 == 1 ? towards(ring[2], ring[3], 0.2 + upTo(0.6)) : WKSPoint{x + 30, y + 30};
    const Points hole = {touching, {opposite.X + 5, (touching.Y + opposite.Y) / 2}, opposite};
    given.push_back(in(kUtm32, shape(vornGeometryPolygon, {ring, hole})));
    // Goes from the touching vertex 60 % of the way to the middle of the opposite side of the
    // triangle, which is always inside the hole and off its border.
    inHoles.push_back(towards(touching, towards(hole[1], hole[2], 0.5), 0.6));
    // Ring and hole are measured as separate polygons, so the expected total does not depend on
    // how a shape with a hole is handled.
    area += get(polygon(ring), &IArea::get_Area) - get(polygon(hole), &IArea::get_Area);
  }
  for (const int32_t system : {kUtm32, 3035, kWebMercator}) {
    const SearchedClass plots(system, given);
    double stored = 0;
    const auto cursor = search(plots.table, nullptr);
    while (const Ref<IRow> row = next(cursor)) {
      Ref<IGeometry> shape;
      ASSERT_EQ(query<IFeature>(row)->get_ShapeCopy(shape.out()), S_OK);
      ASSERT_EQ(shape->Project(reference(kUtm32).get()), S_OK);
      stored += get(shape, &IArea::get_Area);
    }
    // The tolerance is 1 square metre for all 60 plots together. A hole from (x + 30, y) to (x +
    // 30, y + 30) with its third vertex at (x + 35, y + 15) covers 75, so filling it would show at
    // once.
    EXPECT_NEAR(stored, area, 1) << system;
    // The total area could hide errors that cancel out, so each hole is also searched by a point,
    // which must find no row at all.
    for (const WKSPoint place : inHoles)
      EXPECT_EQ(plots.searched(lying(vornSpatialRelIntersects, in(kUtm32, point(place.X, place.Y)))), Oids())
          << system << ", " << place.X;
  }
}

}  // namespace
}  // namespace vorn

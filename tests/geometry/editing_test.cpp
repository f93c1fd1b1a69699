// Splitting, cutting and moving geometries, and filling in Z values.
#include <ctime>
#include <map>
#include <numbers>
#include <numeric>
#include <random>

#include <vorn/geometry_editing.h>

#include "platform/component.h"
#include "shapes.h"
#include "support/failing_memory.h"

namespace vorn {
namespace {

// Checks operations that change geometries in place or derive new ones from them: splitting lines,
// cutting polygons along a line, merging the pieces again, moving, rotating and filling in
// heights. A test typically builds shapes from short coordinate lists, queries the interface it
// needs, calls the operation and compares the coordinates, areas or heights it reads back. Cut
// returns its pieces in a collection, while the split methods change the line itself. The tests on
// parcels share stored, joined and cutAlong, which round results to the grid of a spatial
// reference, so that later steps start from rounded corners. Random shapes come from generators
// with a fixed seed, so a failing round can be repeated.
TEST(GeometryEditingTest, LinesAreSplitAtDistances) {
  // The first part is 20 long and the second 10, and distances run on from one part to the next
  // without counting the gap between them. So 25 lies 5 into the second part, at (55, 0). The
  // lambda builds a new line for each case because the split changes it in place.
  const auto twoParts = [] { return shape(vornGeometryPolyline, {{{0, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}); };
  const struct {
    // The distances may be unsorted, repeated or kNone. In the second case 25 comes before 10, and
    // 10 falls on the corner (10, 0), which then ends one part and begins the next. Three times 5
    // makes a single cut, and kNone makes none.
    std::vector<double> distances;
    std::vector<Points> parts;
  } cases[] = {
      {{5}, {{{0, 0}, {5, 0}}, {{5, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}},
      {{25, 10}, {{{0, 0}, {10, 0}}, {{10, 0}, {10, 10}}, {{50, 0}, {55, 0}}, {{55, 0}, {60, 0}}}},
      {{0, 20, 30, -1, 99}, {{{0, 0}, {10, 0}, {10, 10}}, {{50, 0}, {60, 0}}}},  // no cuts at or beyond the ends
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
    // The line starts with two parts, so more than two mean that a cut was made.
    EXPECT_EQ(ask(result, &ISplitInformation::get_SplitHappened), parts.size() > 2);
    EXPECT_EQ(get(line, &ICurve::get_Length), 30);
    // A split point comes with the index of the part that begins there, counted after the split.
    // With the single distance 5, the point (5, 0) must come with part 1, not with part 0, which
    // ends there.
    Ref<IPoint> point;
    int32_t part = 0;
    while (fetched(result->Next(point.out(), &part, nullptr))) EXPECT_EQ(pointsOf(point)[0], parts[part][0]);
  }
}

TEST(GeometryEditingTest, ALoopThatPassesAPointTwiceIsSplitTwice) {
  // The path runs through (0, 0) twice: after 10 on its first side, and after 20 + 10 + 10 + 10 =
  // 50 on its last.
  const auto loop = line({{-10, 0}, {10, 0}, {10, 10}, {0, 10}, {0, -10}});
  Ref<IEnumLocation> locations;
  // The search point lies 0.05 beside the first side, which is within the tolerance of 0.1, and
  // exactly on the last side. There the nearest place is the search point itself, 0.05 before the
  // crossing, hence 49.95 and not 50.
  ASSERT_EQ(query<ILocationQuery>(loop)->FindLocations(0, 0.1, query<IPoint>(point(0, 0.05)).get(), VARIANT_FALSE,
                                                       nullptr, locations.out()),
            S_OK);
  std::vector<double> distances;
  // The distance belongs to the location that Next returned last, so it has to be read before Next
  // is called again.
  for (Ref<IPoint> place; fetched(locations->Next(place.out(), nullptr, nullptr));)
    distances.push_back(get(locations, &IEnumLocation::get_DistanceAlong));
  EXPECT_EQ(distances, (std::vector<double>{10, 49.95}));

  Ref<IEnumVertex> places;
  ASSERT_EQ(query<IPointCollection>(multipoint({{0, 0}}))->get_EnumVertices(places.out()), S_OK);
  Ref<ISplitInformation> result;
  // One given point makes two cuts here, because both passages lie within the tolerance. That
  // leaves three parts.
  ASSERT_EQ(query<ISplitAtPoints>(loop)->SplitAtPoints(places.get(), VARIANT_TRUE, VARIANT_TRUE, 0.1, result.out()),
            S_OK);
  EXPECT_EQ(partsOf(loop).size(), 3u);
}

TEST(GeometryEditingTest, AVertexExactlyAtTheToleranceIsFound) {
  const struct {
    Ref<IGeometry> path;
    WKSPoint place;
  } cases[] = {{line({{87, 76.8}, {85.2, 79.2}, {29.6, 47.9}}), {76.8, 72.9}},
               {line({{29.6, 47.9}, {85.2, 79.2}, {87, 76.8}}), {76.8, 72.9}}};
  for (const auto& [path, place] : cases) {
    Ref<IEnumLocation> locations;
    // The vertex is 8.4 and 6.3 away along the axes, so the tolerance is 10.5. The short side is
    // perpendicular to the direction from the place to the vertex, so the place's nearest point on
    // that side is its very end. There, rounding decides whether the distance still counts as
    // within the tolerance. The second case runs the same path backwards, so that the short side
    // comes last.
    const double tolerance = std::hypot(85.2 - place.X, 79.2 - place.Y);
    ASSERT_EQ(query<ILocationQuery>(path)->FindLocations(0, tolerance, query<IPoint>(point(place.X, place.Y)).get(),
                                                         VARIANT_FALSE, nullptr, locations.out()),
              S_OK);
    Ref<IPoint> found;
    EXPECT_EQ(locations->Next(found.out(), nullptr, nullptr), S_OK);
  }
}

// The heights and measures of the star lie on two planes, and so do those at a straight cut.
TEST(GeometryEditingTest, ACutInterpolatesHeightsAndMeasures) {
  // The standard fixes the numbers that mt19937 yields for a seed, but not those of its
  // distributions. Scaling the raw numbers by hand therefore gives the same stars with every
  // standard library.
  std::mt19937 random(3);
  const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
  const auto heightAt = [](WKSPoint place) { return 3 * place.X - place.Y + 7; };
  const auto measureAt = [](WKSPoint place) { return place.X + 5 * place.Y; };
  for (int round = 0; round < 40; ++round) {
    std::vector<Vertex> star;
    for (int i = 0; i < 15; ++i) {
      const double reach = 20 + upTo(80);
      // The 15 corners follow each other in steps of 24 degrees, at 20 to 100 from the centre, so
      // the star doesn't cross itself. The centre has large map coordinates, where interpolation
      // has fewer digits to spare.
      const WKSPoint place{5e5 + reach * std::cos(i * M_PI / 7.5), 5e6 + reach * std::sin(i * M_PI / 7.5)};
      star.push_back({place.X, place.Y, heightAt(place), measureAt(place)});
    }
    const double angle = upTo(M_PI), x = 5e5 + upTo(10), y = 5e6 + upTo(10);
    // The ends of the cutter lie 200 from a point that is at most 15 from the centre, and so
    // outside the star, which reaches no further than 100. In odd rounds the cutter's middle
    // vertex is moved sideways. A bent cut need not follow the planes, so only straight ones are
    // compared with them.
    const double dx = 200 * std::cos(angle), dy = 200 * std::sin(angle), bend = round % 2 ? upTo(10) : 0;
    const auto cutter = line({{x - dx, y - dy}, {x + bend, y}, {x + dx, y + dy}});
    Ref<IGeometryCollection> pieces;
    ASSERT_EQ(
        query<IPolygonTopology>(withZs(vornGeometryPolygon, star))->Cut(query<IPolyline>(cutter).get(), pieces.out()),
        S_OK);
    ASSERT_GT(get(pieces, &IGeometryCollection::get_GeometryCount), 1);
    // Holds the height and measure first seen at a place. Neighbouring pieces share the corners
    // along the cut, and must agree on their values there.
    std::map<std::pair<double, double>, std::pair<double, double>> known;
    for (int32_t i = 0; i < get(pieces, &IGeometryCollection::get_GeometryCount); ++i) {
      Ref<IGeometry> piece;
      ASSERT_EQ(pieces->get_Geometry(i, piece.out()), S_OK);
      const Points places = pointsOf(piece);
      const std::vector<double> heights = zsOf(piece), measures = msOf(piece);
      for (size_t at = 0; at < places.size(); ++at) {
        if (!bend) {
          EXPECT_NEAR(heights[at], heightAt(places[at]), 1e-4) << round;
          EXPECT_NEAR(measures[at], measureAt(places[at]), 1e-4) << round;
        }
        const std::pair values(heights[at], measures[at]);
        // The emplace inserts only if the place is new, and otherwise returns the older entry. So
        // the first visit compares the values with themselves, and later ones compare them with
        // those of the earlier piece, without a tolerance.
        EXPECT_EQ(known.emplace(std::pair(places[at].X, places[at].Y), values).first->second, values) << round;
      }
    }
  }
}

// Returns one point and then fails.
class FailingVertices final : public Implements<FailingVertices, IEnumVertex> {
 public:
  static constexpr ClassInfo about{.name = u"FailingVertices"};
  // The first call hands its reference to the caller and leaves first_ empty, so the second call
  // returns null and the error. The part and segment indexes aren't written.
  HRESULT Next(IPoint** vertex, int32_t*, int32_t*) noexcept override {
    *vertex = first_.detach();
    return *vertex ? S_OK : E_UNEXPECTED;
  }
  HRESULT Reset() noexcept override { return E_NOTIMPL; }

 private:
  // This place is in the middle of the road in the test below, so it would split the road if it
  // were applied at once.
  Ref<IPoint> first_ = query<IPoint>(point(5, 0));
};

TEST(GeometryEditingTest, AFailingEnumeratorLeavesTheLineUnsplit) {
  const auto road = line({{0, 0}, {10, 0}});
  const auto points = make<FailingVertices, IEnumVertex>();
  Ref<ISplitInformation> result;
  // The error arrives after a usable point has been read. The split must pass on the enumerator's
  // own error code, and the line must still be whole, so it may not be left cut at the points read
  // so far.
  EXPECT_EQ(query<ISplitAtPoints>(road)->SplitAtPoints(points.get(), VARIANT_FALSE, VARIANT_TRUE, 0, result.out()),
            E_UNEXPECTED);
  EXPECT_EQ(partsOf(road).size(), 1u);
}

TEST(GeometryEditingTest, SplittingAtAPointUsesTheNearestLocation) {
  const auto road = line({{0, 0}, {10, 0}});
  VARIANT_BOOL happened = VARIANT_FALSE;
  int32_t part = -1, segment = -1;
  // The point is 3 beside the line, and its nearest location is (4, 0). Without projection it
  // doesn't split the line.
  const auto beside = query<IPoint>(point(4, 3));
  ASSERT_EQ(query<IPolyline>(road)->SplitAtPoint(beside.get(), VARIANT_FALSE, VARIANT_TRUE, &happened, &part, &segment),
            S_OK);
  EXPECT_FALSE(happened);
  // This time the point is projected, but no new part is asked for. The line only gets a vertex at
  // (4, 0), and the reported segment 1 is the one that begins there.
  ASSERT_EQ(query<IPolyline>(road)->SplitAtPoint(beside.get(), VARIANT_TRUE, VARIANT_FALSE, &happened, &part, &segment),
            S_OK);
  EXPECT_TRUE(happened);
  EXPECT_EQ(part, 0);
  EXPECT_EQ(segment, 1);
  EXPECT_EQ(partsOf(road), (std::vector<Points>{{{0, 0}, {4, 0}, {10, 0}}}));
}

// A street ends at a junction on another one, or on itself. Rounding leaves the junction a little beside the line.
TEST(GeometryEditingTest, SplittingWhereAPartEndsCutsTheLineThatPassesThere) {
  const WKSPoint from{512346.7183, 5403210.1127}, to{512391.2046, 5403255.9371}, away{512402.6613, 5403198.4079};
  // The exact place on the line from one end to the other has more decimals than these four, so
  // the junction is beside it by a fraction of the last digit.
  const WKSPoint junction{512363.5200, 5403227.4197};
  // These coordinates look like degrees, where small numbers are long distances: the lanes are
  // only about 0.0001 apart. A tolerance that suits metres would join them.
  const Points lane{{8.540117, 47.370109}, {8.541213, 47.370414}},
      laneBeside{{8.539806, 47.369921}, {8.542381, 47.370637}};
  // Here the side street starts within about 0.00000005 of the avenue, so it does count as a
  // junction.
  const Points avenue{{8.5401173, 47.3701094}, {8.5412138, 47.3704147}},
      sideStreet{{8.5406038, 47.3702449}, {8.5409526, 47.3698317}};
  const struct {
    std::vector<Points> parts;
    WKSPoint place;
    // A cut adds one part to the two given ones, so 3 means that the passing line was cut and 2
    // that nothing happened. In the third case the first part ends on its own first side and is
    // cut there.
    size_t expectedParts;
  } cases[] = {{{{from, to}, {junction, away}}, junction, 3},
               {{{away, junction}, {from, to}}, junction, 3},
               {{{from, to, away, junction}, {to, {512417.3342, 5403290.1885}}}, junction, 3},
               {{{from, to}, {junction, away}}, away, 2},  // nothing else passes there
               {{lane, laneBeside}, lane[0], 2},           // ten metres from the other lane
               {{avenue, sideStreet}, sideStreet[0], 3}};
  // The result must not depend on whether the point is projected, since the end of a part marks
  // the junction even though it isn't exactly on the other line.
  for (const auto& [parts, place, expectedParts] : cases)
    for (const bool project : {false, true}) {
      const auto street = newGeometry(vornGeometryPolyline);
      // The parts are added one by one and stay separate, so the junction remains the end of a
      // part instead of becoming a vertex of the other line.
      for (const Points& part : parts)
        check(query<IGeometryCollection>(street)->AddGeometry(shape(vornGeometryPath, {part}).get(), nullptr, nullptr));
      VARIANT_BOOL happened = VARIANT_FALSE;
      int32_t part = -1, segment = -1;
      const auto splitter = query<IPoint>(point(place.X, place.Y));
      ASSERT_EQ(query<IPolyline>(street)->SplitAtPoint(splitter.get(), flag(project), VARIANT_TRUE, &happened, &part,
                                                       &segment),
                S_OK);
      EXPECT_EQ(happened != VARIANT_FALSE, expectedParts > parts.size());
      EXPECT_EQ(partsOf(street).size(), expectedParts);
    }
}

TEST(GeometryEditingTest, LinesCutPolygons) {
  // Returns the areas in the order of the pieces, which the expected lists below show as running
  // from the smallest to the largest. A line that doesn't divide the polygon is not an error: Cut
  // succeeds and the list is empty.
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
  EXPECT_EQ(cut(field, line({{20, 0}, {20, 10}})), Areas{});  // misses the polygon
  // One line can cut more than once. It runs along y = 2 and back along y = 9, which leaves strips
  // 2, 7 and 1 high: areas 20, 70 and 10.
  EXPECT_EQ(cut(field, line({{-1, 2}, {11, 2}, {11, 9}, {-1, 9}})), (Areas{10, 20, 70}));
  // A hole stays a hole, and an island that the line doesn't reach stays with the largest piece.
  EXPECT_EQ(
      cut(shape(vornGeometryPolygon, {square(0, 0, 10), square(6, 4, 2), square(100, 0, 1)}), line({{3, -1}, {3, 11}})),
      (Areas{30, 67}));
  // Overlapping parts are merged.
  const auto overlapping = shape(vornGeometryPolygon, {square(0, 0, 10), square(3, 3, 9)});
  EXPECT_EQ(cut(overlapping, line({{2, -1}, {2, 11}})), (Areas{20, 112}));
  EXPECT_EQ(cut(overlapping, line({{20, 0}, {20, 10}})), Areas{});
  // The line first runs along a side. Rounding leaves a narrow spike there, which belongs to the smallest piece.
  const auto dented = polygon({{5, 7}, {5.727272727272727, 8.454545454545455}, {5, 9}, {9, 10}, {9, 7}});
  // The line cuts a triangle off at (5, 9) and another at (9, 10), each about 0.4 in area, and
  // leaves the rest. The spike must not appear as a fourth piece.
  const Areas pieces = cut(dented, line({{4, 5}, {7, 11}, {10, 8}}));
  EXPECT_EQ(pieces.size(), 3u);
  // The start value must be 0.0, since an int would make accumulate drop the fraction after each
  // addition. The sum shows that the spike's area wasn't lost.
  EXPECT_NEAR(std::accumulate(pieces.begin(), pieces.end(), 0.0), get(dented, &IArea::get_Area), 1e-9);
}

TEST(GeometryEditingTest, AmongManyIslandsOneIsCutQuickly) {
  const auto land = islands(10'000);
  // Heights have to be carried over as well, so the time limit covers that work too.
  check(query<IZAware>(land)->put_ZAware(VARIANT_TRUE));
  // This measures processor time, not elapsed time, so a busy machine affects the result less.
  const std::clock_t start = std::clock();
  Ref<IGeometryCollection> pieces;
  check(query<IPolygonTopology>(land)->Cut(query<IPolyline>(line({{2, -1}, {2, 6}})).get(), pieces.out()));
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
  EXPECT_EQ(get(pieces, &IGeometryCollection::get_GeometryCount), 2);
}

TEST(GeometryEditingTest, ALargeDistrictIsCutQuicklyAlongARiver) {
  // Comparing each side of the border with each bend of the river would take 150,000 times 15,000,
  // or 2.25 billion, pairs. The time limit therefore needs a search that skips distant pairs.
  constexpr int kCorners = 150'000, kBends = 15'000;
  Points border, river;
  for (int i = 0; i < kCorners; ++i) {
    // The minus sign makes the border run clockwise. Its radius varies by 3 while corners are only
    // about 1.26 apart, so the border is jagged. The river reaches 35,000 to both sides, beyond
    // the radius of 30,003, and so crosses the whole district.
    const double angle = -i * 2 * M_PI / kCorners, radius = 30'000 + 3 * std::sin(7.3 * i);
    border.push_back({5e5 + radius * std::cos(angle), 5e6 + radius * std::sin(angle)});
  }
  for (int i = 0; i <= kBends; ++i)
    river.push_back({5e5 + 35'000 * (2.0 * i / kBends - 1), 5e6 + 300 * std::sin(0.01 * i) + std::sin(3.1 * i)});
  const auto district = polygon(border), cutter = line(river);
  for (const auto& each : {district, cutter}) check(each->putref_SpatialReference(reference(kUtm32).get()));
  const std::clock_t start = std::clock();
  Ref<IGeometryCollection> pieces;
  check(query<IPolygonTopology>(district)->Cut(query<IPolyline>(cutter).get(), pieces.out()));
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
  EXPECT_EQ(get(pieces, &IGeometryCollection::get_GeometryCount), 2);
}

TEST(GeometryEditingTest, CuttingWithoutMemoryLosesNoPiece) {
  // The polygon and the cutter are made before memory starts to fail, so that only the calls in
  // the lambda are put to the test. The line at y = 5 halves both squares, which gives four
  // pieces.
  const auto area = query<IPolygonTopology>(shape(vornGeometryPolygon, {square(0, 0, 10), square(20, 0, 10)}));
  const auto cutter = query<IPolyline>(line({{-1, 5}, {31, 5}}));
  EXPECT_EQ(withFailingMemory([&] {
              Ref<IGeometryCollection> pieces;
              int32_t count = 0;
              RETURN_IF_FAILED(area->Cut(cutter.get(), pieces.out()));
              RETURN_IF_FAILED(pieces->get_GeometryCount(&count));
              // A wrong count becomes an error of its own. Otherwise a Cut that ran out of memory,
              // dropped a piece and still returned S_OK would go unnoticed.
              return count == 4 ? S_OK : E_UNEXPECTED;
            }),
            S_OK);
}

// Rounds the geometry to the grid of its new spatial reference, as if it had been saved. It
// changes the geometry it is given and returns the same object, so callers may ignore the result.
Ref<IGeometry> stored(const Ref<IGeometry>& area) {
  check(area->putref_SpatialReference(reference(kUtm32).get()));
  check(area->SnapToSpatialReference());
  return area;
}
// Makes a new polygon of the parts of both.
Ref<IGeometry> joined(const Ref<IGeometry>& area, const Ref<IGeometry>& other) {
  // The new polygon is empty, so it takes over Z and M from the first ring added, and the heights
  // survive the merge. Neither input changes, because get_Geometry returns copies.
  const auto both = newGeometry(vornGeometryPolygon);
  for (const auto& each : {area, other})
    for (int32_t i = 0; i < get(each, &IGeometryCollection::get_GeometryCount); ++i) {
      Ref<IGeometry> ring;
      check(query<IGeometryCollection>(each)->get_Geometry(i, ring.out()));
      check(query<IGeometryCollection>(both)->AddGeometry(ring.get(), nullptr, nullptr));
    }
  // Simplifying merges the rings where they touch or overlap. The rounding comes afterwards, so
  // the next join starts from corners that have moved slightly.
  check(query<IPolygon>(both)->SimplifyPolygon());
  return stored(both);
}

// Returns the rounded pieces, or an empty vector if the line doesn't divide the area. In that case
// the caller has to go on with the area itself.
std::vector<Ref<IGeometry>> cutAlong(const Ref<IGeometry>& cutter, const Ref<IGeometry>& area) {
  Ref<IGeometryCollection> found;
  check(query<IPolygonTopology>(area)->Cut(query<IPolyline>(cutter).get(), found.out()));
  std::vector<Ref<IGeometry>> pieces(get(found, &IGeometryCollection::get_GeometryCount));
  for (size_t i = 0; i < pieces.size(); ++i) {
    check(found->get_Geometry(static_cast<int32_t>(i), pieces[i].out()));
    stored(pieces[i]);
  }
  return pieces;
}

// The new corners are rounded off the common border. A garden lies beside the parcel, and a park around both.
TEST(GeometryEditingTest, PartsOfACutParcelAreJoinedToItsNeighboursWithoutGaps) {
  std::mt19937 random(3);
  // Moves a corner by up to 5 in both directions. Braced lists are evaluated from left to right,
  // so the random numbers are drawn in a fixed order.
  const auto near = [&](double x, double y) {
    const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
    return WKSPoint{512346.7183 + x + upTo(5), 5403211.2957 + y + upTo(5)};
  };
  const auto heightAt = [](WKSPoint place) { return (place.X - 512346) / 7 + (place.Y - 5403211) / 3; };
  const auto withHeights = [&](const Points& corners) {
    std::vector<Vertex> vertices;
    for (const WKSPoint corner : corners) vertices.push_back({corner.X, corner.Y, heightAt(corner), 1});
    return stored(withZs(vornGeometryPolygon, vertices));
  };
  for (int round = 0; round < 40; ++round) {
    const WKSPoint west = near(0, 0), east = near(50, 0), northWest = near(0, 40), northEast = near(50, 40);
    const WKSPoint southEast = near(50, -30), southWest = near(0, -30);
    // Parcel and garden share the side from west to east, and together they have the outline of
    // the six corners in around. The park is a large square with exactly that outline as its hole.
    const auto parcel = withHeights({west, northWest, northEast, east});
    const auto garden = withHeights({west, east, southEast, southWest});
    const Points around{west, northWest, northEast, east, southEast, southWest};
    const auto park = stored(shape(vornGeometryPolygon, {square(512200, 5403100, 300), around}));
    // The line goes up through the parcel, turns beyond its northern side and comes back down,
    // which makes three strips. All of them touch the garden, so they can be joined to it in any
    // order.
    const auto pieces = cutAlong(line({near(12, -9), near(15, 60), near(35, 60), near(32, -9)}), parcel);
    ASSERT_EQ(pieces.size(), 3u);

    // Both names refer to the same polygon at first. That is harmless, as joined makes a new one,
    // and the garden is needed unchanged below.
    auto whole = garden;
    double area = get(garden, &IArea::get_Area);
    for (const auto& piece : pieces) {
      area += get(piece, &IArea::get_Area);
      whole = joined(whole, piece);
      // A gap along a cut would leave a second part or a hole, and both count here. The checks of
      // area and heights follow after each join, so that a small error can't hide behind a later
      // one.
      EXPECT_EQ(partsOf(whole).size(), 1u) << round;
      EXPECT_NEAR(get(whole, &IArea::get_Area), area, 0.01);
      const Points corners = pointsOf(whole);
      const std::vector<double> heights = zsOf(whole);
      for (size_t at = 0; at < corners.size(); ++at) EXPECT_NEAR(heights[at], heightAt(corners[at]), 0.001);
    }
    // A narrow slit hardly changes the area but adds twice its length to the outline, so the
    // length is compared as well.
    EXPECT_NEAR(get(whole, &ICurve::get_Length), get(polygon(around), &ICurve::get_Length), 0.01) << round;
    // The filled hole must vanish without a trace, leaving the four corners of the park's square.
    EXPECT_EQ(pointsOf(joined(park, whole)).size(), 4u) << round;

    // The new corners of neighbours may now be a little apart.
    const auto road = line({near(20, -40), near(22, 50)});
    auto allAgain = stored(shape(vornGeometryPolygon, {}));
    for (const auto& each : {garden, pieces[0], pieces[1], pieces[2]}) {
      const auto halves = cutAlong(road, each);
      // The road runs through the garden and the middle strip but misses the other two. For those
      // cutAlong finds nothing, and the undivided piece is joined instead.
      for (const auto& half : halves.empty() ? std::vector{each} : halves) allAgain = joined(allAgain, half);
    }
    EXPECT_EQ(partsOf(allAgain).size(), 1u) << round;
    EXPECT_NEAR(get(allAgain, &ICurve::get_Length), get(polygon(around), &ICurve::get_Length), 0.01) << round;
  }
}

// Some corners are closer to each other, or to the other side of a sharp corner, than the tolerance.
TEST(GeometryEditingTest, NeighboursWithCloseCornersAreJoinedWithoutGaps) {
  const struct {
    Points area, neighbour;
  } cases[] = {{{{512346.9472, 5403211.2957},
                 {512347.4009, 5403228.4192},
                 {512347.4007, 5403228.4197},
                 {512347.4009, 5403228.4200},
                 {512349.6523, 5403251.3957},
                 {512316.4183, 5403251.1957}},
                {{512349.6523, 5403251.3957},
                 {512347.4009, 5403228.4200},
                 {512347.4007, 5403228.4197},
                 {512347.4009, 5403228.4192},
                 {512346.9472, 5403211.2957},
                 {512378.0183, 5403212.3957}}},
               {{{512352.7175, 5403216.2860},
                 {512315.8542, 5403225.9377},
                 {512315.9560, 5403226.3183},
                 {512352.7087, 5403216.2883}},
                {{512315.8542, 5403225.9377},
                 {512352.7175, 5403216.2860},
                 {512377.3411, 5403199.1490},
                 {512342.7918, 5403187.9755}}}};
  // The neighbour lists the common corners in reverse, as it lies on the other side of the border.
  // The number of corners in the message, 6 or 4, tells which case failed.
  for (const auto& [area, neighbour] : cases)
    EXPECT_EQ(partsOf(joined(stored(polygon(area)), stored(polygon(neighbour)))).size(), 1u) << area.size();
}

TEST(GeometryEditingTest, NeighbouringCellsOfACoarseGridStayApart) {
  // The houses are 1 apart, which is a single cell of the grid set below. Corners in adjacent
  // cells must therefore not be treated as the same place.
  const auto houses = shape(vornGeometryPolygon, {square(512300, 5403200, 10), square(512311, 5403200, 10)});
  const auto metres = reference(kUtm32);
  check(query<ISpatialReferenceResolution>(metres)->put_XYResolution(1));
  check(houses->putref_SpatialReference(metres.get()));
  check(query<IPolygon>(houses)->SimplifyPolygon());
  EXPECT_EQ(partsOf(houses).size(), 2u);
}

TEST(GeometryEditingTest, CornersWhereBordersCrossGetHeights) {
  const auto heightAt = [](double y) { return (y - 5403190.4) / 3 + 70; };
  // The shifts have opposite signs, so the two borders form a narrow X: at the northern end the
  // parcels overlap by 0.006, and at the southern end they are 0.006 apart.
  const auto parcel = [&](double x, double shift) {
    const WKSPoint north{512346.7183 + shift, 5403231.7126}, south{512347.1364 - shift, 5403190.4};
    std::vector<Vertex> corners;
    for (const auto& [cornerX, y] : {north, south, {x, south.Y}, {x, north.Y}})
      corners.push_back({cornerX, y, heightAt(y)});
    return stored(withZs(vornGeometryPolygon, corners));
  };
  const auto both = joined(parcel(512310.3, 0.003), parcel(512380.7, -0.003));
  const Points corners = pointsOf(both);
  const std::vector<double> heights = zsOf(both);
  // The parcels have eight corners, so there must be new ones. The borders cross halfway, at y =
  // 5403211.0563, where neither parcel has a vertex. The height there has to be interpolated:
  // 20.6563 / 3 + 70, or about 76.885.
  EXPECT_GT(corners.size(), 8u);
  for (size_t i = 0; i < corners.size(); ++i) EXPECT_NEAR(heights[i], heightAt(corners[i].Y), 0.001);
}

TEST(GeometryEditingTest, AValidPolygonChangesOnlyIfPartsCanBeJoined) {
  const auto isSimple = [](const Ref<IGeometry>& area) {
    VARIANT_BOOL simple = VARIANT_FALSE;
    check(query<ISimplicity>(area)->get_IsSimple(&simple));
    return simple != VARIANT_FALSE;
  };
  // This triangle touches the square's side with just one corner, 0.0002 away. There is no common
  // side to merge along, so the polygon is already valid.
  const Points corner{{512310.0002, 5403205.4}, {512317.3, 5403207.2}, {512317.3, 5403203.1}};
  const auto cornerToSide = shape(vornGeometryPolygon, {square(512300, 5403200, 10), corner});
  check(cornerToSide->putref_SpatialReference(reference(kUtm32).get()));
  EXPECT_TRUE(isSimple(cornerToSide));
  for (const double gap : {0.0, 0.0003, 0.002})
    for (const bool hasReference : {true, false}) {
      const auto fields = shape(
          vornGeometryPolygon,
          {square(512300, 5403200, 10), {{512310 + gap, 5403203.1}, {512310 + gap, 5403207.2}, {512317.3, 5403205.4}}});
      if (hasReference) check(fields->putref_SpatialReference(reference(kUtm32).get()));
      const auto given = clone(fields);
      // Sides count as common if they are closer than half a millimetre on the grid of the
      // reference, or than 0.00001 without one. So a gap of 0.0003 is closed only with the
      // reference, 0 in both cases and 0.002 in neither.
      const bool canJoin = gap < (hasReference ? 0.0005 : 1e-5);
      EXPECT_EQ(isSimple(fields), !canJoin) << gap;
      check(query<IPolygon>(fields)->SimplifyPolygon());
      EXPECT_EQ(isEqual(fields, given), !canJoin) << gap;
      EXPECT_EQ(partsOf(fields).size(), canJoin ? 1u : 2u) << gap;
      EXPECT_TRUE(isSimple(fields));
    }
}

TEST(GeometryEditingTest, ShapesMoveAndRotate) {
  const auto sign = point(3, 4);
  resetMark(sign);
  ASSERT_EQ(query<ITransform2D>(sign)->Move(vectorOf(2, -1).get()), S_OK);
  EXPECT_EQ(pointsOf(sign), (Points{{5, 3}}));
  EXPECT_TRUE(isModified(sign));
  const auto road = line({{1, 0}, {2, 0}});
  // The rotation is counterclockwise about (1, 0), so (2, 0) goes to (1, 1).
  ASSERT_EQ(query<ITransform2D>(road)->Rotate(query<IPoint>(point(1, 0)).get(), std::numbers::pi / 2), S_OK);
  EXPECT_NEAR(pointsOf(road)[1].X, 1, 1e-12);
  EXPECT_NEAR(pointsOf(road)[1].Y, 1, 1e-12);
  EXPECT_EQ(query<ITransform2D>(road)->Move(nullptr), E_POINTER);
  // A point is passed where a transformation is expected.
  EXPECT_EQ(query<ITransform2D>(road)->Transform(0, sign.get()), E_NOINTERFACE);
}

TEST(GeometryEditingTest, MissingZsAreFilledIn) {
  const auto path = withZs(vornGeometryPolyline,
                           {{10, 0, kNone}, {20, 0, 10}, {30, 0, kNone}, {40, 0, kNone}, {50, 0, 40}, {60, 0, kNone}});
  ASSERT_EQ(query<IZValues>(path)->FillMissingZs(), S_OK);
  // Between known heights the values follow the distance: from 10 at x = 20 to 40 at x = 50 gives
  // 20 and 30. Beyond the first and last known height, the nearest one is repeated.
  EXPECT_EQ(zsOf(path), (std::vector<double>{10, 10, 20, 30, 40, 40}));
  EXPECT_TRUE(ask(query<IZAware>(path), &IZAware::get_HasAllZs));

  // A ring has no ends, so its first vertex is interpolated too.
  const auto field = withZs(vornGeometryPolygon, {{0, 0, kNone}, {0, 10, 10}, {10, 10, kNone}, {10, 0, 30}});
  ASSERT_EQ(query<IZValues>(field)->FillMissingZs(), S_OK);
  EXPECT_EQ(zsOf(field), (std::vector<double>{20, 10, 20, 30}));
  Ref<IPoint> end;
  ASSERT_EQ(query<ICurve>(field)->get_EndPoint(end.out()), S_OK);
  // The point that closes the ring is its first vertex again, so it must have the new height too.
  EXPECT_EQ(get(end, &IPoint::get_Z), 20);

  // A slope at large map coordinates, where naive sums would lose precision.
  const auto piece = line({{6000005, 5}, {6000001, 1}});
  // The plane rises by 2 over 10 units of X, from 1 at X = 6000000. At 5 units along it is 2, and
  // at 1 unit 1.2.
  const auto slope =
      withZs(vornGeometryMultipoint, {{6000000, 0, 1}, {6000010, 0, 3}, {6000000, 10, 1}, {6000010, 10, 3}});
  EXPECT_TRUE(ask(query<IZSurface>(piece), &IZSurface::TakeZsFromPlane, slope.get()));
  EXPECT_NEAR(zsOf(piece)[0], 2, 1e-9);
  EXPECT_NEAR(zsOf(piece)[1], 1.2, 1e-9);
  const auto dented = withZs(vornGeometryPolygon, {{0, 0, 0}, {0, 10, 0}, {10, 10, 4}, {10, 0, 0}}),
             middle = multipoint({{5, 5}});
  // The four corners aren't in one plane. The best fit passes through their mean, 4 / 4 = 1, in
  // the middle. If the closing point counted as a fifth corner, a least-squares fit would give
  // about 1.14 there.
  EXPECT_TRUE(ask(query<IZSurface>(middle), &IZSurface::TakeZsFromPlane, dented.get()));
  EXPECT_NEAR(zsOf(middle)[0], 1, 1e-9) << "each corner counts once";
  EXPECT_FALSE(ask(query<IZSurface>(piece), &IZSurface::TakeZsFromPlane, path.get()));  // the vertices are collinear
  // Collinear from south to north, where the mean X differs from every X by a rounding error.
  const auto wall = withZs(vornGeometryPolyline, {{0.1, 0, 0.1}, {0.1, 1, 0.7}, {0.1, 2, 0.3}});
  EXPECT_FALSE(ask(query<IZSurface>(piece), &IZSurface::TakeZsFromPlane, wall.get())) << zsOf(piece)[0];
}

TEST(GeometryEditingTest, AnEmptyGeometryInheritsZAndMFromItsFirstPart) {
  Ref<IGeometry> part;
  const auto road = withZs(vornGeometryPolyline, {{0, 0, 1, 10}, {5, 0, 2, 20}});
  ASSERT_EQ(query<IGeometryCollection>(road)->get_Geometry(0, part.out()), S_OK);
  const auto piece = newGeometry(vornGeometryPolyline), flat = line({{7, 7}, {8, 8}});
  for (const auto& each : {piece, flat})
    ASSERT_EQ(query<IGeometryCollection>(each)->AddGeometry(part.get(), nullptr, nullptr), S_OK);
  EXPECT_TRUE(isEqual(piece, road));
  EXPECT_FALSE(get(flat, &IZAware::get_ZAware)) << "a non-empty line keeps its own Z awareness";
}

TEST(GeometryEditingTest, SetRectangleCopiesTheSpatialReference) {
  const auto extent = envelope(500000, 0, 500100, 100), area = newGeometry(vornGeometryPolygon);
  ASSERT_EQ(extent->putref_SpatialReference(reference(kUtm32).get()), S_OK);
  ASSERT_EQ(query<ISegmentFacet>(area)->SetRectangle(query<IEnvelope>(extent).get()), S_OK);
  EXPECT_EQ(get(area, &IArea::get_Area), 10000);
  // Projecting without a reference would just assign the new one and leave XMin at 500000. Only if
  // SetRectangle copied the reference does XMin become 9 degrees, the central meridian of the
  // zone.
  ASSERT_EQ(area->Project(reference(kWgs84).get()), S_OK);
  EXPECT_NEAR(boundsOf(area).XMin, 9, 1e-9);
}

TEST(GeometryEditingTest, SimplifyingAPointChangesNothing) {
  const auto place = point(1, 2);
  ASSERT_TRUE(query<ISimplify>(place));
  EXPECT_EQ(query<ISimplify>(place)->Simplify(), S_OK);
  EXPECT_EQ(pointsOf(place), (Points{{1, 2}}));
}

TEST(GeometryEditingTest, SimplifyingKeepsVerticesThatDifferInZOrM) {
  // The vertices at (5, 5) differ first in height, then in measure. Only the last two of them
  // agree in everything, so one of these goes and five vertices remain.
  const std::vector<Vertex> places = {{0, 0, 1, 0},  {5, 5, 2, 10}, {5, 5, 8, 10},
                                      {5, 5, 8, 70}, {5, 5, 8, 70}, {9, 9, 8, 80}};
  for (const auto type : {vornGeometryMultipoint, vornGeometryPolyline}) {
    const auto geometry = withZs(type, places);
    // A multipoint isn't a polyline, so this query gives null and the general interface is used
    // instead.
    const auto line = query<IPolyline>(geometry);
    ASSERT_EQ(line ? line->SimplifyLine() : query<ISimplify>(geometry)->Simplify(), S_OK);
    EXPECT_EQ(zsOf(geometry), (std::vector<double>{1, 2, 8, 8, 8})) << type;
  }
}

}  // namespace
}  // namespace vorn

// How a split divides the shape of a feature, and which piece the feature keeps.
#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <set>

#include "splits/assets.h"

namespace vorn::stored {
namespace {

using testing::DoubleNear;
using testing::Pointwise;
using Numbers = std::vector<double>;

// Splits stored lines and polygons and reads the rows back, to check where the cut falls, which
// piece the source keeps, and how cost, heights and measures follow. Small shapes with sizes
// worked out by hand come first. Tests with projected and rounded coordinates follow, in which a
// splitter lies slightly beside the border or vertex it is meant for, and at the end random
// features are split over and over. Sizes and costs come in the order of the ids, so a source that
// keeps a piece is the first entry.
Ref<IGeometry> lines(std::initializer_list<Points> parts) { return shape(vornGeometryPolyline, parts); }
// Makes the point aware of heights, which is what lets a split by class mode work in three
// dimensions.
Ref<IGeometry> pointWithZ(double x, double y, double z) {
  const auto place = point(x, y);
  check(query<IZAware>(place)->put_ZAware(VARIANT_TRUE));
  check(query<IPoint>(place)->put_Z(z));
  return place;
}
double sumOf(const Numbers& numbers) { return std::accumulate(numbers.begin(), numbers.end(), 0.0); }

TEST(SplitGeometry, DividesTheShapeAndTheCost) {
  // The loop passes 2, 0 twice and falls into 2, 8 and 1. In "several parts" the place nearest to
  // the point is 4, 0, which leaves 2 + 1 = 3 before the cut and 5 behind it. At a shared end
  // nothing is cut: the new feature takes the part before it and the source the rest, even if that
  // is shorter, as with 2 against 8.
  const struct {
    const char* name;
    Ref<IGeometry> whole, splitter;
    Numbers keeping;    // the sizes of the source and then of the new features
    Numbers replacing;  // empty if this kind of split finds nothing to divide
  } cases[] = {
      {"longest stays", line({{0, 0}, {10, 0}}), point(3, 0), {7, 3}, {3, 7}},
      {"within ten tolerances", line({{0, 0}, {10, 0}}), point(8, 0.0009), {8, 2}, {8, 2}},
      {"loop", line({{0, 0}, {4, 0}, {4, 2}, {2, 2}, {2, -1}}), point(2, 0), {8, 2, 1}, {2, 8, 1}},
      {"several parts, far off", lines({{{0, 0}, {2, 0}}, {{3, 0}, {9, 0}}}), point(4, 50), {5, 3}, {3, 5}},
      {"shared end", lines({{{0, 0}, {8, 0}}, {{8, 0}, {8, 2}}}), point(8, 0), {2, 8}, {}},
      {"shared end of the first and the third part",
       lines({{{0, 0}, {5, 0}}, {{0, 9}, {1, 9}}, {{5, 2}, {5, 0}}}),
       point(5, 0),
       {3, 5},
       {}},
      {"three pieces",
       polygon(square(0, 0, 10)),
       line({{1, -1}, {1, 11}, {7, 11}, {7, -1}}),
       {60, 10, 30},
       {10, 30, 60}},
      // The lobes of this ring cancel each other out until it is simplified.
      {"twisted ring", polygon({{0, 0}, {4, 4}, {4, 0}, {0, 4}}), line({{1, -1}, {1, 5}}), {7, 1}, {1, 7}},
  };
  for (const auto& [name, whole, splitter, keeping, replacing] : cases)
    for (const SplitKind kind : {SplitKind::Keeping, SplitKind::Replacing}) {
      SCOPED_TRACE(name);
      // A new class for each run, so the source has the id 1.
      const Assets assets({.type = get(whole, &IGeometry::get_GeometryType)});
      // Stores a copy, because the same shape serves both kinds of split.
      const auto result = split(assets.add(clone(whole)), splitter, kind);
      Numbers expected = kind == SplitKind::Keeping ? keeping : replacing;
      ASSERT_EQ(result.code, expected.empty() ? error::SplitGivesZeroLength : S_OK) << lastError();
      if (expected.empty()) continue;
      EXPECT_THAT(assets.sizes(), Pointwise(DoubleNear(1e-9), expected));
      // `expected` counts the source's piece too, which is not a created feature, so the
      // comparison takes 1 off when the source stays.
      EXPECT_EQ(result.created.size(), expected.size() - (kind == SplitKind::Keeping));
      EXPECT_EQ(count(assets.table, where(u"OBJECTID = 1")), kind == SplitKind::Keeping);
      const double total = sumOf(expected);
      // Turns the sizes into costs in place, so the sizes have to be compared before: 7 and 3
      // become 70 and 30.
      for (double& size : expected) size *= 100 / total;
      EXPECT_THAT(assets.costs(), Pointwise(DoubleNear(1e-9), expected));
    }
}

TEST(SplitGeometry, TheFirstOfEqualPiecesStays) {
  const Assets assets;
  // Both pieces are 5 long, so length cannot decide.
  ASSERT_EQ(split(assets.add(line({{0, 0}, {10, 0}})), point(5, 0)).code, S_OK);
  EXPECT_EQ(pointsOf(shapeOf(assets.read(1))), (Points{{0, 0}, {5, 0}}));
}

TEST(SplitGeometry, RefusesAndChangesNothing) {
  const auto straight = line({{0, 0}, {10, 0}}), box = polygon(square(0, 0, 10));
  // A point 0.002 beside a line of one part is refused, whereas 0.0009 passes above, and so does a
  // point 50 away from a line of several parts. The line through the polygon ends at 5, 5, inside
  // it, and therefore cuts nothing off.
  const struct {
    Ref<IGeometry> whole, splitter;
    // Defaults to the code of the other kind, so a row needs a second code only where the two
    // differ.
    HRESULT replacing, keeping = replacing;
  } cases[] = {
      {straight, nullptr, E_INVALIDARG},
      {straight, straight, error::PolylineNeedsPointSplitter, E_INVALIDARG},
      {straight, point(5, 0.002), error::SplitGivesZeroLength},
      {straight, point(10, 0), error::SplitGivesZeroLength},
      {newGeometry(vornGeometryPolyline), point(0, 0), error::SplitGivesZeroLength},
      {box, point(5, 5), error::PolygonNeedsPolylineSplitter},
      {box, line({{5, -1}, {5, 5}}), error::CutGivesZeroArea},
      {point(1, 1), point(1, 1), error::SplitNotSupported},
  };
  for (const auto& [whole, splitter, replacing, keeping] : cases) {
    const Assets assets({.type = get(whole, &IGeometry::get_GeometryType)});
    const Links links(assets, {});
    const auto feature = assets.add(clone(whole));
    links.relate(feature, links.addOther(1));
    // Under this policy a split that went ahead would delete the relationship, so finding it
    // afterwards shows that nothing was touched.
    links.setPolicy(vornRSPDelete);
    EXPECT_EQ(split(feature, splitter, SplitKind::Replacing).code, replacing);
    // Uses the same feature again, which works only because the refusal before left it whole.
    EXPECT_EQ(split(feature, splitter).code, keeping);
    EXPECT_EQ(assets.costs(), Numbers{100});
    EXPECT_EQ(relatedIds(links.relation, feature), Oids{1});
    EXPECT_TRUE(isEqual(shapeOf(feature), whole));
  }
  const Assets assets;
  const auto edit = query<IFeatureEdit2>(assets.add(straight));
  // Both arguments are null, and the two methods complain about different ones: Split about the
  // missing result, the other about the missing splitter.
  EXPECT_EQ(edit->Split(nullptr, nullptr), E_POINTER);
  EXPECT_EQ(edit->SplitWithAttributes(nullptr, nullptr), E_INVALIDARG);
}

TEST(SplitGeometry, RefusesAFeatureThatWouldLoseValuesOrCannotBeStored) {
  const Assets assets;
  assets.add(line({{0, 0}, {10, 0}}));
  const auto firstOf = [&](const char16_t* fields) {
    return query<IFeature>(next(search(assets.table, where(u"", fields), true)));
  };
  // The row was read without Cost, Name and OwnerID, so new features made from it would lack those
  // values.
  EXPECT_EQ(split(firstOf(u"OBJECTID, Shape"), point(3, 0), SplitKind::Replacing).code, E_FAIL);

  ASSERT_EQ(query<IWorkspaceEdit>(assets.workspace)->StartEditing(), S_OK);
  const auto cursor = search(assets.table);
  // Inside an edit session, a row straight from an open cursor is refused with an error of its
  // own.
  EXPECT_EQ(split(query<IFeature>(next(cursor)), point(3, 0)).code, error::RecycledRow);
  EXPECT_EQ(assets.sizes(), Numbers{10});
}

// On the map the segments measure 3 and 7; in space the first one is about 50.1 long. A plain
// split ignores the height even of a splitter that has one. By class mode, the same feature is
// split flat with a plain point and in space with one that has a height.
TEST(SplitGeometry, ZValuesDecideOnlyInAThreeDimensionalSplit) {
  // The steep first segment is the shorter one on the map, but the longer one in space.
  for (const auto& [kind, splitter, keptLength] : {std::tuple{SplitKind::Keeping, pointWithZ(3, 0, 50), 7.0},
                                                   {SplitKind::KeepingWithZs, point(3, 0), 3.0},
                                                   {SplitKind::ByClassMode, point(3, 0), 7.0},
                                                   {SplitKind::ByClassMode, pointWithZ(3, 0, 50), 3.0}}) {
    const Assets assets({.hasZ = true});
    const auto feature = assets.add(withZs(vornGeometryPolyline, {{0, 0, 0}, {3, 0, 50}, {10, 0, 50}}));
    ASSERT_EQ(split(feature, splitter, kind).code, S_OK) << lastError();
    EXPECT_EQ(assets.sizes(), (Numbers{keptLength, 10 - keptLength}));
    // Cost follows the length on the map even when heights chose the piece: a kept length of 3
    // costs 30, not the 88 that lengths in space would give.
    EXPECT_NEAR(assets.costs()[0], keptLength * 10, 1e-9);
  }
}

TEST(SplitGeometry, PartsShareAnEndOnlyAtTheHeightOfTheSplitter) {
  // Both parts are vertical, so they have no length on the map by which to divide the cost.
  const auto risers = withZs(vornGeometryPolyline, {{0, 0, 0}, {0, 0, 5}});
  check(query<IGeometryCollection>(risers)->AddGeometry(withZs(vornGeometryPath, {{0, 0, 5}, {0, 0, 9}}).get(), nullptr,
                                                        nullptr));
  const Assets assets({.hasZ = true});
  const auto feature = assets.add(risers);
  // The two refusals leave the feature as it was, so the three calls can share it. A height of 6
  // is within the second part, from 5 to 9, but no end lies there.
  EXPECT_EQ(split(feature, pointWithZ(0, 0, 5)).code, error::IndexOutOfRange);
  EXPECT_EQ(split(feature, pointWithZ(0, 0, 6), SplitKind::KeepingWithZs).code, error::SplitGivesZeroLength);
  ASSERT_EQ(split(feature, pointWithZ(0, 0, 5), SplitKind::KeepingWithZs).code, S_OK) << lastError();
  EXPECT_EQ(zsOf(shapeOf(assets.read(1))), (Numbers{5, 9}));
  // With a total length of 0 there is no ratio, so the source keeps the whole cost and the new
  // feature gets 0.
  EXPECT_EQ(assets.costs(), (Numbers{100, 0}));
}

TEST(SplitGeometry, ThePiecesOfALineKeepTheirMeasures) {
  const Assets assets({.hasM = true});
  const auto route = newGeometry(vornGeometryPolyline);
  check(query<IMAware>(route)->put_MAware(VARIANT_TRUE));
  for (const double x : {0, 10}) {
    const auto vertex = query<IPoint>(point(x, 0));
    check(query<IMAware>(vertex)->put_MAware(VARIANT_TRUE));
    // The measure grows with the way, from 100 to 110, so a cut at 3 must receive 103 on both
    // sides.
    check(vertex->put_M(100 + x));
    check(query<IPointCollection>(route)->AddPoint(vertex.get(), nullptr, nullptr));
  }
  ASSERT_EQ(split(assets.add(route), point(3, 0)).code, S_OK) << lastError();
  Numbers measures;
  // Reads the new feature first: it got the shorter piece, from 0 to 3, while the source kept the
  // rest. The measures then run along the line.
  for (const int64_t oid : {2, 1})
    for (const auto getEnd : {&ICurve::get_StartPoint, &ICurve::get_EndPoint})
      measures.push_back(ask(*ask(*query<ICurve>(shapeOf(assets.read(oid))), getEnd), &IPoint::get_M));
  EXPECT_THAT(measures, Pointwise(DoubleNear(1e-6), Numbers{100, 103, 103, 110}));
}

TEST(SplitGeometry, NewVerticesOfAPolygonReceiveZValues) {
  const Assets assets({.type = vornGeometryPolygon, .hasZ = true});
  // Each corner's height equals its x, so any point on the top or bottom side should get its own x
  // as height.
  const auto slope = assets.add(withZs(vornGeometryPolygon, {{0, 0, 0}, {0, 10, 0}, {10, 10, 10}, {10, 0, 10}}));
  // The middle strip has no vertex of the original.
  const auto strips = split(slope, line({{1, -1}, {1, 11}, {3, 11}, {3, -1}}));
  ASSERT_EQ(strips.code, S_OK) << lastError();
  // The strips have the areas 10, 20 and 70. The source keeps the largest, and the middle one is
  // the second of the new features.
  const auto middle = shapeOf(assets.read(oidOf(strips.created.at(1))));
  Numbers xs;
  for (const WKSPoint vertex : pointsOf(middle)) xs.push_back(vertex.X);
  EXPECT_THAT(zsOf(middle), Pointwise(DoubleNear(1e-6), xs));

  const auto triangle = assets.add(withZs(vornGeometryPolygon, {{0, 0, 4}, {0, 10, 5}, {10, 0, 6}}));
  // Read before the split, which changes the source's shape.
  const double firstZ = zsOf(shapeOf(triangle))[0];
  // No side of the triangle is cut, so there is nothing to interpolate.
  const auto parts = split(triangle, line({{1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}}));
  ASSERT_EQ(parts.code, S_OK) << lastError();
  // The closed line cuts out an inner square that touches no side, so all its vertices take the
  // height of the triangle's first vertex.
  EXPECT_THAT(zsOf(shapeOf(parts.created.at(0))), testing::Each(firstZ));
}

TEST(SplitGeometry, PartsShareAnEndAtASplitterFromAnotherCoordinateSystem) {
  const Assets assets({.reference = reference(kUtm32)});
  const auto feature = assets.add(lines({{{5e5, 5e6}, {500'008, 5e6}}, {{500'008, 5e6}, {500'008, 5'000'002}}}));
  const auto corner = point(500'008, 5e6);
  check(corner->putref_SpatialReference(reference(kUtm32).get()));
  check(corner->Project(reference(kWebMercator).get()));
  // Kept to show later that the split projects a copy and leaves the caller's splitter alone.
  const Points given = pointsOf(corner);
  ASSERT_EQ(split(feature, corner).code, S_OK) << lastError();
  // The parts are 8 and 2 metres long. The corner is recognised as their shared end in spite of
  // the projection, so the source keeps the second part.
  EXPECT_THAT(assets.sizes(), Pointwise(DoubleNear(1e-3), Numbers{2, 8}));
  EXPECT_EQ(pointsOf(corner), given);
}

// Returns the place as a point on a web map, which rounds it to its own grid.
Ref<IGeometry> pickedOnWebMap(const Ref<ISpatialReference>& own, WKSPoint place) {
  const auto picked = point(place.X, place.Y);
  // The projection needs a system to start from, so this comes first.
  check(picked->putref_SpatialReference(own.get()));
  check(picked->Project(reference(kWebMercator).get()));
  // Rounds after the projection, so that the error is that of the web map's grid and not of the
  // street's own.
  check(picked->SnapToSpatialReference());
  return picked;
}

TEST(SplitGeometry, APointPickedOnAnotherMapMeansTheVertexBesideIt) {
  const auto swissGrid = reference(2056);
  const Points street{{2683141.2368, 1247921.0182}, {2683197.8043, 1247955.4471}, {2683240.1937, 1247901.7329}};
  for (const SplitKind kind : {SplitKind::Keeping, SplitKind::Replacing, SplitKind::KeepingWithZs}) {
    const Assets assets({.reference = swissGrid});
    const auto feature = assets.add(line(street));
    // A click on either end leaves nothing on one side, although rounding has moved it slightly.
    // Both refusals leave the street whole for the split that follows.
    for (const WKSPoint end : {street.front(), street.back()})
      EXPECT_EQ(split(feature, pickedOnWebMap(swissGrid, end), kind).code, error::SplitGivesZeroLength);
    ASSERT_EQ(split(feature, pickedOnWebMap(swissGrid, street[1]), kind).code, S_OK) << lastError();
    const auto pieces = assets.each([](const Ref<IRow>& row) { return pointsOf(shapeOf(row)); });
    // The pieces must meet at the stored vertex itself, not at the rounded click, hence the exact
    // comparison. The order is left open because it depends on the kind and on the lengths.
    EXPECT_THAT(pieces, testing::UnorderedElementsAre(Points{street[0], street[1]}, Points{street[1], street[2]}));
  }
  // The two parts of this street meet at the vertex. Neither of them is cut.
  const Assets assets({.reference = swissGrid});
  const auto feature = assets.add(lines({{street[0], street[1]}, {street[1], street[2]}}));
  ASSERT_EQ(split(feature, pickedOnWebMap(swissGrid, street[1])).code, S_OK) << lastError();
  // As at other shared ends, the source keeps the part behind the point.
  EXPECT_EQ(pointsOf(shapeOf(assets.read(1))), (Points{street[1], street[2]}));
}

// The valves lie on the grid, and so a little beside the slanted pipe.
TEST(SplitGeometry, ThePiecesOfAPipeMeetAtTheValve) {
  const WKSPoint from{512346.7183, 5403210.1127}, to{512391.2046, 5403255.9371};
  const Assets assets({.hasZ = true, .hasM = true, .reference = reference(kUtm32)});
  // Opened for the whole test and rolled back at the end, so none of these rows is committed.
  ASSERT_EQ(query<ITransactions>(assets.workspace)->StartTransaction(), S_OK);
  for (int step = 1; step < 30; ++step) {
    const auto valve = point(std::lerp(from.X, to.X, step / 30.0), std::lerp(from.Y, to.Y, step / 30.0));
    check(valve->putref_SpatialReference(reference(kUtm32).get()));
    // The rounding moves the valve off the straight line between the two ends, and that is the
    // case under test.
    check(valve->SnapToSpatialReference());
    // Read after the rounding, so the branch begins exactly at the valve.
    const auto [x, y] = pointsOf(valve)[0];
    const auto pipe = [&](std::vector<Vertex> vertices) { return withZs(vornGeometryPath, vertices); };
    const auto main = pipe({{from.X, from.Y, 431.27, 0}, {to.X, to.Y, 428.91, 63.8}});
    const auto branch = pipe({{x, y, 430.02, 0}, {x + 31.4159, y - 2.7183, 429.55, 31.5}});
    // Passes the valve twice. The last segment runs from 17.3205 right of it to 17.3205 left, with
    // offsets of 5.1962 the other way in y, so the valve is its midpoint. Two cuts in one part
    // make three pieces.
    const auto loop = pipe({{from.X, from.Y, 431.27, 0},
                            {to.X, to.Y, 428.91, 63.8},
                            {x + 17.3205, y - 5.1962, 429.1, 95},
                            {x - 17.3205, y + 5.1962, 429.4, 131}});
    const struct {
      std::vector<Ref<IGeometry>> parts;
      int64_t pieces;
    } cases[] = {{{main}, 2}, {{main, branch}, 2}, {{branch, main}, 2}, {{loop}, 3}};
    // Tries the branch before and after the main pipe, since the order of the parts must not
    // matter.
    for (const auto& [parts, pieces] : cases)
      for (const SplitKind kind : {SplitKind::Keeping, SplitKind::Replacing, SplitKind::KeepingWithZs}) {
        const auto whole = newGeometry(vornGeometryPolyline);
        for (const auto& part : parts)
          check(query<IGeometryCollection>(whole)->AddGeometry(part.get(), nullptr, nullptr));
        // Measured before the split, to compare with the sum of the pieces.
        const double length = sizeOf(whole);
        ASSERT_EQ(split(assets.add(whole), valve, kind).code, S_OK) << step << lastError();
        // A piece whose end stayed on the slanted line, beside the valve, would not intersect it
        // and would be missing from the count.
        EXPECT_EQ(count(assets.table, lying(vornSpatialRelIntersects, valve)), pieces) << step;
        EXPECT_NEAR(sumOf(assets.sizes()), length, 1e-6);
        // Clears the table, because the count and the sum above cover every row in it.
        check(assets.table->DeleteSearchedRows(nullptr));
      }
  }
  ASSERT_EQ(query<ITransactions>(assets.workspace)->AbortTransaction(), S_OK);
}

// Users click on corners and sides, often on a map with another coordinate system, and the coordinates are rounded.
TEST(SplitGeometry, ParcelsAreCutFromCornerToCornerAndFromSideToSide) {
  const Assets assets({.type = vornGeometryPolygon, .reference = reference(kUtm32)});
  std::mt19937 random(3);
  // Draws from 0 up to and including the limit. The fixed seed gives the same parcels in each run.
  const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
  for (int round = 0; round < 120; ++round) {
    Points corners;  // of a convex parcel
    for (int i = 0; i < 8; ++i) {
      // Each corner stays within the first 0.8 of its own eighth of the circle, so the corners
      // keep their order, at least 9 degrees apart, and the parcel is convex. The minus sign makes
      // the ring run clockwise.
      const double angle = -(i + upTo(0.8)) * M_PI / 4;
      corners.push_back({512346.7183 + 30 * std::cos(angle), 5403211.2957 + 30 * std::sin(angle)});
    }
    const auto parcel = assets.add(polygon(corners));
    // Takes the corners as they were stored, since a click on a corner has to match those.
    corners = pointsOf(shapeOf(parcel));
    const auto onSide = [&](size_t corner) {
      // Even rounds cut from corner to corner, odd ones from a place on one side to a place on
      // another, at least 5% away from its ends.
      const double ratio = round % 2 ? 0.05 + upTo(0.9) : 0;
      const WKSPoint a = corners[corner], b = corners[corner + 1];
      return WKSPoint{std::lerp(a.X, b.X, ratio), std::lerp(a.Y, b.Y, ratio)};
    };
    const WKSPoint from = onSide(1), to = onSide(3);
    // The piece that holds corners 2 and 3. In an even round `to` is corner 3 itself, and the
    // piece is a triangle.
    const double size = sizeOf(polygon({from, corners[2], corners[3], to}));

    auto cutter = line({from, to});
    // Every third round, starting with the first, uses the web map.
    const auto map = reference(round % 3 ? kUtm32 : kWebMercator);
    check(cutter->putref_SpatialReference(reference(kUtm32).get()));
    check(cutter->Project(map.get()));
    Points clicks = pointsOf(cutter);
    // Rounds to 0.01 like a click, which can leave the end of the line just short of the border.
    for (WKSPoint& click : clicks) click = {std::round(click.X * 100) / 100, std::round(click.Y * 100) / 100};
    cutter = line(clicks);
    check(cutter->putref_SpatialReference(map.get()));
    const auto result = split(parcel, cutter);
    ASSERT_EQ(result.code, S_OK) << round << lastError();
    // Exactly one new feature, so the rounding has left no sliver behind.
    ASSERT_EQ(result.created.size(), 1u) << round;
    // From corner 1 to corner 4 is at most 3.8 eighths of the circle, 171 degrees, so this piece
    // is the smaller one and goes to the new feature.
    EXPECT_NEAR(sizeOf(shapeOf(result.created[0])), size, 0.5) << round;
  }
}

TEST(SplitGeometry, ALineCutsAParcelOnlyWhereItReachesTheBorder) {
  // Moves the small numbers of the cases to real coordinates, where fewer digits are left for the
  // fraction.
  const auto at = [](Points places) {
    for (WKSPoint& place : places) place = {512346.7183 + place.X, 5403211.2957 + place.Y};
    return places;
  };
  // In "of two lines", the first cuts off a triangle of 12.2 * 29.1 / 2 = 177.51, and the second
  // ends inside and has no effect. The line that touches the upper side on its way makes three
  // triangles. The closed one cuts out a triangle 6 wide and 19 high, which is 57.
  const struct {
    const char* name;
    std::vector<Points> cutter;
    Numbers sizes;  // of the kept piece and the new ones
  } cases[] = {
      {"ends 2 cm before the side", {{{10.1, -3.2}, {10.1, 29.08}}}, {}},
      {"a dot beside a corner", {{{0.0002, 0.0001}, {0.0001, 0.0003}}}, {}},
      {"of two lines, one ends inside",
       {{{7.3, 29.1003}, {12.2, 0.0004}}, {{20.1, 0}, {20.1, 15.3}}},
       {695.49, 177.51}},
      {"follows two sides", {{{15.1, 0.0004}, {0.0003, -0.0003}, {7.3004, 29.1}, {25.2, 0.0004}}}, {506.34, 366.66}},
      {"clicked twice",
       {{{15.1, 0.0004}, {0.0003, -0.0003}, {0.0003, -0.0003}, {7.3004, 29.1}, {25.2, 0.0004}}},
       {506.34, 366.66}},
      {"follows a side past a neighbour's corner", {{{0, 0}, {7.3, 29.1}, {20.2, 0}}}, {579.09, 293.91}},
      {"touches a side on its way", {{{0, 0}, {20.2, 29.0996}, {30, 0.0003}}}, {436.5, 187.7, 248.8}},
      {"closed, and touches a side", {{{15.1, 29.0997}, {12.1, 10.1}, {18.1, 10.1}, {15.1, 29.0997}}}, {816, 57}},
  };
  for (const auto& [name, cutter, sizes] : cases) {
    SCOPED_TRACE(name);
    const Assets assets({.type = vornGeometryPolygon, .reference = reference(kUtm32)});
    // The parcel is 30 wide and 29.1 high, 873 in all. Its second corner lies halfway up the left
    // side, where a neighbour's border would end, and hardly bends it.
    const auto parcel = assets.add(polygon(at({{0, 0}, {3.6496, 14.5502}, {7.3, 29.1}, {37.3, 29.1}, {30, 0}})));
    const auto lines = newGeometry(vornGeometryPolyline);
    for (const Points& points : cutter) {
      // Each list of points becomes a path of its own, so that a cutter can consist of separate
      // lines.
      const auto part = newGeometry(vornGeometryPath);
      check(query<IPointCollection>(part)->AddWKSPoints(static_cast<int32_t>(points.size()), at(points).data()));
      check(query<IGeometryCollection>(lines)->AddGeometry(part.get(), nullptr, nullptr));
    }
    EXPECT_EQ(split(parcel, lines).code, sizes.empty() ? error::CutGivesZeroArea : S_OK);
    // A case without sizes is one that is refused, after which the whole parcel must still be
    // there as a single row.
    EXPECT_THAT(assets.sizes(), Pointwise(DoubleNear(0.05), sizes.empty() ? Numbers{873} : sizes));
  }
}

// Without a coordinate system, the unit may be a degree, and a tolerance of 0.001 would reach over the whole parcel.
TEST(SplitGeometry, ShapesWithoutACoordinateSystemAreSplitWhereTheUserClicked) {
  // In degrees the parcel is about 0.0004 wide and 0.0003 high, smaller than the tolerance that
  // would do for metres.
  const Points parcel{{8.540117, 47.370109}, {8.540131, 47.370414}, {8.540522, 47.370407}, {8.540509, 47.370102}};
  const auto along = [&](size_t side, double ratio) {
    const WKSPoint a = parcel[side], b = parcel[side + 1];
    return WKSPoint{std::lerp(a.X, b.X, ratio), std::lerp(a.Y, b.Y, ratio)};
  };
  for (const double ratio : {0.17, 0.31, 0.43}) {
    // Side 0 runs up and side 2 down, so the second ratio is turned round to put both ends at the
    // same height.
    const WKSPoint west = along(0, ratio), east = along(2, 1 - ratio);
    const Assets parcels({.type = vornGeometryPolygon}), fences;
    ASSERT_EQ(split(parcels.add(polygon(parcel)), line({west, east})).code, S_OK) << lastError();
    // The part below the line has the share `ratio`. All three ratios are under a half, so the
    // source keeps the upper part: 83 and 17 for 0.17.
    EXPECT_THAT(parcels.costs(), Pointwise(DoubleNear(0.5), Numbers{100 - 100 * ratio, 100 * ratio}));
    const auto post = point(west.X, west.Y);
    ASSERT_EQ(split(fences.add(line({parcel[0], parcel[1]})), post).code, S_OK) << lastError();
    // Both pieces of the fence must still reach the post where the user clicked.
    EXPECT_EQ(count(fences.table, lying(vornSpatialRelIntersects, post)), 2);
  }
}

TEST(SplitGeometry, SplitsOnAWebMapMoveNoOtherVertex) {
  constexpr int32_t kSwissGrid = 2056;
  const Points east{{2600203.4571, 1200511.7893}, {2600296.9038, 1200449.1127}, {2600291.6614, 1200341.3359}};
  const Points west{{2600198.0842, 1200288.5176}, {2600101.7713, 1200346.9484}, {2600107.4421, 1200453.0968}};
  Points all = east;
  // The polygon uses the vertices of both lines as one ring, so the same list serves to check both
  // shapes.
  all.insert(all.end(), west.begin(), west.end());
  for (const auto& whole : {shape(vornGeometryPolyline, {east, west}), polygon(all)}) {
    const bool isLine = query<IPolyline>(whole) != nullptr;
    const Assets assets({.type = get(whole, &IGeometry::get_GeometryType), .reference = reference(kSwissGrid)});
    assets.add(whole);
    const auto shown = ordered(u"", u"ORDER BY Cost DESC");  // the largest piece comes first
    check(shown->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()));
    for (int round = 0; round < 4; ++round) {
      // Reads the largest piece in web map coordinates, although it is stored on the Swiss grid.
      // Splitting it must not write vertices that went there and back.
      const auto feature = query<IFeature>(next(search(assets.table, shown, false)));
      const auto along = [&](double ratio) {
        const auto place = newGeometry(vornGeometryPoint);
        check(query<ICurve>(shapeOf(feature))->QueryPointAlong(0, ratio, VARIANT_TRUE, query<IPoint>(place).get()));
        return place;
      };
      // The polygon's cutter joins the places at 10% and 60% of its border. It is made from bare
      // coordinates and so has no system yet.
      const auto splitter = isLine ? along(0.37) : line({pointsOf(along(0.1))[0], pointsOf(along(0.6))[0]});
      // A splitter without a coordinate system is in that of the feature.
      check(splitter->putref_SpatialReference(round ? reference(kWebMercator).get() : nullptr));
      const auto result = split(feature, splitter);
      ASSERT_EQ(result.code, S_OK) << lastError();
      const double kept = sizeOf(shapeOf(feature)), created = sizeOf(shapeOf(result.created[0]));
      if (isLine) {
        // The point lies at 37% of the length, so the new feature gets the shorter piece in front
        // of it and the source the other 63%.
        EXPECT_NEAR(created / (created + kept), 0.37, 1e-3);
      }
    }
    Points stored;
    for (const Points& vertices : assets.each([](const auto& row) { return pointsOf(shapeOf(row)); }))
      stored.insert(stored.end(), vertices.begin(), vertices.end());
    // Cuts may add vertices, but each original one must still be stored with exactly the same
    // coordinates.
    EXPECT_THAT(stored, testing::IsSupersetOf(all));
  }
}

TEST(SplitGeometry, AStreetThatWasExtendedOnAWebMapIsSplitAsItIsNow) {
  const Assets assets({.reference = reference(kUtm32)});
  assets.add(line({{512346.7183, 5403211.2957}, {512398.0441, 5403187.6302}}));
  const auto shown = where(u"");
  check(shown->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()));
  const auto street = query<IFeature>(next(search(assets.table, shown, false)));
  // This is the geometry that the feature itself holds, so the vertex added below changes the
  // feature without a Store.
  const auto unsaved = shapeOf(street);
  const auto [x, y] = pointsOf(unsaved)[1];
  check(query<IPointCollection>(unsaved)->AddPoint(query<IPoint>(point(x + 150, y)).get(), nullptr, nullptr));
  const auto place = newGeometry(vornGeometryPoint);
  check(query<ICurve>(unsaved)->QueryPointAlong(0, 0.1, VARIANT_TRUE, query<IPoint>(place).get()));
  ASSERT_EQ(split(street, place).code, S_OK) << lastError();
  // The stored line is about 57 metres long. The 150 units added on the web map are about 99
  // metres on the ground at this latitude, so only the extended street exceeds 150.
  EXPECT_GT(sumOf(assets.sizes()), 150);
}

// Splits a feature and its pieces over and over. Features and splitters are sometimes in another coordinate system.
class RandomSplits : public testing::TestWithParam<std::tuple<vornGeometryType, bool>> {
 protected:
  // These come before `assets`, whose initialiser reads type, hasZ and own.
  const vornGeometryType type = std::get<0>(GetParam());
  const bool hasZ = std::get<1>(GetParam());
  const Ref<ISpatialReference> own = reference(kUtm32), foreign = reference(kWebMercator);
  const Assets assets{{.type = type, .hasZ = hasZ, .reference = own}};
  // A fixed seed. The helpers below all draw from it, so one more or one fewer draw changes
  // everything that follows.
  std::mt19937 random{7};

  double between(double low, double high) { return std::uniform_real_distribution(low, high)(random); }
  // True about once in three calls.
  bool sometimes() { return random() % 3 == 0; }

  // Three parts: random walks, which cross themselves, or stars that lie side by side.
  Ref<IGeometry> randomShape() {
    const auto whole = newGeometry(type);
    for (int part = 0; part < 3; ++part) {
      std::vector<Vertex> vertices;
      for (int i = 0; i < 12; ++i) {
        // The polygon's angles step clockwise by 30 degrees, and only the reach is random. With a
        // reach below 900 and centres 2000 apart, neighbouring stars cannot overlap. The line's
        // angles range over a little more than the full circle.
        const double angle = type == vornGeometryPolygon ? -i * M_PI / 6 : between(0, 7), reach = between(300, 900);
        vertices.push_back({5e5 + part * 2000 + reach * std::cos(angle), 5e6 + reach * std::sin(angle), between(0, 9)});
      }
      const auto member = withZs(type == vornGeometryPolygon ? vornGeometryRing : vornGeometryPath, vertices);
      check(query<IGeometryCollection>(whole)->AddGeometry(member.get(), nullptr, nullptr));
    }
    // Set on the whole after its parts are in, so that the flat classes get a shape without
    // heights although each vertex was given one.
    check(query<IZAware>(whole)->put_ZAware(flag(hasZ)));
    return whole;
  }

  Ref<IGeometry> randomSplitter(const Ref<IGeometry>& whole) {
    auto splitter = newGeometry(vornGeometryPoint);
    // Stays away from the ends, so a line always has something on both sides of the point.
    check(query<ICurve>(whole)->QueryPointAlong(0, between(0.1, 0.9), VARIANT_TRUE, query<IPoint>(splitter).get()));
    if (type == vornGeometryPolygon) {
      const auto [x, y] = pointsOf(splitter)[0];
      const double lean = between(-2000, 2000);
      // Runs through a place on the border and 4000 further up and down, well past a star, which
      // is at most 1800 high. It can still graze the tip of a star without cutting it.
      splitter = line({{x - lean, y - 4000}, {x + lean, y + 4000}});
    }
    // The coordinates came from the shape, so they are in its system, which may be either of the
    // two. It has to be set before the projection.
    check(splitter->putref_SpatialReference(ask(*whole, &IGeometry::get_SpatialReference).get()));
    check(splitter->Project((sometimes() ? foreign : own).get()));
    return splitter;
  }
};

TEST_P(RandomSplits, SizesAndCostsAddUp) {
  // The stored size before the first split, against which the sum of the pieces is measured.
  const double total = sizeOf(shapeOf(assets.add(randomShape())));
  size_t expectedCount = 1;
  ASSERT_EQ(query<ITransactions>(assets.workspace)->StartTransaction(), S_OK);
  for (int round = 0; round < 40; ++round) {
    const auto filter = ordered(u"", u"ORDER BY Cost DESC");
    if (sometimes()) check(filter->putref_OutputSpatialReference(BString(u"Shape"), foreign.get()));
    // Takes the most expensive feature, which is also the largest because cost follows size, so
    // the pieces do not shrink to nothing.
    const auto feature = query<IFeature>(next(search(assets.table, filter, false)));
    // Draws one of the four kinds by its position in the enum.
    const auto kind = static_cast<SplitKind>(random() % 4);
    const auto result = split(feature, randomSplitter(shapeOf(feature)), kind);
    if (result.code == error::CutGivesZeroArea) continue;  // the line only touched the polygon
    ASSERT_EQ(result.code, S_OK) << round << lastError();
    // A replacing split removes the source, so the number of rows grows by one less than the
    // number of new features.
    expectedCount += result.created.size() - (kind == SplitKind::Replacing);
  }
  ASSERT_EQ(query<ITransactions>(assets.workspace)->CommitTransaction(), S_OK);

  const Numbers sizes = assets.sizes(), costs = assets.costs();
  ASSERT_EQ(sizes.size(), expectedCount);
  EXPECT_GT(sizes.size(), 30u);
  // Allows for the rounding and the projections of up to 40 splits.
  EXPECT_NEAR(sumOf(sizes), total, total * 1e-4);
  EXPECT_NEAR(sumOf(costs), 100, 1e-9);
  // Holds for each piece after many generations, so errors in the ratio must not build up: a tenth
  // of the total size costs 10, give or take 0.05.
  for (size_t i = 0; i < sizes.size(); ++i) EXPECT_NEAR(costs[i], 100 * sizes[i] / total, 0.05);
  const auto ids =
      assets.each([](const auto& row) { return std::u16string(view(valueOf(row, Assets::kGlobalId).bstrVal)); });
  // The set drops duplicates, so equal sizes mean that no new feature took over the GlobalID of
  // its source.
  EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), sizes.size());
  // Name has no split policy here, and each piece must carry the source's value.
  EXPECT_EQ(count(assets.table, where(u"Name = 'Main'")), std::ssize(sizes));
}

INSTANTIATE_TEST_SUITE_P(SplitGeometry, RandomSplits,
                         testing::Combine(testing::Values(vornGeometryPolyline, vornGeometryPolygon), testing::Bool()));

}  // namespace
}  // namespace vorn::stored

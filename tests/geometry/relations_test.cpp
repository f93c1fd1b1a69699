// Spatial relations, through IRelationalOperator and as the condition of a search over stored shapes.
#include <algorithm>
#include <ctime>

#include "shapes.h"

namespace vorn {
namespace {

// Used for envelopes that are unbounded on some sides, which the relations must handle like finite
// ones.
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// A relation tells how the shape stands to the filter, not the other way round. For the square
// from 2 to 7 against the filter from 0 to 10, "within" is listed; for the square from -5 to 25 it
// is "contain". Swapping filter and shape in a row therefore swaps these two.
struct RelationCase {
  const char* what;
  Ref<IGeometry> filter, shape;
  std::vector<vornSpatialRelEnum> holds;  // all other relations must be false
};

// Most filters are the square from 0 to 10, or a line across it.
std::vector<RelationCase> relationCases() {
  const auto area = polygon(square(0, 0, 10));
  // The hole runs from 2 to 8, so the point 5, 5 lies in both nested squares and yet outside the
  // area. With a third square from 4 to 6 around it, the same point is inside again. Parts that
  // merely overlap do not cancel out like this: 5, 5 counts as inside the squares from 0 to 10 and
  // from 3 to 12.
  const auto holed = shape(vornGeometryPolygon, {square(0, 0, 10), square(2, 2, 6)});
  const auto across = line({{-5, 5}, {15, 5}});
  // The two relations on bounds compare the filter's real outline with the bounds of the shape.
  // This is why a small square in the hole of the filter fails both, while the reversed pair
  // passes them: the bounds of the holed shape cover the small square.
  const auto meet = vornSpatialRelIntersects, byBounds = vornSpatialRelEnvelopeIntersects,
             byIndex = vornSpatialRelIndexIntersects, touch = vornSpatialRelTouches, overlap = vornSpatialRelOverlaps,
             cross = vornSpatialRelCrosses, within = vornSpatialRelWithin, contain = vornSpatialRelContains;
  // Order matters in each row: name, filter, shape, relations that hold. An empty filter or an
  // empty shape satisfies none of them, not even those on bounds.
  return {
      {"apart", area, polygon(square(20, 20, 5)), {}},
      {"inside", area, polygon(square(2, 2, 5)), {meet, byBounds, byIndex, within}},
      {"around", area, polygon(square(-5, -5, 30)), {meet, byBounds, byIndex, contain}},
      {"the same", area, polygon(square(0, 0, 10)), {meet, byBounds, byIndex, within, contain}},
      {"half in", area, polygon(square(5, 5, 10)), {meet, byBounds, byIndex, overlap}},
      {"side by side", area, polygon(square(10, 0, 10)), {meet, byBounds, byIndex, touch}},
      {"a line through", area, across, {meet, byBounds, byIndex, cross}},
      {"a line within two parts",
       area,
       shape(vornGeometryPolyline, {{{1, 1}, {2, 2}}, {{3, 3}, {4, 4}}}),
       {meet, byBounds, byIndex, within}},
      {"a point in it", area, point(5, 5), {meet, byBounds, byIndex, within}},
      {"a point on its border", area, point(10, 5), {meet, byBounds, byIndex, touch}},
      {"points in and out", area, multipoint({{5, 5}, {50, 50}}), {meet, byBounds, byIndex, cross}},
      {"only its bounds meet", area, line({{-20, 5}, {5, 50}}), {byBounds, byIndex}},
      {"in the hole", holed, polygon(square(4, 4, 2)), {}},
      {"a point in the hole", holed, point(5, 5), {}},
      {"an island in the hole",
       shape(vornGeometryPolygon, {square(4, 4, 2), square(2, 2, 6), square(0, 0, 10)}),
       point(5, 5),
       {meet, byBounds, byIndex, within}},
      {"points in overlapping parts",
       multipoint({{5, 5}, {11, 11}}),
       shape(vornGeometryPolygon, {square(0, 0, 10), square(3, 3, 9)}),
       {meet, byBounds, byIndex, contain}},
      {"a holed shape around", polygon(square(4, 4, 2)), holed, {byBounds, byIndex}},
      {"an envelope as filter", envelope(0, 0, 10, 10), line({{-5, 5}, {15, 5}}), {meet, byBounds, byIndex, cross}},
      {"an envelope's corner", envelope(0, 0, 10, 10), line({{-2, 9}, {2, 15}}), {byBounds, byIndex}},
      {"an envelope with its corners swapped",
       envelope(10, 10, 0, 0),
       polygon(square(2, 2, 5)),
       {meet, byBounds, byIndex, within}},
      {"an infinite envelope",
       envelope(-kInfinity, 0, kInfinity, kInfinity),
       across,
       {meet, byBounds, byIndex, within}},
      {"half the world", envelope(0, 0, kInfinity, kInfinity), across, {meet, byBounds, byIndex, cross}},
      {"a line on a line", across, line({{0, 5}, {5, 5}}), {meet, byBounds, byIndex, within}},
      {"lines that cross", across, line({{5, 0}, {5, 10}}), {meet, byBounds, byIndex, cross}},
      {"overlapping lines", across, line({{10, 5}, {20, 5}}), {meet, byBounds, byIndex, overlap}},
      {"the same point", point(1, 1), point(1, 1), {meet, byBounds, byIndex, within, contain}},
      {"an empty shape", area, newGeometry(vornGeometryPolygon), {}},
      {"an empty filter", newGeometry(vornGeometryPolygon), area, {}},
      {"a bow tie", area, polygon({{1, 1}, {4, 4}, {4, 1}, {1, 4}}), {meet, byBounds, byIndex, within}},
      {"a ring that runs along one of its sides three times",
       area,
       polygon({{8, 7}, {12, 3}, {8, 7}, {6, 5}, {9, 5}, {12, 3}}),
       {meet, byBounds, byIndex, overlap}},
      {"a ring of two points", area, polygon({{1, 1}, {2, 2}}), {meet, byBounds, byIndex, within}},
  };
}

// Checks each relation against each row, once with the shape as stored bytes and once as an
// object, because both ways must give the same answer.
TEST(SpatialRelationTest, EveryRelationSelectsTheRightShapes) {
  for (const auto& [what, filter, shape, holds] : relationCases()) {
    SCOPED_TRACE(what);
    const std::vector<char> bytes = bytesOf(shape);
    for (int code = 0; code <= 10; ++code) {
      // This relation needs a pattern, which the rows do not have; it has a test of its own
      // further down.
      if (code == vornSpatialRelRelation) continue;
      const auto relation = static_cast<vornSpatialRelEnum>(code);
      // The undefined relation sets no condition, so even a shape that lies apart from the filter
      // must pass.
      const bool expected = relation == vornSpatialRelUndefined || std::ranges::find(holds, relation) != holds.end();
      const auto test = create<ISpatialTest>(CLSID_SpatialTest);
      ASSERT_EQ(test->Init(filter.get(), relation, nullptr), S_OK);
      EXPECT_EQ(ask(test, &ISpatialTest::PassesBytes, bytes.data(), static_cast<uint32_t>(bytes.size())), expected)
          << code;
      EXPECT_EQ(ask(test, &ISpatialTest::Passes, shape.get()), expected) << code;
      WKSEnvelope search;
      // Bounds are optional, but where they are given they must reach each shape that passes, or a
      // search narrowed by them would lose it. Shapes that fail may lie anywhere, so they are not
      // checked.
      if (test->QuerySearchBounds(&search) == S_OK && expected) {
        EXPECT_TRUE(search.Intersects(boundsOf(shape))) << "an index search would miss this shape";
      }
    }
  }
}

TEST(SpatialRelationTest, ManyShapesAreComparedQuicklyWithAFilterOfManyParts) {
  const auto test = create<ISpatialTest>(CLSID_SpatialTest);
  // The filter is prepared once, before the clock starts, and then serves all 600 comparisons.
  // Work repeated over its many parts for each shape would show up in the time limit.
  ASSERT_EQ(test->Init(islands(10'000).get(), vornSpatialRelTouches, nullptr), S_OK);
  const std::clock_t start = std::clock();
  for (int i = 0; i < 300; ++i) {
    // The two squares differ by one unit in x: for i = 0 the first spans 5 to 7 and must touch the
    // filter, the second spans 4 to 6 and must not.
    const auto quay = polygon(square(i * 10 + 5, 1, 2)), wreck = polygon(square(i * 10 + 4, 1, 2));
    EXPECT_TRUE(ask(test, &ISpatialTest::Passes, quay.get()));
    EXPECT_FALSE(ask(test, &ISpatialTest::Passes, wreck.get()));
  }
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}

TEST(SpatialRelationTest, TheOperatorAgreesWithTheSpatialTest) {
  using Method = HRESULT (IRelationalOperator::*)(IGeometry*, VARIANT_BOOL*) noexcept;
  // Within and Contains are paired crosswise on purpose. The operator is called on the filter and
  // speaks about the filter, so a shape within the filter means that the filter contains the
  // shape. The other three read the same from both sides.
  const std::pair<vornSpatialRelEnum, Method> methods[] = {
      {vornSpatialRelTouches, &IRelationalOperator::Touches}, {vornSpatialRelOverlaps, &IRelationalOperator::Overlaps},
      {vornSpatialRelCrosses, &IRelationalOperator::Crosses}, {vornSpatialRelWithin, &IRelationalOperator::Contains},
      {vornSpatialRelContains, &IRelationalOperator::Within},
  };
  for (const auto& [what, filter, shape, holds] : relationCases()) {
    // The spatial test treats this degenerate ring as an area, but the operator does not.
    if (what == std::string_view("a ring of two points")) continue;
    SCOPED_TRACE(what);
    const auto relations = query<IRelationalOperator>(filter);
    // Disjoint has no relation of its own in the rows; it must be the exact opposite of
    // Intersects, which also makes it true for empty geometries.
    EXPECT_EQ(ask(relations, &IRelationalOperator::Disjoint, shape.get()),
              std::ranges::find(holds, vornSpatialRelIntersects) == holds.end());
    for (const auto& [relation, method] : methods)
      EXPECT_EQ(ask(relations, method, shape.get()), std::ranges::find(holds, relation) != holds.end()) << relation;
  }
}

TEST(SpatialRelationTest, APatternMayMatchDistantShapes) {
  const auto area = polygon(square(0, 0, 10));
  const auto inside = bytesOf(point(5, 5)), outside = bytesOf(point(50, 50));
  // A pattern that demands a T in its first place needs interiors that meet, so matches lie near
  // the filter and a search can be bounded. The other two also accept the point 50, 50, far
  // outside the square from 0 to 10, so QuerySearchBounds must answer S_FALSE instead of giving
  // bounds that would hide it.
  const struct {
    const char16_t* pattern;
    HRESULT bounded;
    bool inside, outside;
  } cases[] = {
      {u"T********", S_OK, true, false}, {u"FF*FF****", S_FALSE, false, true}, {u"*********", S_FALSE, true, true}};
  for (const auto& [pattern, bounded, in, out] : cases) {
    const auto test = create<ISpatialTest>(CLSID_SpatialTest);
    ASSERT_EQ(test->Init(area.get(), vornSpatialRelRelation, BString(pattern)), S_OK);
    WKSEnvelope bounds;
    EXPECT_EQ(test->QuerySearchBounds(&bounds), bounded);
    EXPECT_EQ(ask(test, &ISpatialTest::PassesBytes, inside.data(), static_cast<uint32_t>(inside.size())), in);
    EXPECT_EQ(ask(test, &ISpatialTest::PassesBytes, outside.data(), static_cast<uint32_t>(outside.size())), out);
    EXPECT_EQ(ask(query<IRelationalOperator>(area), &IRelationalOperator::Relation, point(5, 5).get(),
                  static_cast<BSTR>(BString(pattern))),
              in);
  }
  const auto test = create<ISpatialTest>(CLSID_SpatialTest);
  // The first three have 0, 8 and 10 characters instead of 9; the last has the right length but a
  // character that is not allowed.
  for (const char16_t* bad : {u"", u"T*******", u"T*********", u"X********"})
    EXPECT_EQ(test->Init(area.get(), vornSpatialRelRelation, BString(bad)), E_INVALIDARG);
}

TEST(SpatialRelationTest, PointsCoincideWithinTheTolerance) {
  const auto here = point(10, 10);
  // The operator is queried anew on each call and the point is captured by reference, so a spatial
  // reference set between two calls takes effect.
  const auto at = [&](double x) {
    return ask(query<IRelationalOperator>(here), &IRelationalOperator::Coincides, point(x, 10).get());
  };
  EXPECT_TRUE(at(10.00009));
  EXPECT_FALSE(at(10.0002));
  // From here on the tolerance is larger: a distance of 0.0009 now coincides, although 0.0002 was
  // already too far without a reference.
  ASSERT_EQ(here->putref_SpatialReference(reference(kUtm32).get()), S_OK);
  EXPECT_TRUE(at(10.0009));
  EXPECT_FALSE(at(10.002));
  // Coinciding depends on the area covered, not on the type: the polygon and the envelope both
  // span 0 to 1.
  EXPECT_TRUE(ask(query<IRelationalOperator>(polygon(square(0, 0, 1))), &IRelationalOperator::Coincides,
                  envelope(0, 0, 1, 1).get()));
}

}  // namespace
}  // namespace vorn

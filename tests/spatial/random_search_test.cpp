// Random searches against a plain loop over all rows, which uses neither the index nor the spatial test.
#include <random>

#include "spatial/classes.h"

namespace vorn {
namespace {

using namespace stored;

// Nine characters fill a DE-9IM pattern, and the tenth place holds the terminating zero. The last
// pattern also fixes dimensions: 1 asks for an intersection that is a line, 2 for one that is an
// area.
constexpr char16_t kPatterns[][10] = {u"T********", u"FF*FF****", u"****T****", u"**2**1F*2"};

// Shapes in degrees whose vertices lie on a coarse lattice, so that they often share vertices and borders.
class RandomShapes {
 public:
  // The shapes depend on the seed and on the sequence of calls to next, so an added or reordered
  // call changes every later shape of that seed.
  RandomShapes(unsigned seed, double spacing) : random_(seed), spacing_(spacing) {}

  Ref<IGeometry> next(vornGeometryType type) {
    const int x = below(8), y = below(8), width = 1 + below(5), height = 1 + below(5);
    const auto near = [&] { return at(x + below(4), y + below(4)); };
    if (type == vornGeometryPoint) return in(kWgs84, shape(type, {{near()}}));
    if (type == vornGeometryMultipoint) return in(kWgs84, multipoint({near(), near(), near()}));
    if (type == vornGeometryPolyline) return in(kWgs84, line({at(x - 1, y), near(), at(x + width, y + 4)}));
    const WKSPoint low = at(x, y), high = at(x + width, y + height);
    if (type == vornGeometryEnvelope) return in(kWgs84, envelope(low.X, low.Y, high.X, high.Y));
    const Points box = {low, {low.X, high.Y}, high, {high.X, low.Y}}, triangle = {low, high, {high.X, low.Y}};
    // This ring stays at least one step outside box: the sides of box are at most 5 steps long,
    // while the ring runs about 6 steps away to the right and above. The two can therefore form
    // nested rings of one polygon.
    const Points around = {at(x - 2, y - 1), at(x - 1, y + 7), at(x + 7, y + 6), at(x + 6, y - 2)};
    // The island ends at x - 1 and the triangle starts at x, so the two parts stay disjoint.
    const Points island = {at(x - 3, y), at(x - 1, y + 2), at(x - 1, y)};
    const Ref<IGeometry> kinds[] = {polygon(box), polygon(triangle), polygon(around), shape(type, {around, box}),
                                    shape(type, {triangle, island})};
    // The limit must equal the length of kinds. All five candidates are built whichever is drawn.
    return in(kWgs84, kinds[below(5)]);
  }

 private:
  int below(int limit) { return static_cast<int>(random_() % limit); }
  // With a spacing of 0.125, at(3, 2) is 8.375, 48.25, which a double holds exactly; with 1.0 / 7
  // the coordinates are rounded.
  WKSPoint at(int x, int y) const { return {8 + x * spacing_, 48 + y * spacing_}; }

  std::mt19937 random_;
  const double spacing_;
};

// Works on a clone because the caller still needs the shape in degrees. The snap comes after the
// projection, which leaves coordinates off the grid of the new system.
Ref<IGeometry> asStored(const Ref<IGeometry>& shape, int32_t system) {
  const auto copy = clone(shape);
  EXPECT_EQ(copy->Project(reference(system).get()), S_OK);
  EXPECT_EQ(copy->SnapToSpatialReference(), S_OK);
  return copy;
}

// The filter is the left operand of each question, so two names swap: a row is within the filter
// if the filter contains it, and a row contains the filter if the filter is within it.
bool holds(const Ref<IGeometry>& filter, vornSpatialRelEnum relation, BSTR pattern, const Ref<IGeometry>& row) {
  const auto relations = query<IRelationalOperator>(filter);
  switch (relation) {
    case vornSpatialRelIntersects:
      return !ask(relations, &IRelationalOperator::Disjoint, row.get());
    case vornSpatialRelTouches:
      return ask(relations, &IRelationalOperator::Touches, row.get());
    case vornSpatialRelOverlaps:
      return ask(relations, &IRelationalOperator::Overlaps, row.get());
    case vornSpatialRelCrosses:
      return ask(relations, &IRelationalOperator::Crosses, row.get());
    case vornSpatialRelWithin:
      return ask(relations, &IRelationalOperator::Contains, row.get());
    case vornSpatialRelContains:
      return ask(relations, &IRelationalOperator::Within, row.get());
    case vornSpatialRelRelation:
      return ask(relations, &IRelationalOperator::Relation, row.get(), pattern);
    default:
      // Only the row is reduced to its bounds. A line from (0, 1) to (4, 5) is accepted for a
      // filter at (2, 2), though it passes through (2, 3).
      return !ask(relations, &IRelationalOperator::Disjoint, ask(*row, &IGeometry::get_Envelope).get());
  }
}

TEST(RandomSearchTest, EveryRelationMatchesAPlainLoop) {
  // Polygons are listed twice to be drawn more often as filters. The envelope must stay last,
  // because the rows use only the first four types.
  constexpr vornGeometryType kTypes[] = {vornGeometryPoint,   vornGeometryMultipoint, vornGeometryPolyline,
                                         vornGeometryPolygon, vornGeometryPolygon,    vornGeometryEnvelope};
  // The first spacing is on the grid of degrees, and the others are not.
  const std::pair<int32_t, double> settings[] = {
      {kWgs84, 0.125}, {kWgs84, 1.0 / 7}, {kWebMercator, 1.0 / 7}, {25832, 1.0 / 7}};
  std::map<int, size_t> found;
  unsigned seed = 0;
  for (const auto& [system, spacing] : settings)
    for (const vornGeometryType rowType : std::span(kTypes).first(4)) {
      RandomShapes shapes(++seed, spacing);
      std::vector<Ref<IGeometry>> given(40), rows;
      // The inner assignment keeps the shape in degrees for the class, while rows receives the
      // projected and snapped copy for the loop.
      for (auto& shape : given) rows.push_back(asStored(shape = shapes.next(rowType), system));
      const SearchedClass places(system, given);
      // Pairs each type with each pattern in 24 rounds. Round 13 takes type 13 % 6 = 1, a
      // multipoint, and pattern 13 / 6 = 2, "****T****".
      for (size_t round = 0; round < std::size(kTypes) * std::size(kPatterns); ++round) {
        const vornGeometryType type = kTypes[round % std::size(kTypes)];
        if (type == vornGeometryEnvelope && system == 25832) continue;  // its sides are curves; see the next test
        auto geometry = shapes.next(type);
        auto expectedFilter = asStored(geometry, system);
        if (type == vornGeometryEnvelope) {  // Project would widen it
          // Projecting the corners as separate points gives the exact rectangle, since both
          // systems that get here keep meridians and parallels straight and parallel to the axes.
          // The first point must be the low corner and the second the high one.
          const Points corners = pointsOf(asStored(in(kWgs84, multipoint(pointsOf(geometry))), system));
          expectedFilter = envelope(corners[0].X, corners[0].Y, corners[1].X, corners[1].Y);
        }
        const BString pattern(kPatterns[round / std::size(kTypes)]);
        for (int code = vornSpatialRelIntersects; code <= vornSpatialRelRelation; ++code) {
          SCOPED_TRACE(testing::Message() << "seed " << seed << ", round " << round << ", relation " << code);
          const auto relation = static_cast<vornSpatialRelEnum>(code);
          Oids expected;
          // Object ids count from 1 in the order of insertion, so rows[0] has id 1.
          for (size_t i = 0; i < rows.size(); ++i)
            if (holds(expectedFilter, relation, pattern, rows[i])) expected.push_back(static_cast<int64_t>(i + 1));
          const auto filter = lying(relation, geometry);
          ASSERT_EQ(query<ISpatialFilter>(filter)->put_SpatialRelDescription(pattern), S_OK);
          EXPECT_EQ(places.searched(filter), expected);
          EXPECT_EQ(places.passingInMemory(filter), expected);
          found[code] += expected.size();
        }
      }
    }
  // Without this check the test would also pass if a relation selected hardly any rows, as empty
  // results agree easily.
  for (const auto& [relation, rows] : found) EXPECT_GT(rows, 50u) << "too few rows test relation " << relation;
}

// The loop compares each point with the envelope in the envelope's own system, where its sides are straight.
TEST(RandomSearchTest, AnEnvelopeOfAnySizeSelectsThePointsInsideIt) {
  constexpr int32_t kSystems[] = {kWgs84, kWebMercator, 25832, 3035, 3034, 3413, 27700};
  std::mt19937 random(1);
  // Returns a number from 0 to limit, both included. The places below thus lie between 10 degrees
  // west and 30 east, and between 35 and 75 north.
  const auto upTo = [&](double limit) { return limit * random() / std::mt19937::max(); };
  std::vector<Ref<IGeometry>> given(100);
  for (auto& place : given) place = in(kWgs84, point(upTo(40) - 10, 35 + upTo(40)));
  for (const int32_t system : kSystems) {
    const SearchedClass places(system, given);
    for (const int32_t filterSystem : kSystems) {
      Points seen;
      for (const auto& place : given) seen.push_back(pointsOf(asStored(place, filterSystem))[0]);
      for (const double metres : {5e5, 3e6, 1.5e7}) {
        SCOPED_TRACE(testing::Message() << "class in " << system << ", " << metres << " m in " << filterSystem);
        // Takes a degree as roughly 100 km, so 3e6 m becomes 30 degrees.
        const double reach = filterSystem == kWgs84 ? metres / 1e5 : metres;
        // Centring the box on one of the places keeps the expected result from being empty.
        const WKSPoint centre = seen[random() % seen.size()];
        const WKSEnvelope box{centre.X - upTo(reach), centre.Y - upTo(reach), centre.X + upTo(reach),
                              centre.Y + upTo(reach)};
        Oids expected;
        for (size_t i = 0; i < seen.size(); ++i)
          if (box.Contains({seen[i].X, seen[i].Y, seen[i].X, seen[i].Y}))
            expected.push_back(static_cast<int64_t>(i + 1));
        const auto filter =
            lying(vornSpatialRelIntersects, in(filterSystem, envelope(box.XMin, box.YMin, box.XMax, box.YMax)));
        EXPECT_EQ(places.searched(filter), expected);
      }
    }
  }
}

}  // namespace
}  // namespace vorn

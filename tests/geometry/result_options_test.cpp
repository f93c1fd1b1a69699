// Densifying and generalizing geometries according to result options.
#include <cmath>
#include <ctime>
#include <numbers>

#include <vorn/class_ids.h>
#include <vorn/geometry_editing.h>

#include "core/tables/geometry_options.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn {
namespace {

// Applies densify and generalize options to sample geometries and compares the vertices that come
// out, along with Z, M and the modified mark. A test describes its request as a Settings value,
// which applyOptions copies into an options object and applies to the geometry. The geometry is
// changed in place, so the test looks at the same object again afterwards. The defaults ask for no
// work, which lets a test name just the members it needs.
struct Settings {
  bool densify = false;
  double length = -1;
  bool generalize = false;
  double offset = 0;
};

HRESULT applyOptions(const Settings& settings, const Ref<IGeometry>& geometry) {
  const auto options = create<IGeometryResultOptions>(CLSID_GeometryResultOptions);
  EXPECT_EQ(options->put_DensifyGeometries(flag(settings.densify)), S_OK);
  EXPECT_EQ(options->put_MaximumSegmentLength(settings.length), S_OK);
  EXPECT_EQ(options->put_GeneralizeGeometries(flag(settings.generalize)), S_OK);
  EXPECT_EQ(options->put_MaximumAllowableOffset(settings.offset), S_OK);
  return FdaCoreUtil::ApplyGeometryResultOptions(geometry.get(), options.get());
}

TEST(GeometryResultOptionsTest, ShapesAreDensifiedAndGeneralizedAsRequested) {
  // The middle vertex lies 0.25 off the line between the ends, so an offset of 0.3 drops it and
  // 0.2 keeps it. Each call builds a separate geometry, because the options change the one they
  // are given.
  const auto bent = [] { return line({{0, 0}, {1, 0.25}, {4, 0}}); };
  const auto lines = [](std::initializer_list<Points> parts) { return shape(vornGeometryPolyline, parts); };
  // Generalizing comes before densifying: in the case of both, the bend goes first and the
  // straight side of 4 is then cut at 2. Pieces are equal, so 6 with a limit of 4 gives 3 and 3,
  // not 4 and 2.
  const struct {
    const char* what;
    Settings settings;
    Ref<IGeometry> before, after;
  } cases[] = {
      {"switched off", {false, 1, false, 1}, bent(), bent()},
      {"nothing set", {true, -1, true, 0}, bent(), bent()},
      {"NaN", {true, kNone, true, kNone}, bent(), bent()},
      {"points", {true, 1, true, 9}, multipoint({{0, 0}, {2, 0}, {4, 0}}), multipoint({{0, 0}, {2, 0}, {4, 0}})},
      {"empty", {true, 1, true, 1}, newGeometry(vornGeometryPolygon), newGeometry(vornGeometryPolygon)},
      {"within the offset", {.generalize = true, .offset = 0.3}, bent(), line({{0, 0}, {4, 0}})},
      {"beyond it", {.generalize = true, .offset = 0.2}, bent(), bent()},
      {"both", {true, 2, true, 0.3}, bent(), line({{0, 0}, {2, 0}, {4, 0}})},
      {"evenly, and not between parts",
       {true, 4},
       lines({{{0, 0}, {6, 0}, {6, 4}}, {{50, 0}, {51, 0}}}),
       lines({{{0, 0}, {3, 0}, {6, 0}, {6, 4}}, {{50, 0}, {51, 0}}})},
      {"the side that closes a ring",
       {true, 3},
       polygon({{0, 0}, {2, 2}, {4, 0}}),
       polygon({{0, 0}, {2, 2}, {4, 0}, {2, 0}})},
      {"a part of one point",
       {true, 9, true, 1},
       lines({{{7, 7}}, {{0, 0}, {1, 0}, {2, 0}}}),
       lines({{{7, 7}}, {{0, 0}, {2, 0}}})},
      {"not across another part",
       {.generalize = true, .offset = 9},
       lines({{{0, 0}, {5, 2}, {10, 0}}, {{5, 1}, {5, -1}}}),
       lines({{{0, 0}, {5, 2}, {10, 0}}, {{5, 1}, {5, -1}}})},
  };
  for (const auto& [what, settings, before, after] : cases) {
    SCOPED_TRACE(what);
    // Has to be worked out before the call, which changes the geometry in before.
    const bool changes = !isEqual(before, after);
    resetMark(before);
    ASSERT_EQ(applyOptions(settings, before), S_OK);
    EXPECT_TRUE(isEqual(before, after));
    EXPECT_EQ(isModified(before), changes);
  }
}

TEST(GeometryResultOptionsTest, ZAndMStayWithTheirVertices) {
  // The line passes its start point again, with different Z and M values.
  const auto trip = withZs(
      vornGeometryPolyline,
      {{0, 0, 0, 0}, {1, 0.25, 99, 99}, {8, 0, 4, 10}, {8, 4, 5, 20}, {0, 4, 7, 30}, {0, 0, 8, 40}, {-3, 0, 9, 50}});
  // The vertex at (1, 0.25) goes, with its 99s. The side of 8 is then cut halfway, giving Z (0 +
  // 4) / 2 = 2 and M (0 + 10) / 2 = 5.
  ASSERT_EQ(applyOptions({true, 4, true, 0.5}, trip), S_OK);
  EXPECT_EQ(pointsOf(trip), (Points{{0, 0}, {4, 0}, {8, 0}, {8, 4}, {4, 4}, {0, 4}, {0, 0}, {-3, 0}}));
  EXPECT_EQ(zsOf(trip), (std::vector<double>{0, 2, 4, 5, 6, 7, 8, 9}));
  EXPECT_EQ(msOf(trip), (std::vector<double>{0, 5, 10, 20, 25, 30, 40, 50}));
}

TEST(GeometryResultOptionsTest, GeneralizedRingsKeepAnArea) {
  for (const int corners : {4, 100, 1500, 20000}) {
    Points circle;
    for (int i = 0; i < corners; ++i)
      circle.push_back({std::cos(2 * std::numbers::pi * i / corners), std::sin(2 * std::numbers::pi * i / corners)});
    const auto pond = polygon(circle);
    // The offset is 100 times the radius, so distance alone would let the whole ring collapse.
    ASSERT_EQ(applyOptions({.generalize = true, .offset = 100}, pond), S_OK);
    EXPECT_GT(get(pond, &IArea::get_Area), 0.5) << corners;
    EXPECT_LT(pointsOf(pond).size(), 25u) << corners;
  }
}

TEST(GeometryResultOptionsTest, ALongZigzagIsGeneralizedQuickly) {
  Points zigzag;
  // Neighbouring vertices differ by 2 in height, far more than the offset of 0.1, so none may be
  // dropped.
  for (int i = 0; i < 50000; ++i) zigzag.push_back({1.0 * i, 2.0 * (i % 2)});
  const auto seam = line(zigzag);
  const std::clock_t start = std::clock();
  ASSERT_EQ(applyOptions({.generalize = true, .offset = 0.1}, seam), S_OK);
  EXPECT_LT(std::clock() - start, 30 * CLOCKS_PER_SEC);
  EXPECT_EQ(pointsOf(seam), zigzag);
}

TEST(GeometryResultOptionsTest, ExtremeCoordinatesAreGeneralizedSafely) {
  // The square of 1e-170 underflows to zero and that of 1e300 overflows to infinity; 1e-320 is
  // itself subnormal.
  for (const double size : {1e-320, 1e-170, 1e300}) {
    const auto field = polygon(square(0, 0, size));
    EXPECT_EQ(applyOptions({.generalize = true, .offset = 1}, field), S_OK) << size;
    EXPECT_GE(pointsOf(field).size(), 3u) << size;
  }
}

TEST(GeometryResultOptionsTest, ATinySegmentLengthIsRejected) {
  // Cutting 1000 by 1e-9 would take 1e12 pieces, and 1000 / 1e-320 exceeds the range of a double.
  for (const double length : {1e-9, 1e-320}) {
    const auto road = line({{0, 0}, {1000, 0}});
    EXPECT_EQ(applyOptions({true, length}, road), E_INVALIDARG);
    EXPECT_EQ(pointsOf(road).size(), 2u);
  }
}

}  // namespace
}  // namespace vorn

/*
 * Checks how a single feature treats shapes: projecting them to the coordinate system of its
 * class, judging and repairing their simplicity, drawing them and reporting them to a redraw area.
 * The fixture supplies a Web Mercator point class with one feature at (1, 2), whose further
 * interfaces are queried as needed. For drawing, stack objects stand in for the host's display and
 * redraw area; they log the calls as text, and the tests compare that text.
 */
#include <vorn/display.h>

#include "feature_edits/edited_classes.h"

namespace vorn::stored {
namespace {

class FeatureShapesTest : public EditedClassesTest {
 protected:
  static std::pair<int32_t, bool> simplicity(const Ref<IFeature>& feature, const Ref<IGeometry>& geometry) {
    // The start value -1 differs from the reasons expected below, so a call that leaves the reason
    // unset is noticed.
    int32_t reason = -1;
    const bool isSimple =
        ask(query<IFeatureSimplify2>(feature), &IFeatureSimplify2::CheckSimple, geometry.get(), &reason);
    return {reason, isSimple};
  }
  // The order of these two members matters: the feature is placed in the class initialised just
  // before it, and becomes row 1 of it.
  const Ref<ITable> places = features(u"Places", vornGeometryPoint, kWebMercator);
  const Ref<IFeature> feature = place(places, point(1, 2));
};

// Metres in Web Mercator for one degree of longitude: 6378137 * pi / 180. The tests use it to
// recognise a shape that went from degrees to the system of the class.
constexpr double kDegreeAtEquator = 111319.4908;

TEST_F(FeatureShapesTest, ASetEditIsRefusedUntilItsShapesAreInTheSystemOfTheirClass) {
  const auto projected = place(places, point(kDegreeAtEquator, 0));
  // This changes the shape held by the feature to degrees, which makes it unfit for the set edit
  // that follows.
  ASSERT_EQ(query<IFeatureProject>(projected)->Project(reference(kWgs84).get()), S_OK);
  EXPECT_NEAR(pointsOf(shapeOf(projected))[0].X, 1, 1e-6);
  const auto set = setOf(Rows{projected, feature, place(places, nullptr)});
  const auto steps = query<IFeatureEditImpl>(feature);
  // Starting from true shows that the refused call resets the flag.
  VARIANT_BOOL started = VARIANT_TRUE;
  EXPECT_EQ(steps->BeginCheckedSetEdit(set.get(), &started), error::SpatialReferencesDiffer);
  EXPECT_FALSE(started);

  // Preparing projects the shapes back to the system of the class, from 1 degree to about 111319
  // metres. The feature without a shape must not disturb this.
  EXPECT_EQ(steps->PrepareRowSet(set.get()), S_OK);
  EXPECT_NEAR(pointsOf(shapeOf(projected))[0].X, kDegreeAtEquator, 1e-3);
  EXPECT_TRUE(ask(steps, &IFeatureEditImpl::RowSetMatchesClass, set.get()));

  // A bare geometry is not a feature, and both the check and the preparation must say so.
  check(set->Add(point(0, 0).get()));
  EXPECT_EQ(steps->RowSetMatchesClass(set.get(), &started), error::FeatureNotFound);
  EXPECT_EQ(steps->PrepareRowSet(set.get()), error::FeatureNotFound);
}

TEST_F(FeatureShapesTest, ProjectingAFeatureDoesNotChangeItsStoredShape) {
  // A second object for the row that feature also represents, so that each can hold its own idea
  // of the shape.
  const auto held = query<IFeature>(getRow(places, 1));
  ASSERT_EQ(query<IFeatureProject>(held)->Project(reference(kWgs84).get()), S_OK);
  check(feature->putref_Shape(point(50, 50).get()));
  ASSERT_EQ(feature->Store(), S_OK) << lastError();
  // Changing another field makes the row worth storing. The projected shape must not be written
  // along with it, or it would replace the (50, 50) stored by the other object.
  setValue(held, kCode, u"mine");
  ASSERT_EQ(held->Store(), S_OK) << lastError();
  EXPECT_EQ(pointsOf(shapeOf(getRow(places, 1))), (Points{{50, 50}}));

  // Now the shape itself is changed, still in degrees, and projected back. This time Store has to
  // write it, because its content was edited and not merely projected.
  check(query<IPoint>(shapeOf(held))->PutCoords(1, 0));
  ASSERT_EQ(query<IFeatureProject>(held)->Project(reference(kWebMercator).get()), S_OK);
  ASSERT_EQ(held->Store(), S_OK) << lastError();
  EXPECT_NEAR(pointsOf(shapeOf(getRow(places, 1)))[0].X, kDegreeAtEquator, 1e-3);
}

TEST_F(FeatureShapesTest, ComparesAndAdaptsSpatialReferences) {
  const auto steps = query<IFeatureEditImpl>(feature);
  const auto matches = [&](const Ref<IGeometry>& geometry) {
    return ask(steps, &IFeatureEditImpl::SpatialReferenceMatches, geometry.get());
  };
  const auto undeclared = point(5, 5), degrees = inSystem(kWgs84, point(1, 0));
  EXPECT_TRUE(matches(nullptr));
  EXPECT_TRUE(matches(inSystem(kWebMercator, point(5, 5))));
  EXPECT_TRUE(matches(undeclared));
  // The comparison has a side effect: a geometry without a coordinate system matches and is given
  // one.
  EXPECT_TRUE(ask(*undeclared, &IGeometry::get_SpatialReference));
  EXPECT_FALSE(matches(degrees));

  EXPECT_EQ(steps->ProjectAndSnap(nullptr, reference(kWgs84).get()), E_INVALIDARG);
  EXPECT_EQ(steps->ProjectAndSnap(degrees.get(), reference(kWebMercator).get()), S_OK);
  const Points projected = pointsOf(degrees);
  EXPECT_NEAR(projected[0].X, kDegreeAtEquator, 1e-3);
  check(degrees->SnapToSpatialReference());
  // Snapping again changes nothing, which shows that ProjectAndSnap had already put the
  // coordinates on the grid.
  EXPECT_EQ(pointsOf(degrees), projected);
}

TEST_F(FeatureShapesTest, SimplifyingMakesEachKindOfShapeSimple) {
  const auto simplifier = query<IFeatureSimplify>(feature);
  // The middle vertex lacks its Z value, which is a fault of its own with a reason of its own,
  // although the line is fine in the plane.
  const auto withoutZ = withZs(vornGeometryPolyline, {{0, 0, 1}, {1, 0, kNone}, {2, 1, 3}});
  EXPECT_EQ(simplicity(feature, withoutZ), std::pair(9, false));
  // The last vertex belongs to a ring that is cut off.
  const auto crossing = withZs(vornGeometryPolygon, {{0, 0, 1}, {0, 10, 2}, {10, 10, 3}, {10, 0, 4}, {5, 15, kNone}});
  const Ref<IGeometry> faulty[] = {polygon({{0, 0}, {4, 4}, {4, 0}, {0, 4}}), line({{0, 0}, {0, 0}, {1, 1}}),
                                   multipoint({{1, 1}, {1, 1}}), withoutZ, crossing};
  for (const auto& geometry : faulty) {
    SCOPED_TRACE(&geometry - faulty);
    // The geometry claims to be simple although it is not. The check must look at the coordinates
    // instead of believing the claim.
    if (const auto state = query<ISimplicity>(geometry)) check(state->put_IsKnownSimple(VARIANT_TRUE));
    const auto [reason, isSimple] = simplicity(feature, geometry);
    EXPECT_FALSE(isSimple);
    EXPECT_NE(reason, 0);
    EXPECT_EQ(simplifier->SimplifyGeometry(geometry.get()), S_OK) << lastError();
    EXPECT_EQ(simplicity(feature, geometry), std::pair(0, true));
  }
  EXPECT_EQ(simplicity(feature, nullptr), std::pair(0, true));
  EXPECT_EQ(simplicity(feature, point(1, 1)), std::pair(0, true));

  // The line is simple already; what changes is its system, since simplifying also projects to
  // that of the class.
  const auto degrees = inSystem(kWgs84, line({{0, 0}, {1, 0}}));
  EXPECT_EQ(simplifier->SimplifyGeometry(degrees.get()), S_OK);
  EXPECT_NEAR(boundsOf(degrees).XMax, kDegreeAtEquator, 1e-3);
}

// --- Drawing ---------------------------------------------------------------------------------------

// A host's object with the interface I, which has no id. It lives on the stack.
template <class I>
struct Unqueried : I {
  // Clearing the result before failing follows the COM rule that a failed query leaves a null
  // pointer.
  HRESULT QueryInterface(const Guid&, void** out) noexcept override { return *out = nullptr, E_NOINTERFACE; }
  // The count is constant because the object's scope, not its references, decides when it ends.
  uint32_t AddRef() noexcept override { return 1; }
  uint32_t Release() noexcept override { return 1; }
};

// Logs each call with the lower left corner of its geometry. Every call fails, which callers must ignore.
struct DrawingLog {
  HRESULT add(const char* call, IGeometry* geometry) {
    const WKSEnvelope bounds = boundsOf(Ref<IGeometry>(geometry));
    text += (testing::Message() << call << " " << bounds.XMin << " " << bounds.YMin << ";").GetString();
    return E_FAIL;
  }
  // Returns the text and empties the log, so that the next case starts with a clean slate.
  std::string take() { return std::exchange(text, {}); }
  std::string text;
};

struct LoggingDisplay final : Unqueried<IDisplay>, Unqueried<IDraw>, DrawingLog {
  // One override serves both bases. The cast matters because the result is an untyped pointer, and
  // the IDraw part lies at another address than the IDisplay part.
  HRESULT QueryInterface(const Guid& iid, void** out) noexcept override {
    *out = iid == IDraw::iid ? static_cast<IDraw*>(this) : nullptr;
    return *out ? S_OK : E_NOINTERFACE;
  }
  HRESULT SetSymbol(IUnknown*) noexcept override { return text += "symbol;", E_FAIL; }
  HRESULT DrawPoint(IGeometry* point) noexcept override { return add("point", point); }
  HRESULT DrawPolyline(IGeometry* polyline) noexcept override { return add("line", polyline); }
  HRESULT Draw(IGeometry* geometry) noexcept override { return add("any", geometry); }
};

struct LoggingArea final : Unqueried<IRedrawArea>, DrawingLog {
  HRESULT AddGeometry(IGeometry* geometry) noexcept override { return add("add", geometry); }
};

// Carries no behaviour; implementing the interface is what lets the drawing code tell a marker
// from other symbols.
class Marker final : public Implements<Marker, IMarkerSymbol> {
 public:
  static constexpr ClassInfo about{.name = u"Marker"};
};

TEST_F(FeatureShapesTest, DrawsByShapeTypeAndSymbol) {
  const Ref<IUnknown> marker = make<Marker, IMarkerSymbol>(), fill = point(0, 0);
  const auto area = polygon(square(0, 0, 4)), road = line({{0, 0}, {6, 0}});
  // A null geometry stands for the feature's own shape, hence (1, 2). A symbol that is not
  // installed is set on the display first. A marker is drawn at a point of the shape, (2, 2) for
  // the square of side 4 and (3, 0) for the road of length 6. In the last two cases nothing is
  // drawn.
  const struct {
    Ref<IGeometry> geometry;
    Ref<IUnknown> symbol;
    bool isInstalled;
    int32_t phase, style;
    HRESULT result;
    const char* calls;
  } cases[] = {{nullptr, marker, false, 1, 1, S_OK, "symbol;any 1 2;"},
               {area, fill, true, 2, 1, S_OK, "any 0 0;"},
               {area, marker, true, 4, 1, S_OK, "point 2 2;"},
               {road, nullptr, false, 1, 1, S_OK, "line 0 0;"},
               {road, marker, true, 1, 1, S_OK, "point 3 0;line 0 0;"},
               {road, fill, false, 3, 1, E_NOTIMPL, "symbol;"},
               {road, fill, true, 1, 2, E_NOTIMPL, ""}};
  LoggingDisplay display;
  const auto drawer = query<IFeatureDraw>(feature);
  for (const auto& each : cases) {
    EXPECT_EQ(
        drawer->Draw(each.phase, &display, each.symbol.get(), flag(each.isInstalled), each.geometry.get(), each.style),
        each.result);
    EXPECT_EQ(display.take(), each.calls);
  }
  // Without a shape there is nothing to draw, and that counts as success even with style 2, which
  // was refused above.
  EXPECT_EQ(query<IFeatureDraw>(place(places, nullptr))->Draw(1, &display, nullptr, VARIANT_TRUE, nullptr, 2), S_OK);
  EXPECT_EQ(display.take(), "");
  EXPECT_EQ(drawer->Draw(1, nullptr, nullptr, VARIANT_TRUE, nullptr, 1), E_UNEXPECTED);
}

TEST_F(FeatureShapesTest, TheRedrawAreaOfTheClassReceivesOldAndNewShapes) {
  const auto other = place(places, point(5, 5));
  LoggingArea area;
  EXPECT_EQ(query<IFeatureDraw>(feature)->putref_RedrawArea(&area), S_OK);
  // Setting the area reports the present shape of the feature through which it was set.
  EXPECT_EQ(area.take(), "add 1 2;");
  EXPECT_EQ(query<IFeatureEdit>(other)->MoveRowSet(setOf(Rows{other}).get(), vectorOf(1, 1).get()), S_OK);
  // The area was set through a different feature, so it belongs to the class. The old shape must
  // come first and the new one last; what is reported in between is left open.
  EXPECT_TRUE(area.text.starts_with("add 5 5;") && area.text.ends_with("add 6 6;")) << area.text;
  // Clearing it through one feature clears it for the other, and keeps the class from holding a
  // pointer to a stack object that is about to end.
  EXPECT_EQ(query<IFeatureDraw>(feature)->putref_RedrawArea(nullptr), S_OK);
  EXPECT_FALSE(ask(*query<IFeatureDraw>(other), &IFeatureDraw::get_RedrawArea));
  EXPECT_EQ(create<IFeatureDraw>(CLSID_Feature)->putref_RedrawArea(&area), E_FAIL);
}

}  // namespace
}  // namespace vorn::stored

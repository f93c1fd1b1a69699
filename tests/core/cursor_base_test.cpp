// A row in memory passes a spatial filter exactly when a search of its table finds it.
#include "core/tables/cursor_base.h"

#include "geometry/shapes.h"
#include "platform/answer.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Provides a table of known plots and compares two ways of filtering it: a search by the table,
// and CursorBase judging rows one at a time. The tests expect the same object ids from both.
class CursorBaseTest : public testing::Test {
 protected:
  // The rows, in degrees: a small square, a large one around it, one across the large one's edge, one far away,
  // and one without a shape.
  CursorBaseTest() {
    const auto field = newShapeField(u"Shape", vornGeometryPolygon, reference(kWgs84));
    plots = newFeatureClass(workspace, u"Plots", newFields({newField(u"OBJECTID", vornFieldTypeOID), field}));
    table = query<ITable>(plots);
    // The rows get the ids 1 to 4 in this order, and the one without a shape gets 5. In degrees of
    // longitude they span 9.4 to 9.6, 8 to 11, 9.8 to 10.3 and 20 to 21.
    for (const Points& ring : {square(9.4, 48.4, .2), square(8, 47, 3), square(9.8, 48.2, .5), square(20, 20, 1)})
      insert(table, {Variant(), polygon(ring)});
    insert(table, {});
  }

  // Reads all rows without a filter and returns the ids of those the cursor lets pass. With
  // projectsFirst the rows are first brought into the cursor's output system, as if they had been
  // delivered that way; otherwise they stay in the system of the table.
  Oids passing(const Ref<IQueryFilter>& filter, bool projectsFirst) {
    CursorBase cursor;
    // The reference is set up before the filter, and the projection below uses the output system
    // that results from it.
    EXPECT_EQ(cursor.SetupSpatialReference(filter.get(), plots.get()), S_OK);
    EXPECT_EQ(cursor.SetupSpatialFilter(filter.get()), S_OK);
    Oids oids;
    for (const auto all = search(table, {}, false); const auto row = next(all);) {
      if (projectsFirst) {
        EXPECT_EQ(query<IFeatureProject>(row)->Project(cursor.outputSpatialReference()), S_OK);
      }
      bool passes = false;
      EXPECT_EQ(cursor.RowPassesFilter(query<IFeature>(row).get(), passes), S_OK);
      if (passes) oids.push_back(oidOf(row));
    }
    return oids;
  }

  // Returns a one-degree square around the small square, projected to the given system.
  static Ref<IGeometry> area(int32_t system, bool keepsReference) {
    const auto shape = polygon(square(9, 48, 1));
    // The system has to be assigned before projecting, because Project needs to know what the
    // coordinates mean.
    EXPECT_EQ(shape->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    EXPECT_EQ(shape->Project(reference(system).get()), S_OK);
    // Removing the reference leaves the projected coordinates as they are. The shape then no
    // longer tells which system they belong to.
    EXPECT_EQ(keepsReference ? S_OK : shape->putref_SpatialReference(nullptr), S_OK);
    return shape;
  }

  // The folder is declared before the workspace created in it, so it is initialized first and
  // destroyed last.
  const Folder folder;
  const Ref<IWorkspace> workspace = newWorkspace(folder.file());
  Ref<IFeatureClass> plots;
  Ref<ITable> table;
};

TEST_F(CursorBaseTest, MatchesATableSearchInEveryCoordinateSystem) {
  // The area spans 9 to 10 degrees east. Plot 1 lies within it, plot 2 contains it, plot 3 crosses
  // its side at 10, and plot 4 is far away. An undefined relation does not filter, so even row 5,
  // which has no shape, is found.
  const std::pair<vornSpatialRelEnum, Oids> relations[] = {{vornSpatialRelUndefined, {1, 2, 3, 4, 5}},
                                                           {vornSpatialRelIntersects, {1, 2, 3}},
                                                           {vornSpatialRelOverlaps, {3}},
                                                           {vornSpatialRelWithin, {1}},
                                                           {vornSpatialRelContains, {2}}};
  // An area without a reference is given in the output system if one is requested, and otherwise
  // in the system of the table. The second and the last case cover this.
  const struct {
    int32_t output, area;  // 0: no output system is requested
    bool areaHasReference;
  } systems[] = {{0, kWgs84, true},
                 {0, kWgs84, false},
                 {0, kUtm32, true},
                 {kWebMercator, kWgs84, true},
                 {kWebMercator, kUtm32, true},
                 {kWebMercator, kWebMercator, false}};
  for (const auto& [relation, expected] : relations) {
    for (const auto& system : systems) {
      // The pointer difference is the index of the case, which a failure message then shows.
      SCOPED_TRACE(testing::Message() << "relation " << relation << ", systems " << &system - systems);
      const auto shape = area(system.area, system.areaHasReference);
      const auto filter = lying(relation, shape);
      if (system.output) {
        EXPECT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(system.output).get()), S_OK);
      }
      Oids found = oidsOf(search(table, filter));
      // The search may return its rows in another order than that of the ids, so they are sorted
      // before comparing.
      std::ranges::sort(found);
      EXPECT_EQ(found, expected);
      EXPECT_EQ(passing(filter, true), expected);
      EXPECT_EQ(passing(filter, false), expected);
      EXPECT_TRUE(isEqual(shape, area(system.area, true))) << "the caller's geometry is not projected";
    }
  }
}

TEST_F(CursorBaseTest, MatchesATableSearchNearBoundaries) {
  // The first area starts at 48.38 degrees north, just 0.02 below plot 1, so a slightly displaced
  // side changes the result. The second starts at 21 degrees east, exactly where plot 4 ends, and
  // a tiny shift would turn the contact into a gap or an overlap.
  const std::tuple<vornSpatialRelEnum, Points, Oids> cases[] = {
      {vornSpatialRelWithin, square(3, 48.38, 12), {1}},  // projected, its lower side would pass north of the plot
      {vornSpatialRelTouches, square(21, 20.25, .5), {4}}};
  for (const auto& [relation, ring, expected] : cases) {
    const auto shape = polygon(ring);
    ASSERT_EQ(shape->putref_SpatialReference(reference(kWgs84).get()), S_OK);
    // Rounds the coordinates to the grid of the reference, so that a shared boundary is not missed
    // through rounding alone.
    ASSERT_EQ(shape->SnapToSpatialReference(), S_OK);
    const auto filter = lying(relation, shape);
    ASSERT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kUtm32).get()), S_OK);
    EXPECT_EQ(oidsOf(search(table, filter)), expected);
    EXPECT_EQ(passing(filter, true), expected);
  }
}

TEST_F(CursorBaseTest, EveryRowPassesWithoutACondition) {
  // Three ways to ask for nothing: no filter, an empty where clause, and a spatial relation
  // without a geometry. Row 5 passes as well, although it could not intersect anything.
  for (const auto& filter : {Ref<IQueryFilter>(), where(u""), lying(vornSpatialRelIntersects, nullptr)})
    EXPECT_EQ(passing(filter, true), Oids({1, 2, 3, 4, 5}));
}

TEST_F(CursorBaseTest, AnInvalidRelationPatternIsRejected) {
  const auto filter = lying(vornSpatialRelRelation, area(kWgs84, true));
  // The setter accepts any text here; the pattern is checked when the cursor is set up, before a
  // row is tested.
  ASSERT_EQ(query<ISpatialFilter>(filter)->put_SpatialRelDescription(BString(u"inside")), S_OK);
  CursorBase cursor;
  // Without a feature class this step still succeeds, so the error below can come from the
  // pattern.
  EXPECT_EQ(cursor.SetupSpatialReference(filter.get(), nullptr), S_OK);
  EXPECT_EQ(cursor.SetupSpatialFilter(filter.get()), E_INVALIDARG);
}

}  // namespace
}  // namespace vorn

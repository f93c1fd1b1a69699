// Proposed spatial index grids, for feature classes of a real workspace.
#include <vorn/grid_size.h>
#include <vorn/progress.h>

#include "framework/text/utf8.h"
#include "geometry/shapes.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using Grid = std::array<double, 3>;

class GridSizeCalculatorTest : public testing::Test {
 protected:
  // The running number in the name lets one test create several classes in the same workspace.
  Ref<IFeatureClass> newClass(vornGeometryType type, const std::vector<Ref<IGeometry>>& shapes) {
    const auto featureClass = stored::newFeatureClass(
        workspace_, (u"Class" + toUtf16(std::to_string(++classes_))).c_str(),
        stored::newFields({stored::newField(u"OBJECTID", vornFieldTypeOID), stored::newShapeField(u"SHAPE", type)}));
    const auto table = query<ITable>(featureClass);
    const auto cursor = stored::openInsert(table);
    for (const auto& shape : shapes) {
      Variant oid;
      // Values follow the order of the fields. The empty one is for OBJECTID, and the insert
      // returns the id of the new row in oid.
      EXPECT_EQ(cursor->InsertRow(stored::newBuffer(table, {{}, shape}).get(), oid.out()), S_OK) << stored::lastError();
    }
    // Inserted rows may still be buffered, so they are flushed before the class is handed to a
    // calculation.
    EXPECT_GE(cursor->Flush(), 0);
    return featureClass;
  }
  Grid grid() {
    Grid sizes;
    for (int32_t level = 0; level < 3; ++level) EXPECT_EQ(calculator_->get_GridSize(level, &sizes[level]), S_OK);
    return sizes;
  }

  // Members are initialized in the order of declaration, so folder_ must stay ahead of workspace_,
  // which takes its file from it.
  stored::Folder folder_;
  Ref<IWorkspace> workspace_ = stored::newWorkspace(folder_.file());
  Ref<IGridSizeCalculator> calculator_ = create<IGridSizeCalculator>(CLSID_GridSizeCalculator);
  int classes_ = 0;
};

// Each pair is a count and a size. The squares of a pair lie side by side along the x axis,
// starting at 0, so those of different pairs overlap: {2, 5} gives squares at x = 0 and x = 5.
std::vector<Ref<IGeometry>> squares(std::initializer_list<std::pair<int, double>> countsAndSizes) {
  std::vector<Ref<IGeometry>> shapes;
  for (const auto& [count, size] : countsAndSizes)
    for (int i = 0; i < count; ++i) shapes.push_back(polygon(square(i * size, 0, size)));
  return shapes;
}

TEST_F(GridSizeCalculatorTest, PointsGetACellEach) {
  std::vector<Ref<IGeometry>> points;
  // The remainder and the integer quotient of i give the column and row of a 10 by 10 lattice,
  // whose last point is at 9 * 20 / 9.0 = 20. An extent of 20 by 20 shared by 100 points leaves an
  // area of 4 for each, hence the expected cell size of 2.
  for (int i = 0; i < 100; ++i) points.push_back(point(i % 10 * 20 / 9.0, i / 10 * 20 / 9.0));
  // A class without points is no error: the result is the success code S_FALSE, with all sizes 0.
  EXPECT_EQ(calculator_->Calculate(newClass(vornGeometryPoint, {}).get(), nullptr), S_FALSE);
  EXPECT_EQ(grid(), Grid{});
  EXPECT_EQ(calculator_->Calculate(newClass(vornGeometryPoint, points).get(), nullptr), S_OK);
  EXPECT_NEAR(grid()[0], 2, 1e-9);
  EXPECT_EQ(grid()[1], 0);
}

TEST_F(GridSizeCalculatorTest, LargeFeaturesGetALevelOfTheirOwn) {
  const auto featureClass = newClass(vornGeometryPolygon, squares({{30, 1}, {10, 100}}));
  EXPECT_EQ(calculator_->Calculate(featureClass.get(), nullptr), S_OK);
  // The sizes are three times those of the squares: 3 * 1 for the small ones and 3 * 100 for the
  // large ones. The unused third level stays 0.
  EXPECT_EQ(grid(), (Grid{3, 300, 0}));
  EXPECT_EQ(calculator_->Calculate(newClass(vornGeometryPolygon, squares({{2, 5}})).get(), nullptr), S_OK);
  EXPECT_EQ(grid(), (Grid{15, 0, 0})) << "of that class alone";
  double size = 1;
  // The size is set to 0 even when the level is invalid, which the start value of 1 makes visible.
  EXPECT_EQ(calculator_->get_GridSize(-1, &size), E_UNEXPECTED);
  EXPECT_EQ(size, 0);
}

TEST_F(GridSizeCalculatorTest, OutliersCanBeIgnored) {
  const auto featureClass = newClass(vornGeometryPolygon, squares({{30, 1}, {1, 1000}}));
  EXPECT_EQ(calculator_->Calculate(featureClass.get(), nullptr), S_OK);
  // A single square of 1000 is enough to get a level of 3 * 1000. Removing the outlier drops that
  // level and leaves the first one unchanged.
  EXPECT_EQ(grid(), (Grid{3, 3000, 0}));
  EXPECT_EQ(calculator_->CalculateRemovingOutlier(featureClass.get(), nullptr), S_OK);
  EXPECT_EQ(grid(), (Grid{3, 0, 0}));
}

class Stop final : public Implements<Stop, ITrackCancel> {
 public:
  static constexpr ClassInfo about{.name = u"Stop"};
  HRESULT get_Progressor(IUnknown** progressor) noexcept override { return answer(progressor, Ref<IUnknown>()); }
  // Refuses to go on at the first question, so a calculation that asks has to stop.
  HRESULT Continue(VARIANT_BOOL* goOn) noexcept override { return answer(goOn, false); }
};

TEST_F(GridSizeCalculatorTest, CanBeCancelled) {
  const auto featureClass = newClass(vornGeometryPolygon, squares({{2, 1}}));
  EXPECT_EQ(calculator_->Calculate(featureClass.get(), make<Stop, ITrackCancel>().get()), E_ABORT);
  EXPECT_EQ(grid(), Grid{});
  // Unlike the empty point class in PointsGetACellEach, an empty polyline class is a failure.
  EXPECT_EQ(calculator_->Calculate(newClass(vornGeometryPolyline, {}).get(), nullptr), E_FAIL);
  EXPECT_EQ(calculator_->Calculate(nullptr, nullptr), E_POINTER);
}

}  // namespace
}  // namespace vorn

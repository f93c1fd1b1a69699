// The extent of a feature class stays exact after any edit of its shapes.
#include <algorithm>
#include <cmath>
#include <map>
#include <random>

#include "geometry/shapes.h"
#include "storage/rows.h"

namespace vorn {
namespace {

using namespace stored;

// Reads the bounds through IGeoDataset, so the tests can pass a feature class or a view on one. A
// class without any point gives bounds whose IsEmpty() is true.
WKSEnvelope extentOf(const Ref<ITable>& table) {
  Ref<IEnvelope> extent;
  EXPECT_EQ(query<IGeoDataset>(table)->get_Extent(extent.out()), S_OK) << lastError();
  WKSEnvelope bounds;
  EXPECT_EQ(extent->QueryWKSCoords(&bounds), S_OK);
  return bounds;
}
void expectExtent(const Ref<ITable>& table, const std::map<int64_t, WKSPoint>& points) {
  // The envelope starts inside out, so the first point sets all four sides: min(INFINITY, x) and
  // max(-INFINITY, x) are both x.
  WKSEnvelope expected{INFINITY, INFINITY, -INFINITY, -INFINITY};
  for (const auto& [id, place] : points)
    expected = {std::min(expected.XMin, place.X), std::min(expected.YMin, place.Y), std::max(expected.XMax, place.X),
                std::max(expected.YMax, place.Y)};
  const WKSEnvelope extent = extentOf(table);
  // The sides are compared exactly, without a tolerance. An extent that was rounded outwards would
  // fail here.
  EXPECT_EQ(extent.XMin, expected.XMin);
  EXPECT_EQ(extent.YMin, expected.YMin);
  EXPECT_EQ(extent.XMax, expected.XMax);
  EXPECT_EQ(extent.YMax, expected.YMax);
}

TEST(ExtentTest, FollowsEveryShape) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto table = query<ITable>(
      newFeatureClass(workspace, u"Places",
                      newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)})));
  EXPECT_TRUE(extentOf(table).IsEmpty());
  insert(table, {{}, newGeometry(vornGeometryPoint)});
  EXPECT_TRUE(extentOf(table).IsEmpty()) << "an empty shape must not affect the extent";

  // Many of them differ by less than the precision of the spatial index.
  std::mt19937 random(1);
  // Half of the points lie near (500000, -5000000), the others around zero. The offsets are 0 to
  // 999 steps of 1/4096, so a double holds each coordinate exactly.
  const auto somewhere = [&] {
    const auto at = [&](double from) { return from + static_cast<double>(random() % 1000) / 4096; };
    return random() % 2 ? WKSPoint{at(500000), at(-5000000)} : WKSPoint{at(-0.125), at(-0.125)};
  };
  std::map<int64_t, WKSPoint> points;
  EXPECT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);
  for (int i = 0; i < 400; ++i) {
    const WKSPoint place = somewhere();
    points[insert(table, {{}, point(place.X, place.Y)})] = place;
  }
  // The transaction is still open, so the extent has to include rows that are not committed yet.
  expectExtent(table, points);

  // Delete or move the outermost shapes.
  const auto rows = update(table, where(u"ID % 3 > 0"));
  // The rows with ID % 3 == 1 are deleted and those with 2 are moved: 4 goes, 5 moves and 6 stays.
  // The extent may thus shrink or grow on any side.
  while (const auto row = next(rows)) {
    const int64_t id = oidOf(row);
    // The row with the empty shape was never added to the map, so it stays as it is.
    if (!points.contains(id)) continue;
    if (id % 3 == 1) {
      EXPECT_EQ(rows->DeleteRow(), S_OK);
      points.erase(id);
      continue;
    }
    points[id] = somewhere();
    const Variant moved(point(points[id].X, points[id].Y));
    EXPECT_EQ(row->put_Value(1, &moved), S_OK);
    EXPECT_EQ(rows->UpdateRow(row.get()), S_OK) << lastError();
  }
  expectExtent(table, points);
  EXPECT_EQ(query<ITransactions>(workspace)->CommitTransaction(), S_OK);
  EXPECT_EQ(workspace->ExecuteSQL(BString(u"CREATE VIEW Seen AS SELECT * FROM Places")), S_OK);
  // The view was made with plain SQL, yet it must report the same extent as the class it selects
  // from.
  expectExtent(openTable(workspace, u"Seen"), points);
}

// Creating the class records one extent even before it has any row, and deleting the class must
// remove that record again.
TEST(ExtentTest, TheRecordedExtentIsDeletedWithTheClass) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  const auto fields = newFields({newField(u"ID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint)});
  const auto places = newFeatureClass(workspace, u"Places", fields);
  constexpr char kRecorded[] = "SELECT count(*) FROM vorn_ItemExtents";
  EXPECT_EQ(rowsIn(folder.file(), kRecorded), std::vector<std::string>{"1"});
  EXPECT_EQ(query<IDataset>(places)->Delete(), S_OK) << lastError();
  EXPECT_EQ(rowsIn(folder.file(), kRecorded), std::vector<std::string>{"0"});
}

}  // namespace
}  // namespace vorn

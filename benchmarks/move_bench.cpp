// Compares moving a set of features with reading, shifting and updating their blobs by hand. Both sides read all rows
// and commit once. The table's triggers keep the R-tree up to date on both sides.
#include <cstring>
#include <vector>

#include <vorn/collections.h>
#include <vorn/geometry_editing.h>
#include <vorn/rows.h>

#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

// Times moving 10,000 polygons by the same vector, once as a set of rows through the feature
// editor and once as blobs that are read, changed and written back in SQL. Both sides work on the
// one table that movedPlots creates on first use. The moves are not undone: each round shifts the
// shapes by another 3 and 4 units, so ten rounds move them by 30 and 40.
constexpr int kMovedPlots = 10'000;
constexpr WKSPoint kShift{3, 4};

const Ref<ITable>& movedPlots() {
  static const Ref<ITable> plots = [] {
    std::vector<std::vector<WKSPoint>> rings;
    // The plots form a grid of 100 by 100 with a spacing of 10. Plot 205, for example, is placed
    // at x = 50, y = 20.
    for (int i = 0; i < kMovedPlots; ++i) rings.push_back(star(i % 100 * 10, i / 100 * 10, 4, 12));
    return newShapeTable(u"MovedPlots", vornGeometryPolygon, rings);
  }();
  return plots;
}

void moveFeatures(benchmark::State& state) {
  const Ref<ITable>& table = movedPlots();
  const auto vector = create<ILine>(CLSID_Line);
  check(vector->PutCoords(query<IPoint>(geometryOf({{0, 0}})).get(), query<IPoint>(geometryOf({kShift})).get()));
  for (auto _ : state) {
    const auto set = create<ISet>(CLSID_Set);
    Ref<ICursor> cursor;
    check(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
    Ref<IFeatureEdit> editor;
    // The first row provides the editor, which then moves the whole set in one call. This needs at
    // least one row in the table.
    for (Ref<IRow> row; fetched(cursor->NextRow(row.out()));) {
      check(set->Add(row.get()));
      if (!editor) editor = query<IFeatureEdit>(row);
    }
    check(editor->MoveRowSet(set.get(), vector.get()));
  }
}

// Shifts consecutive X, Y pairs in place and stops when less than a whole pair is left. The copies
// through memcpy avoid reading doubles from an address that may not be aligned for them.
void shiftPoints(char* bytes, size_t size) {
  for (WKSPoint point; size >= sizeof point; bytes += sizeof point, size -= sizeof point) {
    std::memcpy(&point, bytes, sizeof point);
    point = {point.X + kShift.X, point.Y + kShift.Y};
    std::memcpy(bytes, &point, sizeof point);
  }
}

void moveBlobs(benchmark::State& state) {
  // The table has to exist before the statements below can be prepared.
  static_cast<void>(movedPlots());
  const Database database(withBoundFunction(openDatabase()), sqlite3_close);
  const Statement read = prepared(database, "SELECT OBJECTID, Shape FROM MovedPlots");
  const Statement write = prepared(database, "UPDATE MovedPlots SET Shape = ? WHERE OBJECTID = ?");
  for (auto _ : state) {
    // Takes the write lock at once, so the transaction need not upgrade from reading to writing
    // halfway.
    mustBe(sqlite3_exec(database.get(), "BEGIN IMMEDIATE", nullptr, nullptr, nullptr));
    std::vector<std::pair<int64_t, std::string>> rows;
    while (stepped(read.get())) {
      const auto* blob = static_cast<const char*>(sqlite3_column_blob(read.get(), 1));
      // SQLite's pointer is valid only until the next step, so the bytes are copied.
      rows.emplace_back(sqlite3_column_int64(read.get(), 0), std::string(blob, sqlite3_column_bytes(read.get(), 1)));
    }
    sqlite3_reset(read.get());
    for (auto& [id, blob] : rows) {
      shiftPoints(blob.data() + kPointOffset, sizeof(WKSEnvelope));  // the bounds
      shiftPoints(blob.data() + kRingOffset, blob.size() - kRingOffset);
      mustBe(sqlite3_bind_blob(write.get(), 1, blob.data(), static_cast<int>(blob.size()), SQLITE_STATIC));
      mustBe(sqlite3_bind_int64(write.get(), 2, id));
      mustBe(sqlite3_step(write.get()), SQLITE_DONE);
      sqlite3_reset(write.get());
    }
    mustBe(sqlite3_exec(database.get(), "COMMIT", nullptr, nullptr, nullptr));
  }
}

const Pair movePair("move", moveFeatures, moveBlobs);

}  // namespace
}  // namespace vorn::bench

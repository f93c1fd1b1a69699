// Compares loading an empty feature class with plain inserts and an R-tree that is filled afterwards.
#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "pairs.h"
#include "shapes.h"
#include "workspace_file.h"

namespace vorn::bench {
namespace {

// Times filling an empty table with a million single points or 20,000 polygons, once through
// insertRows and once through SQL statements on SQLite. The count is a template argument that also
// selects the kind of shape, so the two counts must differ. shapesToLoad builds the input for a
// count on first use, and both sides then read the same vector. Making and removing the tables is
// kept out of the time, and the removal lets the next round use the same name again.
constexpr size_t kPoints = 1'000'000, kPolygons = 20'000;
constexpr int kCorners = 10;

using Shapes = std::vector<std::vector<WKSPoint>>;

// The fixed seed gives the same shapes in every run. Both callers fetch them before their loops,
// so making them is not timed.
template <size_t kCount>
const Shapes& shapesToLoad() {
  static const Shapes all = [] {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(0, 1000);
    Shapes made(kCount);
    for (auto& shape : made) {
      const double x = place(random), y = place(random);
      shape = kCount == kPoints ? std::vector{WKSPoint{x, y}} : star(x, y, 2, kCorners);
    }
    return made;
  }();
  return all;
}

template <size_t kCount>
void load(benchmark::State& state) {
  const Shapes& shapes = shapesToLoad<kCount>();
  for (auto _ : state) {
    state.PauseTiming();
    auto table = newTable(u"Loaded", {newField(u"OBJECTID", vornFieldTypeOID),
                                      newShapeField(kCount == kPoints ? vornGeometryPoint : vornGeometryPolygon)});
    state.ResumeTiming();
    insertRows(*table, kCount, [&](int32_t i) { return std::array{Variant(geometryOf(shapes[i]))}; });
    state.PauseTiming();
    must(query<IDataset>(table)->Delete());
    state.ResumeTiming();
  }
}

template <size_t kCount>
void bareLoad(benchmark::State& state) {
  const Shapes& shapes = shapesToLoad<kCount>();
  static_cast<void>(openWorkspace());
  const Database database(openDatabase(), sqlite3_close);
  const auto run = [&](const char* sql) { mustBe(sqlite3_exec(database.get(), sql, nullptr, nullptr, nullptr)); };
  run("PRAGMA cache_size = -32768");  // as the workspace has
  for (auto _ : state) {
    state.PauseTiming();
    run("CREATE TABLE BareLoaded (OBJECTID INTEGER PRIMARY KEY AUTOINCREMENT, Shape BLOB);"
        "CREATE VIRTUAL TABLE BareIndex USING rtree(id, x0, x1, y0, y1)");
    state.ResumeTiming();
    {
      // One transaction holds all inserts; without it SQLite would commit each row by itself. The
      // enclosing block ends both statements before the tables are dropped.
      run("BEGIN");
      const Statement insert = prepared(database, "INSERT INTO BareLoaded (Shape) VALUES (?)");
      std::vector<char> blob;
      for (const auto& points : shapes) {
        // The points fill the end of the blob. The header in front is never written and keeps the
        // zeros that resize put there.
        blob.resize((points.size() == 1 ? kPointOffset : kRingOffset) + points.size() * sizeof(WKSPoint));
        std::memcpy(blob.data() + blob.size() - points.size() * sizeof(WKSPoint), points.data(),
                    points.size() * sizeof(WKSPoint));
        // SQLite reads the buffer in place, so it must not change until the step is done.
        mustBe(sqlite3_bind_blob(insert.get(), 1, blob.data(), static_cast<int>(blob.size()), SQLITE_STATIC));
        mustBe(sqlite3_step(insert.get()), SQLITE_DONE);
        mustBe(sqlite3_reset(insert.get()));
      }
      const Statement index = prepared(database, "INSERT INTO BareIndex VALUES (?, ?, ?, ?, ?)");
      for (size_t i = 0; i < kCount; ++i) {
        const auto [west, east] = std::ranges::minmax(shapes[i], {}, &WKSPoint::X);
        const auto [south, north] = std::ranges::minmax(shapes[i], {}, &WKSPoint::Y);
        // AUTOINCREMENT numbers the rows of the new table from 1, so shape 0 belongs to row 1.
        mustBe(sqlite3_bind_int64(index.get(), 1, static_cast<int64_t>(i + 1)));
        for (int side = 0; const double value : {west.X, east.X, south.Y, north.Y})
          mustBe(sqlite3_bind_double(index.get(), 2 + side++, value));
        mustBe(sqlite3_step(index.get()), SQLITE_DONE);
        mustBe(sqlite3_reset(index.get()));
      }
      run("COMMIT");
    }
    state.PauseTiming();
    run("DROP TABLE BareLoaded; DROP TABLE BareIndex");
    state.ResumeTiming();
  }
}

const Pair points("load-points", load<kPoints>, bareLoad<kPoints>, 3);
const Pair polygons("load-polygons", load<kPolygons>, bareLoad<kPolygons>);

}  // namespace
}  // namespace vorn::bench

// Compares cutting stored polygons in two with the same work in GEOS and SQLite: a SELECT, the cut, an INSERT and an
// UPDATE for each polygon. Both sides divide a cost by area, keep the R-tree current, and roll their transaction back.
#include <algorithm>
#include <array>
#include <cstring>

#include <vorn/collections.h>
#include <vorn/feature_edits.h>

#include "geometry/formats/blob.h"
#include "pairs.h"
#include "platform/answer.h"
#include "shapes.h"

namespace vorn::bench {
namespace {

// Times splitting 1000 stored polygons through the feature interface against doing it by hand with
// GEOS and SQLite. plots() creates the shared table on first use, and plotCutter derives a cut
// line from a row's object id. In BareCuts, cut reads a row, finds the two pieces and passes each
// to write, which encodes and stores it. Both sides roll back after each round, so the polygons
// are whole again for the next.
constexpr int kPlots = 1000, kPlotCorners = 16;

// Lays the plots out in rows of 40, 25 units apart: oid 1 lies at (25, 0), oid 40 at (0, 25) and
// oid 41 at (25, 25).
WKSPoint plotCenter(int64_t oid) { return {static_cast<double>(oid % 40 * 25), static_cast<double>(oid / 40 * 25)}; }
// A vertical line one unit right of the center, 24 units long and so shorter than the grid
// spacing. For oid 41 it runs from (26, 13) to (26, 37).
std::array<WKSPoint, 2> plotCutter(int64_t oid) {
  const auto [x, y] = plotCenter(oid);
  return {{{x + 1, y - 12}, {x + 1, y + 12}}};
}

const Ref<ITable>& plots() {
  static const Ref<ITable> table = [] {
    const auto domain = create<IDomain>(CLSID_RangeDomain);
    const Variant least(0.0), most(1e6);
    check(domain->put_Name(BString(u"PlotCosts")));
    check(domain->put_FieldType(vornFieldTypeDouble));
    // Splits the cost by area, which BareCuts::cut repeats with costPerArea.
    check(domain->put_SplitPolicy(vornSPTGeometryRatio));
    check(query<IRangeDomain>(domain)->put_MinValue(&least));
    check(query<IRangeDomain>(domain)->put_MaxValue(&most));
    const auto cost = newField(u"Cost", vornFieldTypeDouble);
    check(cost->putref_Domain(domain.get()));
    auto made = newTable(u"CutPlots", {newField(u"OBJECTID", vornFieldTypeOID), newShapeField(vornGeometryPolygon),
                                       cost, newField(u"Owner", vornFieldTypeString)});
    // The callback counts from 0 while object ids start at 1. Adding 1 places each polygon where
    // plotCutter expects it.
    insertRows(*made, kPlots, [](int32_t i) {
      const auto [x, y] = plotCenter(i + 1);
      return std::array<Variant, 3>{geometryOf(star(x, y, 10, kPlotCorners)), 100.0, u"The town"};
    });
    return made;
  }();
  return table;
}

void cutWithFeatures(benchmark::State& state) {
  const auto transactions = query<ITransactions>(ask(*query<IDataset>(plots()), &IDataset::get_Workspace));
  for (auto _ : state) {
    check(transactions->StartTransaction());
    for (int64_t oid = 1; oid <= kPlots; ++oid) {
      Ref<IRow> plot;
      check(plots()->GetRow(oid, plot.out()));
      const auto cutter = create<IGeometry>(CLSID_Polyline);
      check(query<IPointCollection>(cutter)->AddWKSPoints(2, plotCutter(oid).data()));
      Ref<ISet> created;
      check(query<IFeatureEdit2>(plot)->SplitWithAttributes(cutter.get(), created.out()));
      // One new row is expected, as the original keeps the other piece. The plain side matches
      // this with one INSERT and one UPDATE.
      mustBe(ask(*created, &ISet::get_Count), 1);
    }
    check(transactions->AbortTransaction());
  }
}

class BareCuts {
 public:
  ~BareCuts() { GEOS_finish_r(geos_); }

  void run(const char* sql) { mustBe(sqlite3_exec(database_.get(), sql, nullptr, nullptr, nullptr)); }

  void cut(int64_t oid) {
    mustBe(sqlite3_bind_int64(select_.get(), 1, oid));
    mustBe(sqlite3_step(select_.get()), SQLITE_ROW);
    const auto* blob = static_cast<const char*>(sqlite3_column_blob(select_.get(), 0));
    // What follows the fixed prefix is the ring, so 272 bytes there would mean 17 points of two
    // doubles each.
    ring_.resize((sqlite3_column_bytes(select_.get(), 0) - kRingOffset) / sizeof(WKSPoint));
    std::memcpy(ring_.data(), blob + kRingOffset, ring_.size() * sizeof(WKSPoint));
    // Keeps the prefix for write to reuse. This and the ring must be copied before the reset,
    // which invalidates SQLite's blob pointer.
    blob_.assign(blob, kRingOffset);
    const double cost = sqlite3_column_double(select_.get(), 1);
    const std::string owner = text(select_.get(), 2);
    mustBe(sqlite3_reset(select_.get()));

    GEOSGeometry* whole = geosGeometryOf(geos_, ring_);
    GEOSGeometry* cutter =
        GEOSGeom_createLineString_r(geos_, GEOSCoordSeq_copyFromBuffer_r(geos_, &plotCutter(oid)[0].X, 2, 0, 0));
    GEOSGeometry* border = GEOSBoundary_r(geos_, whole);
    // Polygonizing needs lines that meet only at their ends. The union splits the border and the
    // cutter where they cross.
    GEOSGeometry* edges = GEOSUnion_r(geos_, border, cutter);
    GEOSGeometry* faces = GEOSPolygonize_r(geos_, &edges, 1);
    const GEOSPreparedGeometry* prepared = GEOSPrepare_r(geos_, whole);
    // The geometry pointers belong to faces, which therefore has to outlive both writes.
    std::vector<std::pair<double, const GEOSGeometry*>> pieces;  // with their areas
    for (int index = 0; index < GEOSGetNumGeometries_r(geos_, faces); ++index) {
      const GEOSGeometry* face = GEOSGetGeometryN_r(geos_, faces, index);
      GEOSGeometry* inside = GEOSPointOnSurface_r(geos_, face);
      // A star has notches, and the cutter can close one off into a face outside the plot. Testing
      // a point inside the face drops such faces.
      if (GEOSPreparedContains_r(geos_, prepared, inside) == 1)
        GEOSArea_r(geos_, face, &pieces.emplace_back(0, face).first);
      GEOSGeom_destroy_r(geos_, inside);
    }
    mustBe(static_cast<int>(pieces.size()), 2);
    // Orders the pieces by area: the smaller becomes the new row and the larger stays in the
    // original one.
    std::ranges::sort(pieces);
    // With a cost of 100 and areas of 50 and 150, a unit costs 0.5 and the pieces get 25 and 75.
    const double costPerArea = cost / (pieces[0].first + pieces[1].first);

    // Owner is the third parameter here, as the object id is in the update. That leaves 1 and 2 in
    // both statements for write to fill.
    mustBe(sqlite3_bind_text(insert_.get(), 3, owner.data(), static_cast<int>(owner.size()), SQLITE_STATIC));
    write(insert_.get(), pieces[0].second, pieces[0].first * costPerArea);
    mustBe(sqlite3_bind_int64(update_.get(), 3, oid));
    write(update_.get(), pieces[1].second, pieces[1].first * costPerArea);
    // The prepared geometry refers to whole, so it is destroyed first.
    GEOSPreparedGeom_destroy_r(geos_, prepared);
    for (GEOSGeometry* each : {whole, cutter, border, edges, faces}) GEOSGeom_destroy_r(geos_, each);
  }

 private:
  // Keeps the header of the blob that was read, except for the point count and the bounds.
  void write(sqlite3_stmt* statement, const GEOSGeometry* piece, double cost) {
    // The ring and its coordinates still belong to the piece and are not freed here. Only the
    // outer ring is stored.
    const GEOSCoordSequence* points = GEOSGeom_getCoordSeq_r(geos_, GEOSGetExteriorRing_r(geos_, piece));
    unsigned count = 0;
    GEOSCoordSeq_getSize_r(geos_, points, &count);
    ring_.resize(count);
    GEOSCoordSeq_copyToBuffer_r(geos_, points, &ring_[0].X, 0, 0);
    WKSEnvelope bounds;
    GEOSGeom_getExtent_r(geos_, piece, &bounds.XMin, &bounds.YMin, &bounds.XMax, &bounds.YMax);
    // Resizing keeps the prefix from the row that was read. The count, bounds and points are then
    // written over their places.
    blob_.resize(kRingOffset + count * sizeof(WKSPoint));
    std::memcpy(&blob_[offsetof(geometry::BlobHeader, pointCount)], &count, sizeof count);
    std::memcpy(&blob_[sizeof(geometry::BlobHeader)], &bounds, sizeof bounds);
    std::memcpy(&blob_[kRingOffset], ring_.data(), count * sizeof(WKSPoint));
    mustBe(sqlite3_bind_blob(statement, 1, blob_.data(), static_cast<int>(blob_.size()), SQLITE_STATIC));
    mustBe(sqlite3_bind_double(statement, 2, cost));
    mustBe(sqlite3_step(statement), SQLITE_DONE);
    mustBe(sqlite3_reset(statement));
  }

  const GEOSContextHandle_t geos_ = GEOS_init_r();
  // Declared before the statements, so they are finalized before the connection closes.
  const Database database_{withBoundFunction(openDatabase()), sqlite3_close};
  const Statement select_ = prepared(database_, "SELECT Shape, Cost, Owner FROM CutPlots WHERE OBJECTID = ?");
  const Statement insert_ = prepared(database_, "INSERT INTO CutPlots (Shape, Cost, Owner) VALUES (?, ?, ?)");
  const Statement update_ = prepared(database_, "UPDATE CutPlots SET Shape = ?, Cost = ? WHERE OBJECTID = ?");
  std::vector<WKSPoint> ring_;
  std::string blob_;
};

void cutWithGeos(benchmark::State& state) {
  // The table must exist before BareCuts prepares its statements.
  static_cast<void>(plots());
  BareCuts cuts;
  for (auto _ : state) {
    cuts.run("BEGIN");
    for (int64_t oid = 1; oid <= kPlots; ++oid) cuts.cut(oid);
    cuts.run("ROLLBACK");
  }
}

const Pair cut("cut", cutWithFeatures, cutWithGeos);

}  // namespace
}  // namespace vorn::bench

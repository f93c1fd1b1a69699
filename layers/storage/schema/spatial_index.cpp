/*
 * Keeps the bounding boxes of a table's shapes in an R-tree and computes extents from it. Triggers
 * fill the R-tree through the SQL function vorn_bound, so registerSpatialFunctions must run on a
 * connection before it writes such a table or asks for an extent. Sides are numbered 0 to 3
 * throughout, for XMin, YMin, XMax and YMax. vorn_outermost makes the R-tree return the farthest
 * box on one side first: extentOf then refines the result with the exact shapes, while outerBoxSql
 * takes the stored side as it is.
 */
#include "storage/schema/spatial_index.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>

#include "framework/text/utf8.h"
#include "geometry/formats/blob.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

void bound(sqlite3_context* context, int, sqlite3_value** values) {
  if (sqlite3_value_type(values[0]) != SQLITE_BLOB) return;  // the result is null
  const void* shape = sqlite3_value_blob(values[0]);
  const WKSEnvelope bounds = geometry::blobBounds(shape, sqlite3_value_bytes(values[0]));
  // Written as a negation so that NaN is rejected too. The result stays null, as it does when the
  // waiting boxes take the bounds, and the triggers then add no entry.
  if (!(bounds.XMin <= bounds.XMax && bounds.YMin <= bounds.YMax)) return;
  if (static_cast<WaitingBoxes*>(sqlite3_user_data(context))->take(bounds)) return;
  const double sides[] = {bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax};
  sqlite3_result_double(context, sides[sqlite3_value_int(values[1]) & 3]);
}

// Both arrays are indexed by side. The R-tree stores x0, x1, y0, y1, so side 1, YMin, is at place
// 2.
constexpr const char* kSideColumns[] = {"vorn$x0", "vorn$y0", "vorn$x1", "vorn$y1"};
constexpr int kSidePlaces[] = {0, 2, 1, 3};  // each side's index in the R-tree's coordinate array

int outermost(sqlite3_rtree_query_info* box) {
  const int side = static_cast<int>(box->aParam[0]) & 3;
  const double bound = box->aCoord[kSidePlaces[side]];
  // The R-tree returns the lowest score first, and scores must not be negative. A float's bits, read as sign and
  // magnitude, sort like its value.
  const auto bits = std::bit_cast<int32_t>(static_cast<float>(side < 2 ? bound : -bound));
  // For example, -1 gives -1065353216 and 1 gives 1065353216. Adding INT32_MAX makes both positive
  // and keeps their order. A parent box reaches at least as far as its children, so it never
  // scores worse than they do.
  const int64_t order = bits < 0 ? -int64_t{bits & INT32_MAX} : int64_t{bits};
  box->rScore = static_cast<double>(order + INT32_MAX);
  box->eWithin = PARTLY_WITHIN;
  return SQLITE_OK;
}

}  // namespace

std::string spatialIndexName(int32_t classId) { return fmt::format("{}shapes_{}", kSystemPrefix, classId); }

// Triggers maintain the index, so it stays correct however the rows are written.
void createSpatialIndex(Connection& connection, const TableSchema& table) {
  // The table needs an id and a shape field. The index starts empty: rows that already exist are
  // not added here.
  const std::string index = spatialIndexName(table.id);
  const std::string& shape = table.fields[table.shape].sqlName;
  // The sides are in the R-tree's order 0, 2, 1, 3. Without the condition, a row without bounds
  // would get a box at zero.
  const std::string entry = fmt::format(
      "INSERT INTO {0} SELECT NEW._rowid_, vorn_bound(NEW.{1}, 0), vorn_bound(NEW.{1}, 2), vorn_bound(NEW.{1}, 1), "
      "vorn_bound(NEW.{1}, 3) WHERE vorn_bound(NEW.{1}, 0) IS NOT NULL;",
      index, shape);
  const std::string removal = fmt::format("DELETE FROM {} WHERE vorn$id = OLD._rowid_;", index);
  connection.run(
      fmt::format("CREATE VIRTUAL TABLE {} USING rtree(vorn$id, vorn$x0, vorn$x1, vorn$y0, vorn$y1)", index));
  connection.run(fmt::format("CREATE TRIGGER {}_in AFTER INSERT ON {} BEGIN {} END", index, table.sqlName, entry));
  connection.run(fmt::format("CREATE TRIGGER {}_out AFTER DELETE ON {} BEGIN {} END", index, table.sqlName, removal));
  // An UPDATE can refer to the rowid by any of four names.
  const std::string key = table.key >= 0 ? table.fields[table.key].sqlName : toUtf8(kHiddenKey);
  // The old entry goes first, because the new one usually has the same id. Updates of other
  // columns do not fire this trigger.
  connection.run(fmt::format("CREATE TRIGGER {}_new AFTER UPDATE OF {}, {}, _rowid_, rowid, oid ON {} BEGIN {} {} END",
                             index, shape, key, table.sqlName, removal, entry));
}

// The R-tree stores 32-bit floats. An XMin of -1e39 is beyond their range and becomes -infinity,
// so the box only grows and loses no entries.
WKSEnvelope widenedForIndex(const WKSEnvelope& bounds) noexcept {
  const auto low = [](double side) { return side < -FLT_MAX ? -INFINITY : side; };
  const auto high = [](double side) { return side > FLT_MAX ? INFINITY : side; };
  return {low(bounds.XMin), low(bounds.YMin), high(bounds.XMax), high(bounds.YMax)};
}

WKSEnvelope extentOf(Connection& connection, const TableSchema& table, std::string_view condition) {
  if (table.shape < 0) return WKSEnvelope();  // another program may have dropped the column
  const std::string selected = condition.empty() ? std::string() : fmt::format(" AND ({})", condition);
  const std::string& shape = table.fields[table.shape].sqlName;
  if (table.id < 0) {  // there is no spatial index, as for a view
    // The aggregates skip null bounds. Without any shape they still return one row, of nulls.
    Statement all =
        connection.prepare(fmt::format("SELECT min(vorn_bound({0}, 0)), min(vorn_bound({0}, 1)), "
                                       "max(vorn_bound({0}, 2)), max(vorn_bound({0}, 3)) FROM {1} WHERE 1{2}",
                                       shape, table.sqlName, selected));
    return all.step() && !all.isNull(0) ? WKSEnvelope{all.real(0), all.real(1), all.real(2), all.real(3)}
                                        : WKSEnvelope();
  }
  // The four sides come from separate statements, which must all see the same state of the table.
  const Statement snapshot = connection.readSnapshot();
  double sides[4];
  for (int side = 0; side < 4; ++side) {
    // CROSS JOIN makes SQLite read the R-tree in the outer loop, which keeps the rows in the order
    // of their scores.
    Statement boxes = connection.prepare(
        fmt::format("SELECT {0}, vorn_bound({1}, {2}) FROM {3} CROSS JOIN {4} ON {4}.{5} = vorn$id "
                    "WHERE vorn$id MATCH vorn_outermost({2}){6}",
                    kSideColumns[side], shape, side, spatialIndexName(table.id), table.sqlName, kRowId, selected));
    if (!boxes.step()) return {};
    // Stored sides are rounded outwards, so the first box need not hold the extreme. XMin values
    // 16777217 and 16777216.5 are both stored as 16777216, so both shapes are read, and a box at
    // 16777218 ends the search. An infinite side counts as FLT_MAX, because its exact value may be
    // anything beyond that.
    double& extreme = sides[side] = boxes.real(1);
    // A box contains its shape, so the search can stop at the first box that is within the bound found so far.
    while (boxes.step() && (side < 2 ? std::min<double>(boxes.real(0), FLT_MAX) < extreme
                                     : std::max<double>(boxes.real(0), -FLT_MAX) > extreme))
      extreme = side < 2 ? std::min(extreme, boxes.real(1)) : std::max(extreme, boxes.real(1));
  }
  return {sides[0], sides[1], sides[2], sides[3]};
}

std::string outerBoxSql(int32_t classId) {
  // Each subquery yields its first row, the outermost box, or null if the index is empty. The
  // sides are rounded outwards, so the box may be slightly larger than the exact extent.
  std::string sql;
  for (int side = 0; side < 4; ++side)
    sql += fmt::format("{}(SELECT {} FROM {} WHERE vorn$id MATCH vorn_outermost({}))", side ? ", " : "",
                       kSideColumns[side], spatialIndexName(classId), side);
  return sql;
}

void registerSpatialFunctions(sqlite3* database, WaitingBoxes& waiting) {
  // SQLITE_INNOCUOUS lets triggers call the function even where the schema is not trusted. SQLite
  // keeps the pointer to `waiting` without owning it, so the object must outlive the function's
  // use.
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  if (sqlite3_create_function_v2(database, "vorn_bound", 2, kFlags, &waiting, bound, nullptr, nullptr, nullptr) ||
      sqlite3_rtree_query_callback(database, "vorn_outermost", outermost, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

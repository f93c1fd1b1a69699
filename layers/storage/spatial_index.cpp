/*
 * Keeps an R-tree of shape bounds beside a feature table. createSpatialIndex makes the tree and
 * its triggers, which get a shape's sides from the SQL function vorn_bound, so
 * registerSpatialFunctions must have run on a connection before it writes shapes.
 */
#include "storage/spatial_index.h"

#include <fmt/format.h>

#include "geometry/blob.h"
#include "storage/schema_tables.h"

namespace vorn::storage {
namespace {

void bound(sqlite3_context* context, int, sqlite3_value** values) {
  if (sqlite3_value_type(values[0]) != SQLITE_BLOB) return;  // null
  const void* shape = sqlite3_value_blob(values[0]);
  const WKSEnvelope bounds = geometry::blobBounds(shape, sqlite3_value_bytes(values[0]));
  // Negated so that NaN bounds are refused too. No result is set, which SQLite returns as null.
  if (!(bounds.XMin <= bounds.XMax)) return;
  const double sides[] = {bounds.XMin, bounds.YMin, bounds.XMax, bounds.YMax};
  // The mask keeps the index within the array: 2 gives XMax, and 5 becomes 1 and gives YMin.
  sqlite3_result_double(context, sides[sqlite3_value_int(values[1]) & 3]);
}

}  // namespace

std::string spatialIndexName(int32_t classId) { return fmt::format("{}shapes_{}", kSystemPrefix, classId); }

// Triggers alone keep it, so every way of writing does.
void createSpatialIndex(Connection& connection, const TableSchema& table) {
  const std::string index = spatialIndexName(table.id);
  const std::string& shape = table.fields[table.shape].sqlName;
  // The sides are asked for as 0, 2, 1, 3 because an R-tree takes its columns in pairs of minimum
  // and maximum. A shape without bounds gets no entry.
  const std::string entry = fmt::format(
      "INSERT INTO {0} SELECT NEW._rowid_, vorn_bound(NEW.{1}, 0), vorn_bound(NEW.{1}, 2), vorn_bound(NEW.{1}, 1), "
      "vorn_bound(NEW.{1}, 3) WHERE vorn_bound(NEW.{1}, 0) IS NOT NULL;",
      index, shape);
  const std::string removal = fmt::format("DELETE FROM {} WHERE vorn$id = OLD._rowid_;", index);
  connection.run(
      fmt::format("CREATE VIRTUAL TABLE {} USING rtree(vorn$id, vorn$x0, vorn$x1, vorn$y0, vorn$y1)", index));
  connection.run(fmt::format("CREATE TRIGGER {}_in AFTER INSERT ON {} BEGIN {} END", index, table.sqlName, entry));
  connection.run(fmt::format("CREATE TRIGGER {}_out AFTER DELETE ON {} BEGIN {} END", index, table.sqlName, removal));
  // The old entry goes first, since an id can't be in the tree twice. If the key changes from 7 to
  // 9, entry 7 is removed and 9 added.
  connection.run(fmt::format("CREATE TRIGGER {}_new AFTER UPDATE OF {}, {} ON {} BEGIN {} {} END", index, shape,
                             table.fields[table.key].sqlName, table.sqlName, removal, entry));
}

void registerSpatialFunctions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  if (sqlite3_create_function_v2(database, "vorn_bound", 2, kFlags, nullptr, bound, nullptr, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

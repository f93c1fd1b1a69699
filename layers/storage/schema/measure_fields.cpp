/*
 * Fills the length and area fields of a table from its shapes, by means of an SQL function and two
 * triggers for each field. The function must be registered on a connection before measuring starts
 * there, and also before rows are written that fire the triggers. The measure fields must have
 * been located in the schema first, because the SQL and the trigger names depend on their
 * positions.
 */
#include "storage/schema/measure_fields.h"

#include <fmt/format.h>

#include "core/schema/shape_measures.h"
#include "platform/answer.h"
#include "storage/schema/schema_tables.h"
#include "storage/sqlite/values.h"

namespace vorn::storage {
namespace {

// vorn_measure(shape, isArea)
void measureStoredShape(sqlite3_context* context, int, sqlite3_value** values) {
  // SQLite calls this from C code, which no exception may pass through, so failures become SQL
  // errors.
  try {
    Variant shape;
    // A value that is not a blob, such as NULL, leaves the variant unset, and a null shape is
    // measured.
    if (sqlite3_value_type(values[0]) == SQLITE_BLOB) ValueReader(vornFieldTypeGeometry).readObject(values[0], shape);
    const ShapeMeasures measures = measuresOf(shape.vt == VT_UNKNOWN ? shape.punkVal : nullptr);
    sqlite3_result_double(context, sqlite3_value_int(values[1]) ? measures.area : measures.length);
  } catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
  } catch (...) {
    sqlite3_result_error(context, "The shape is damaged and cannot be measured.", -1);
    sqlite3_result_error_code(context, SQLITE_MISMATCH);  // the default code would be reported as invalid SQL
  }
}

std::string measureTriggerPrefix(const TableSchema& table, int field) {
  // Starting and stopping must arrive at the same name. For the class 12, it ends in "area_12" or
  // "length_12", and the event follows.
  return fmt::format("{}{}_{}", kSystemPrefix, field == table.area ? "area" : "length", table.id);
}

}  // namespace

ShapeMeasures measuresOf(IUnknown* shape) {
  ShapeMeasures measures;
  if (const auto curve = query<ICurve>(shape)) measures.length = ask(*curve, &ICurve::get_Length);
  if (const auto surface = query<IArea>(shape)) measures.area = ask(*surface, &IArea::get_Area);
  return measures;
}

void locateMeasureFields(TableSchema& table) {
  // Cleared first, so that a table without a shape or a valid id ends up with no measure fields.
  table.length = table.area = -1;
  if (table.shape < 0 || table.id < 0) return;
  const auto findDouble = [&](const std::u16string& name) {
    const int field = name.empty() ? -1 : table.find(name);
    // A field with the right name but another type is treated as an ordinary field.
    return field >= 0 && table.fields[field].type == vornFieldTypeDouble ? field : -1;
  };
  const MeasureFieldNames names = measureFieldNames(table.fields[table.shape].name, table.geometryType);
  table.length = findDouble(names.length);
  table.area = findDouble(names.area);
}

void startMeasuring(Connection& connection, const TableSchema& table, int field) {
  if (!table.isMeasure(field)) return;
  const std::string& column = table.fields[field].sqlName;
  const std::string& shape = table.fields[table.shape].sqlName;
  // Used twice: as it is, it measures the existing rows, and with a WHERE added it measures one
  // row in the triggers.
  const std::string fill =
      fmt::format("UPDATE {} SET {} = vorn_measure({}, {})", table.sqlName, column, shape, int{field == table.area});
  connection.run(fill);
  const std::string body = fmt::format("BEGIN {0} WHERE {1} = NEW.{1}; END", fill, kRowId);
  const std::string name = measureTriggerPrefix(table, field);
  // A value that the insert supplies is kept.
  connection.run(
      fmt::format("CREATE TRIGGER {}_in AFTER INSERT ON {} WHEN NEW.{} IS NULL {}", name, table.sqlName, column, body));
  // Measures again if the shape is written but the measure stays the same. If one update sets a
  // new shape and changes the length from 10 to 12, the 12 is kept. IS also treats two nulls as
  // equal. The body writes the measure and not the shape, so it does not fire this trigger again.
  connection.run(fmt::format("CREATE TRIGGER {0}_new AFTER UPDATE OF {1} ON {2} WHEN NEW.{3} IS OLD.{3} {4}", name,
                             shape, table.sqlName, column, body));
}

void stopMeasuring(Connection& connection, const TableSchema& table, int field) {
  if (!table.isMeasure(field)) return;
  for (const char* event : {"in", "new"})
    connection.run(fmt::format("DROP TRIGGER IF EXISTS {}_{}", measureTriggerPrefix(table, field), event));
}

void registerMeasureFunctions(sqlite3* database) {
  // SQLITE_INNOCUOUS lets triggers call the function even where SQLite is set not to trust the
  // schema.
  if (sqlite3_create_function_v2(database, "vorn_measure", 2, SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS,
                                 nullptr, measureStoredShape, nullptr, nullptr, nullptr))
    throw std::bad_alloc();
}

}  // namespace vorn::storage

/*
 * Recognizes delta tables, which hold the pending edits of another table, by a name suffix and
 * their last three fields. The test exists twice, on a loaded schema and as a SQL join over the
 * catalog, and the two must agree. The join leads from an edited class to its delta table and
 * back, and the queries for pending edits build on it.
 */
#include "storage/schema/delta_tables.h"

#include <fmt/format.h>

#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "storage/datasets/dataset_rows.h"

namespace vorn::storage {
namespace {

// Another program may have dropped the table without its class.
bool hasRecords(Connection& connection, std::u16string_view deltaTable) {
  if (!isOwnTable(connection, deltaTable)) return false;
  Statement record = connection.prepare("SELECT 1 FROM " + quotedName(deltaTable));
  const bool has = record.number() != 0;
  record.finalize();  // or those of many tables would fill the cache
  return has;
}

}  // namespace

bool isDeltaTable(const TableSchema& table) noexcept {
  const std::u16string_view name = table.name, suffix = kDeltaSuffix;
  const size_t count = table.fields.size();
  const auto isField = [&](size_t field, std::u16string_view expected, vornFieldType type) {
    return table.fields[field].type == type && FoldCaseEqual()(table.fields[field].name, expected);
  };
  // The length check comes first because the subtraction would wrap around for a shorter name. A
  // name that is only the suffix does not count either.
  if (name.size() <= suffix.size() || !FoldCaseEqual()(name.substr(name.size() - suffix.size()), suffix)) return false;
  // More than three fields are required, so there is at least one besides the three markers, and
  // count - 3 cannot wrap around.
  return count > 3 && isField(count - 3, kDeltaIsNew, vornFieldTypeSmallInteger) &&
         isField(count - 2, kDeltaIsDeleted, vornFieldTypeSmallInteger) &&
         isField(count - 1, kDeltaChanged, vornFieldTypeString);
}

const std::string& deltaTableJoin() {
  // The fields are read from the last one backwards, so the expected list names them in the
  // reverse of their order in the table, each followed by its type number. The text ends with a
  // space so that callers can append a WHERE clause, which may use the aliases edited and delta.
  static const std::string join = fmt::format(
      "vorn_ObjectClasses AS edited JOIN vorn_ObjectClasses AS delta ON delta.Name = edited.Name || '{}' AND "
      "(SELECT group_concat(FieldName || Type) FROM (SELECT FieldName, Type FROM vorn_FieldInfo "
      "WHERE ClassID = delta.ID ORDER BY Position DESC LIMIT 3)) = '{}{},{}{},{}{}' ",
      toUtf8(kDeltaSuffix), toUtf8(kDeltaChanged), int{vornFieldTypeString}, toUtf8(kDeltaIsDeleted),
      int{vornFieldTypeSmallInteger}, toUtf8(kDeltaIsNew), int{vornFieldTypeSmallInteger});
  return join;
}

std::optional<int32_t> findDeltaTable(Connection& connection, int32_t classId) {
  Statement row =
      connection.prepare("SELECT delta.ID, delta.Name FROM " + deltaTableJoin() + "WHERE edited.ID = ?", classId);
  // Another program may have dropped the table without its class.
  if (!row.step() || !isOwnTable(connection, row.text(1))) return {};
  return static_cast<int32_t>(row.integer(0));
}

// The array size of the suffix includes its terminator, hence the - 1: for a suffix of 6
// characters, std::size gives 7, and the SQL cuts 6 from the name.
bool isDeltaTable(Connection& connection, int32_t classId) {
  // The condition on the name lets SQLite find the edited table through an index.
  static const std::string select = "SELECT 1 FROM " + deltaTableJoin() +
                                    "WHERE delta.ID = ? AND edited.Name = substr(delta.Name, 1, length(delta.Name) - " +
                                    std::to_string(std::size(kDeltaSuffix) - 1) + ")";
  return connection.prepare(select, classId).number();
}

void dropLeftDeltaTable(Connection& connection, std::u16string_view tableName) {
  const std::u16string name = std::u16string(tableName) + kDeltaSuffix;
  // A dataset that is not a table may have this name too.
  if (!connection
           .prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ? COLLATE ICUFOLDCASE",
                    std::u16string_view(name))
           .number())
    return;
  // The name alone is not enough to drop a table: its last fields must match too, so an ordinary
  // table that happens to have this name stays.
  if (const TableSchema left = loadTable(connection, name); isDeltaTable(left)) dropTable(connection, left);
}

// Accepts the class of either the edited table or the delta table itself. Without a delta table,
// the result is false.
bool hasPendingEdits(Connection& connection, int32_t classId) {
  const auto delta = isDeltaTable(connection, classId) ? classId : findDeltaTable(connection, classId);
  return delta && hasRecords(connection, findClass(connection, *delta).value().name);
}

// The IDs are those of the edited classes, not of their delta tables.
std::set<int32_t> classesWithPendingEdits(Connection& connection) {
  std::set<int32_t> ids;
  Statement rows = connection.prepare("SELECT edited.ID, delta.Name FROM " + deltaTableJoin());
  while (rows.step())
    if (hasRecords(connection, rows.text(1))) ids.insert(static_cast<int32_t>(rows.integer(0)));
  return ids;
}

}  // namespace vorn::storage

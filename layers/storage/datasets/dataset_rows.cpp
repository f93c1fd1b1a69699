/*
 * Reads and changes the system-table rows that describe datasets, and works out which dataset each
 * table or view belongs to. One select serves the four kinds of dataset, with the DatasetKind
 * supplying the table and the container expression. Single lookups and listings of classes share
 * one column list and one row reader. Relationship tables, attachment tables and delta tables are
 * found through the rows of the class they depend on, so they must be collected before detachClass
 * deletes its relationship classes.
 */
#include "storage/datasets/dataset_rows.h"

#include <fmt/format.h>

#include <algorithm>

#include <vorn/errors.h>

#include "core/names/topology_tables.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "storage/datasets/named_records.h"
#include "storage/relationships/relationship_properties.h"
#include "storage/schema/delta_tables.h"
#include "storage/schema/schema.h"
#include "storage/schema/schema_tables.h"

namespace vorn::storage {
namespace {

// The condition for the rows of vorn_RelationshipClasses whose class has a relationship table.
constexpr char kHasTable[] = "(IsAttributed IS TRUE OR Cardinality IS 3)";
// The condition above contains the enumerator's value as text, so the build must stop if the two
// ever differ.
static_assert(vornRelCardinalityManyToMany == 3);

// The names of the datasets that are not also tables.
std::string datasetNames() {
  // A relationship class with a table is left out because its table has the same name. Otherwise
  // requireUniqueNames would report the two as a clash. IS yields 0 or 1 even for null columns, so
  // NOT cannot turn into null and lose a row.
  return fmt::format(
      "SELECT Name FROM vorn_FeatureDatasets UNION ALL SELECT Name FROM vorn_Topologies UNION ALL "
      "SELECT Name FROM vorn_GeomNetworks UNION ALL SELECT Name FROM vorn_RelationshipClasses WHERE NOT {}",
      kHasTable);
}

// Maps null to -1, which DatasetRow and ListedClass use for no id and for the top level.
int32_t idAt(const Statement& row, int column) {
  return row.isNull(column) ? -1 : static_cast<int32_t>(row.integer(column));
}

// The condition becomes part of the SQL, so text from a user belongs in `value`, which is bound.
// The condition may use the alias `container`, in which null has already become -1, so that
// kTopLevel can be compared like any other id.
template <class Value>
std::vector<DatasetRow> selectDatasets(Connection& connection, const DatasetKind& kind, std::string_view condition,
                                       const Value& value) {
  std::vector<DatasetRow> found;
  Statement rows = connection.prepare(
      fmt::format("SELECT ID, Name, coalesce({}, -1) AS container FROM {} WHERE {} ORDER BY Name COLLATE ICUFOLDCASE",
                  kind.container, kind.table, condition),
      value);
  while (rows.step()) found.push_back({idAt(rows, 0), rows.text(1), idAt(rows, 2)});
  return found;
}

// Purges the classes of dropped tables first. They are purged by name, so a later purge would also delete the records
// of a new dataset that has the name of one.
void requireFreeName(Connection& connection, std::u16string_view name) {
  purgeDroppedTables(connection);
  if (isNameTaken(connection, name)) throw Failure(error::DatasetExists, std::u16string(name));
}

// The columns that readClass reads, for the row `class` of vorn_ObjectClasses. The name of a private class contains the
// id of its topology, so the others are not searched: there may be many classes and many topologies.
const std::string& classColumns() {
  static const std::string columns = [] {
    std::string names;
    for (const TopologyTable& owned : c_topoMetadataTables)
      addToSqlList(names, fmt::format("'{}' || owner.ID || '{}{}'", toUtf8(c_TopologyNamePrefix),
                                      toUtf8(c_TopologyNameSeparator), toUtf8(owned.suffix)));
    // CAST reads the leading digits and stops where the number ends, so 12 followed by a separator
    // gives 12 and the topology is found by its ID. The list of full names then rejects a class
    // whose name only begins like a private one. The 1 is added because substr counts from 1.
    return fmt::format(
        "class.ID, class.DatasetID, ShapeField, FeatureType, GeometryType, "
        "(SELECT TopologyID FROM vorn_TopoClasses WHERE ClassID = class.ID), GeomNetworkID, "
        "(SELECT owner.ID FROM vorn_Topologies AS owner WHERE owner.ID = CAST(substr(class.Name, {}) AS INTEGER) AND "
        "owner.DatasetID = class.DatasetID AND class.Name IN ({}))",
        std::u16string_view(c_TopologyNamePrefix).size() + 1, names);
  }();
  return columns;
}

// Column 0 is the name, and classColumns follow.
ListedClass readClass(const Statement& row) {
  return {.id = idAt(row, 1),
          .name = row.text(0),
          .container = idAt(row, 2),
          .shapeField = row.text(3),
          .featureType = static_cast<int32_t>(row.integer(4)),
          .geometryType = static_cast<vornGeometryType>(row.integer(5)),
          .topology = idAt(row, 6),
          .network = idAt(row, 7),
          .owner = idAt(row, 8)};
}

// Returns the name of the shape column of a table that the system tables do not describe, or an empty string.
std::u16string findShapeColumn(Connection& connection, std::u16string_view name) {
  try {
    const TableSchema table = loadTable(connection, name, UntypedColumns::Blobs);
    return table.shape < 0 ? std::u16string() : table.fields[table.shape].name;
  } catch (const Failure& failure) {
    // A view stays listed when its query no longer compiles, so that the user can find and drop it.
    if (isOfBrokenView(failure)) return {};
    throw;
  }
}

// Expects a class that is in a network or topology, and names the network if it is in both. The
// absent one of topology and owner is -1, so the maximum picks the other: a member of topology 7
// with owner -1 gives 7. If the dataset's row is gone, the message leaves out its name.
[[noreturn]] void throwClassInUse(Connection& connection, const ListedClass& used) {
  const bool isInNetwork = used.network >= 0;
  const auto user = isInNetwork ? findDataset(connection, kNetworks, used.network)
                                : findDataset(connection, kTopologies, std::max(used.topology, used.owner));
  throw Failure(error::NotSupported, used.name + u" belongs to the " +
                                         (isInNetwork ? u"geometric network " : u"topology ") +
                                         (user ? user->name : u"") + u".");
}

}  // namespace

bool isOfBrokenView(const Failure& failure) noexcept {
  return failure.result == error::TableNotFound || failure.result == error::ColumnNotFound ||
         failure.result == error::InvalidSql;
}

const DatasetKind* findKind(vornDatasetType type) noexcept {
  for (const DatasetKind* kind : {&kFeatureDatasets, &kTopologies, &kNetworks, &kRelationshipClasses})
    if (kind->type == type) return kind;
  return nullptr;
}

std::optional<DatasetRow> findDataset(Connection& connection, const DatasetKind& kind, int32_t id) {
  auto found = selectDatasets(connection, kind, "ID = ?", id);
  if (found.empty()) return {};
  return std::move(found.front());
}

std::optional<DatasetRow> findDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name) {
  auto found = selectDatasets(connection, kind, "Name = ? COLLATE NOCASE", name);  // uses the index
  // Reached only if the first search finds nothing, as when "été" is stored and "ÉTÉ" is wanted:
  // NOCASE treats É and é as different letters.
  if (found.empty()) found = selectDatasets(connection, kind, "Name = ? COLLATE ICUFOLDCASE", name);
  if (found.empty()) return {};
  return std::move(found.front());
}

// A dataset in another container is reported like a missing one. Passing kTopLevel accepts only
// datasets outside any feature dataset, whereas an empty container accepts them all.
DatasetRow requireDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name,
                          std::optional<int32_t> container) {
  auto found = findDataset(connection, kind, name);
  if (!found || (container && found->container != *container))
    throw Failure(error::DatasetNotFound, std::u16string(name));
  return *std::move(found);
}

// Feature datasets have the container -1 throughout, so for that kind any argument but kTopLevel
// gives an empty list.
std::vector<DatasetRow> listDatasets(Connection& connection, const DatasetKind& kind, int32_t container) {
  return selectDatasets(connection, kind, "container = ?", container);
}

DatasetRow insertDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name, int32_t container) {
  requireTableName(name);
  requireFreeName(connection, name);
  connection.history().announceSchemaChange();
  // An id of 0 is inserted as null, which lets SQLite choose the id. The result is therefore read
  // from the last inserted rowid, and no other insert may come between the two.
  const int64_t id = reserveDatasetId(connection, kind.table);
  // The column DatasetID is named only when there is a container, because the table of feature
  // datasets is not expected to have one.
  if (container == kTopLevel)
    connection.run(fmt::format("INSERT INTO {} (ID, Name) VALUES (nullif(?, 0), ?)", kind.table), id, name);
  else
    connection.run(fmt::format("INSERT INTO {} (ID, Name, DatasetID) VALUES (nullif(?, 0), ?, ?)", kind.table), id,
                   name, container);
  return {static_cast<int32_t>(sqlite3_last_insert_rowid(connection.get())), std::u16string(name), container};
}

// Clearing the old name first lets a dataset change only the case of its name, as from "Roads" to
// "roads". If the new name is taken, the exception leaves the row without its old name, so the
// surrounding Change must be rolled back.
void renameDataset(Connection& connection, const DatasetKind& kind, const DatasetRow& row, std::u16string_view name) {
  requireTableName(name);
  const std::string update = fmt::format("UPDATE {} SET Name = ? WHERE ID = ?", kind.table);
  connection.run(update, std::string_view(), row.id);  // the dataset's old name must not count as taken
  requireFreeName(connection, name);
  connection.run(update, name, row.id);
  // `row` still holds the old name, under which the records are found.
  renameInRecords(connection, row.name, name);
  connection.history().announceSchemaChange();
}

void deleteDataset(Connection& connection, const DatasetKind& kind, int32_t id) {
  // The records are found by name, so the name must be read before the row is deleted.
  if (const auto row = findDataset(connection, kind, id)) deleteRecordsOf(connection, row->name);
  if (kind.type == vornDTTopology) connection.run("DELETE FROM vorn_TopoClasses WHERE TopologyID = ?", id);
  if (kind.type == vornDTGeometricNetwork)
    connection.run("UPDATE vorn_FeatureClasses SET GeomNetworkID = NULL WHERE GeomNetworkID = ?", id);
  // The relationship rules go first because they are found through the validation rules. Both
  // statements test RuleType, since the ClassID of other rules is the id of a table: a table 8 and
  // a relationship class 8 can exist together.
  if (kind.type == vornDTRelationshipClass) {
    connection.run(
        "DELETE FROM vorn_RelationshipRules WHERE RuleID IN "
        "(SELECT ID FROM vorn_ValidationRules WHERE RuleType = ? AND ClassID = ?)",
        kRelationshipRule, id);
    connection.run("DELETE FROM vorn_ValidationRules WHERE RuleType = ? AND ClassID = ?", kRelationshipRule, id);
  }
  connection.run(fmt::format("DELETE FROM {} WHERE ID = ?", kind.table), id);
  connection.history().announceSchemaChange();
}

// Compares as the enumerators do when they look up a feature dataset. NOCASE would fold only ASCII letters.
bool isNameTaken(Connection& connection, std::u16string_view name) {
  static const std::string sql = fmt::format(
      "SELECT 1 FROM ({} UNION ALL SELECT name FROM sqlite_schema WHERE type IN ('table', 'view')) "
      "WHERE Name = ? COLLATE ICUFOLDCASE",
      datasetNames());
  return connection.prepare(sql, name).number();
}

void requireUniqueNames(Connection& connection) {
  // The left operand of IN determines the collation, so the dataset names are compared with
  // ICUFOLDCASE too.
  Statement clash =
      connection.prepare(fmt::format("SELECT name FROM sqlite_schema WHERE type IN ('table', 'view') AND "
                                     "name COLLATE ICUFOLDCASE IN (SELECT Name FROM ({}))",
                                     datasetNames()));
  if (clash.step()) throw Failure(error::DatasetExists, clash.text(0));
}

// The left join also finds tables without a row in vorn_FeatureClasses, whose shape field then
// stays empty.
std::optional<ListedClass> findClass(Connection& connection, int32_t id) {
  static const std::string sql = fmt::format(
      "SELECT class.Name, {} FROM vorn_ObjectClasses AS class "
      "LEFT JOIN vorn_FeatureClasses ON ObjectClassID = class.ID WHERE class.ID = ?",
      classColumns());
  Statement row = connection.prepare(sql, id);
  if (!row.step()) return {};
  return readClass(row);
}

int32_t idOfClass(Connection& connection, std::u16string_view name) {
  // Only the first row is read, so an exact match is preferred to one that differs in case.
  Statement row = connection.prepare(
      "SELECT ID FROM vorn_ObjectClasses WHERE Name = ?1 UNION ALL "
      "SELECT ID FROM vorn_ObjectClasses WHERE Name = ?1 COLLATE ICUFOLDCASE",
      name);
  return row.step() ? idAt(row, 0) : -1;
}

ListedClass requireClass(Connection& connection, std::u16string_view name) {
  const int32_t id = idOfClass(connection, name);
  if (id < 0) throw Failure(error::TableNotFound, std::u16string(name));
  return findClass(connection, id).value();
}

std::vector<ListedClass> listClasses(Connection& connection, int32_t container) {
  // Starting from sqlite_schema includes tables that the system tables do not describe. They have
  // no DatasetID and so appear only at the top level. Name NOT NULL matters because a single null
  // in the subquery would make NOT IN null for the names that do not match, and the list would
  // lose them.
  static const std::string sql = fmt::format(
      "SELECT real.name, {} FROM sqlite_schema AS real LEFT JOIN vorn_ObjectClasses AS class ON class.Name = real.name "
      "LEFT JOIN vorn_FeatureClasses ON ObjectClassID = class.ID "
      "WHERE real.type IN ('table', 'view') AND coalesce(class.DatasetID, -1) = ? "
      "AND real.name NOT IN (SELECT Name FROM vorn_RelationshipClasses WHERE Name NOT NULL AND {}) "
      "AND real.name NOT IN (SELECT delta.Name FROM {}) ORDER BY real.name COLLATE ICUFOLDCASE",
      classColumns(), kHasTable, deltaTableJoin());
  // Held over the whole loop, because findShapeColumn reads further schema information between the
  // rows.
  const Statement snapshot = connection.readSnapshot();
  std::vector<ListedClass> classes;
  for (Statement rows = connection.prepare(sql, container); rows.step();) {
    ListedClass listed = readClass(rows);
    if (isSystemTable(listed.name)) continue;
    // An id below 0 means that no system table names the shape column, so it is looked up in the
    // table or view itself. The feature type and geometry type are not filled in here.
    if (listed.id < 0) listed.shapeField = findShapeColumn(connection, listed.name);
    classes.push_back(std::move(listed));
  }
  return classes;
}

// An id that is not found passes the check, as does a class outside topologies and networks.
void requireDeletableClass(Connection& connection, int32_t id) {
  if (const auto row = findClass(connection, id); row && row->isInTopologyOrNetwork())
    throwClassInUse(connection, *row);
}

// Less strict than the check for deletion. Topologies and networks refer to their members by id,
// so these may be renamed, but a private class is recognized by its name alone and would lose its
// owner.
void requireRenamableClass(Connection& connection, int32_t id) {
  if (const auto row = findClass(connection, id); row && row->isPrivate()) throwClassInUse(connection, *row);
}

// The condition covers the three places where a key can lie: the origin class, the destination
// class and the relationship table itself. Without a relationship table, OriginForeignKey is a
// field of the destination. If class 3 is the origin, class 5 the destination and OwnerID that
// key, the field OwnerID is refused for class 5 but not, on that account, for class 3.
void requireNoRelationshipKey(Connection& connection, int32_t classId, std::u16string_view field) {
  Statement user = connection.prepare(
      fmt::format(
          "SELECT Name FROM vorn_RelationshipClasses WHERE (OriginClassID = ?1 AND OriginPrimaryKey = ?2) OR "
          "(DestClassID = ?1 AND iif({}, DestPrimaryKey, OriginForeignKey) = ?2) OR "
          "(Name = (SELECT Name FROM vorn_ObjectClasses WHERE ID = ?1) AND ?2 IN (OriginForeignKey, DestForeignKey))",
          kHasTable),
      classId, field);
  if (user.step())
    throw Failure(error::FieldError, u"The field " + std::u16string(field) + u" is a key of the relationship class " +
                                         user.text(0) + u".");
}

// A relationship class of this name that has no table also gives -1.
int32_t relationshipClassOfTable(Connection& connection, std::u16string_view name) {
  const auto found = selectDatasets(connection, kRelationshipClasses, fmt::format("Name = ? AND {}", kHasTable), name);
  return found.empty() ? -1 : found.front().id;
}

std::vector<ListedClass> dependentTables(Connection& connection, int32_t id) {
  std::vector<ListedClass> tables;
  for (const DatasetRow& row :
       selectDatasets(connection, kRelationshipClasses, "? IN (OriginClassID, DestClassID)", id)) {
    const auto properties = RelationshipProperties::load(connection, row);
    // Stays 0 if the relationship class has no table to drop, and then no class is expected to be
    // found. An attachment table counts only when `id` is the origin, so dropping the attachment
    // table does not take the class it belongs to with it.
    int64_t dependent = 0;
    if (properties.hasTable())
      dependent = connection.prepare("SELECT ID FROM vorn_ObjectClasses WHERE Name = ?", row.name).number();
    else if (properties.origin == id && properties.relatesAttachments)
      dependent = properties.destination;
    if (auto table = findClass(connection, static_cast<int32_t>(dependent))) tables.push_back(*std::move(table));
  }
  if (const auto delta = findDeltaTable(connection, id)) tables.push_back(findClass(connection, *delta).value());
  return tables;
}

void dropDependentTables(Connection& connection, int32_t id) {
  for (const ListedClass& table : dependentTables(connection, id)) {
    // The list was made before the loop, so a nested call may already have dropped this table.
    // Skipping it avoids an SQL error and also ends the recursion when tables depend on each other
    // in a circle.
    if (!isNameTaken(connection, table.name)) continue;
    connection.run("DROP TABLE " + quotedName(table.name));
    // Works after the drop because DROP TABLE leaves the rows in the system tables, through which
    // the dependents of this table are found.
    dropDependentTables(connection, table.id);
  }
}

void detachClass(Connection& connection, int32_t id) {
  connection.history().announceSchemaChange();
  // Must come before the deletions below, since the dependent tables are found through the
  // relationship classes. Only tables marked as attributed relationships get another CLSID;
  // attachment and delta tables with a different one keep it.
  for (const ListedClass& table : dependentTables(connection, id))
    connection.run("UPDATE vorn_ObjectClasses SET CLSID = ?, Version = random() WHERE ID = ? AND CLSID = ?",
                   FormatGuidString(CLSID_Object), table.id, FormatGuidString(CLSID_AttributedRelationship));
  // Also finds the relationship class whose own table this class is. The rows are collected before
  // the loop starts, so deleting them does not disturb a running select.
  for (const DatasetRow& row : selectDatasets(
           connection, kRelationshipClasses,
           "?1 IN (OriginClassID, DestClassID) OR Name = (SELECT Name FROM vorn_ObjectClasses WHERE ID = ?1)", id))
    deleteDataset(connection, kRelationshipClasses, row.id);
  connection.run("DELETE FROM vorn_TopoClasses WHERE ClassID = ?", id);
}

}  // namespace vorn::storage

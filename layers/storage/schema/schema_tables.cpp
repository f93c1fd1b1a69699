/*
 * Builds the SQL that sets up the system tables of a new file, from one array of descriptions that
 * also serves lookups by constant. creationSql turns a description into a table or view.
 * triggerSql adds triggers that renew the table's token in vorn_Changes and, for engine tables in
 * a file with a release record, note the affected datasets in vorn_Unpublished. That record also
 * decides whether reserveDatasetId hands out an id. The descriptions hold two kinds of
 * placeholders: withNumbers must replace the $ names before fmt fills {0} with NEW or OLD.
 */
#include "storage/schema/schema_tables.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/catalog/release_info.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {
namespace {

// An engine table's SQL name has kSystemPrefix in place of this prefix, so a constant GDB_X gives
// vorn_X. Every engine constant must therefore begin with it.
constexpr std::u16string_view kConstantPrefix = u"GDB_";
constexpr const char* kEvents[] = {"INSERT", "UPDATE", "DELETE"};

// A Version column gets a new random value with every change of the class or domain.
constexpr SystemTable kSystemTables[] = {
    {c_tnFeatureDatasets, SystemTable::Engine, system_columns::kFeatureDatasets, "SpatialReference BLOB, UNIQUE (Name)",
     "($FeatureDataset, {0}.ID)"},
    {c_tnObjectClasses, SystemTable::Engine, system_columns::kObjectClasses,
     "DefaultSubtype INTEGER, Version BIGINT, UNIQUE (Name)", "($Table, {0}.ID)"},
    {c_tnFeatureClasses, SystemTable::Engine, system_columns::kFeatureClasses, "GeometryDef BLOB",
     "($Table, {0}.ObjectClassID), ($GeometricNetwork, {0}.GeomNetworkID)"},
    {c_tnFieldInfo, SystemTable::Engine, system_columns::kFieldInfo,
     "IsNullable SMALLINT, Position INTEGER, Type INTEGER, Length INTEGER, Precision INTEGER, Scale INTEGER, "
     "Definition BLOB, UNIQUE (ClassID, FieldName)",
     "($Table, {0}.ClassID)"},
    {c_tnDomains, SystemTable::Engine, system_columns::kDomains,
     "Definition BLOB, Version BIGINT, MinValue NUMERIC, MaxValue NUMERIC, UNIQUE (DomainName)", "($Domain, {0}.ID)"},
    {c_tnSubtypes, SystemTable::Engine, system_columns::kSubtypes, "UNIQUE (ClassID, SubtypeCode)",
     "($Table, {0}.ClassID)"},
    {c_tnDefaultValues, SystemTable::Engine, system_columns::kDefaultValues, "UNIQUE (ClassID, Subtype, FieldName)",
     "($Table, {0}.ClassID)"},
    {c_tnValidationRules, SystemTable::Engine, system_columns::kValidationRules, nullptr,
     "(iif({0}.RuleType = $RelationshipRule, $RelationshipClass, $Table), {0}.ClassID)"},
    {c_tnAttributeRules, SystemTable::Engine, system_columns::kAttributeRules, nullptr,
     "($Table, (SELECT ClassID FROM vorn_ValidationRules WHERE ID = {0}.RuleID))"},
    {c_tnRelationshipClasses, SystemTable::Engine, system_columns::kRelationshipClasses,
     "SplitPolicy INTEGER, RelatesAttachments INTEGER, UNIQUE (Name)", "($RelationshipClass, {0}.ID)"},
    {c_tnRelationshipRules, SystemTable::Engine, system_columns::kRelationshipRules, nullptr,
     "($RelationshipClass, (SELECT ClassID FROM vorn_ValidationRules WHERE ID = {0}.RuleID))"},
    {c_tnTopologies, SystemTable::Engine, system_columns::kTopologies, "UNIQUE (Name)", "($Topology, {0}.ID)"},
    {c_tnTopoClasses, SystemTable::Engine, system_columns::kTopoClasses, nullptr,
     "($Topology, {0}.TopologyID), ($Table, {0}.ClassID)"},
    {c_tnGeomNetworks, SystemTable::Engine, system_columns::kGeomNetworks, "UNIQUE (Name)",
     "($GeometricNetwork, {0}.ID)"},
    {c_tnReplicas, SystemTable::Engine, system_columns::kReplicas, "Definition BLOB", "($Container, {0}.ID)"},
    {c_tnReplicaDatasets, SystemTable::Engine, system_columns::kReplicaDatasets},
    {c_tnRangeDomains, SystemTable::DomainView, system_columns::kRangeDomains,
     "SELECT ID, MinValue, MaxValue FROM vorn_Domains WHERE DomainType = $RangeDomain"},
    {c_tnCodedValueDomains, SystemTable::DomainView, system_columns::kCodedValueDomains,
     "SELECT ID, Definition FROM vorn_Domains WHERE DomainType = $CodedValueDomain"},
    {c_tnTopoRules, SystemTable::Plain, system_columns::kTopoRules},
    {c_tnEdgeConnRules, SystemTable::Plain, system_columns::kEdgeConnRules},
    {c_tnJnConnRules, SystemTable::Plain, system_columns::kJnConnRules},
    {c_tnNetworks, SystemTable::Plain, system_columns::kNetworks},
    {c_tnNetWeightAsocs, SystemTable::Plain, system_columns::kNetWeightAsocs},
    {c_tnExtensionDatasets, SystemTable::Plain, system_columns::kExtensionDatasets},
    {c_tnRasterCatalogs, SystemTable::Plain, system_columns::kRasterCatalogs},
    {c_tnReplicasEx, SystemTable::Plain, system_columns::kReplicasEx},
    {c_tnReplicaLog, SystemTable::Log, system_columns::kReplicaLog},
    {c_tnReplicaChanges, SystemTable::Log, system_columns::kReplicaChanges},
    {c_tnUserMetadata, SystemTable::Untracked, system_columns::kUserMetadata, "UNIQUE (Name, DatasetType)"},
    {c_tnRelease, SystemTable::Untracked, system_columns::kRelease},
};

// The declared type decides the type of the field when a client opens the table.
const char* declarationOf(system_columns::Type type) {
  using enum system_columns::Type;
  // SQLite derives the affinity from these words. DATETIME alone would be numeric, and the added
  // TEXT keeps dates as strings. NOCASE also applies to the UNIQUE constraints, so "Roads" and
  // "ROADS" cannot both be names. Only Key has AUTOINCREMENT, and with it a row in
  // sqlite_sequence.
  switch (type) {
    case Key:
      return "INTEGER PRIMARY KEY AUTOINCREMENT";
    case ClassKey:
      return "INTEGER PRIMARY KEY";
    case BigInteger:
      return "BIGINT";
    case Flag:
      return "SMALLINT";
    case Number:
      return "NUMERIC";
    case Text:
      return "TEXT";
    case Name:
      return "TEXT COLLATE NOCASE";
    case Date:
      return "DATETIME TEXT";
    case Blob:
      return "BLOB";
    case Integer:
    case Optional:
      break;
  }
  return "INTEGER";
}

std::string creationSql(const SystemTable& table) {
  const bool isView = table.kind == SystemTable::DomainView;
  std::string columns;
  for (const auto& column : table.columns) {
    addToSqlList(columns, toUtf8(column.name));
    if (!isView) columns += fmt::format(" {}", declarationOf(column.type));
  }
  // The view's columns are named by position, so its SELECT must return as many values as
  // `columns` has entries, in the same order.
  if (isView) return fmt::format("CREATE VIEW {} ({}) AS {};", table.sqlName(), columns, withNumbers(table.more));
  if (table.more) columns += fmt::format(", {}", table.more);
  return fmt::format("CREATE TABLE {} ({});", table.sqlName(), columns);
}

// The token is random because a counter would go back with a rollback, and then repeat a value for other contents.
// Owners are recorded only while there is a release record. Rows without an owner are ignored.
std::string triggerSql(std::string_view table, std::string_view event, const char* owners = nullptr) {
  // The name goes in without quotes or escapes, so it must be a plain identifier. The UPDATE does
  // nothing unless the table already has its row in kChangesTable.
  std::string sql = fmt::format(
      "CREATE TRIGGER {0}{1}_{2} AFTER {1} ON {2} BEGIN "
      "UPDATE {3} SET Token = random() WHERE TableName = '{2}'; ",
      kSystemPrefix, event, table, kChangesTable);
  // The join with vorn_CatalogRelease yields no rows while that table is empty. OR IGNORE skips
  // datasets that are already listed, and also owners with a null id, such as the network of a
  // feature class that is in none, because the primary key of a WITHOUT ROWID table refuses nulls.
  // A deleted row exists only as OLD.
  if (owners)
    sql += fmt::format("INSERT OR IGNORE INTO {} SELECT owner.* FROM vorn_CatalogRelease, (VALUES {}) AS owner; ",
                       kUnpublishedTable,
                       fmt::format(fmt::runtime(withNumbers(owners)), event == "DELETE" ? "OLD" : "NEW"));
  return sql + "END";
}

// The tables that connect the datasets with their items in a catalog. An older file needs them once it is upgraded.
// vorn_ItemExtents has the bounds that the spatial index of a class had when the item was last updated.
std::string itemTablesSql() {
  return fmt::format(
      "CREATE TABLE {} (DatasetType INTEGER, DatasetID INTEGER, PRIMARY KEY (DatasetType, DatasetID)) WITHOUT ROWID;"
      "CREATE TABLE vorn_DatasetItems (DatasetType INTEGER, DatasetID INTEGER, UUID TEXT, "
      "PRIMARY KEY (DatasetType, DatasetID)) WITHOUT ROWID;"
      "CREATE TABLE vorn_ItemExtents (ClassID INTEGER PRIMARY KEY, XMin REAL, YMin REAL, XMax REAL, YMax REAL);",
      kUnpublishedTable);
}

}  // namespace

std::string SystemTable::sqlName() const {
  return kind == Engine ? kSystemPrefix + toUtf8(constant + kConstantPrefix.size()) : toUtf8(constant);
}

const SystemTable* findSystemTable(std::u16string_view constant) noexcept {
  // This rejects other names before the search. A name shorter than the prefix is fine, because
  // substr then returns all of it.
  if (!FoldCaseEqual()(constant.substr(0, kConstantPrefix.size()), kConstantPrefix)) return nullptr;
  const auto* found = std::ranges::find_if(
      kSystemTables, [&](const SystemTable& table) { return FoldCaseEqual()(table.constant, constant); });
  return found == std::end(kSystemTables) ? nullptr : found;
}

std::span<const SystemTable> systemTables() noexcept { return kSystemTables; }

std::string schemaTablesSql(FileKind kind) {
  // kChangesTable comes first because the loop inserts rows into it. The triggers may name
  // vorn_CatalogRelease before it exists, since SQLite looks up the tables in a trigger's body
  // only when it fires, and nothing here writes to an engine table.
  std::string sql =
      fmt::format("CREATE TABLE {} (TableName TEXT COLLATE NOCASE PRIMARY KEY, Token BIGINT) WITHOUT ROWID; {}",
                  kChangesTable, itemTablesSql());
  for (const SystemTable& table : kSystemTables) {
    if (kind == FileKind::Newer && !table.isInNewerFiles()) continue;
    sql += creationSql(table);
    // The connection keeps rolled-back ids from being used again, but only for sequences that already exist.
    if (table.kind == SystemTable::Engine && table.columns.front().type == system_columns::Type::Key)
      sql += fmt::format("INSERT INTO sqlite_sequence (name, seq) VALUES ('{}', 0);", table.sqlName());
    if (table.kind != SystemTable::Engine && table.kind != SystemTable::Plain) continue;
    // The row must exist for the triggers to have a token to change. It starts at 0 and becomes
    // random with the first change.
    sql += fmt::format("INSERT INTO {} VALUES ('{}', 0);", kChangesTable, table.sqlName());
    for (const char* event : kEvents) sql += triggerSql(table.sqlName(), event, table.owners) + ';';
  }
  if (kind == FileKind::Older) sql += "INSERT INTO GDB_Release VALUES (2, 3, 0);";
  // The indexes serve lookups of rules by class and by rule. vorn_CatalogRelease starts empty in
  // both kinds of files, so usesCatalog is false until a release is recorded. The last statement
  // has no semicolon, so a caller that appends more SQL must add one.
  return sql +
         "CREATE INDEX vorn_RulesOfClass ON vorn_ValidationRules (ClassID);"
         "CREATE INDEX vorn_RulesOfRule ON vorn_AttributeRules (RuleID);"
         "CREATE TABLE vorn_CatalogRelease (Major INTEGER, Minor INTEGER, Bugfix INTEGER)";
}

void trackChanges(Connection& connection, std::string_view table) {
  // REPLACE overwrites a row left by an earlier table of this name, and the random token makes the
  // new table look changed to whoever remembers the old one. A second call for the same table
  // fails, because its triggers already exist.
  connection.run(fmt::format("INSERT OR REPLACE INTO {} VALUES (?, random())", kChangesTable), table);
  for (const char* event : kEvents) connection.run(triggerSql(table, event));
}

bool hasTable(Connection& connection, std::string_view sqlName) {
  return connection.prepare("SELECT 1 FROM pragma_table_info(?)", sqlName).number();
}

std::string withNumbers(std::string sql) {
  constexpr std::pair<std::string_view, int32_t> kNumbers[] = {
      {"$Domain", vornDTAny},
      {"$RangeDomain", vornDTRange},
      {"$CodedValueDomain", vornDTCodedValue},
      {"$Container", vornDTContainer},
      {"$FeatureDataset", vornDTFeatureDataset},
      {"$GeometricNetwork", vornDTGeometricNetwork},
      {"$Topology", vornDTTopology},
      {"$Table", vornDTTable},
      {"$RelationshipClass", vornDTRelationshipClass},
      {"$RelationshipRule", kRelationshipRule},
  };
  // No name here is the beginning of another, so their order does not matter. A new name that
  // begins with an existing one would have to precede it, or its first part would be replaced
  // alone. Each search starts over from the front and ends because the numbers contain no $.
  for (const auto& [name, number] : kNumbers)
    for (size_t at; (at = sql.find(name)) != sql.npos;) sql.replace(at, name.size(), std::to_string(number));
  return sql;
}

bool usesCatalog(Connection& connection) {
  constexpr auto release = GdbCatalogUtil::kCatalogRelease;
  // Row values compare from left to right, so 3.1.0 counts as later than 3.0.5. A record of a
  // later release than the required one is accepted too.
  return connection
      .prepare("SELECT 1 FROM vorn_CatalogRelease WHERE (Major, Minor, Bugfix) >= (?, ?, ?)", release.major,
               release.minor, release.bugfix)
      .number();
}

int64_t reserveDatasetId(Connection& connection, std::string_view engineTable) {
  if (!usesCatalog(connection)) return 0;
  // The id must be free in both tables. If GDB_Items has reached 40 and the engine table 37, the
  // result is 41. Engine tables share the sequence of GDB_Items, so two datasets of different
  // types do not get the same ObjectID.
  const int64_t id =
      connection.prepare("SELECT 1 + max(seq) FROM sqlite_sequence WHERE name IN ('GDB_Items', ?)", engineTable)
          .number();
  // This needs an existing sequence row for GDB_Items. The engine table's own sequence follows
  // when a row is inserted with the id.
  connection.run("UPDATE sqlite_sequence SET seq = ? WHERE name = 'GDB_Items'", id);
  return id;
}

}  // namespace vorn::storage

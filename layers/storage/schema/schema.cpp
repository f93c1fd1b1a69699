#include "storage/schema/schema.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include <vorn/class_ids.h>
#include <vorn/errors.h>

#include "core/schema/field_types.h"
#include "core/schema/stored_values.h"
#include "core/sql/new_names.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "framework/text/utf8.h"
#include "storage/datasets/dataset_rows.h"
#include "storage/datasets/named_records.h"
#include "storage/schema/attribute_rules.h"
#include "storage/schema/delta_tables.h"
#include "storage/schema/measure_fields.h"
#include "storage/schema/object_bytes.h"
#include "storage/schema/schema_tables.h"
#include "storage/schema/spatial_index.h"
#include "storage/schema/sql_tables.h"
#include "storage/schema/stored_members.h"
#include "storage/sqlite/values.h"

namespace vorn::storage {
namespace {

// Generates the GlobalID of a row that is inserted with SQL. It uses only built-in functions, so other tools can
// evaluate it.
constexpr char kNewGlobalId[] =
    "('{' || hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-A' || "
    "substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6)) || '}')";

std::string globalIdTrigger(const TableSchema& table, const FieldSchema& field) {
  return quotedName(toUtf16(fmt::format("{}global_{}_", kSystemPrefix, table.id)) + field.name);
}

// Fills a new GlobalID column. ADD COLUMN does not allow a computed default, so a trigger fills later rows.
void fillGlobalIds(Connection& connection, const TableSchema& table, const FieldSchema& field) {
  const std::string update = fmt::format("UPDATE {} SET {} = {}", table.sqlName, field.sqlName, kNewGlobalId);
  connection.run(update);
  if (table.id < 0) return;
  connection.run(
      fmt::format("CREATE TRIGGER {0} AFTER INSERT ON {1} WHEN NEW.{2} IS NULL BEGIN {3} WHERE {4} = NEW.{4}; END",
                  globalIdTrigger(table, field), table.sqlName, field.sqlName, update, kRowId));
}

// Fills a new column that is not nullable.
void fillRequiredField(Connection& connection, const TableSchema& table, const FieldSchema& field) {
  if (!connection.prepare(fmt::format("SELECT EXISTS (SELECT 1 FROM {})", table.sqlName)).number()) return;
  Variant value = field.defaultValue;
  if (value.isNull() && !hasValue(MerivalUtil::AssignDefaultValueBasic(field.type, value)))
    throw Failure(error::FieldNotNullable, u"The rows of " + table.name + u" have no value for the field " +
                                               field.name + u", which is not nullable and has no default value.");
  requireStorable(value, {.name = field.name, .type = field.type, .length = field.length, .isNullable = false});
  Statement update = connection.prepare(fmt::format("UPDATE {} SET {} = ?", table.sqlName, field.sqlName));
  std::string memory;
  bindValue(update, 1, field.type, value, memory);
  update.run();
}

std::string columnSql(const FieldSchema& field) {
  const auto* known = std::ranges::find(kFieldTypes, field.type, &FieldTypeInfo::type);
  if (known == std::end(kFieldTypes))
    throw Failure(error::InvalidFieldType, u"The type of the field " + field.name + u" cannot be stored.");
  if (field.type == vornFieldTypeString && field.length > 0)
    return fmt::format("{} VARCHAR({})", field.sqlName, field.length);
  return fmt::format("{} {}", field.sqlName, known->column);
}

// Whether the table of a class exists. A table without AUTOINCREMENT that lacks a field of the class, or whose
// ObjectIDs are not its key, is not that table: another program has dropped it, and created one of the same name.
// SQLite looks these names up in memory, but would read its schema table from the file.
bool hasTable(Connection& connection, int64_t classId, const char* name) {
  int isKey = 0, isAutoIncremented = 0;
  const auto has = [&](const char* column) {
    const int result = sqlite3_table_column_metadata(connection.get(), "main", name, column, nullptr, nullptr, nullptr,
                                                     &isKey, &isAutoIncremented);
    // What is dropped loses its metadata, so a lack of memory must not count as a dropped table.
    if (result != SQLITE_OK && result != SQLITE_ERROR) throw Failure(error::DatabaseError);
    return result == SQLITE_OK;
  };
  if (!has(kRowId)) return false;
  if (isAutoIncremented) return true;
  Statement fields = connection.prepare("SELECT FieldName, Type FROM vorn_FieldInfo WHERE ClassID = ?", classId);
  while (fields.step())
    if (!has(std::string(fields.characters(0)).c_str()) || (fields.integer(1) == vornFieldTypeOID && !isKey))
      return false;
  return true;
}

struct Identity {
  std::u16string name;
  int32_t id;  // -1 if the table is not in the system tables
  int64_t version;
  friend bool operator==(const Identity&, const Identity&) = default;
};

// Finds a table that the system tables describe.
std::optional<Identity> findClassTable(Connection& connection, std::u16string_view name) {
  // Running the statement brings the schema that SQLite keeps in memory up to date.
  Statement row = connection.prepare("SELECT Name, ID, Version FROM vorn_ObjectClasses WHERE Name = ?", name);
  if (!row.step() || !hasTable(connection, row.integer(1), std::string(row.characters(0)).c_str())) return {};
  return Identity{row.text(0), static_cast<int32_t>(row.integer(1)), row.integer(2)};
}

std::optional<Identity> findTable(Connection& connection, std::u16string_view name) {
  // sqlite_schema has no index, so a described table is not looked up there.
  if (auto described = findClassTable(connection, name)) return described;
  Statement table = connection.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? COLLATE ICUFOLDCASE", name);
  if (!table.step()) return {};
  if (auto described = findClassTable(connection, table.text(0))) return described;  // its name has another case
  return Identity{table.text(0), -1, static_cast<int64_t>(std::hash<std::string_view>()(table.characters(1)))};
}

void requireName(std::u16string_view name, HRESULT invalid, HRESULT keyword) {
  const NameFault fault = faultOfNewName(name);
  if (fault == NameFault::Keyword) throw Failure(keyword, std::u16string(name) + u": this is a word of SQL.");
  if (fault != NameFault::None) throw Failure(invalid, std::u16string(name));
}

// The engine's own statements use these names beside those of the fields.
void requireQuotableName(std::u16string_view name) {
  if (name.empty() || name.find(u'\0') != name.npos || FoldCaseEqual()(name, toUtf16(kRowId)) ||
      FoldCaseEqual()(name.substr(0, 5), u"vorn$"))
    throw Failure(error::InvalidFieldName, std::u16string(name));
}

// Validates a list of fields. Those before `firstNew` already exist, so they need not follow the rules.
void requireFields(const std::vector<FieldSchema>& fields, FieldRules rules, size_t firstNew = 0) {
  int keys = 0;
  int shapes = 0;
  bool addsShape = false;
  for (size_t i = 0; i < fields.size(); ++i) {
    if (rules == FieldRules::AnyResult)
      requireQuotableName(fields[i].name);
    else if (i >= firstNew)
      requireName(fields[i].name, error::InvalidFieldName, error::FieldNameIsKeyword);
    for (size_t j = 0; j < i; ++j)  // attribute rules could not tell "Maße" from "MASSE"
      if (FoldCaseEqual()(fields[i].name, fields[j].name)) throw Failure(error::FieldExists, fields[i].name);
    keys += fields[i].type == vornFieldTypeOID;
    shapes += fields[i].type == vornFieldTypeGeometry;
    addsShape |= fields[i].type == vornFieldTypeGeometry && i >= firstNew;
  }
  if (fields.empty()) throw Failure(error::FieldError, u"A table needs a field.");
  if (keys > 1) throw Failure(error::SeveralOidFields);
  if (!addsShape || rules == FieldRules::AnyResult) return;
  if (shapes > 1) throw Failure(error::SeveralGeometryFields);
  if (!keys) throw Failure(error::NoOidField, u"A table with a shape field needs an ObjectID field.");
}

// A missing spatial reference is not an error here, so its error information is discarded.
Ref<ISpatialReference> referenceOrNull(IGeometryDef& definition) {
  Ref<ISpatialReference> reference;
  if (!hasValue(definition.get_SpatialReference(reference.out()))) static_cast<void>(SetErrorInfo(0, nullptr));
  return reference;
}

constexpr StoredMember<FieldSchema> kFieldMembers[] = {
    storedMember<&FieldSchema::name>("FieldName"),      storedMember<&FieldSchema::alias>("AliasName"),
    storedMember<&FieldSchema::model>("ModelName"),     storedMember<&FieldSchema::domain>("DefaultDomainName"),
    storedMember<&FieldSchema::required>("IsRequired"), storedMember<&FieldSchema::domainFixed>("IsSubtypeFixed"),
    storedMember<&FieldSchema::editable>("IsEditable"), storedMember<&FieldSchema::nullable>("IsNullable"),
    storedMember<&FieldSchema::type>("Type"),           storedMember<&FieldSchema::length>("Length"),
    storedMember<&FieldSchema::precision>("Precision"), storedMember<&FieldSchema::scale>("Scale"),
};

void saveField(Connection& connection, int32_t classId, int position, const FieldSchema& field) {
  Statement insert = connection.prepare(
      fmt::format("INSERT INTO vorn_FieldInfo ({}, ClassID, Position, Definition, DefaultValueString, "
                  "DefaultValueNumber) VALUES ({}, ?, ?, ?, ?, ?)",
                  columnsOf(kFieldMembers), parametersFor(kFieldMembers)));
  bindMembers(insert, kFieldMembers, field);
  int next = std::size(kFieldMembers) + 1;
  insert.bind(next++, classId);
  insert.bind(next++, position);
  Ref<IByteBufferStream> definition;  // the field's own, if it has one
  if (field.rasterDef || field.geometryDef) {
    definition = field.rasterDef ? bytesOf(field.rasterDef) : bytesOf(field.geometryDef);
    bindBytes(insert, next, *definition);
  }
  ++next;
  std::string memory;
  if (!field.defaultValue.isNull())
    bindValue(insert, isNumber(field.defaultValue) ? next + 1 : next, field.type, field.defaultValue, memory);
  insert.run();
}

void readFieldDefinition(std::string_view bytes, FieldSchema& field) {
  constexpr char16_t kDamaged[] = u"The definition of a field is damaged.";
  if (field.type == vornFieldTypeRaster) {
    field.rasterDef = objectOf<IRasterDef>(bytes, kDamaged);
  } else {
    field.geometryDef = objectOf<IGeometryDef>(bytes, kDamaged);
    field.reference = referenceOrNull(*field.geometryDef);
  }
}

std::vector<FieldSchema> loadFields(Connection& connection, int32_t classId) {
  std::vector<FieldSchema> fields;
  Statement rows = connection.prepare(
      fmt::format("SELECT {}, coalesce(DefaultValueNumber, DefaultValueString), Definition FROM vorn_FieldInfo "
                  "WHERE ClassID = ? ORDER BY Position",
                  columnsOf(kFieldMembers)),
      classId);
  constexpr int kDefaultValue = std::size(kFieldMembers), kDefinition = kDefaultValue + 1;
  while (rows.step()) {
    FieldSchema& field = fields.emplace_back();
    readMembers(rows, kFieldMembers, field);
    if (!rows.isNull(kDefaultValue)) ValueReader(field.type).read(rows.get(), kDefaultValue, field.defaultValue);
    field.sqlName = quotedName(field.name);
    if (!rows.isNull(kDefinition)) readFieldDefinition(rows.blob(kDefinition), field);
  }
  return fields;
}

constexpr StoredMember<TableSchema> kClassMembers[] = {
    // of vorn_ObjectClasses
    storedMember<&TableSchema::name>("Name"),          storedMember<&TableSchema::alias>("AliasName"),
    storedMember<&TableSchema::model>("ModelName"),    storedMember<&TableSchema::rowClass>("CLSID"),
    storedMember<&TableSchema::extension>("EXTCLSID"), storedMember<&TableSchema::defaultSubtype>("DefaultSubtype"),
};
constexpr StoredMember<TableSchema> kShapeMembers[] = {
    // of vorn_FeatureClasses
    storedMember<&TableSchema::featureType>("FeatureType"),
    storedMember<&TableSchema::geometryType>("GeometryType"),
};

void loadShapes(Connection& connection, TableSchema& table) {
  Statement row =
      connection.prepare(fmt::format("SELECT {}, GeometryDef, coalesce(DatasetID, -1) FROM vorn_FeatureClasses "
                                     "JOIN vorn_ObjectClasses ON ID = ObjectClassID WHERE ObjectClassID = ?",
                                     columnsOf(kShapeMembers)),
                         table.id);
  if (!row.step()) return;
  constexpr int kDefinition = std::size(kShapeMembers);
  readMembers(row, kShapeMembers, table);
  table.geometryDef = objectOf<IGeometryDef>(row.blob(kDefinition), u"The definition of a shape field is damaged.");
  table.reference = referenceOrNull(*table.geometryDef);
  table.container = static_cast<int32_t>(row.integer(kDefinition + 1));
}

// Loads the subtypes and their default values.
void loadSubtypes(Connection& connection, TableSchema& table) {
  Statement names = connection.prepare(
      "SELECT SubtypeCode, SubtypeName FROM vorn_Subtypes WHERE ClassID = ? ORDER BY SubtypeCode", table.id);
  while (names.step()) table.subtypes.push_back({static_cast<int32_t>(names.integer(0)), names.text(1)});
  Statement values = connection.prepare(
      "SELECT Subtype, FieldName, coalesce(DefaultNumber, DefaultString) FROM vorn_DefaultValues WHERE ClassID = ?",
      table.id);
  while (values.step()) {
    SubtypeDefault value{static_cast<int32_t>(values.integer(0)), table.find(values.text(1)), {}};
    if (value.field < 0) continue;
    ValueReader(table.fields[value.field].type).read(values.get(), 2, value.value);
    table.subtypeDefaults.push_back(std::move(value));
  }
}

}  // namespace

bool isOwnTable(Connection& connection, std::u16string_view name) {
  return isSystemTable(name) || findClassTable(connection, name);
}

std::string quotedName(std::u16string_view name) {
  std::string result = "\"";
  for (const char c : toUtf8(name)) result.append(c == '"' ? 2 : 1, c);
  return result + '"';
}

// A table that was made with SQL may have both "Maße" and "MASSE", so full case folding decides only if no name has the
// same letters. IFields::FindField has the same rule.
int TableSchema::find(std::u16string_view field) const noexcept {
  int similar = -1;
  for (int i = 0; i < std::ssize(fields); ++i) {
    if (!FoldCaseEqual()(fields[i].name, field)) continue;
    if (wcsicmp(fields[i].name, field) == 0) return i;
    if (similar < 0) similar = i;
  }
  return similar;
}

int TableSchema::findType(vornFieldType type) const noexcept {
  const auto found = std::ranges::find(fields, type, &FieldSchema::type);
  return found == fields.end() ? -1 : static_cast<int>(found - fields.begin());
}

void TableSchema::locateFields() {
  key = findType(vornFieldTypeOID);
  shape = findType(vornFieldTypeGeometry);
  globalId = findType(vornFieldTypeGlobalID);
  locateMeasureFields(*this);
}

namespace {

bool beginsWith(std::u16string_view name, std::u16string_view prefix) noexcept {
  return FoldCaseEqual()(name.substr(0, prefix.size()), prefix);
}

}  // namespace

bool isEngineTable(std::u16string_view name) noexcept {
  return beginsWith(name, u"vorn_") || beginsWith(name, u"sqlite_");
}

bool isSystemTable(std::u16string_view name) noexcept { return isEngineTable(name) || beginsWith(name, u"GDB_"); }

void requireTableName(std::u16string_view name) {
  requireName(name, error::InvalidName, error::InvalidName);
  if (isSystemTable(name))
    throw Failure(error::InvalidName, std::u16string(name) + u": this name is reserved for a system table.");
}

TableSchema loadTable(Connection& connection, std::u16string_view name, UntypedColumns untyped) {
  const auto found = findTable(connection, name);
  if (!found) throw Failure(error::TableNotFound, std::u16string(name));
  TableSchema table;
  table.name = found->name;
  table.id = found->id;
  table.version = found->version;
  table.sqlName = quotedName(table.name);
  Statement row = connection.prepare(
      fmt::format("SELECT {}, SubtypeField FROM vorn_ObjectClasses WHERE ID = ?", columnsOf(kClassMembers)), table.id);
  if (row.step()) {
    readMembers(row, kClassMembers, table);
    if (table.rowClass == CLSID_AttributedRelationship)
      table.relationshipClass = relationshipClassOfTable(connection, table.name);
    loadShapes(connection, table);
    table.fields = loadFields(connection, table.id);
    constexpr int kSubtypeField = std::size(kClassMembers);
    table.subtype = row.isNull(kSubtypeField) ? -1 : table.find(row.text(kSubtypeField));
    if (table.subtype >= 0) loadSubtypes(connection, table);
  } else {
    describeSqlTable(connection, table, untyped);
  }
  table.locateFields();
  // Record sets save their tables with plain rows, but validation and relationship classes need objects.
  if (table.id >= 0 && table.key >= 0 && table.rowClass == CLSID_Row) table.rowClass = CLSID_Object;
  return table;
}

bool isCurrent(Connection& connection, const TableSchema& table) {
  auto found = findTable(connection, table.name);
  if (found && table.isView) {  // its columns may change with its tables
    try {
      found->version ^= versionOfView(connection, table);
    } catch (const Failure&) {
      return false;  // its query is no longer valid
    }
  }
  return found == Identity{table.name, table.id, table.version};
}

std::u16string currentName(Connection& connection, const TableSchema& table) {
  std::u16string name = table.name;
  if (table.id >= 0) {
    Statement row = connection.prepare("SELECT Name FROM vorn_ObjectClasses WHERE ID = ?", table.id);
    name = row.step() ? row.text(0) : u"";
  }
  const auto found = findTable(connection, name);
  return found && found->id == table.id ? name : std::u16string();
}

void touchTable(Connection& connection, const TableSchema& table) {
  connection.run("UPDATE vorn_ObjectClasses SET Version = random() WHERE ID = ?", table.id);
  connection.history().announceSchemaChange();
}

void createTable(Connection& connection, TableSchema table, FieldRules rules) {
  if (rules != FieldRules::CatalogTable) requireTableName(table.name);
  requireFields(table.fields, rules);
  table.locateFields();
  if (table.shape >= 0 && !table.geometryDef) throw Failure(error::NoGeometryDef, table.fields[table.shape].name);
  table.sqlName = quotedName(table.name);
  std::string columns;
  for (FieldSchema& field : table.fields) {
    field.sqlName = quotedName(field.name);
    addToSqlList(columns, columnSql(field));
    if (field.type == vornFieldTypeGlobalID) columns += fmt::format(" DEFAULT {}", kNewGlobalId);
  }
  // Without a key, SQLite would give the rowid of a deleted row to a new one, and compacting the file would renumber
  // the rows.
  if (table.key < 0) columns += fmt::format(", {} INTEGER PRIMARY KEY AUTOINCREMENT", toUtf8(kHiddenKey));

  Connection::Change change(connection);
  purgeDroppedTables(connection);  // one of them may have the name
  if (isNameTaken(connection, table.name)) throw Failure(error::TableExists, table.name);
  dropLeftDeltaTable(connection, table.name);
  connection.run(fmt::format("CREATE TABLE {} ({})", table.sqlName, columns));
  // SQLite would add the sequence with the first row, and a rollback would remove it again, so that IssuedRowids could
  // not raise it. The records of a delta table have the ids of other rows. With a sequence that is above them all,
  // inserting one does not write the sequence.
  connection.run(
      "INSERT INTO sqlite_sequence SELECT ?1, ?2 WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = ?1)",
      table.name, isDeltaTable(table) ? int64_t{1} << 62 : int64_t{0});
  Statement insertClass =
      connection.prepare(fmt::format("INSERT INTO vorn_ObjectClasses ({}, DatasetID, ID, Version) "
                                     "VALUES ({}, nullif(?, -1), nullif(?, 0), random())",
                                     columnsOf(kClassMembers), parametersFor(kClassMembers)));
  bindMembers(insertClass, kClassMembers, table);
  insertClass.bind(std::size(kClassMembers) + 1, table.container);
  insertClass.bind(std::size(kClassMembers) + 2, reserveDatasetId(connection, "vorn_ObjectClasses"));
  insertClass.run();
  table.id = static_cast<int32_t>(sqlite3_last_insert_rowid(connection.get()));
  for (size_t i = 0; i < table.fields.size(); ++i)
    saveField(connection, table.id, static_cast<int>(i), table.fields[i]);
  if (table.shape >= 0) {
    const auto definition = bytesOf(table.geometryDef);
    Statement insert = connection.prepare(
        fmt::format("INSERT INTO vorn_FeatureClasses ({}, ObjectClassID, ShapeField, GeometryDef) VALUES ({}, ?, ?, ?)",
                    columnsOf(kShapeMembers), parametersFor(kShapeMembers)));
    bindMembers(insert, kShapeMembers, table);
    int next = std::size(kShapeMembers) + 1;
    insert.bind(next++, table.id);
    insert.bind(next++, std::u16string_view(table.fields[table.shape].name));
    bindBytes(insert, next, *definition);
    insert.run();
    createSpatialIndex(connection, table);
    locateMeasureFields(table);
    for (const int field : {table.length, table.area}) startMeasuring(connection, table, field);
  }
  History& history = connection.history();
  history.schemaWithAllTables() = history.schemaMark();  // so that many tables can be created quickly
  change.commit();
}

void dropTable(Connection& connection, const TableSchema& table) {
  Connection::Change change(connection);
  requireDeletableClass(connection, table.id);
  connection.run(fmt::format("DROP {} {}", table.isView ? "VIEW" : "TABLE", table.sqlName));
  deleteRecordsOf(connection, table.name);  // also of a table without a class id, which is not purged
  dropDependentTables(connection, table.id);
  purgeDroppedTables(connection);
  change.commit();
}

namespace {

// Renames a table or drops a column. SQLite refuses both if the query of any view is invalid, or would be afterwards.
// Its message names the view, but Connection reports it as a missing table or column. Throws `refusal` instead.
void alterTable(Connection& connection, const std::string& sql, HRESULT refusal) {
  try {
    connection.run(sql);
  } catch (const Failure& failure) {
    if (!isOfBrokenView(failure)) throw;
    throw Failure(refusal, failure.message);
  }
}

// If another program has renamed the table, its triggers still exist. Those of the spatial index would fail without it,
// and the others would prevent their columns from being dropped.
void dropTriggers(Connection& connection, int32_t classId) {
  std::vector<std::u16string> names;
  for (const char* kind : {"shapes", "area", "length", "global"}) {
    Statement triggers = connection.prepare("SELECT name FROM sqlite_schema WHERE type = 'trigger' AND name GLOB ?",
                                            fmt::format("{}{}_{}_*", kSystemPrefix, kind, classId));
    while (triggers.step()) names.push_back(triggers.text(0));
  }
  for (const std::u16string& name : names) connection.run("DROP TRIGGER " + quotedName(name));
}

}  // namespace

void renameTable(Connection& connection, const TableSchema& table, std::u16string_view name) {
  requireTableName(name);
  Connection::Change change(connection);
  requireRenamableClass(connection, table.id);
  purgeDroppedTables(connection);  // one of them may have the name
  if (findDeltaTable(connection, table.id))
    renameTable(connection, loadTable(connection, table.name + kDeltaSuffix), std::u16string(name) + kDeltaSuffix);
  std::string from = table.sqlName;
  const auto rename = [&](const std::string& to) {
    alterTable(connection, fmt::format("ALTER TABLE {} RENAME TO {}", from, to), error::InvalidSql);
    from = to;
  };
  if (FoldCaseEqual()(name, table.name))
    rename(fmt::format("{}renamed", kSystemPrefix));  // SQLite rejects a rename that changes only the case
  else if (isNameTaken(connection, name))
    throw Failure(error::TableExists, std::u16string(name));
  // A dropped table may have left a sequence under the new name, which would hide this table's own.
  connection.run("DELETE FROM sqlite_sequence WHERE name = ?", name);
  rename(quotedName(name));
  connection.run("UPDATE vorn_ObjectClasses SET Name = ? WHERE ID = ?", name, table.id);
  connection.run("UPDATE vorn_RelationshipClasses SET Name = ? WHERE ID = ?", name, table.relationshipClass);
  renameInRecords(connection, table.name, name);
  ++connection.history().renames();
  touchTable(connection, table);
  change.commit();
}

std::vector<DroppedTable> findDroppedTables(Connection& connection) {
  std::vector<DroppedTable> tables;
  Statement classes = connection.prepare("SELECT ID, Name FROM vorn_ObjectClasses");
  while (classes.step())
    if (!hasTable(connection, classes.integer(0), std::string(classes.characters(1)).c_str()))
      tables.push_back({static_cast<int32_t>(classes.integer(0)), classes.text(1)});
  return tables;
}

void purgeDroppedTables(Connection& connection) {
  History& history = connection.history();
  SchemaMark& checked = history.schemaWithAllTables();
  if (checked == history.schemaMark()) return;
  const auto tables = findDroppedTables(connection);
  if (tables.empty()) {
    checked = history.schemaMark();
    return;
  }
  Connection::Change change(connection);
  for (const auto& [id, name] : tables) {
    detachClass(connection, id);
    dropTriggers(connection, id);
    connection.run("DROP TABLE IF EXISTS " + spatialIndexName(id));
    deleteRecordsOf(connection, name);
    connection.run("DELETE FROM vorn_FeatureClasses WHERE ObjectClassID = ?", id);
    connection.run(
        "DELETE FROM vorn_AttributeRules WHERE RuleID IN (SELECT ID FROM vorn_ValidationRules WHERE ClassID = ?)", id);
    connection.run("DELETE FROM vorn_ValidationRules WHERE ClassID = ? AND RuleType IS NOT ?", id, kRelationshipRule);
    for (const char* table : {"Subtypes", "DefaultValues", "FieldInfo"})
      connection.run(fmt::format("DELETE FROM vorn_{} WHERE ClassID = ?", table), id);
    connection.run("DELETE FROM vorn_ObjectClasses WHERE ID = ?", id);
  }
  change.commit();
}

void addField(Connection& connection, const TableSchema& table, FieldSchema field) {
  TableSchema extended = table;
  field.sqlName = quotedName(field.name);
  extended.fields.push_back(std::move(field));
  requireFields(extended.fields, FieldRules::Strict, table.fields.size());
  locateMeasureFields(extended);
  const FieldSchema& added = extended.fields.back();
  if (added.isKey() || added.type == vornFieldTypeGeometry)
    throw Failure(error::InvalidFieldType,
                  u"An ObjectID or shape field cannot be added to an existing table: " + added.name);
  Connection::Change change(connection);
  connection.run(fmt::format("ALTER TABLE {} ADD COLUMN {}", table.sqlName, columnSql(added)));
  {
    // To the triggers of other programs, filling the new field is no edit.
    const Connection::Settings withoutTriggers(connection, {SQLITE_DBCONFIG_ENABLE_TRIGGER});
    if (added.type == vornFieldTypeGlobalID)
      fillGlobalIds(connection, table, added);
    else if (!added.nullable)
      fillRequiredField(connection, table, added);
  }
  startMeasuring(connection, extended, static_cast<int>(table.fields.size()));
  if (table.id >= 0) {
    const int64_t position =
        connection.prepare("SELECT 1 + max(Position) FROM vorn_FieldInfo WHERE ClassID = ?", table.id).number();
    saveField(connection, table.id, static_cast<int>(position), added);
    touchTable(connection, table);
  }
  change.commit();
}

void deleteField(Connection& connection, const TableSchema& table, int field) {
  const FieldSchema& deleted = table.fields[field];
  if (field == table.key || field == table.shape || field == table.subtype)
    throw Failure(error::FieldError, u"The field " + deleted.name + u" is required and cannot be deleted.");
  Connection::Change change(connection);
  requireNoRelationshipKey(connection, table.id, deleted.name);
  std::vector<std::string> indexes;
  {
    Statement found = connection.prepare(
        "SELECT DISTINCT list.name FROM pragma_index_list(?) AS list, pragma_index_info(list.name) AS info "
        "WHERE list.origin = 'c' AND info.name = ? COLLATE NOCASE",
        table.name, deleted.name);
    while (found.step()) indexes.push_back(quotedName(found.text(0)));
  }
  for (const std::string& index : indexes) connection.run("DROP INDEX " + index);
  if (deleted.type == vornFieldTypeGlobalID)
    connection.run("DROP TRIGGER IF EXISTS " + globalIdTrigger(table, deleted));
  stopMeasuring(connection, table, field);
  alterTable(connection, fmt::format("ALTER TABLE {} DROP COLUMN {}", table.sqlName, deleted.sqlName),
             error::FieldError);
  if (table.id >= 0) {
    deleteAttributeRules(connection, table.id, std::nullopt, deleted.name);
    for (const char* part : {"DefaultValues", "FieldInfo"})
      connection.run(fmt::format("DELETE FROM vorn_{} WHERE ClassID = ? AND FieldName = ?", part), table.id,
                     deleted.name);
    touchTable(connection, table);
  }
  change.commit();
}

}  // namespace vorn::storage

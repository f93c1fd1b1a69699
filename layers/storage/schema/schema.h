// What a workspace knows of its tables, and the changes that keep the tables and this knowledge together.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/ref.h>
#include <vorn/schema.h>
#include <vorn/spatial_reference.h>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

struct FieldSchema {
  std::u16string name;
  std::u16string alias;  // empty: none of its own
  std::u16string model;
  vornFieldType type = vornFieldTypeInteger;
  int32_t length = 0;
  int32_t precision = 0;
  int32_t scale = 0;
  bool nullable = true;  // rows see to it, not the database
  bool required = false;
  bool editable = true;
  bool domainFixed = false;
  std::u16string domain;
  Variant defaultValue;  // VT_EMPTY: none
  std::string sqlName;   // as it stands in SQL

  bool isKey() const noexcept { return type == vornFieldTypeOID; }
};

// A table as it is until somebody changes it.
struct Subtype {
  int32_t code;
  std::u16string name;
};
struct SubtypeDefault {
  int32_t subtype;
  int field;
  Variant value;
};
struct TableSchema {
  int32_t id = -1;  // -1: a table that isn't described, whose fields follow from its columns
  std::u16string name;
  std::u16string alias;
  std::u16string model;
  Guid rowClass{};
  Guid extension{};  // zero: none
  std::vector<FieldSchema> fields;
  std::string sqlName;
  bool hasRowNumbers = true;  // a view has none
  int64_t version = 0;        // another number after every change
  Ref<IFields> fieldObjects;  // what clients get; see fields.h

  std::vector<Subtype> subtypes;
  std::vector<SubtypeDefault> subtypeDefaults;
  int32_t defaultSubtype = 0;

  // Of feature classes.
  int32_t featureType = 0;
  vornGeometryType geometryType = vornGeometryNull;
  Ref<IGeometryDef> geometryDef;
  Ref<ISpatialReference> reference;

  int key = -1;  // positions in `fields`; -1: none
  int shape = -1;
  int globalId = -1;
  int subtype = -1;

  int find(std::u16string_view field) const noexcept;  // -1: none
  int findType(vornFieldType type) const noexcept;     // the first one's position
  void locateFields();
};

// A name in SQL, whatever it holds.
std::string quotedName(std::u16string_view name);

// A row's number, whether its table has an ObjectID field or not.
inline constexpr char kRowId[] = "_rowid_";

// Raises TableNotFound.
TableSchema loadTable(Connection& connection, std::u16string_view name);
// Whether loadTable would give the same again.
bool isCurrent(Connection& connection, const TableSchema& table);
// The same table's name now, which another one may have renamed; empty when it was dropped.
std::u16string currentName(Connection& connection, const TableSchema& table);

// Whether a table of this name counts as one of the workspace's own.
bool isOwnTable(std::u16string_view name) noexcept;

struct TableEntry {
  std::u16string name;
  bool isFeatureClass;
};
// All but the workspace's own, by name.
std::vector<TableEntry> listTables(Connection& connection);

// All names are checked: what would not stand in SQL without quotes is refused.
void createTable(Connection& connection, TableSchema table);
void dropTable(Connection& connection, const TableSchema& table);
void renameTable(Connection& connection, const TableSchema& table, std::u16string_view name);
struct DroppedTable {
  int32_t id;
  std::u16string name;
};
// Clears away what is known of tables that SQL dropped.
std::vector<DroppedTable> forgetDroppedTables(Connection& connection);
void addField(Connection& connection, const TableSchema& table, FieldSchema field);
void deleteField(Connection& connection, const TableSchema& table, int field);
// Tells everybody that the table's description is another one now.
void touchTable(Connection& connection, const TableSchema& table);

}  // namespace vorn::storage

// Reads and changes table schemas. Each change updates the SQL table and the system tables atomically.
#pragma once

#include <cstdint>
#include <optional>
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
  std::u16string alias;  // empty if no alias was set
  std::u16string model;
  vornFieldType type = vornFieldTypeInteger;
  int32_t length = 0;
  int32_t precision = 0;
  int32_t scale = 0;
  bool nullable = true;  // enforced by RowWriter and the edit sessions, not by SQLite
  bool required = false;
  bool editable = true;
  bool domainFixed = false;
  bool isComputed = false;     // SQLite computes the values, and accepts none
  bool hasSqlDefault = false;  // SQLite has a value for new rows that have none
  // The declared type of the column if SQLite stores the string "05" in it as the number 5, otherwise empty.
  std::u16string numericColumnType;
  std::u16string domain;
  Variant defaultValue;  // VT_EMPTY if there is no default
  std::string sqlName;   // the quoted name
  Ref<IRasterDef> rasterDef;
  // Set only for the shape fields after the first, in a query or a scratch table, which the table's own members do not
  // describe.
  Ref<IGeometryDef> geometryDef;
  Ref<ISpatialReference> reference;

  bool isKey() const noexcept { return type == vornFieldTypeOID; }
};

struct Subtype {
  int32_t code;
  std::u16string name;
};
struct SubtypeDefault {
  int32_t subtype;
  int field;
  Variant value;
};

// The fields that a search selected, with what is derived from them, because most searches repeat a selection.
struct FieldSelection {
  std::u16string list;  // as in the filter
  std::vector<int> fields;
  std::string columns;          // in SQL
  Ref<IFields> fieldObjects{};  // for the rows; null until the first row is made
};
// A copy starts empty, because the copied schema may be changed.
struct LastSelection {
  LastSelection() = default;
  LastSelection(const LastSelection&) noexcept {}
  LastSelection& operator=(const LastSelection&) noexcept {
    value.reset();
    return *this;
  }
  std::optional<FieldSelection> value;
};

// A snapshot of a table's schema. After a schema change a new one is loaded.
struct TableSchema {
  int32_t id = -1;  // -1 if the table is not in the system tables; its fields are then derived from its columns
  std::u16string name;
  std::u16string alias;
  std::u16string model;
  Guid rowClass{};
  Guid extension{};                // zero if there is no class extension
  int32_t relationshipClass = -1;  // the id of the relationship class whose relationship table this is, or -1
  std::vector<FieldSchema> fields;
  std::string sqlName;
  bool isView = false;
  bool hasRowNumbers = true;  // false for views and WITHOUT ROWID tables
  int64_t version = 0;        // changes with every schema change
  Ref<IFields> fieldObjects;  // returned to clients; see fields.h
  // Inserts select every field, so a search for some fields must not replace that selection.
  mutable LastSelection lastSelection, wholeSelection;

  std::vector<Subtype> subtypes;
  std::vector<SubtypeDefault> subtypeDefaults;
  int32_t defaultSubtype = 0;

  // These are set only for feature classes.
  int32_t container = -1;  // the id of the feature dataset, or -1
  int32_t featureType = 0;
  vornGeometryType geometryType = vornGeometryNull;
  Ref<IGeometryDef> geometryDef;
  Ref<ISpatialReference> reference;

  int key = -1;  // positions in `fields`, or -1 if there is no such field
  int shape = -1;
  int globalId = -1;
  int subtype = -1;
  int length = -1;  // see measure_fields.h
  int area = -1;

  bool isMeasure(int field) const noexcept { return field >= 0 && (field == length || field == area); }
  // Both return the position of the first matching field, or -1.
  int find(std::u16string_view field) const noexcept;
  // Returns an empty string for the position -1.
  std::u16string_view nameOf(int field) const noexcept {
    return field < 0 ? std::u16string_view() : fields[field].name;
  }
  int findType(vornFieldType type) const noexcept;
  // Sets `key`, `shape`, `globalId`, `length` and `area` from `fields`.
  void locateFields();
};

// Quotes any name as an SQL identifier.
std::string quotedName(std::u16string_view name);

// The SQL name of the rowid. It works whether or not the table has an ObjectID field.
inline constexpr char kRowId[] = "_rowid_";
// The column that declares the rowid in the engine's tables without an ObjectID field. It is never shown as a field,
// not even in a view or a copy made with SQL. These may have several, with names like "vorn$row:1".
inline constexpr char16_t kHiddenKey[] = u"vorn$row";
inline bool isHiddenKey(std::u16string_view column) noexcept { return column.starts_with(kHiddenKey); }

// What becomes of a view's columns without a type, such as computed ones: Blob fields, or fields of the type of their
// first values, which takes the time of a search.
enum class UntypedColumns { Inferred, Blobs };

// Throws TableNotFound.
TableSchema loadTable(Connection& connection, std::u16string_view name,
                      UntypedColumns untyped = UntypedColumns::Inferred);
// Whether the stored schema is still the same as `table`.
bool isCurrent(Connection& connection, const TableSchema& table);
// Returns the table's current name, which differs after a rename, or an empty string if it was dropped.
std::u16string currentName(Connection& connection, const TableSchema& table);

// Whether the name has a prefix that is reserved for the engine's tables, which clients cannot drop or alter.
bool isEngineTable(std::u16string_view name) noexcept;
// Whether the name is reserved for an engine table or another system table.
bool isSystemTable(std::u16string_view name) noexcept;
// Whether the engine has created the table.
bool isOwnTable(Connection& connection, std::u16string_view name);

// Throws InvalidName unless a table or another dataset may have this name.
void requireTableName(std::u16string_view name);

enum class FieldRules {
  Strict,  // names need no quotes in SQL; there is at most one shape field, and it comes with an ObjectID field
  // A scratch table holds the result of any query, with names like "T.F" or "COUNT(*)", and any number of shape fields.
  AnyResult,
  CatalogTable,  // like Strict, for a table whose name begins with "GDB_"
};
// Rejects a table name that would need quotes in SQL.
void createTable(Connection& connection, TableSchema table, FieldRules rules = FieldRules::Strict);
// Also drops the table's dependent tables; see dataset_rows.h.
void dropTable(Connection& connection, const TableSchema& table);
void renameTable(Connection& connection, const TableSchema& table, std::u16string_view name);
struct DroppedTable {
  int32_t id;
  std::u16string name;
};
// Lists the tables that the system tables describe, but that no longer exist.
std::vector<DroppedTable> findDroppedTables(Connection& connection);
// Deletes the system table rows, spatial indexes and relationship classes of those tables.
void purgeDroppedTables(Connection& connection);
void addField(Connection& connection, const TableSchema& table, FieldSchema field);
void deleteField(Connection& connection, const TableSchema& table, int field);
// Gives the table a new schema version, so that every open workspace reloads its schema.
void touchTable(Connection& connection, const TableSchema& table);

}  // namespace vorn::storage

// The rows of the system tables that describe feature datasets, topologies, geometric networks and relationship
// classes, and the place that each class has among them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <vorn/tables.h>

#include "storage/sqlite/connection.h"

namespace vorn::storage {

// In place of a feature dataset's id: outside any feature dataset.
inline constexpr int32_t kTopLevel = -1;

// The RuleType of a relationship rule. Its ClassID is the id of a relationship class, not of a table.
inline constexpr int32_t kRelationshipRule = 5;

// A kind of dataset that is a row of a system table, not an SQL table. Ids are unique only within a kind.
struct DatasetKind {
  vornDatasetType type;
  const char16_t* category;
  const char* table;
  const char* container;  // the SQL expression for the id of the feature dataset
};
inline constexpr DatasetKind kFeatureDatasets{vornDTFeatureDataset, u"Feature Dataset", "vorn_FeatureDatasets", "NULL"};
inline constexpr DatasetKind kTopologies{vornDTTopology, u"Topology", "vorn_Topologies", "DatasetID"};
inline constexpr DatasetKind kNetworks{vornDTGeometricNetwork, u"Geometric Network", "vorn_GeomNetworks", "DatasetID"};
inline constexpr DatasetKind kRelationshipClasses{vornDTRelationshipClass, u"Relationship Class",
                                                  "vorn_RelationshipClasses", "DatasetID"};
// Returns null if the type is none of these, as for tables and feature classes.
const DatasetKind* findKind(vornDatasetType type) noexcept;

struct DatasetRow {
  int32_t id = -1;
  std::u16string name;
  int32_t container = kTopLevel;
};

std::optional<DatasetRow> findDataset(Connection& connection, const DatasetKind& kind, int32_t id);
std::optional<DatasetRow> findDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name);
// Throws DatasetNotFound. With a container, only the datasets in it are found.
DatasetRow requireDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name,
                          std::optional<int32_t> container = {});
// Sorted by name.
std::vector<DatasetRow> listDatasets(Connection& connection, const DatasetKind& kind, int32_t container);

// These three must run inside a Change. The first two throw InvalidName or DatasetExists.
DatasetRow insertDataset(Connection& connection, const DatasetKind& kind, std::u16string_view name, int32_t container);
void renameDataset(Connection& connection, const DatasetKind& kind, const DatasetRow& row, std::u16string_view name);
// Also deletes the rows of the dataset's members and rules, but drops no table, not even a relationship table.
void deleteDataset(Connection& connection, const DatasetKind& kind, int32_t id);

// Whether a dataset, a table or a view has this name.
bool isNameTaken(Connection& connection, std::u16string_view name);
// Throws DatasetExists if a table or view has the name of a dataset.
void requireUniqueNames(Connection& connection);

// A table or view, as far as listings need it.
struct ListedClass {
  int32_t id = -1;  // -1 if the system tables do not describe it
  std::u16string name;
  int32_t container = kTopLevel;
  std::u16string shapeField;  // empty unless it is a feature class
  int32_t featureType = 0;
  vornGeometryType geometryType = vornGeometryNull;
  int32_t topology = -1;  // the topology that it is a member of
  int32_t network = -1;   // the network that it is a member of
  int32_t owner = -1;     // the topology whose private class it is

  vornDatasetType type() const noexcept { return shapeField.empty() ? vornDTTable : vornDTFeatureClass; }
  const char16_t* category() const noexcept { return shapeField.empty() ? u"Table" : u"Feature Class"; }
  bool isPrivate() const noexcept { return owner >= 0; }
  bool isInTopologyOrNetwork() const noexcept { return topology >= 0 || network >= 0 || isPrivate(); }
};

std::optional<ListedClass> findClass(Connection& connection, int32_t id);
// Returns the id of a class that the system tables describe, or -1.
int32_t idOfClass(Connection& connection, std::u16string_view name);
// Finds such a class. Throws TableNotFound.
ListedClass requireClass(Connection& connection, std::u16string_view name);
// Lists the tables and views of a feature dataset or of the top level, sorted by name. It includes private classes,
// but no system tables, relationship tables or delta tables.
std::vector<ListedClass> listClasses(Connection& connection, int32_t container);

// Whether a view could not be described because its query no longer compiles.
bool isOfBrokenView(const Failure& failure) noexcept;

// Each throws NotSupported if a topology or network depends on what would change.
void requireDeletableClass(Connection& connection, int32_t id);
void requireRenamableClass(Connection& connection, int32_t id);
// Throws FieldError if the field is a key of a relationship class.
void requireNoRelationshipKey(Connection& connection, int32_t classId, std::u16string_view field);
// Returns the id of the relationship class whose relationship table has this name, or -1.
int32_t relationshipClassOfTable(Connection& connection, std::u16string_view name);
// Lists the tables that are dropped together with a class: its relationship tables, its attachment table and its delta
// table.
std::vector<ListedClass> dependentTables(Connection& connection, int32_t id);
// Drops those tables. It must run inside a Change, before purgeDroppedTables.
void dropDependentTables(Connection& connection, int32_t id);
// Deletes the relationship classes and memberships of a class whose table was dropped. If another tool did that,
// perhaps only to rename the table, its dependent tables still exist; they become ordinary tables, so that no rows are
// lost.
void detachClass(Connection& connection, int32_t id);

}  // namespace vorn::storage

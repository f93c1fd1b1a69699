// Creates and opens tables, and keeps track of the ones that are open.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "storage/relationships/cascade_rules.h"
#include "storage/schema/schema.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class Table;

// Turns the arguments of IWorkspaceOpen::CreateTable into a schema.
TableSchema describeTable(std::u16string_view name, IFields& fields, IUID* clsid, IUID* extensionClsid);
// Turns the arguments of IWorkspaceOpen::CreateFeatureClass into a schema. Throws FieldNotFound.
TableSchema describeFeatureClass(std::u16string_view name, IFields& fields, IUID* clsid, IUID* extensionClsid,
                                 int32_t featureType, std::u16string_view shapeField);

class WorkspaceTables : public WorkspaceEntry<WorkspaceTables, IWorkspaceOpen> {
 public:
  // Returns the table's existing object if it is already open. Throws TableNotFound.
  Ref<Table> openTable(std::u16string_view name);
  // Returns null unless the table is open.
  Table* findOpen(int32_t classId) const noexcept;
  // Returns what relationship classes demand of writes to the table, or null. `mark` is the current schema mark.
  std::shared_ptr<const CascadeRules> cascadeRules(SchemaMark mark, int32_t classId);
  // Reads a table's schema, including its field objects. Throws TableNotFound.
  std::shared_ptr<const TableSchema> loadSchema(std::u16string_view name);
  // Stores a new table, and the domains of its fields.
  Ref<Table> addTable(const TableSchema& schema, IFields& fields);
  // Removes a table from the open tables. A Table calls this on its final release.
  void forget(Table& table) noexcept;
  // Reloads the open tables whose schema has changed. Call it after a rollback or a client's SQL. It reports no
  // failure, because that change is already made. A table that could not be reloaded now is reloaded when it is next
  // used.
  void updateTables() noexcept;
  // The same for the open tables of relationship classes alone. Call it after a class was deleted.
  void updateRelationshipClasses() noexcept;

  HRESULT OpenTable(BSTR name, ITable** table) noexcept override;
  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR keyword,
                      ITable** table) noexcept override;
  HRESULT OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept override;
  HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                             BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept override;
  HRESULT OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept override;
  HRESULT CreateFeatureDataset(BSTR name, ISpatialReference* reference, IFeatureDataset** dataset) noexcept override;
  HRESULT CreateQueryDefinition(IQueryDefinition** definition) noexcept override;
  HRESULT OpenQuery(BSTR name, IQueryDefinition* definition, IUnknown** container) noexcept override;
  HRESULT OpenRelationshipClass(BSTR name, IUnknown** relationshipClass) noexcept override;

 private:
  // Opening a table that was closed a short time ago must be fast, because catalogs open their tables for each search.
  struct ClosedTable {
    std::shared_ptr<const TableSchema> schema;
    SchemaMark mark;        // when the schema was last known to be current
    uint64_t clientWrites;  // a client's SQL may write the system tables without a change of the mark
  };
  // Returns null if the table was not closed recently, or has changed since. `mark` is the current schema mark.
  std::shared_ptr<const TableSchema> schemaOfClosed(std::u16string_view name, SchemaMark mark);

  // Returns owning references, so that a loop over them is safe while tables are opened and released.
  std::vector<Ref<Table>> heldTables() const;

  // One object for each open table, because clients compare tables by identity. The pointers are
  // non-owning: each table owns the workspace, so the list is empty when the workspace is destroyed.
  // The object of a dropped table stays here until it is released, because a rollback may restore the table.
  std::vector<Table*> tables_;
  std::vector<ClosedTable> closed_;  // the last one was closed last
  CascadeRuleCache cascadeRules_;
};

}  // namespace vorn::storage

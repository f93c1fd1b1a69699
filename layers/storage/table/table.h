// A table or feature class of an open workspace. There is one object for each while somebody holds
// it, since clients compare them.
//
//   table.cpp         what it is: fields, indexes, identity; changes of its schema
//   table_subtypes.cpp  what its subtypes say about fields
//   table_rows.cpp    single rows, and edits of many at once
//   table_search.cpp  searches and their cursors
#pragma once

#include <functional>
#include <memory>

#include <vorn/events.h>
#include <vorn/relationships.h>
#include <vorn/row_owner.h>
#include <vorn/tables.h>

#include "core/errors.h"
#include "framework/events/connection_points.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/schema/schema.h"
#include "storage/schema/schema_lock.h"
#include "storage/table/row_ids.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

class TableQuery;
enum class Edits : uint8_t;

class Table final
    : public Implements<Table, Also<IClass, ITable>, ITable, Also<IObjectClass, IFeatureClass>, When<IFeatureClass>,
                        IDataset, When<IGeoDataset>, IDatasetEdit, IClassSubtypes, ISchemaLock, IClassFieldIndexes,
                        IGlobalIDClass, IFIDSetFilterCapability, When<IFeatureClassImpl>, IClassRowWrite,
                        Also<ITableWrite, ITableWrite2>, ITableWrite2, IStoredClassImpl,
                        ConnectionPointContainer<IObjectClassEvents, IObjectClassSchemaEvents>> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("0C7A4E52-9B1D-4F6A-8E33-5D2B7C90A1F4"), .name = u"StoredTable", .isCreatable = false};

  using Schema = std::shared_ptr<const TableSchema>;

  Table(Workspace& workspace, Schema schema);
  ~Table() override;
  void FinalRelease() noexcept override { workspace_->forget(*this); }

  Workspace& workspace() const noexcept { return *workspace_; }
  Connection& connection() const noexcept { return workspace_->connection(); }
  // What works with the table for longer keeps this, and ends when the table has another one.
  const Schema& schema() const noexcept { return schema_; }
  Connection::SchemaMark schemaMark() const noexcept { return schemaMark_; }  // when it was so for the last time
  const SchemaLock& schemaLock() const noexcept { return schemaLock_; }
  // Reads the schema again where it changed. The first answers whether there still is a table, the
  // second raises TableNotFound.
  bool update();
  void refresh() {
    if (!update()) throw Failure(error::TableNotFound, schema_->name);
  }

  bool offers(const IFeatureClass*) const noexcept { return schema_->shape >= 0; }
  bool offers(const IGeoDataset*) const noexcept { return schema_->shape >= 0; }
  bool offers(const IFeatureClassImpl*) const noexcept { return schema_->shape >= 0; }

  // IClass
  HRESULT FindField(BSTR name, int32_t* index) noexcept override { return answer(index, schema_->find(view(name))); }
  HRESULT get_Fields(IFields** fields) noexcept override { return answer(fields, schema_->fieldObjects); }
  HRESULT get_Indexes(IIndexes** indexes) noexcept override;
  HRESULT AddField(IField* field) noexcept override;
  HRESULT DeleteField(IField* field) noexcept override;
  HRESULT AddIndex(IIndex* index) noexcept override;
  HRESULT DeleteIndex(IIndex* index) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, schema_->key >= 0); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return answer(name, nameOf(schema_->key)); }
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT get_EXTCLSID(IUID** clsid) noexcept override;
  HRESULT get_Extension(IUnknown** extension) noexcept override;
  HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept override;

  // IObjectClass, IFeatureClass
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, schema_->id); }
  HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept override;
  HRESULT get_AliasName(BSTR* alias) noexcept override {
    return answer(alias, schema_->alias.empty() ? schema_->name : schema_->alias);
  }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, schema_->geometryType); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, schema_->featureType); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, nameOf(schema_->shape)); }
  HRESULT get_AreaField(IField** field) noexcept override { return answer(field, static_cast<IField*>(nullptr)); }
  HRESULT get_LengthField(IField** field) noexcept override { return answer(field, static_cast<IField*>(nullptr)); }
  HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept override;
  HRESULT get_FeatureClassID(int32_t* id) noexcept override { return answer(id, schema_->id); }

  // Rows
  HRESULT CreateRow(IRow** row) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept override;
  HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept override;
  HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;
  HRESULT CreateFeature(IFeature** feature) noexcept override;
  HRESULT GetFeature(int64_t oid, IFeature** feature) noexcept override;
  HRESULT GetFeatures(VARIANT oids, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override;
  HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept override;
  HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) noexcept override { return RowCount(filter, count); }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override;
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept override;
  HRESULT Insert(VARIANT_BOOL buffered, IFeatureCursor** cursor) noexcept override;

  // IClassRowWrite, ITableWrite
  HRESULT WriteRow(IRow* row) noexcept override;
  HRESULT WriteRowUnnoticed(IRow* row) noexcept override;
  HRESULT DeleteRow(IRow* row) noexcept override;
  HRESULT Reserved6() noexcept override { return E_NOTIMPL; }
  HRESULT Reserved7() noexcept override { return E_NOTIMPL; }
  HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT WriteSet(ISet* rows) noexcept override;
  HRESULT DeleteSet(ISet* rows) noexcept override;
  HRESULT MoveSet(ISet* rows, IUnknown*) noexcept override { return WriteSet(rows); }  // the rows have moved already
  HRESULT RotateSet(ISet* rows, IUnknown*, double) noexcept override { return WriteSet(rows); }
  HRESULT HandOverSet(ISet* rows) noexcept override { return WriteSet(rows); }
  HRESULT DeleteAllRows() noexcept override { return DeleteSearchedRows(nullptr); }

  // IStoredClassImpl
  HRESULT get_QueryDefinition(IQueryDefinition** definition) noexcept override;
  HRESULT putref_QueryDefinition(IQueryDefinition* definition) noexcept override;
  HRESULT CreateStoredRow(IRow** row) noexcept override;
  HRESULT CountRows(IQueryFilter* filter, int64_t* count) noexcept override { return RowCount(filter, count); }
  HRESULT SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override {
    return Search(filter, recycling, cursor);
  }
  HRESULT UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept override;
  HRESULT AddOpenCursor(ICursorImpl* cursor) noexcept override;
  HRESULT RemoveOpenCursor(ICursorImpl* cursor) noexcept override;
  HRESULT NotifyUpdateCursor() noexcept override { return S_OK; }  // writes need no preparing

  // Without telling anybody. Cursors of tables without ObjectID know the row's number.
  void updateRow(IRow& row, int64_t id);
  void deleteRow(IRow& row, int64_t id);
  void tellInserted(int64_t id) noexcept;
  RowIds& ids() noexcept { return ids_; }

  // IDataset
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, schema_->name); }
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_BrowseName(BSTR* name) noexcept override { return answer(name, schema_->name); }
  HRESULT put_BrowseName(BSTR name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return answer(type, schema_->shape >= 0 ? vornDTFeatureClass : vornDTTable);
  }
  HRESULT get_Category(BSTR* category) noexcept override;
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override;
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override;
  HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) noexcept override;
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, !connection().isReadOnly()); }
  HRESULT Delete() noexcept override;
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, !connection().isReadOnly()); }
  HRESULT Rename(BSTR name) noexcept override;

  // IGeoDataset
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return answer(reference, schema_->reference);
  }
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

  // IClassSubtypes
  HRESULT get_HasSubtype(VARIANT_BOOL* has) noexcept override { return answer(has, schema_->subtype >= 0); }
  HRESULT get_DefaultSubtypeCode(int32_t* code) noexcept override { return answer(code, schema_->defaultSubtype); }
  HRESULT put_DefaultSubtypeCode(int32_t code) noexcept override;
  HRESULT get_DefaultValue(int32_t code, BSTR fieldName, VARIANT* value) noexcept override;
  HRESULT put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept override;
  HRESULT get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept override;
  HRESULT putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept override;
  HRESULT get_SubtypeFieldName(BSTR* name) noexcept override { return answer(name, nameOf(schema_->subtype)); }
  HRESULT put_SubtypeFieldName(BSTR name) noexcept override;
  HRESULT get_SubtypeName(int32_t code, BSTR* name) noexcept override;
  HRESULT get_Subtypes(IUnknown** subtypes) noexcept override;
  HRESULT AddSubtype(int32_t code, BSTR name) noexcept override;
  HRESULT DeleteSubtype(int32_t code) noexcept override;

  // IFIDSetFilterCapability
  HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept override { return answer(evaluates, true); }

  // IDatasetEdit
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return workspace_->IsBeingEdited(edited); }

  // ISchemaLock
  HRESULT ChangeSchemaLock(vornSchemaLock lock) noexcept override;
  HRESULT GetCurrentSchemaLocks(IUnknown** locks) noexcept override;

  // IClassFieldIndexes, IGlobalIDClass, IFeatureClassImpl
  HRESULT get_OIDFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->key); }
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->shape); }
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override { return answer(index, -1); }
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override { return answer(index, -1); }
  HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->subtype); }
  HRESULT get_GlobalIDFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->globalId); }
  HRESULT OnShapeWritten(const WKSEnvelope*) noexcept override { return S_OK; }  // extents come from the shapes
  HRESULT FindTransformation(ISpatialReference* from, ISpatialReference* to, int32_t* direction,
                             IUnknown** transformation, int32_t* kind) noexcept override;
  HRESULT get_HasQualifiedNames(VARIANT_BOOL* has) noexcept override { return answer(has, false); }
  HRESULT get_HasGlobalID(VARIANT_BOOL* has) noexcept override { return answer(has, schema_->globalId >= 0); }
  HRESULT get_GlobalIDFieldName(BSTR* name) noexcept override { return answer(name, nameOf(schema_->globalId)); }

 private:
  std::u16string_view nameOf(int field) const noexcept {
    return field < 0 ? std::u16string_view() : schema_->fields[field].name;
  }

  // All changes of the schema, each as one. Raises LockRefused while somebody else has locked it.
  void changeSchema(const std::function<void()>& action);
  HRESULT changeSubtypes(const std::function<void()>& action) noexcept;
  int requireField(std::u16string_view name) const;

  void load(std::u16string_view name);
  void invalidateCursors() noexcept;
  class RowTools;
  RowTools& rowTools();
  void requireRow(bool isThere, int64_t id) const;
  const Schema& current();  // as it is now, also when another process changed it
  Ref<IRow> newRow();
  void insertRow(IRow& row, int64_t id);
  bool writeRow(IRow& row);
  void onStored(IRow& row);
  void tellStored(IRow& row, bool wasNew);
  Ref<IObject> objectToTell(IRow& row);
  std::vector<Ref<IObject>> objectsToTell(const TableQuery& query);
  HRESULT openSearch(IQueryFilter* filter, bool recycling, Edits edits, ICursor** cursor) noexcept;
  HRESULT openInsert(bool buffering, bool keepingIds, bool untold, ICursor** cursor) noexcept;

  Ref<Workspace> workspace_;
  Schema schema_;
  Connection::SchemaMark schemaMark_;
  SchemaLock schemaLock_;
  RowIds ids_;
  std::unique_ptr<RowTools> rowTools_;
  std::vector<ICursorImpl*> openCursors_;
};

}  // namespace vorn::storage

// A read-only table or feature class whose rows are the result of a query.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include <vorn/query_classes.h>
#include <vorn/query_definitions.h>
#include <vorn/row_owner.h>
#include <vorn/tables.h>
#include <vorn/virtual_tables.h>
#include <vorn/write_counts.h>

#include "core/tables/dataset_defaults.h"
#include "core/tables/feature_class_of_table.h"
#include "core/tables/read_only_table.h"
#include "storage/queries/key_lookup.h"
#include "storage/queries/query_schema.h"
#include "storage/workspace/workspace.h"

namespace vorn::storage {

// Each search runs the query again. The fields are those from when it was opened, until one of them is deleted or gets
// another type.
class QueryResult final
    : public Implements<QueryResult, Also<IClass, ITable>, ReadOnlyTable<>, Also<IObjectClass, IFeatureClass>,
                        When<FeatureClassOfTable>, DatasetDefaults<>, When<IGeoDataset>, When<IFeatureClassImpl>,
                        IClassFieldIndexes, IVirtualTableImpl, IRowKeyLookup, IQueryIDField, IQueryClassAlias,
                        ITableWriteCounts> {
 public:
  static constexpr ClassInfo about{.name = u"QueryResult"};

  // Throws if the query is invalid; see describeQuery. The description, which may be null, identifies a query class in
  // its full name, and says which type a column of any shapes has.
  QueryResult(Workspace& workspace, std::u16string_view name, const QueryText& text,
              ISqlQueryDescription* description = nullptr);

  bool offers(const IFeatureClass*) const noexcept { return hasShape(); }
  bool offers(const IGeoDataset*) const noexcept { return hasShape(); }
  bool offers(const IFeatureClassImpl*) const noexcept { return hasShape(); }

  Connection& connection() const noexcept { return workspace_->connection(); }
  // Throws if the query has become invalid.
  const std::shared_ptr<const QuerySchema>& currentSchema();
  Ref<ICursor> search(IQueryFilter* filter, bool recycling);

  // IClass and ITable
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override {
    return produce<IClass>(fields, [&] { return currentSchema()->fieldObjects; });
  }
  HRESULT get_Indexes(IIndexes** indexes) noexcept override;
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, schema_->key >= 0); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return answer(name, schema_->nameOf(schema_->key)); }
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;

  // IFeatureClass and IGeoDataset
  HRESULT get_ObjectClassID(int32_t* id) noexcept override { return answer(id, -1); }
  HRESULT get_AliasName(BSTR* alias) noexcept override { return answer(alias, alias_); }
  HRESULT get_ShapeType(vornGeometryType* type) noexcept override { return answer(type, schema_->geometryType); }
  HRESULT get_FeatureType(int32_t* type) noexcept override { return answer(type, schema_->featureType); }
  HRESULT get_ShapeFieldName(BSTR* name) noexcept override { return answer(name, schema_->nameOf(schema_->shape)); }
  HRESULT get_SpatialReference(ISpatialReference** reference) noexcept override {
    return answer(reference, schema_->reference);
  }
  HRESULT get_Extent(IEnvelope** extent) noexcept override;

  HRESULT put_AliasName(BSTR alias) noexcept override { return keep(alias_, alias); }

  // IDataset
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, name_); }
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    return answer(type, hasShape() ? vornDTFeatureClass : vornDTTable);
  }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, categoryName()); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, workspace_); }

  // IClassFieldIndexes, IFeatureClassImpl and IVirtualTableImpl
  HRESULT get_OIDFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->key); }
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->shape); }
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override { return answer(index, -1); }
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override { return answer(index, -1); }
  HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept override { return answer(index, -1); }
  HRESULT get_GlobalIDFieldIndex(int32_t* index) noexcept override { return answer(index, schema_->globalId); }
  HRESULT get_HasQualifiedNames(VARIANT_BOOL* has) noexcept override { return answer(has, schema_->hasQualifiedNames); }
  HRESULT OnShapeWritten(const WKSEnvelope*) noexcept override { return refuse<ITable>(error::NotSupported); }
  HRESULT FindTransformation(ISpatialReference*, ISpatialReference*, int32_t* direction, IUnknown** transformation,
                             int32_t* kind) noexcept override;
  HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept override {
    return answer(evaluates, schema_->key >= 0 || schema_->idField >= 0);
  }
  HRESULT FindRow(int32_t fieldCount, const int32_t* fields, const VARIANT* values, IRow** row) noexcept override;
  HRESULT put_IDField(int32_t field) noexcept override;
  // Counts all changes of the workspace, since any of its tables may be part of the query.
  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override;

 private:
  bool hasShape() const noexcept { return schema_->shape >= 0; }
  std::u16string_view categoryName() const noexcept { return hasShape() ? u"Feature Class" : u"Table"; }
  QuerySchema describe(const QuerySchema* earlier) const;
  Ref<ICursor> rowsById(std::vector<int64_t> ids, bool recycling);

  const Ref<Workspace> workspace_;
  const std::u16string name_;
  std::u16string alias_;
  const QueryText text_;
  const Ref<ISqlQueryDescription> description_;  // null unless this is a query class
  SchemaMark schemaMark_;                        // at which schema_ was last compared
  std::shared_ptr<const QuerySchema> schema_;
  std::unique_ptr<KeyLookup> lookup_;  // made on first use, for the fields that were asked for last
  std::optional<ContentMark> countedAt_;
  uint64_t writes_ = 0;  // how often the mark has changed between two calls of get_WriteCounts
};

Ref<ITable> openQueryTable(Workspace& workspace, std::u16string_view name, IQueryDefinition& definition);
// Returns a container whose only class is the result.
Ref<IUnknown> openQuery(Workspace& workspace, std::u16string_view name, IQueryDefinition& definition);

}  // namespace vorn::storage

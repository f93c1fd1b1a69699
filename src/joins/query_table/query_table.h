// A read-only table or feature class whose rows are the result of a query. The query comes from a table query name, and
// the rows are given ObjectIDs if they have none: see open_query.h.
#pragma once

#include <vorn/attachment_tables.h>
#include <vorn/names.h>
#include <vorn/row_owner.h>
#include <vorn/table_capabilities.h>
#include <vorn/versions.h>
#include <vorn/virtual_tables.h>
#include <vorn/write_counts.h>

#include "core/tables/dataset_defaults.h"
#include "core/tables/derived_feature_class.h"
#include "core/tables/read_only_table.h"
#include "joins/query_table/open_query.h"

namespace vorn {

// Implemented by the tables of QueryTableFactory, which calls Init once.
struct IQueryTableImpl : IUnknown {
  // Identifies the interface through which the factory initialises a table it has just made. It is
  // separate from ITable, so ordinary users of the table do not meet Init.
  static constexpr Guid iid{"DBC94B34-C648-4C2D-A18C-1037B9B32B3B"};
  // The factory passes the name it read from `queryName`, and itself as `factory`. It lists and
  // hands out the table only after this has succeeded, so a table whose Init fails is never found
  // by a later Open.
  virtual HRESULT Init(BSTR name, IQueryName2* queryName, IQueryTableFactory* factory) noexcept = 0;
};

// The next two concern the storage of a dataset, and a query table has none.
struct IDatasetFileStat : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"52D4A757-DF71-47E0-AAB8-EE302EB7ACAB"};
  // Has no default body, unlike the methods of IDatasetMigration, so the implementing class must
  // supply an answer. QueryTable gives the fixed value 4.
  virtual HRESULT get_Kind(int32_t* kind) noexcept = 0;
};
// Each step succeeds without doing anything unless a class overrides it. QueryTable declares no
// override, so a caller that runs these steps on it gets S_OK every time.
struct IDatasetMigration : IUnknown {
  static constexpr Guid iid{"42FBB518-FFB1-4FF5-91B4-23B10F92FF18"};
  virtual HRESULT BeforeUnload() noexcept { return S_OK; }
  virtual HRESULT AfterUnload() noexcept { return S_OK; }
  virtual HRESULT BeforeLoad() noexcept { return S_OK; }
  virtual HRESULT AfterLoad() noexcept { return S_OK; }
};

// Answers from the opened query in open_: its name, workspace, ObjectID field and result rows. One
// class serves both plain tables and feature classes, and the `offers` overloads decide which of
// the interfaces marked When an object presents. The overload for IUnknown covers those without
// one of their own, such as the feature class parts, and depends on hasShape_. The versioning and
// archiving interfaces depend on the workspace, and the write counts on the query's result. A new
// When interface with a different condition needs its own overload, or it will follow hasShape_.
class QueryTable final
    : public Implements<
          QueryTable, DatasetDefaults<DatasetResults{.unsupported = E_NOTIMPL}>, IDatasetEdit, IDatasetEditEx,
          IDatasetEditInfo, Also<IClass, ITable>, ReadOnlyTable<ReadOnlyResults{E_NOTIMPL, E_NOTIMPL}>,
          ITableCapabilities, Also<IObjectClass, IFeatureClass>, When<IVersionedObject>, When<IArchivableObject>,
          When<DerivedFeatureClass<>>, When<IFeatureClassImpl>, When<DerivedGeoDataset>, IQueryTableImpl, IVirtualTable,
          IVirtualTableImpl, IDatasetFileStat, IDatasetMigration, When<ITableWriteCounts>> {
 public:
  static constexpr ClassInfo about{.clsid = Guid("2AE5489B-7609-4FE6-B314-A1C25109D842"),
                                   .name = u"QueryTable",
                                   .errorSource = u"\"vorn.QueryTable\"",
                                   .isCreatable = false};

  void FinalRelease() noexcept override;
  bool offers(const IUnknown*) const noexcept { return hasShape_; }
  bool offers(const IVersionedObject*) const noexcept { return query<IVersionedWorkspace>(open_.workspace) != nullptr; }
  bool offers(const IArchivableObject*) const noexcept { return offers(static_cast<IVersionedObject*>(nullptr)); }
  bool offers(const ITableWriteCounts*) const noexcept { return query<ITableWriteCounts>(open_.result) != nullptr; }
  ITable* sourceTable() const noexcept { return open_.result.get(); }

  HRESULT Init(BSTR name, IQueryName2* queryName, IQueryTableFactory* factory) noexcept override;

  HRESULT get_WriteCounts(TableWriteCounts* counts) noexcept override {
    // Relies on the `offers` overload for ITableWriteCounts, which tests the same result for the
    // same interface. If the interface were offered without that test, the query here could give
    // null and the call would go through it.
    return query<ITableWriteCounts>(open_.result)->get_WriteCounts(counts);
  }

  // IClass and ITable
  HRESULT FindField(BSTR name, int32_t* index) noexcept override;
  HRESULT get_Fields(IFields** fields) noexcept override;
  HRESULT get_Indexes(IIndexes** indexes) noexcept override { return clearOut(indexes); }
  HRESULT get_HasOID(VARIANT_BOOL* has) noexcept override { return answer(has, hasIds()); }
  HRESULT get_OIDFieldName(BSTR* name) noexcept override { return answer(name, open_.oidField); }
  HRESULT get_CLSID(IUID** clsid) noexcept override;
  HRESULT GetRow(int64_t oid, IRow** row) noexcept override;
  HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept override;
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept override;
  HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option, IWorkspace* container,
                 ISelectionSet** selection) noexcept override;

  // IDataset
  HRESULT get_Name(BSTR* name) noexcept override { return answer(name, open_.name); }
  HRESULT get_FullName(IName** name) noexcept override {
    // The factory reads this name back as an IQueryName2 when it looks for an open table with an
    // equal query. A name without that interface would keep the table from being found, and a
    // second table would be opened for the same query.
    return produce(name, [&] { return query<IName>(open_.fullName); });
  }
  HRESULT put_BrowseName(BSTR) noexcept override { return refuse<IDataset>(E_FAIL); }
  HRESULT get_Type(vornDatasetType* type) noexcept override {
    // The same flag decides whether the feature class interfaces are offered, so the reported type
    // and the interfaces agree. It is false until it has been set, so a table that is not
    // initialised reports vornDTTable.
    return answer(type, hasShape_ ? vornDTFeatureClass : vornDTTable);
  }
  HRESULT get_Category(BSTR* category) noexcept override { return clearOut(category); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, open_.workspace); }
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override { return clearOut(properties); }

  // What the table supports
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, false); }
  HRESULT IsEditable(VARIANT_BOOL* isEditable, HRESULT* reason) noexcept override;
  HRESULT get_CanEdit(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT get_CanUndo(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT get_CanRedo(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT get_CanSelect(VARIANT_BOOL* can) noexcept override { return get_HasOID(can); }
  HRESULT get_Version(IVersion** version) noexcept override { return clearOut(version); }
  HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* isRegistered) noexcept override {
    // The answer is false even in a workspace that supports versions. Such a workspace only makes
    // IVersionedObject available on the table, so callers must ask here and not conclude anything
    // from the interface being present.
    return answer(isRegistered, false);
  }
  // A query table is never versioned or archived, so only turning these off succeeds.
  HRESULT put_IsRegisteredAsVersioned(VARIANT_BOOL isRegistered) noexcept override {
    // Any nonzero value counts as turning versioning on, not only VARIANT_TRUE. Zero asks for the
    // state the table already has, so there is nothing to do.
    return isRegistered ? refuse<IVersionedObject>(E_NOTIMPL) : S_OK;
  }
  HRESULT get_HasVersionState(VARIANT_BOOL* has) noexcept override { return answer(has, false); }
  HRESULT Reserved7(VARIANT_BOOL* value) noexcept override { return answer(value, false); }
  HRESULT GetRegistration(VARIANT_BOOL* isRegistered, VARIANT_BOOL* movesEditsToBase) noexcept override {
    // Both outputs are cleared to zero, which is VARIANT_FALSE, so this agrees with
    // get_IsRegisteredAsVersioned.
    return clearOut(isRegistered, movesEditsToBase);
  }
  HRESULT get_IsArchiving(VARIANT_BOOL* isArchiving) noexcept override { return answer(isArchiving, false); }
  HRESULT EnableArchiving(IUnknown*, VARIANT, VARIANT_BOOL) noexcept override {
    // The arguments are not looked at. Reserved5 can succeed because get_IsArchiving is false from
    // the start, while success here would promise an archive that the table cannot keep.
    return refuse<IArchivableObject>(E_NOTIMPL);
  }
  HRESULT Reserved5() noexcept override { return S_OK; }  // turns archiving off
  HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept override;
  HRESULT get_Kind(int32_t* kind) noexcept override { return answer(kind, 4); }

  // IFeatureClassImpl
  HRESULT OnShapeWritten(const WKSEnvelope*) noexcept override { return refuse<ITable>(E_NOTIMPL); }
  HRESULT get_ShapeFieldIndex(int32_t* index) noexcept override;
  HRESULT get_AreaFieldIndex(int32_t* index) noexcept override;
  HRESULT get_LengthFieldIndex(int32_t* index) noexcept override;
  HRESULT FindTransformation(ISpatialReference*, ISpatialReference*, int32_t*, IUnknown**, int32_t*) noexcept override {
    // Writes none of its outputs, so a caller must test the result before it reads them. The code
    // is E_FAIL, whereas OnShapeWritten refuses with E_NOTIMPL.
    return refuse<ITable>(E_FAIL);
  }

 private:
  bool hasIds() const noexcept { return !open_.oidField.empty(); }
  void requireReady();  // also updates the fields
  void requireIds();
  Ref<ICursor> search(IQueryFilter* filter, VARIANT_BOOL recycling);
  HRESULT findOwnField(HRESULT (IFeatureClassImpl::*getter)(int32_t*) noexcept, int32_t* index) noexcept;

  OpenQuery open_;  // its result is null until Init has succeeded
  bool hasShape_ = false;
  Ref<IQueryTableFactory> factory_;
};

}  // namespace vorn

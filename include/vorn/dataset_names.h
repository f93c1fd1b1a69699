// Dataset names: small objects that identify a dataset without holding it open. A name can be saved in a
// stream and opened later, also by another process, through IName::Open. It opens its workspace anew for
// every method that needs it.
#pragma once

#include <vorn/names.h>
#include <vorn/tables.h>
#include <vorn/workspace_name.h>

namespace vorn {

struct IDatasetName;

struct IEnumDatasetName : IUnknown {
  static constexpr Guid iid{"89E75919-C287-11D1-AA77-00C04FA33A15"};
  // Returns S_FALSE and null at the end.
  virtual HRESULT Next(IDatasetName** name) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// What every dataset name has. The setters change only the name object, never the dataset.
struct IDatasetName : IUnknown {
  static constexpr Guid iid{"89E75917-C287-11D1-AA77-00C04FA33A15"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_Type(vornDatasetType* type) noexcept = 0;
  // The kind of dataset, in words for display.
  virtual HRESULT get_Category(BSTR* category) noexcept = 0;
  virtual HRESULT put_Category(BSTR category) noexcept = 0;
  // Null until one is set.
  virtual HRESULT get_WorkspaceName(IWorkspaceName** name) noexcept = 0;
  // Most names that have a feature dataset name drop it.
  virtual HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept = 0;
  // The names of the datasets inside this one; null if this kind of dataset contains none.
  virtual HRESULT get_SubsetNames(IEnumDatasetName** names) noexcept = 0;
};

// The datasets that a class belongs to, such as its feature dataset and its topology.
struct IDatasetName2 : IDatasetName {
  static constexpr Guid iid{"033D515E-0F94-4C23-8EB8-DAFF16B1F17B"};
  virtual HRESULT GetParentNames(vornDatasetType type, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT AddParentName(IDatasetName* name) noexcept = 0;
};

// Marks the name of a dataset that opens as an ITable.
struct ITableName : IUnknown {
  static constexpr Guid iid{"62EE07D6-09C4-11D4-A05E-00C04F6BDD84"};
};

struct IObjectClassName : IUnknown {
  static constexpr Guid iid{"7FC83CFA-09C4-11D4-A05E-00C04F6BDD84"};
  // Asks the workspace unless the id is known. Returns S_FALSE and -1 for a table without a class id.
  virtual HRESULT get_ObjectClassID(int32_t* id) noexcept = 0;
};

// For workspaces, which know the id when they list a class.
struct IObjectClassNameImpl : IUnknown {
  static constexpr Guid iid{"24EE81BE-0A45-11D4-A05F-00C04F6BDD84"};
  // Returns E_INVALIDARG for an id below -1.
  virtual HRESULT put_ObjectClassID(int32_t id) noexcept = 0;
};

// In this and the following interfaces, get_FeatureDatasetName returns null for a dataset outside any feature
// dataset. put_FeatureDatasetName also takes over the workspace name of its argument; null clears both.
struct IFeatureClassName : IUnknown {
  static constexpr Guid iid{"3C5BBE8F-C9C3-11D1-AA7C-00C04FA33A15"};
  virtual HRESULT get_ShapeType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT put_ShapeType(vornGeometryType type) noexcept = 0;
  virtual HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept = 0;
  virtual HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept = 0;
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;
  virtual HRESULT put_FeatureType(int32_t type) noexcept = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ShapeFieldName(BSTR name) noexcept = 0;
};

struct IGeometricNetworkName : IUnknown {
  static constexpr Guid iid{"CEB75D36-9A95-11D2-AACF-00C04FA37B82"};
  virtual HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept = 0;
  virtual HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept = 0;
};

struct IRelationshipClassName : IUnknown {
  static constexpr Guid iid{"311C2EE2-DA65-11D2-8A54-000000000000"};
  virtual HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept = 0;
  virtual HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept = 0;
  // 1: one to one, 2: one to many, 3: many to many.
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;
  virtual HRESULT put_Cardinality(int32_t cardinality) noexcept = 0;
  virtual HRESULT get_Notification(int32_t* notification) noexcept = 0;
  virtual HRESULT put_Notification(int32_t notification) noexcept = 0;
  virtual HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept = 0;
  virtual HRESULT put_IsComposite(VARIANT_BOOL composite) noexcept = 0;
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
  virtual HRESULT put_IsAttributed(VARIANT_BOOL attributed) noexcept = 0;
};

struct ITopologyName : IUnknown {
  static constexpr Guid iid{"505B6FDD-9E6E-42F9-B705-53355B2F1DEF"};
  // The name of the topology's table of dirty areas. Returns E_UNEXPECTED without a feature dataset name.
  virtual HRESULT get_MetadataTableName(IName** name) noexcept = 0;
  // The name of the table of point, polyline or polygon errors. Returns E_INVALIDARG for any other type.
  virtual HRESULT get_MetadataTableNameByType(vornGeometryType type, IName** name) noexcept = 0;
  virtual HRESULT get_FeatureDatasetName(IDatasetName** name) noexcept = 0;
  virtual HRESULT put_FeatureDatasetName(IDatasetName* name) noexcept = 0;
};

// For whoever lists topologies. The ids are not saved; the names of the topology's tables use the dataset id.
struct ITopologyNameImpl : IUnknown {
  static constexpr Guid iid{"EC5F9BA9-98A8-4633-B042-83933D1969D2"};
  virtual HRESULT put_TopologyID(int32_t id) noexcept = 0;
  virtual HRESULT get_TopologyID(int32_t* id) noexcept = 0;
  virtual HRESULT put_DatasetID(int32_t id) noexcept = 0;
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;
};

// The topology that a feature class takes part in; null if there is none.
struct ITopologyClassName : IUnknown {
  static constexpr Guid iid{"5B4B95C8-A6EF-4218-9E6E-5CD7605E1291"};
  virtual HRESULT get_TopologyName(ITopologyName** name) noexcept = 0;
  virtual HRESULT put_TopologyName(ITopologyName* name) noexcept = 0;
};

// Lists what a feature dataset contains, one kind at a time.
struct IFeatureDatasetName : IUnknown {
  static constexpr Guid iid{"89E7591A-C287-11D1-AA77-00C04FA33A15"};
  virtual HRESULT get_FeatureClassNames(IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT get_GeometricNetworkNames(IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT get_TableNames(IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT get_RelationshipClassNames(IEnumDatasetName** names) noexcept = 0;
};
struct IFeatureDatasetName2 : IFeatureDatasetName {
  static constexpr Guid iid{"2D661A88-8067-4579-B569-5531DB29799A"};
  // Returns S_OK and null if the workspace does not support topologies.
  virtual HRESULT get_TopologyNames(IEnumDatasetName** names) noexcept = 0;
};

// Lists the contents of one type. `names` is null if neither the workspace nor an extension knows the type.
struct IDatasetContainerName : IUnknown {
  static constexpr Guid iid{"721DB11A-1001-44DC-9670-8577E824AFF2"};
  virtual HRESULT GetSubsetNames(vornDatasetType type, IEnumDatasetName** names) noexcept = 0;
};

// For workspaces, which fill in the name of a table or view that their system tables do not describe.
struct IDBTableNameImpl : IUnknown {
  static constexpr Guid iid{"7561FC25-7E2F-4D96-8A4C-6F3973A3C21E"};
  virtual HRESULT put_TableName(BSTR name) noexcept = 0;
  // Makes this the name of a feature class.
  virtual HRESULT put_ShapeFieldName(BSTR name) noexcept = 0;
  // IName::Open gives the shape type and the spatial reference to a class that does not know its own.
  virtual HRESULT put_ShapeType(vornGeometryType type) noexcept = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;
  // A flag that the name only stores.
  virtual HRESULT put_ExtraFlag(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_ExtraFlag(VARIANT_BOOL* value) noexcept = 0;
};

}  // namespace vorn

// Datasets that contain other datasets: feature datasets, topologies, geometric networks and query results.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumBSTR;
struct IEnumRelationshipClass;

// A named group of feature classes with one spatial reference. It also implements IGeoDataset and the containers
// below. Delete deletes everything in it, including the rows of its classes. In a workspace of type
// vornFileSystemWorkspace, get_Subsets leaves out topologies and networks; they still open by name.
struct IFeatureDataset : IDataset {
  static constexpr Guid iid{"D4803EE3-79F4-11D0-97FC-0080C7F79481"};
  // Like IWorkspaceOpen::CreateFeatureClass. The new class takes the feature dataset's spatial reference.
  virtual HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                                     BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept = 0;
};

// The feature classes of a feature dataset, a topology or a geometric network, sorted by name. Indexes start at 0;
// one out of range fails with E_INVALIDARG. An id or name of no member fails with error::TableNotFound.
struct IFeatureClassContainer : IUnknown {
  static constexpr Guid iid{"BCA129D0-6171-48A3-AD5B-62A9F88BAB98"};
  virtual HRESULT get_Class(int32_t index, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT get_ClassByID(int32_t classId, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT get_ClassByName(BSTR name, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT get_ClassCount(int32_t* count) noexcept = 0;
};

// Like IFeatureClassContainer, for classes that need not have shapes, such as the result of a query.
struct IClassContainer : IUnknown {
  static constexpr Guid iid{"3B439634-CFC3-11D1-AEAD-0000F80372B4"};
  virtual HRESULT get_Class(int32_t index, IClass** table) noexcept = 0;
  virtual HRESULT get_ClassByID(int32_t classId, IClass** table) noexcept = 0;
  virtual HRESULT get_ClassByName(BSTR name, IClass** table) noexcept = 0;
  virtual HRESULT get_ClassCount(int32_t* count) noexcept = 0;
};

// The classes of a feature dataset as object classes.
struct IObjectClassContainer : IUnknown {
  static constexpr Guid iid{"BCD81E58-663A-46C4-97E8-50841F32A83D"};
  virtual HRESULT get_Class(int32_t index, IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_ClassByName(BSTR name, IObjectClass** objectClass) noexcept = 0;
  virtual HRESULT get_ClassCount(int32_t* count) noexcept = 0;
};

// The private classes of a feature dataset, which belong to its topologies. Listings leave them out.
struct IPrivateClassContainer : IUnknown {
  static constexpr Guid iid{"C6288FA9-71CE-11D3-80E5-00C04F686238"};
  virtual HRESULT get_PrivateClassNames(IEnumBSTR** names) noexcept = 0;
  virtual HRESULT IsPrivateClass(BSTR name, VARIANT_BOOL* isPrivate) noexcept = 0;  // false for an unknown name
  // Opens any class of the feature dataset, private or not. Pass 0 as `options`.
  virtual HRESULT OpenClass(BSTR name, int32_t options, IFeatureClass** featureClass) noexcept = 0;
};

// The geometric networks of a feature dataset. An unknown name fails with error::DatasetNotFound.
struct INetworkContainer : IUnknown {
  static constexpr Guid iid{"A933F752-5ED3-11D2-AA8A-00C04FA37B82"};
  virtual HRESULT get_NetworkCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Network(int32_t index, IDataset** network) noexcept = 0;
  virtual HRESULT get_NetworkByName(BSTR name, IDataset** network) noexcept = 0;
};

// The topologies of a feature dataset, sorted by name. An index out of range fails with E_INVALIDARG.
struct ITopologyContainer : IUnknown {
  static constexpr Guid iid{"C2A33A05-ADAB-4FC9-938C-CB0E14476686"};
  virtual HRESULT get_TopologyCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Topology(int32_t index, IDataset** topology) noexcept = 0;
};

// The relationship classes of a feature dataset.
struct IRelationshipClassContainer : IUnknown {
  static constexpr Guid iid{"C6C98E41-EE39-11D2-8A5A-000000000000"};
  virtual HRESULT get_RelationshipClasses(IEnumRelationshipClass** classes) noexcept = 0;
};

// The topologies of a feature dataset. An unknown name fails with error::DatasetNotFound.
struct IFeatureDatasetTopologies : IUnknown {
  static constexpr Guid iid{"AD34C89B-3D0C-4B89-A561-FF50DFCA72CA"};
  virtual HRESULT OpenTopology(BSTR name, IDataset** topology) noexcept = 0;
};

// Opens a topology through its workspace. An empty container name matches any feature dataset. `type` must be
// vornDTTopology (error::InvalidDatasetType).
struct IWorkspaceTopologies : IUnknown {
  static constexpr Guid iid{"C34DC8E9-D30B-4651-9F53-CEE7AF5FA147"};
  virtual HRESULT OpenDataset(BSTR container, BSTR name, vornDatasetType type, IDataset** dataset) noexcept = 0;
};

namespace container_slots {
// Tables by their names in SQL.
struct SqlTables : Unused<IUnknown, 3, 5> {
  // Returns the table as a dataset that implements IDatasetEditImpl, or S_FALSE and null if there is none.
  virtual HRESULT GetTableDataset(BSTR name, IDataset** dataset) noexcept = 0;
  // Drops a system table that is named by its constant, or a table of the catalog "GDB". It is for the upgrader: any
  // other table fails with error::NotSupported, and a missing one with error::TableNotFound.
  virtual HRESULT DeleteSystemTable(BSTR name) noexcept = 0;
};
}  // namespace container_slots

// The workspace's side of IFeatureDatasetName: the names of what the given feature dataset contains.
struct IWorkspaceContainedNames : Unused<container_slots::SqlTables, 8, 11> {
  static constexpr Guid iid{"8952BA51-E087-11D1-888E-0000F877762D"};
  virtual HRESULT GetTableNames(IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT GetFeatureClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT GetRelationshipClassNames(IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT GetGeometricNetworkNames(IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
};

// The workspace's side of IFeatureDatasetName2.
struct IWorkspaceTopologyNames : IUnknown {
  static constexpr Guid iid{"646109B0-6EA5-4ACE-B50D-85C691E1CB7A"};
  virtual HRESULT GetTopologyNames(IDatasetName* container, IEnumDatasetName** names) noexcept = 0;
};

}  // namespace vorn

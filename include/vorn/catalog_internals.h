// The catalog as the workspace, the upgrader and the library's other classes use it. Hosts need only catalog.h.
#pragma once

#include <vorn/catalog.h>

namespace vorn {

struct IByteBufferStream;
struct ILongArray;
struct ISpatialReference;
struct IWorkspace;

// Sets what ICatalogItem only reads. A getter of a VARIANT lends the item's own array: clear neither the VARIANT nor
// the array, and use neither after the item has changed.
struct ICatalogItemImpl : IUnknown {
  static constexpr Guid iid{"006EDE2D-46CB-439E-BE4C-1B19214DB1C3"};
  virtual HRESULT put_ObjectID(int32_t id) noexcept = 0;
  virtual HRESULT put_UUID(const Guid& uuid) noexcept = 0;
  virtual HRESULT put_DatasetSubtype1(int32_t subtype) noexcept = 0;
  virtual HRESULT put_DatasetSubtype2(int32_t subtype) noexcept = 0;
  virtual HRESULT put_DatasetInfo1(BSTR info) noexcept = 0;
  virtual HRESULT put_DatasetInfo2(BSTR info) noexcept = 0;
  virtual HRESULT get_DefinitionValue(VARIANT* bytes) noexcept = 0;     // lent
  virtual HRESULT get_DocumentationValue(VARIANT* bytes) noexcept = 0;  // owned by the caller; E_NOINTERFACE if none
  virtual HRESULT get_Shape(IGeometry** shape) noexcept = 0;            // S_FALSE and null if there is none
  virtual HRESULT put_VisibleValue(VARIANT_BOOL visible) noexcept = 0;  // also for a stored item
  virtual HRESULT putref_CachedDataElement(IUnknown* element) noexcept = 0;
  virtual HRESULT get_ItemInfoValue(VARIANT* bytes) noexcept = 0;  // lent
  virtual HRESULT Clone(ICatalogItem** copy) noexcept = 0;
};
struct ICatalogItemTypeImpl : IUnknown {
  static constexpr Guid iid{"2ABADF61-C2A7-48B0-BC82-200661697ABD"};
  virtual HRESULT put_UUID(const Guid& uuid) noexcept = 0;
  virtual HRESULT Clone(ICatalogItemType** copy) noexcept = 0;
};
struct ICatalogRelationshipTypeImpl : IUnknown {
  static constexpr Guid iid{"A550F632-0094-4F89-AD49-A5FFB146F63A"};
  virtual HRESULT put_UUID(const Guid& uuid) noexcept = 0;
  virtual HRESULT Clone(ICatalogRelationshipType** copy) noexcept = 0;
};
struct ICatalogRelationshipImpl : IUnknown {
  static constexpr Guid iid{"25B9C728-CFA6-4948-AF06-93AF04B80672"};
  virtual HRESULT put_UUID(const Guid& uuid) noexcept = 0;
  virtual HRESULT put_ObjectID(int32_t id) noexcept = 0;
  virtual HRESULT Clone(ICatalogRelationship** copy) noexcept = 0;
  virtual HRESULT get_AttributesValue(VARIANT* bytes) noexcept = 0;  // lent
};

// Marks a catalog.
struct ICatalogDataset : IUnknown {
  static constexpr Guid iid{"6EE5382F-10D0-43E4-B1D8-4BF29E35D801"};
};

// A CLSID_CatalogDataset is unusable until Create, Init or InitFromCatalog succeeds. The name is the prefix of its
// tables; that of a workspace's own catalog is "GDB". Methods named like those of ICatalogSearch differ from them only
// in that they include hidden items.
struct ICatalogDatasetImpl : IUnknown {
  static constexpr Guid iid{"B3A1848A-985B-4AEE-BF96-2D6110101B4A"};
  // Writes the built-in types, or only those that workspaces need.
  virtual HRESULT PopulateBuiltinTypes(VARIANT_BOOL all) noexcept = 0;
  virtual HRESULT CreateDefaultCategories() noexcept = 0;
  virtual HRESULT CreateRootFolder(int32_t objectId) noexcept = 0;  // an id below 1 means the next free one
  // Creates the tables. Call Init next. `reference` is ignored.
  virtual HRESULT Create(IWorkspace* workspace, BSTR name, int32_t allTypes, ISpatialReference* reference) noexcept = 0;
  virtual HRESULT TruncateTables() noexcept = 0;
  virtual HRESULT Init(IWorkspace* workspace, BSTR name) noexcept = 0;  // error::TableNotFound if there is no catalog
  // Adds a data element with its children, and relates those to each other.
  virtual HRESULT AddDataElement(IUnknown* element, const Guid& container, ICatalogItem** added) noexcept = 0;
  virtual HRESULT AddItemKeepingIds(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept = 0;
  virtual HRESULT AddItemKeepingUUID(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept = 0;
  virtual HRESULT GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction,
                                        const Guid& relationshipType, const Guid& itemType, IResultPortionInfo* portion,
                                        ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                              ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetChildItems(const Guid& container, IResultPortionInfo* portion,
                                ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                                 ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT TruncateTypeTables() noexcept = 0;
  virtual HRESULT TruncateItemTables() noexcept = 0;
  virtual HRESULT GetRelatedItemByName(const Guid& origin, const Guid& relationshipType, const Guid& itemType,
                                       BSTR name, ICatalogItem** item) noexcept = 0;
  virtual HRESULT ResetFieldLocations() noexcept = 0;  // after a column was added to a catalog table
  // Like GetChildItems, but reads only these comma-separated columns of the items; null means all.
  virtual HRESULT GetChildItemsWithFields(const Guid& container, BSTR fields, VARIANT_BOOL visibleOnly,
                                          IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction,
                                         IResultPortionInfo* portion,
                                         ICatalogRelationshipsResultPortion** relationships) noexcept = 0;
  // While the tables are held, the catalog keeps them and the workspace open. A table that cannot be opened is not
  // held.
  virtual HRESULT HoldTables(VARIANT_BOOL hold) noexcept = 0;
  // The ObjectIDs of visible items. After a failure the array holds those found so far.
  virtual HRESULT GetRelatedObjectIDs(const Guid& item, vornRelationshipDirection direction,
                                      const Guid& relationshipType, const Guid& itemType,
                                      ILongArray** ids) noexcept = 0;
  // Each of the last three arguments may be null.
  virtual HRESULT GetItemKeys(const Guid& itemType, BSTR name, int32_t* objectId, Guid* uuid, Guid* type) noexcept = 0;
  virtual HRESULT GetExtensionDatasetTypes(ILongArray** types) noexcept = 0;  // each vornDatasetType once
  // The name of the item from which a relationship of the type leads to the named one; S_FALSE and null if none.
  virtual HRESULT GetRelatedOriginName(BSTR name, const Guid& itemType, const Guid& relationshipType,
                                       BSTR* origin) noexcept = 0;
  virtual HRESULT GetNameCondition(BSTR name, BSTR* condition) noexcept = 0;  // SQL for the table of items
  virtual HRESULT GetTableItemUUID(BSTR table, Guid* uuid) noexcept = 0;
  virtual HRESULT GetTableItemName(const Guid& uuid, BSTR* table) noexcept = 0;
  // The contingent values of a table; S_FALSE and null if it has none.
  virtual HRESULT GetContingentValues(BSTR table, IByteBufferStream** values) noexcept = 0;
  virtual HRESULT SetContingentValues(BSTR table, const VARIANT* values) noexcept = 0;
  // Like Init, but takes the root folder from another catalog object of the same workspace.
  virtual HRESULT InitFromCatalog(ICatalogDatasetImpl* other, IWorkspace* workspace, BSTR name) noexcept = 0;
  virtual HRESULT GetVisibleObjectIDsOfType(const Guid& type, ILongArray** ids) noexcept = 0;
};

// Implemented by workspaces, for the code that creates their own catalog. Clients can neither create nor drop a table
// whose name begins with "GDB_".
struct IWorkspaceCatalogTables : IUnknown {
  static constexpr Guid iid{"807E9683-029F-4781-B4B0-9593B2D650C5"};
  // Like IWorkspaceOpen::CreateTable, but the name must begin with "GDB_".
  virtual HRESULT CreateCatalogTable(BSTR name, IFields* fields, ITable** table) noexcept = 0;
};

// The catalogs of a workspace (CLSID_CatalogDatasetWorkspaceExtension).
struct ICatalogDatasetWorkspaceExtension : IUnknown {
  static constexpr Guid iid{"860DA0B6-314F-4C98-9283-74A08CD7A03E"};
  virtual HRESULT get_CatalogDataset(ICatalogDataset** catalog) noexcept = 0;  // the workspace's own
};

}  // namespace vorn

// The catalog: a workspace of the newer kind describes each of its datasets and domains there as an item, and relates
// the items to each other. A host can add items of its own, such as folders. There is no type for documents and other
// files until the host adds one (ICatalogItemTypesAdmin), for example below kItemItemType.
//
// Get the catalog from the workspace (IWorkspaceCatalog), and query it for the interfaces below. It does not keep the
// workspace open: once that has closed, every method fails.
//
// The workspace updates its items with every change of its schema, in the same transaction. It never reads them: a host
// that changes the definition of a dataset's item changes neither the dataset nor its rows, and the next schema change
// replaces the definition. An item may have a type of the host's own, below that of the dataset. The workspace also
// restores deleted items of datasets and domains, but not their metadata. Edit sessions of folder workspaces neither
// undo nor discard changes of the catalog and of metadata.
//
// Writing rows does not update the items, so the extent in a definition may be outdated. The end of load mode updates
// the extents (ITableLoadMode), and so does a search by location (ICatalogSearch::SearchItems). If the search cannot,
// because it runs in a transaction, the workspace is read-only or another process is writing, it finds a dataset where
// it was at its last update. A feature class that had no rows then is found everywhere. To update an item yourself,
// pass it a new data element (IDataElementMaker), and the item to ICatalogEdit::UpdateItem.
//
// Unless noted, getters of objects return S_OK and null if there is none, and ids are those of catalog_types.h.
#pragma once

#include <vorn/catalog_types.h>
#include <vorn/collection_classes.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IPropertySet;
struct ITable;
struct IXMLSerialize;

// --- Items -----------------------------------------------------------------------------------------

// One row of the catalog's table of items (CLSID_CatalogItem). It is a plain value: ICatalogEdit stores its changes.
//
// The table's row also holds what is read on demand, such as the documentation. ICatalogEdit::UpdateItem writes only
// the properties that were set on this object since it was read or stored, and the documentation if its document was
// edited. All others stay as they are stored, even if somebody has changed them since this object was read. After an
// update inside a transaction, which may be rolled back, the next one writes the same properties again.
struct ICatalogItem : IUnknown {
  static constexpr Guid iid{"27BF2455-F732-435B-9D90-A536B1BA726B"};
  virtual HRESULT get_UUID(Guid* uuid) noexcept = 0;       // zero until the item is stored
  virtual HRESULT get_ObjectID(int32_t* id) noexcept = 0;  // -1 until the item is stored
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  // The qualified name of the dataset in upper case. If it is empty, the name is stored instead. put_Name empties it
  // if it is the same as the old name, so that it follows the name.
  virtual HRESULT get_PhysicalName(BSTR* name) noexcept = 0;
  virtual HRESULT put_PhysicalName(BSTR name) noexcept = 0;
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10() noexcept { return E_NOTIMPL; }
  // The definition of the dataset or domain; query it for IDataElement. Fails with error::ItemHasNoDefinition, or with
  // error::XmlNotParsed if it is damaged. The item keeps the element that it returns.
  virtual HRESULT get_DataElement(IUnknown** element) noexcept = 0;
  // Also sets the shape, the subtypes and the infos from the element. Null has no effect.
  virtual HRESULT putref_DataElement(IUnknown* element) noexcept = 0;
  // The definition of a table, completed with what only the open table knows.
  virtual HRESULT GetFullDataElement(ITable* table, IUnknown** element) noexcept = 0;
  // Numbers and strings from the definition; -1 or empty if there are none. For a feature class they are its feature
  // type, its shape type, its shape field and the first topology that it belongs to. For a relationship class, they are
  // its cardinality and whether it has attributes. For a topology, the first is its id.
  virtual HRESULT get_DatasetSubtype1(int32_t* subtype) noexcept = 0;
  virtual HRESULT get_DatasetSubtype2(int32_t* subtype) noexcept = 0;
  virtual HRESULT get_DatasetInfo1(BSTR* info) noexcept = 0;
  virtual HRESULT get_DatasetInfo2(BSTR* info) noexcept = 0;
  // The names of the containers and of the item, each after a backslash. The path of the root folder is "\". The
  // catalog sets it, also when a container is renamed or moved. Only an item without a container has the path that it
  // is given.
  virtual HRESULT get_Path(BSTR* path) noexcept = 0;
  virtual HRESULT put_Path(BSTR path) noexcept = 0;
  virtual HRESULT get_URL(BSTR* url) noexcept = 0;
  virtual HRESULT put_URL(BSTR url) noexcept = 0;
  virtual HRESULT get_Type(Guid* type) noexcept = 0;
  virtual HRESULT put_Type(const Guid& type) noexcept = 0;
  // The metadata document, read from the catalog on first use, which fails with error::ItemNotFound if the item was
  // deleted meanwhile. Null removes it. Its XML comments are not stored.
  virtual HRESULT get_Documentation(IPropertySet** document) noexcept = 0;
  virtual HRESULT putref_Documentation(IPropertySet* document) noexcept = 0;
  // Whether the definition describes a dataset elsewhere. A value that is set here is not stored.
  virtual HRESULT get_IsLink(VARIANT_BOOL* isLink) noexcept = 0;
  virtual HRESULT put_IsLink(VARIANT_BOOL isLink) noexcept = 0;
  // Searches leave hidden items out.
  virtual HRESULT get_Visible(VARIANT_BOOL* visible) noexcept = 0;
  virtual HRESULT put_Visible(VARIANT_BOOL visible) noexcept = 0;  // error::ItemVisibilityFixed once it is stored
  // The physical name in its original letter case.
  virtual HRESULT get_CasedPhysicalName(BSTR* name) noexcept = 0;
  // Read from the catalog on first use, like the documentation, with the item's present name and path. S_FALSE and null
  // if there is none.
  virtual HRESULT get_ItemInfo(IItemInfo** info) noexcept = 0;
  // The bytes of a thumbnail are not stored, only its URL. Fails if a property of the information holds an object that
  // has no XML form. Whenever the metadata of a dataset is set or synchronized (IMetadata), the information in that
  // document replaces this one.
  virtual HRESULT putref_ItemInfo(IItemInfo* info) noexcept = 0;
};

// A kind of items. The types form a tree.
struct ICatalogItemType : IUnknown {
  static constexpr Guid iid{"E4F4A0CE-3ECA-4A44-B979-07E0C28011CA"};
  virtual HRESULT get_UUID(Guid* uuid) noexcept = 0;
  virtual HRESULT get_ParentTypeID(Guid* parent) noexcept = 0;  // zero for the root type, "Item"
  virtual HRESULT put_ParentTypeID(const Guid& parent) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_TypeFlag(int16_t* flag) noexcept = 0;  // for the host's own use; it is not stored
  virtual HRESULT put_TypeFlag(int16_t flag) noexcept = 0;
};

// One row of the catalog's table of relationships between items (CLSID_CatalogRelationship).
struct ICatalogRelationship : IUnknown {
  static constexpr Guid iid{"55FE2D4B-8D18-43C9-B8C1-A6AB41313722"};
  virtual HRESULT get_UUID(Guid* uuid) noexcept = 0;
  virtual HRESULT get_ObjectID(int32_t* id) noexcept = 0;
  virtual HRESULT get_OriginID(Guid* item) noexcept = 0;
  virtual HRESULT put_OriginID(const Guid& item) noexcept = 0;
  virtual HRESULT get_DestID(Guid* item) noexcept = 0;
  virtual HRESULT put_DestID(const Guid& item) noexcept = 0;
  virtual HRESULT get_Type(Guid* type) noexcept = 0;
  virtual HRESULT put_Type(const Guid& type) noexcept = 0;
  // Any object that describes the relationship, such as the membership of a class in a topology.
  virtual HRESULT get_Attributes(IXMLSerialize** attributes) noexcept = 0;
  virtual HRESULT putref_Attributes(IXMLSerialize* attributes) noexcept = 0;
  virtual HRESULT get_Visible(VARIANT_BOOL* visible) noexcept = 0;
  virtual HRESULT put_Visible(VARIANT_BOOL visible) noexcept = 0;  // error::ItemVisibilityFixed once it is stored
};

// A kind of relationships, and the types of items that it connects.
struct ICatalogRelationshipType : IUnknown {
  static constexpr Guid iid{"97F363CA-84EB-458F-B589-DD63F372445D"};
  virtual HRESULT get_UUID(Guid* uuid) noexcept = 0;
  virtual HRESULT get_OriginItemTypeID(Guid* type) noexcept = 0;
  virtual HRESULT put_OriginItemTypeID(const Guid& type) noexcept = 0;
  virtual HRESULT get_DestItemTypeID(Guid* type) noexcept = 0;
  virtual HRESULT put_DestItemTypeID(const Guid& type) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_ForwardLabel(BSTR* label) noexcept = 0;
  virtual HRESULT put_ForwardLabel(BSTR label) noexcept = 0;
  virtual HRESULT get_BackwardLabel(BSTR* label) noexcept = 0;
  virtual HRESULT put_BackwardLabel(BSTR label) noexcept = 0;
  virtual HRESULT get_IsContainment(VARIANT_BOOL* isContainment) noexcept = 0;
  virtual HRESULT put_IsContainment(VARIANT_BOOL isContainment) noexcept = 0;
};

// A node of a tree of items or item types (CLSID_GdbNode).
struct INode : IUnknown {
  static constexpr Guid iid{"4B4E2932-CAAF-4A00-BC0D-19E9E3CFB3A6"};
  virtual HRESULT get_Object(IXMLSerialize** object) noexcept = 0;  // query it for ICatalogItem or ICatalogItemType
  virtual HRESULT putref_Object(IXMLSerialize* object) noexcept = 0;
  virtual HRESULT get_Children(INodes** children) noexcept = 0;  // null or empty for a leaf
  virtual HRESULT putref_Children(INodes* children) noexcept = 0;
};

// --- Pages of results ------------------------------------------------------------------------------

// Selects a page of a search's results (CLSID_ResultPortionInfo). The search sets the query id, with which
// ICatalogSearch::GetNextItemsPortion continues the same search. A catalog whose cache answers a search returns
// everything from the start on.
struct IResultPortionInfo : IUnknown {
  static constexpr Guid iid{"DB5E4E17-E15F-4EB1-A600-75E66376159C"};
  virtual HRESULT get_QueryID(BSTR* id) noexcept = 0;
  virtual HRESULT put_QueryID(BSTR id) noexcept = 0;
  virtual HRESULT get_Start(int32_t* start) noexcept = 0;  // the position of the first result, from 0
  virtual HRESULT put_Start(int32_t start) noexcept = 0;
  virtual HRESULT get_Count(int32_t* count) noexcept = 0;  // the largest number of results
  virtual HRESULT put_Count(int32_t count) noexcept = 0;
};
inline constexpr Guid CLSID_ResultPortionInfo{"470E235D-5007-4F58-8F44-11784800353B"};

// Implemented by all three portions.
struct IResultPortion : IUnknown {
  static constexpr Guid iid{"49F53871-3067-4027-8598-7371A241767C"};
  virtual HRESULT get_ResultPortionInfo(IResultPortionInfo** info) noexcept = 0;
  virtual HRESULT putref_ResultPortionInfo(IResultPortionInfo* info) noexcept = 0;
};
struct ICatalogItemsResultPortion : IUnknown {
  static constexpr Guid iid{"58B113D7-A424-4AC4-B70E-C608F30C4453"};
  virtual HRESULT get_CatalogItems(ICatalogItems** items) noexcept = 0;
  virtual HRESULT putref_CatalogItems(ICatalogItems* items) noexcept = 0;
};
struct ICatalogItemTypesResultPortion : IUnknown {
  static constexpr Guid iid{"84A2BC08-D11D-4CD3-ADA6-034B5283624F"};
  virtual HRESULT get_CatalogItemTypes(ICatalogItemTypes** types) noexcept = 0;
  virtual HRESULT putref_CatalogItemTypes(ICatalogItemTypes* types) noexcept = 0;
};
struct ICatalogRelationshipsResultPortion : IUnknown {
  static constexpr Guid iid{"16070300-D3FD-4762-AA82-2CC1646CB590"};
  virtual HRESULT get_CatalogRelationships(ICatalogRelationships** relationships) noexcept = 0;
  virtual HRESULT putref_CatalogRelationships(ICatalogRelationships* relationships) noexcept = 0;
};

// --- The catalog -----------------------------------------------------------------------------------

// Which end of a relationship the given item is.
enum vornRelationshipDirection : int32_t { vornFromOrigin = 0, vornFromDestination = 1, vornFromEitherEnd = 2 };

// Reads the catalog. Lists leave hidden items and relationships out. A type includes its subtypes, names and paths are
// case-insensitive, and `portion` may be null, which means the whole result. A search for one object fails with
// error::ItemNotFound.
struct ICatalogSearch : IUnknown {
  static constexpr Guid iid{"8F7733A3-89E6-43B9-BD4A-FB65375E4B85"};
  virtual HRESULT GetItem(const Guid& uuid, ICatalogItem** item) noexcept = 0;
  virtual HRESULT GetRelationship(const Guid& uuid, ICatalogRelationship** relationship) noexcept = 0;
  virtual HRESULT GetItemByObjectID(int32_t id, ICatalogItem** item) noexcept = 0;
  // Ignores the case of ASCII letters only. The next method is faster, because it uses an index.
  virtual HRESULT GetItemByName(const Guid& type, BSTR name, ICatalogItem** item) noexcept = 0;
  virtual HRESULT GetItemByPhysicalName(const Guid& type, BSTR name, ICatalogItem** item) noexcept = 0;
  // Finds the item with exactly this path. If there is none, compares the parts of the path with the physical names,
  // which ignores letter case. Fails with error::InvalidCatalogPath if a container in the path does not exist.
  virtual HRESULT GetItemByPath(const Guid& type, BSTR path, ICatalogItem** item) noexcept = 0;
  virtual HRESULT GetItemsOfType(const Guid& type, IResultPortionInfo* portion,
                                 ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetRelationshipsOfItem(const Guid& item, vornRelationshipDirection direction,
                                         IResultPortionInfo* portion,
                                         ICatalogRelationshipsResultPortion** relationships) noexcept = 0;
  // E_NOTIMPL for vornFromEitherEnd, which the next method accepts.
  virtual HRESULT GetRelatedItems(const Guid& item, vornRelationshipDirection direction, const Guid& relationshipType,
                                  IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetRelatedItemsOfType(const Guid& item, vornRelationshipDirection direction,
                                        const Guid& relationshipType, const Guid& itemType, IResultPortionInfo* portion,
                                        ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetRelationshipsOfType(const Guid& type, IResultPortionInfo* portion,
                                         ICatalogRelationshipsResultPortion** relationships) noexcept = 0;
  // The filter applies to the table of items: it may be spatial, and its where clause can use columns such as Name,
  // Path, Type, DatasetSubtype1 and Documentation. Null means all items. A spatial search first updates outdated
  // extents if it can: see the top of this file.
  virtual HRESULT SearchItems(IQueryFilter* filter, IResultPortionInfo* portion,
                              ICatalogItemsResultPortion** items) noexcept = 0;
  // Another page, at the portion's start, of the search for items whose query id the portion holds. The search keeps
  // its results, so items that were deleted meanwhile are missing and new ones do not appear. S_OK and null if the
  // first page had the whole result, or if no search was started in pages. error::ItemNotFound for an unknown id, which
  // may be that of a search a thousand searches ago, and E_INVALIDARG for one of a search for other objects.
  virtual HRESULT GetNextItemsPortion(IResultPortionInfo* portion, ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetChildItems(const Guid& container, IResultPortionInfo* portion,
                                ICatalogItemsResultPortion** items) noexcept = 0;
  virtual HRESULT GetItemTree(const Guid& item, INode** root) noexcept = 0;  // the item with everything in it
  virtual HRESULT GetItemType(const Guid& type, ICatalogItemType** itemType) noexcept = 0;
  virtual HRESULT GetRelationshipType(const Guid& type, ICatalogRelationshipType** relationshipType) noexcept = 0;
  virtual HRESULT GetItemTypeByName(BSTR name, ICatalogItemType** type) noexcept = 0;
  virtual HRESULT GetRelationshipTypeByName(BSTR name, ICatalogRelationshipType** type) noexcept = 0;
  virtual HRESULT GetItemTypeTree(INode** root) noexcept = 0;
  virtual HRESULT GetAllRelationshipTypes(ICatalogRelationshipTypes** types) noexcept = 0;
  virtual HRESULT GetChildItemTypes(const Guid& type, IResultPortionInfo* portion,
                                    ICatalogItemTypesResultPortion** types) noexcept = 0;
  virtual HRESULT GetRootFolder(ICatalogItem** folder) noexcept = 0;
  virtual HRESULT GetRelationshipByEnds(const Guid& type, const Guid& origin, const Guid& destination,
                                        ICatalogRelationship** relationship) noexcept = 0;
};

// In place of a container: the item gets none, and keeps its path.
inline constexpr Guid kNoContainer{"FB457B95-ECDD-42C4-8553-92DE2A5253DB"};

// Changes the catalog. Every method is atomic.
struct ICatalogEdit : IUnknown {
  static constexpr Guid iid{"08638295-2605-4CD4-8DC7-FF95ABEAD6FA"};
  // Adds a copy of the item to a container, with a new UUID. If a search has read only some fields of the item, the
  // copy lacks the others. A zero container means the root folder. The given item gets the UUID, the ObjectID, the path
  // and the physical name of the copy. Fails with error::ItemPathExists if the container has an item of that type whose
  // physical name is this name, with error::ItemNotFound if it cannot hold items of the type, and with
  // error::InvalidName if the name is empty or contains a backslash, which separates the names in a path.
  virtual HRESULT AddItem(ICatalogItem* item, const Guid& container, ICatalogItem** added) noexcept = 0;
  // Also deletes everything that the item contains, and all relationships of the deleted items. S_OK if there is no
  // such item. To add a deleted item again, get its documentation and its item information before you delete it.
  // Otherwise AddItem fails with error::ItemNotFound. E_INVALIDARG for the root folder and
  // the item of the workspace itself.
  virtual HRESULT DeleteItem(const Guid& uuid) noexcept = 0;
  // Finds the stored item by its UUID; S_OK if there is none. A new name also changes the paths of the item and of
  // everything in it. It fails with error::InvalidName like that of an added item, but another item may have it.
  virtual HRESULT UpdateItem(ICatalogItem* item) noexcept = 0;
  // Fails with error::ItemRelationshipExists if these ends already have a relationship in this direction, of any type.
  // To move an item, give its relationship with the container another origin, and the type that suits the two. This
  // updates the paths of the item and of everything in it. E_INVALIDARG if the item would then be in itself.
  virtual HRESULT AddRelationship(ICatalogRelationship* relationship, ICatalogRelationship** added) noexcept = 0;
  virtual HRESULT DeleteRelationship(const Guid& uuid) noexcept = 0;
  // Writes all properties of the relationship, so read it again before you change it.
  virtual HRESULT UpdateRelationship(ICatalogRelationship* relationship) noexcept = 0;
};

struct ICatalogItemTypesAdmin : IUnknown {
  static constexpr Guid iid{"DEB5A54B-9DB4-4496-8D9D-0CC378362918"};
  virtual HRESULT AddItemType(BSTR name, const Guid& uuid, const Guid& parent, ICatalogItemType** type) noexcept = 0;
  // Also deletes the subtypes. Items of the deleted types get the parent's type. E_INVALIDARG for a type that
  // workspaces need, such as that of tables.
  virtual HRESULT DeleteItemType(const Guid& uuid) noexcept = 0;
};
struct ICatalogRelationshipTypesAdmin : IUnknown {
  static constexpr Guid iid{"271D1F35-104D-4F59-8871-A0B9789C8DD7"};
  virtual HRESULT AddRelationshipType(ICatalogRelationshipType* type, const Guid& uuid) noexcept = 0;
  // Keeps the relationships of the type. E_INVALIDARG for a type that workspaces need.
  virtual HRESULT DeleteRelationshipType(const Guid& uuid) noexcept = 0;
};

// Catalogs do not offer the administration of type categories and of document properties. These methods only check
// their arguments: they change nothing, and every out value is null.
struct ICatalogTypeCategoriesAdmin : IUnknown {
  static constexpr Guid iid{"4836BD3D-63FE-4C17-9AD1-ABBE810708A3"};
  virtual HRESULT Reserved3(const void* argument) noexcept { return argument ? S_OK : E_INVALIDARG; }
  virtual HRESULT Reserved4(const void* argument) noexcept { return argument ? S_OK : E_INVALIDARG; }
  virtual HRESULT Reserved5(const void* argument) noexcept { return argument ? S_OK : E_INVALIDARG; }
  virtual HRESULT Reserved6(const void* argument) noexcept { return argument ? S_OK : E_INVALIDARG; }
  virtual HRESULT Reserved7(const void* argument) noexcept { return argument ? S_OK : E_INVALIDARG; }
  virtual HRESULT Reserved8(const void*, void** none) noexcept { return none ? (*none = nullptr, S_OK) : E_POINTER; }
  virtual HRESULT Reserved9() noexcept { return S_OK; }
};
struct ICatalogDocPropsAdmin : IUnknown {
  static constexpr Guid iid{"B87692D2-34D1-462D-A3B3-B2105C450A49"};
  virtual HRESULT Reserved3(void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved4(const void*, const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved6(const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved7(const void*, const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved8(const void*, const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved9() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved10(const void*, const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved11() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved12(const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved13() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved14() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved15(const void*, const void*, void** none) noexcept { return refuse(none); }
  virtual HRESULT Reserved16() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved17() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved18(const void*, const void*, void** none) noexcept { return refuse(none); }

 private:
  static HRESULT refuse(void** none) noexcept { return none ? (*none = nullptr, E_NOTIMPL) : E_POINTER; }
};

// The catalog's copy of its tables in memory. The types of items and relationships are always cached; EnableCache adds
// the items and relationships themselves. While it is enabled, searches show the changes by other connections only
// after RefreshCache.
struct ICatalogDatasetSchemaCache : IUnknown {
  static constexpr Guid iid{"C4F1AC55-ABB5-4FA2-9E2C-DDF096984D62"};
  virtual HRESULT EnableCache() noexcept = 0;
  virtual HRESULT DisableCache() noexcept = 0;
  virtual HRESULT RefreshCache() noexcept = 0;
  virtual HRESULT get_IsStale(VARIANT_BOOL* isStale) noexcept = 0;
  // Like EnableCache, and reports whether the items had to be loaded.
  virtual HRESULT ActivateCache(VARIANT_BOOL* activated) noexcept = 0;
  virtual HRESULT ReleaseCache() noexcept = 0;             // frees the memory; the cache loads again when it is needed
  virtual HRESULT DisableCachePermanently() noexcept = 0;  // later calls of EnableCache and ActivateCache do nothing
};

// The metadata of datasets, found by type and name.
struct ICatalogDatasetMetadata : IUnknown {
  static constexpr Guid iid{"68717B74-DE75-47B8-8C5C-9C8EF98E8217"};
  // Returns S_FALSE and null if the dataset has no metadata.
  virtual HRESULT GetDocumentation(const Guid& type, BSTR name, IPropertySet** document) noexcept = 0;
  // Null removes the metadata.
  virtual HRESULT SetDocumentation(const Guid& type, BSTR name, IPropertySet* document) noexcept = 0;
};

// Implemented by workspaces of the newer kind.
struct IWorkspaceCatalog : IUnknown {
  static constexpr Guid iid{"4EF22531-6417-4E59-9664-BF241B4B3CF2"};
  // Fails with error::NeedsNewerRelease if the workspace has no catalog.
  virtual HRESULT GetCatalogDataset(IUnknown** catalog) noexcept = 0;
};

}  // namespace vorn

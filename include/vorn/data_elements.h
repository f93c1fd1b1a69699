// Data elements: the descriptions of datasets and domains that a catalog stores as the definitions of its items.
//
// Create an empty one by class id, or have an IDataElementMaker describe an existing dataset. An element is a plain
// value that can be cloned and written to XML: changing it does not change the dataset. It keeps the objects that it is
// given, and returns them, not copies. An array that was never set is null.
//
// An element implements IDataElement, IMetadata and the interfaces of its kind. The interfaces of a table are
// IClassElement, IDETable, IDETableInfo, IDataElementSubtypes and IElementIdentity. A relationship class has them only
// if it has a table, that is, if it is attributed or many-to-many.
//
//   class id                              interfaces
//   CLSID_TableDataElement                IDatasetElement and those of a table
//   CLSID_FeatureClassDataElement         those, IFeatureClassElement, IMeasuredElement and IGeoDatasetElement
//   CLSID_FeatureDatasetDataElement       IDatasetElement, IGeoDatasetElement, IFeatureDatasetElement
//   CLSID_RelationshipClassDataElement    IDatasetElement, IRelationshipDescription, IRelationshipSubtypes
//   CLSID_TopologyDataElement             IDatasetElement, IGeoDatasetElement, ITopologyElement, ITopologyDefinition
//   CLSID_GeometricNetworkDataElement     IDatasetElement, IGeoDatasetElement, IGeometricNetworkElement and
//                                         INetworkDefinition
//   CLSID_CatalogDataElement              IDatasetElement, IGeoDatasetElement, ICatalogElement
//   CLSID_WorkspaceDataElement            IDatasetElement, IWorkspaceElement
//   CLSID_DomainDataElement               IElementID, IDomainElement
//   CLSID_ReplicaDataElement              IReplicaElement
//   CLSID_ReplicaDatasetDataElement       IReplicaDatasetElement
//   CLSID_WorkspaceExtensionDataElement   IWorkspaceExtensionElement
//   CLSID_HistoricalMarkerDataElement     IHistoricalMarkerElement
#pragma once

#include <vorn/relationships.h>
#include <vorn/tables.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IArray;
struct IDatasetName;
struct IItemInfo;
struct IReplicaDatasetRecord;
struct IReplicaRecord;
struct IStringArray;
struct IWorkspaceName;

// --- Every element ---------------------------------------------------------------------------------

// The children and the metadata are not part of the definition that a catalog stores: they have items and documents of
// their own. A document that is written with the flag "DuzizidudodCatalog" leaves them out.
struct IDataElement : Unused<IUnknown, 3, 4> {
  static constexpr Guid iid{"E2C87DF0-33D9-4A47-9B67-FA54B2FD7966"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  // The dataset's place in the catalog, with backslashes between the names.
  virtual HRESULT get_CatalogPath(BSTR* path) noexcept = 0;
  virtual HRESULT put_CatalogPath(BSTR path) noexcept = 0;
  // The elements of the datasets inside this one. They are complete only if ChildrenExpanded is true.
  virtual HRESULT get_Children(IArray** children) noexcept = 0;
  virtual HRESULT putref_Children(IArray* children) noexcept = 0;
  virtual HRESULT get_ChildrenExpanded(VARIANT_BOOL* expanded) noexcept = 0;
  virtual HRESULT put_ChildrenExpanded(VARIANT_BOOL expanded) noexcept = 0;
  // Whether the element's IMetadata has the dataset's metadata. Setting a document there also sets this flag.
  virtual HRESULT get_MetadataRetrieved(VARIANT_BOOL* retrieved) noexcept = 0;
  virtual HRESULT put_MetadataRetrieved(VARIANT_BOOL retrieved) noexcept = 0;
  // Whether all properties were read, and not only the name.
  virtual HRESULT get_FullPropsRetrieved(VARIANT_BOOL* retrieved) noexcept = 0;
  virtual HRESULT put_FullPropsRetrieved(VARIANT_BOOL retrieved) noexcept = 0;
};

struct IDatasetElement : IUnknown {
  static constexpr Guid iid{"29FBED10-A332-11D5-931B-0080C71A3226"};
  virtual HRESULT get_DatasetType(vornDatasetType* type) noexcept = 0;
  virtual HRESULT Reserved4() noexcept { return E_NOTIMPL; }
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
  // The ObjectID of the dataset's item. A maker sets the id that the dataset has in its workspace, or -1.
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;
  virtual HRESULT put_DatasetID(int32_t id) noexcept = 0;
};

// The id of an element that is no dataset.
struct IElementID : IUnknown {
  static constexpr Guid iid{"1060AB89-DC4A-4A63-AE01-E1F2DA1DE886"};
  virtual HRESULT get_ID(int32_t* id) noexcept = 0;
  virtual HRESULT put_ID(int32_t id) noexcept = 0;
};

struct IGeoDatasetElement : IUnknown {
  static constexpr Guid iid{"5ED64E50-A2F2-11D5-931B-0080C71A3226"};
  virtual HRESULT get_Extent(IEnvelope** extent) noexcept = 0;
  virtual HRESULT putref_Extent(IEnvelope* extent) noexcept = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;
};

// --- Classes ---------------------------------------------------------------------------------------

// The membership of a class in a topology or a geometric network. It is also an attribute of the relationship between
// their items.
struct ITopologyMembership : IUnknown {
  static constexpr Guid iid{"E8D97CAE-9362-4E48-AA85-ABA1D8FD628D"};
  virtual HRESULT get_TopologyName(BSTR* name) noexcept = 0;
  virtual HRESULT put_TopologyName(BSTR name) noexcept = 0;
  virtual HRESULT get_Weight(double* weight) noexcept = 0;
  virtual HRESULT put_Weight(double weight) noexcept = 0;
  virtual HRESULT get_XYRank(int32_t* rank) noexcept = 0;
  virtual HRESULT put_XYRank(int32_t rank) noexcept = 0;
  virtual HRESULT get_ZRank(int32_t* rank) noexcept = 0;
  virtual HRESULT put_ZRank(int32_t rank) noexcept = 0;
};
inline constexpr Guid CLSID_TopologyMembership{"5DA78FF6-546B-4AF0-84B8-50B68484D9D5"};
struct INetworkMembership : IUnknown {
  static constexpr Guid iid{"D012D66D-49F4-409E-BF48-1DA710A8D414"};
  virtual HRESULT get_NetworkName(BSTR* name) noexcept = 0;
  virtual HRESULT put_NetworkName(BSTR name) noexcept = 0;
};
inline constexpr Guid CLSID_NetworkMembership{"0689A626-6BEC-4167-8111-9C39A2004FA9"};

namespace element_slots {
struct ClassNames : IUnknown {
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;
  virtual HRESULT put_AliasName(BSTR alias) noexcept = 0;
  virtual HRESULT get_ModelName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ModelName(BSTR name) noexcept = 0;
  virtual HRESULT get_CLSID(Guid* clsid) noexcept = 0;  // the class of the row objects
  virtual HRESULT put_CLSID(const Guid& clsid) noexcept = 0;
  virtual HRESULT get_EXTCLSID(Guid* clsid) noexcept = 0;  // zero if there is no class extension
  virtual HRESULT put_EXTCLSID(const Guid& clsid) noexcept = 0;
};
}  // namespace element_slots
struct IClassElement : Unused<element_slots::ClassNames, 11, 28> {
  static constexpr Guid iid{"F35FE0CF-D9FC-4172-81F8-20CE5A553AB1"};
  // The memberships of the class in topologies and geometric networks.
  virtual HRESULT get_ControllerMemberships(IArray** memberships) noexcept = 0;
  virtual HRESULT putref_ControllerMemberships(IArray* memberships) noexcept = 0;
};

// The fields as an open table has them. An element in its short form has none.
struct IDETable : IUnknown {
  static constexpr Guid iid{"D7FCBB04-8E59-4FFB-9EE5-EC670AA892E0"};
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT put_HasOID(VARIANT_BOOL has) noexcept = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_OIDFieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT putref_Fields(IFields* fields) noexcept = 0;
};

// The short form, in which a catalog stores classes: it describes the fields by IFieldInfo objects.
struct IDETableInfo : IUnknown {
  static constexpr Guid iid{"D4295E4E-01DE-4C31-96C0-1CEE76118616"};
  virtual HRESULT get_IsInfo(VARIANT_BOOL* isInfo) noexcept = 0;
  virtual HRESULT get_FieldInfos(IArray** infos) noexcept = 0;
  virtual HRESULT put_IsInfo(VARIANT_BOOL isInfo) noexcept = 0;
  virtual HRESULT putref_FieldInfos(IArray* infos) noexcept = 0;
};

namespace element_slots {
struct FieldNames : IUnknown {
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;
  virtual HRESULT put_AliasName(BSTR alias) noexcept = 0;
  virtual HRESULT get_ModelName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ModelName(BSTR name) noexcept = 0;
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
  virtual HRESULT get_Type(vornFieldType* type) noexcept = 0;
  virtual HRESULT put_Type(vornFieldType type) noexcept = 0;
  virtual HRESULT get_DefaultValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_DefaultValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) noexcept = 0;
  virtual HRESULT put_Required(VARIANT_BOOL required) noexcept = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) noexcept = 0;
  virtual HRESULT put_Editable(VARIANT_BOOL editable) noexcept = 0;
  virtual HRESULT get_DomainFixed(VARIANT_BOOL* fixed) noexcept = 0;
  virtual HRESULT put_DomainFixed(VARIANT_BOOL fixed) noexcept = 0;
};
}  // namespace element_slots
struct IFieldInfo : Unused<element_slots::FieldNames, 21, 26> {
  static constexpr Guid iid{"91A1D610-715F-4E5F-A2B4-41889B632951"};
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) noexcept = 0;
  virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) noexcept = 0;
};
inline constexpr Guid CLSID_FieldInfo{"C07CE058-7A3C-48A6-9AF4-8285EBB7F284"};

// What applies to a field in the rows of one subtype: its domain, which is the subtype's own or else the field's, and
// the default value that the subtype assigns. A domain here is an attribute rule; see IValidation.
struct ISubtypeFieldInfo : IUnknown {
  static constexpr Guid iid{"8D4E27B1-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_FieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_DomainName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DomainName(BSTR name) noexcept = 0;
  virtual HRESULT get_DefaultValue(VARIANT* value) noexcept = 0;  // VT_EMPTY if there is none
  virtual HRESULT put_DefaultValue(const VARIANT* value) noexcept = 0;
};
inline constexpr Guid CLSID_SubtypeFieldInfo{"F5351B60-2A69-4789-B36C-672FF6297718"};

// The field settings of one subtype.
struct ISubtypeFieldInfos : IUnknown {
  static constexpr Guid iid{"8D4E27B2-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_FieldInfos(IArray** infos) noexcept = 0;
  virtual HRESULT putref_FieldInfos(IArray* infos) noexcept = 0;
};

// An element of IDataElementSubtypes::get_Subtypes. The same object implements ISubtypeFieldInfos.
struct ISubtypeDescription : IUnknown {
  static constexpr Guid iid{"60CC7230-E78D-4E22-B3C2-069E8FE8AC42"};
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_SubtypeCode(int32_t code) noexcept = 0;
  virtual HRESULT get_SubtypeName(BSTR* name) noexcept = 0;
  virtual HRESULT put_SubtypeName(BSTR name) noexcept = 0;
};
inline constexpr Guid CLSID_SubtypeDescription{"5CD46951-49BC-4E33-83BB-6750FA2A74C4"};

// The subtypes of a class. A class without subtypes has one description, with the code 0 and an empty name.
struct IDataElementSubtypes : IUnknown {
  static constexpr Guid iid{"8D4E27B3-6C93-4F0A-A5D8-31B7E0C94F62"};
  virtual HRESULT get_Subtypes(IArray** subtypes) noexcept = 0;
  virtual HRESULT putref_Subtypes(IArray* subtypes) noexcept = 0;
  virtual HRESULT get_SubtypeFieldName(BSTR* name) noexcept = 0;  // empty if the class has no subtypes
  virtual HRESULT put_SubtypeFieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_DefaultSubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_DefaultSubtypeCode(int32_t code) noexcept = 0;
};

struct IFeatureClassElement : IUnknown {
  static constexpr Guid iid{"2C944211-D17C-45F4-89DA-AB37E95E6411"};
  virtual HRESULT get_ShapeType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT put_ShapeType(vornGeometryType type) noexcept = 0;
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;
  virtual HRESULT put_FeatureType(int32_t type) noexcept = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ShapeFieldName(BSTR name) noexcept = 0;
};

namespace element_slots {
struct ShapeField : Unused<IUnknown, 3, 6> {
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
};
struct AreaField : Unused<ShapeField, 8, 14> {
  virtual HRESULT get_AreaFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_AreaFieldName(BSTR name) noexcept = 0;
};
}  // namespace element_slots
// The fields of a feature class that the workspace computes. A name is empty if there is no such field.
struct IMeasuredElement : element_slots::AreaField {
  static constexpr Guid iid{"61568101-96ED-4254-B6D5-FA6C7B7E2572"};
  virtual HRESULT get_LengthFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_LengthFieldName(BSTR name) noexcept = 0;
};

// The UUID of the item that a complete description of a table belongs to. ICatalogItem::GetFullDataElement sets it.
struct IElementIdentity : Unused<IUnknown, 3, 40> {
  static constexpr Guid iid{"B199A821-BAA9-4CAD-8466-1AEAA473AD13"};
  virtual HRESULT get_ItemUUID(Guid* uuid) noexcept = 0;
  virtual HRESULT put_ItemUUID(const Guid& uuid) noexcept = 0;
};

// --- Relationship classes --------------------------------------------------------------------------

// The values are those of IRelationshipClass.
struct IRelationshipDefinition : IUnknown {
  static constexpr Guid iid{"DA5F6014-AFE5-4F1B-9E9C-BA117CD4E594"};
  virtual HRESULT get_OriginClassNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_OriginClassNames(IStringArray* names) noexcept = 0;
  virtual HRESULT get_DestinationClassNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_DestinationClassNames(IStringArray* names) noexcept = 0;
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;
  virtual HRESULT get_Notification(int32_t* notification) noexcept = 0;
  virtual HRESULT get_IsComposite(VARIANT_BOOL* composite) noexcept = 0;
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
  virtual HRESULT get_RelationshipRules(IArray** rules) noexcept = 0;  // of IRelationshipRule
  virtual HRESULT putref_RelationshipRules(IArray* rules) noexcept = 0;
};

namespace element_slots {
struct RelationshipCardinality : Unused<IUnknown, 3, 20> {
  virtual HRESULT get_Cardinality(int32_t* cardinality) noexcept = 0;
};
}  // namespace element_slots
// What a catalog stores as the subtypes of a relationship class's item.
struct IRelationshipSubtypes : Unused<element_slots::RelationshipCardinality, 22, 24> {
  static constexpr Guid iid{"AED8F280-FE0E-4B19-9C2A-1A227CD72EEC"};
  virtual HRESULT get_IsAttributed(VARIANT_BOOL* attributed) noexcept = 0;
};

// --- Feature datasets, topologies and networks -----------------------------------------------------

struct IFeatureDatasetElement : IUnknown {  // a marker
  static constexpr Guid iid{"0111D945-785C-4E4D-88FB-BF925644A959"};
};

// The id is -1 until it is set.
struct ITopologyDefinition : IUnknown {
  static constexpr Guid iid{"E7CB1457-60F6-4D07-836C-ABF5E21EA12F"};
  virtual HRESULT put_TopologyID(int32_t id) noexcept = 0;
  virtual HRESULT get_TopologyID(int32_t* id) noexcept = 0;
};
struct ITopologyElement : Unused<IUnknown, 3, 10> {
  static constexpr Guid iid{"2F5817AB-5C2F-4250-B515-D2BDCDB5FA84"};
  virtual HRESULT get_FeatureClassNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_FeatureClassNames(IStringArray* names) noexcept = 0;
};

struct INetworkDefinition : IUnknown {
  static constexpr Guid iid{"CDBF17E6-AC7F-4795-A99C-099D638CC0E2"};
  virtual HRESULT put_NetworkID(int32_t id) noexcept = 0;
  virtual HRESULT get_NetworkID(int32_t* id) noexcept = 0;
};
struct IGeometricNetworkElement : Unused<IUnknown, 3, 8> {
  static constexpr Guid iid{"ACDBE3C0-E303-43E1-8038-8B391692F267"};
  virtual HRESULT get_FeatureClassNames(IStringArray** names) noexcept = 0;
  virtual HRESULT putref_FeatureClassNames(IStringArray* names) noexcept = 0;
};

// --- Others ----------------------------------------------------------------------------------------

// A catalog within a workspace.
struct ICatalogElement : IUnknown {
  static constexpr Guid iid{"E34817DE-986C-41B2-A189-95B5F3B76817"};
  virtual HRESULT get_HasAllTypes(int32_t* has) noexcept = 0;  // whether it holds every built-in type
  virtual HRESULT put_HasAllTypes(int32_t has) noexcept = 0;
};

// The workspace itself, with the release of its format.
struct IWorkspaceElement : IUnknown {
  static constexpr Guid iid{"197D3818-14BE-475B-AAED-55FC801FBF64"};
  virtual HRESULT GetRelease(int32_t* major, int32_t* minor, int32_t* bugfix) noexcept = 0;
  virtual HRESULT SetRelease(int32_t major, int32_t minor, int32_t bugfix) noexcept = 0;
};

struct IDomainElement : IUnknown {
  static constexpr Guid iid{"6A0B9A04-A743-4964-B1D3-900396340393"};
  virtual HRESULT get_Domain(IDomain** domain) noexcept = 0;
  virtual HRESULT putref_Domain(IDomain* domain) noexcept = 0;
};

struct IReplicaElement : IUnknown {
  static constexpr Guid iid{"AC855A8E-6919-4D7F-AA86-A382C0319DF1"};
  virtual HRESULT get_Record(IReplicaRecord** record) noexcept = 0;
  virtual HRESULT putref_Record(IReplicaRecord* record) noexcept = 0;
};
namespace element_slots {
struct ReplicaDatasetRecord : IUnknown {
  virtual HRESULT get_Record(IReplicaDatasetRecord** record) noexcept = 0;
  virtual HRESULT putref_Record(IReplicaDatasetRecord* record) noexcept = 0;
  virtual HRESULT Reserved5() noexcept { return E_NOTIMPL; }
};
}  // namespace element_slots
struct IReplicaDatasetElement : element_slots::ReplicaDatasetRecord {
  static constexpr Guid iid{"7B913E1B-4DE7-4D37-82FC-81E458964CD6"};
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;  // tells datasets of one name in one replica apart
};

struct IWorkspaceExtensionElement : IUnknown {
  static constexpr Guid iid{"CF2BE146-E51F-4F03-AAAD-B352867A8AE0"};
  virtual HRESULT get_ExtensionCLSID(Guid* clsid) noexcept = 0;
  virtual HRESULT put_ExtensionCLSID(const Guid& clsid) noexcept = 0;
};

struct IHistoricalMarkerElement : IUnknown {
  static constexpr Guid iid{"AC0CAC11-2109-4F21-B98F-237B26DA9802"};
  virtual HRESULT get_TimeStamp(VARIANT* time) noexcept = 0;
  virtual HRESULT put_TimeStamp(const VARIANT* time) noexcept = 0;
};

inline constexpr Guid CLSID_TableDataElement{"64A39DC5-36B3-4796-A47D-99D8B39F034E"};
inline constexpr Guid CLSID_FeatureClassDataElement{"3B1AF4B2-A175-4D83-BDF9-32F0253A94D4"};
inline constexpr Guid CLSID_FeatureDatasetDataElement{"4750A5FF-7832-4979-BEC1-C34A824581B6"};
inline constexpr Guid CLSID_RelationshipClassDataElement{"608D4E0C-D2AA-47C9-BBDA-882CF786FED0"};
inline constexpr Guid CLSID_TopologyDataElement{"ACC4637D-D5E0-47D5-ABCD-9F25AB326E6F"};
inline constexpr Guid CLSID_GeometricNetworkDataElement{"B75B7DD5-7604-46AE-AA98-29ADDFDBF4E4"};
inline constexpr Guid CLSID_CatalogDataElement{"74549FCD-9FEA-480F-A974-AE003684564D"};
inline constexpr Guid CLSID_WorkspaceDataElement{"ED8DF14A-2CB2-4D16-A694-79E8DE72A682"};
inline constexpr Guid CLSID_DomainDataElement{"0B28354A-7EDC-44F7-92D6-58C59F8398D7"};
inline constexpr Guid CLSID_ReplicaDataElement{"9B0D7C52-3E61-4F0A-8E4B-6C1A75D3F201"};
inline constexpr Guid CLSID_ReplicaDatasetDataElement{"9B0D7C52-3E61-4F0A-8E4B-6C1A75D3F202"};
inline constexpr Guid CLSID_WorkspaceExtensionDataElement{"8B233DBE-0591-459B-BFD1-468D2DB5267D"};
inline constexpr Guid CLSID_HistoricalMarkerDataElement{"177BAF01-FF42-4E08-B1E9-866C4E61CD1E"};

// --- Making elements -------------------------------------------------------------------------------

// What a maker reads (CLSID_DataElementOptions). A new object describes a dataset alone, with full properties and
// without metadata.
struct IDataElementOptions : IUnknown {
  static constexpr Guid iid{"25E52C75-56A2-4631-9CA3-2DE46103EBFB"};
  virtual HRESULT put_ExpandChildren(VARIANT_BOOL expand) noexcept = 0;
  virtual HRESULT put_RetrieveFullProps(VARIANT_BOOL retrieve) noexcept = 0;
  virtual HRESULT put_RetrieveMetadata(VARIANT_BOOL retrieve) noexcept = 0;
  virtual HRESULT get_ExpandChildren(VARIANT_BOOL* expand) noexcept = 0;
  virtual HRESULT get_RetrieveFullProps(VARIANT_BOOL* retrieve) noexcept = 0;
  virtual HRESULT get_RetrieveMetadata(VARIANT_BOOL* retrieve) noexcept = 0;
};
inline constexpr Guid CLSID_DataElementOptions{"0592F426-4F2C-4016-ADC7-0A84ED2E1BC0"};

// Describes open datasets (CLSID_DataElementMaker).
struct IDataElementMaker : IUnknown {
  static constexpr Guid iid{"3F42F9C5-4A08-4F47-AFE3-58BAB0C99534"};
  // The element keeps nothing of the dataset open. Tables are described in their full form. Null options are those of a
  // new CLSID_DataElementOptions. Fails with error::DatasetTypeUnsupported for a dataset that has no kind of element.
  virtual HRESULT CreateDataElement(IDataset* dataset, IDataElementOptions* options,
                                    IDataElement** element) noexcept = 0;
};
inline constexpr Guid CLSID_DataElementMaker{"33A0A35C-4DDA-431B-878A-21761C3A353D"};

// Makes the item information of a dataset (CLSID_ItemInfoFactory). Title, description, tags, summary, credits and terms
// of use come from the dataset's metadata.
struct IItemInfoFactory : IUnknown {
  static constexpr Guid iid{"9231445B-3913-4392-B0E3-121125ADBA66"};
  // Reads the metadata only if `withMetadata` is not 0. That opens the dataset.
  virtual HRESULT CreateFromName(IDatasetName* name, int16_t withMetadata, IItemInfo** info) noexcept = 0;
  // Reads the metadata that the element holds. `workspace` may be null.
  virtual HRESULT CreateFromElement(IWorkspaceName* workspace, IDataElement* element, IItemInfo** info) noexcept = 0;
};
inline constexpr Guid CLSID_ItemInfoFactory{"C16D41CB-E25F-4CB3-B90E-4041B432ABB7"};

}  // namespace vorn

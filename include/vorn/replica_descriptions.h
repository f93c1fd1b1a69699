// Replica descriptions: which datasets of a workspace take part in a replica, and which of their rows.
//
//   ReplicaDescription (CLSID_ReplicaDescription) is the description. Its datasets are addressed by their 0-based
//   index, and an index outside the list gives E_INVALIDARG. Removing a dataset moves the later ones down.
//
//   ReplicaDataset (CLSID_ReplicaDataset) holds what the workspace's replica tables record about one dataset.
//
// The options that are only numbered have no meaning to this library. It keeps them for the code that creates and
// synchronizes replicas.
#pragma once

#include <vorn/dataset_names.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumName;
struct IEnumNameMapping;
struct IFIDSet;
struct IGeometry;
struct ISelectionSet;
struct IUID;

enum vornReplicaModelType : int32_t {
  // Feature classes of type 11 and 13 take part only if the sync data options admit them.
  vornReplicaModelRestricted = 1,
  vornReplicaModelDefault = 2,
};

// --- Relationship classes ----------------------------------------------------------------------------

// A relationship class in a replica description. Changes apply to the description. The object stays usable after
// its relationship class has been removed from there.
struct IRelationshipClassInfo : IUnknown {
  static constexpr Guid iid{"713A5CEF-A814-47AA-AAE2-EE8937C4613B"};
  // S_OK and null if the entry was made from a name of another kind.
  virtual HRESULT get_RelationshipClassName(IRelationshipClassName** name) noexcept = 0;
  virtual HRESULT put_Value(int32_t value) noexcept = 0;
  virtual HRESULT get_Value(int32_t* value) noexcept = 0;  // 0 until it is set
  virtual HRESULT put_Excluded(VARIANT_BOOL excluded) noexcept = 0;
  virtual HRESULT get_Excluded(VARIANT_BOOL* excluded) noexcept = 0;
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;  // -1 until the description assigns one
};
struct IEnumRelationshipClassInfo : IUnknown {
  static constexpr Guid iid{"D3AD61AB-CADF-469E-8D7B-02483329A66D"};
  virtual HRESULT Next(IRelationshipClassInfo** info) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// --- The description ---------------------------------------------------------------------------------

// Names and their parts are compared without regard to case. A dataset is found by the name that its name object had
// when it was added.
struct IReplicaDescription : IUnknown {
  static constexpr Guid iid{"3AFC1997-7A42-483B-9A6A-ECC00A3BA86A"};
  // Replaces the datasets by those of `names` that are eligible, with everything that IDataTransfer adds to them. Fails
  // with error::EmptyReplica or a similar error if none is. Options and arguments are kept after a failure.
  //
  // `extractionKind` says what the data is for, and so what it must be:
  //   1, 4, 6       a copy that is not synchronized: any data
  //   2, 5, 8, 9    a check-out: data that can be edited and, if the workspace has versions, is versioned
  //   3, 7, 10, 11  a one-way or two-way replica: the same, with GlobalIDs and high precision
  virtual HRESULT Init(IEnumName* names, IName* targetWorkspaceName, VARIANT_BOOL reuseSchema,
                       int32_t extractionKind) noexcept = 0;
  virtual HRESULT get_SourceNames(IEnumName** names) noexcept = 0;  // the names given to Init; null before
  virtual HRESULT get_DatasetCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_DatasetName(int32_t index, IName** name) noexcept = 0;
  // An excluded dataset stays in the list, but it is not saved and not replicated.
  virtual HRESULT put_DatasetExcluded(int32_t index, VARIANT_BOOL excluded) noexcept = 0;
  virtual HRESULT get_DatasetExcluded(int32_t index, VARIANT_BOOL* excluded) noexcept = 0;
  // A new value repeats the last initialization, and returns its result.
  virtual HRESULT put_ModelType(vornReplicaModelType type) noexcept = 0;
  virtual HRESULT get_ModelType(vornReplicaModelType* type) noexcept = 0;
  virtual HRESULT FindDataset(IName* name, int32_t* index) noexcept = 0;  // S_FALSE and -1 if absent
};
struct IReplicaDescription2 : IReplicaDescription {
  static constexpr Guid iid{"B9CFADEA-B314-419A-841D-517C6BE19E3D"};
  // Adds datasets to an initialized description, without their relationships. S_FALSE for the enumerator that
  // get_SourceNames returns.
  virtual HRESULT AddSourceNames(IEnumName* names) noexcept = 0;
  // Whether the dataset takes part because it belongs to another one.
  virtual HRESULT put_DatasetIsMember(int32_t index, VARIANT_BOOL isMember) noexcept = 0;
  virtual HRESULT get_DatasetIsMember(int32_t index, VARIANT_BOOL* isMember) noexcept = 0;
  virtual HRESULT get_BooleanOption4(VARIANT_BOOL* value) noexcept = 0;
};
struct IReplicaDescription3 : IReplicaDescription2 {
  static constexpr Guid iid{"AA08B5AC-B67E-4E8B-9154-891C3CFFCBCE"};
  // Compares the parts into which a dataset's name was split. An empty database or owner matches only an empty one.
  // Returns S_FALSE and -1 if the dataset is absent.
  virtual HRESULT FindDatasetByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                     int32_t* index) noexcept = 0;
  // The same for relationship classes, but an entry without an owner is never found. S_FALSE and null if absent.
  virtual HRESULT FindRelationshipClassInfoByParts(BSTR tableName, BSTR database, BSTR owner,
                                                   IRelationshipClassInfo** info) noexcept = 0;
  virtual HRESULT FindRelationshipClassInfo(IName* name, IRelationshipClassInfo** info) noexcept = 0;
  virtual HRESULT get_RelationshipClassInfos(IEnumRelationshipClassInfo** infos) noexcept = 0;  // a snapshot
  // 1, 2 or 3. In mode 1 a dataset need not be editable, and in mode 2 it need not be versioned.
  virtual HRESULT put_AccessMode(int32_t mode) noexcept = 0;
  virtual HRESULT get_AccessMode(int32_t* mode) noexcept = 0;
};
struct IReplicaDescription4 : IReplicaDescription3 {
  static constexpr Guid iid{"CD9668C2-D755-44FD-97F6-B1649E1C3F6E"};
  // In access mode 1, accepts only archived datasets.
  virtual HRESULT put_BooleanOption6(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption6(VARIANT_BOOL* value) noexcept = 0;
  // The source datasets and their names in the target workspace. Null before Init.
  virtual HRESULT get_NameMappings(IEnumNameMapping** mappings) noexcept = 0;
};

// Initialization of a description whose target is an XML document.
struct IXMLReplicaDescription : IUnknown {
  static constexpr Guid iid{"D14BB518-5768-4B2E-995D-69190EF369ED"};
  virtual HRESULT Init(IEnumName* names, BSTR xmlSource, VARIANT_BOOL option1, VARIANT_BOOL option2,
                       int32_t extractionKind) noexcept = 0;
  virtual HRESULT get_XmlSource(BSTR* source) noexcept = 0;  // S_FALSE, and nothing is stored, if it is empty
  virtual HRESULT get_XmlOption1(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_XmlOption2(VARIANT_BOOL* value) noexcept = 0;
};

struct IExtractionUtilities : IUnknown {
  static constexpr Guid iid{"22669F77-D848-4586-8720-4F079E796D91"};
  // Removes the excluded datasets from the description's name mappings, and returns those. With them go the
  // relationship classes that would lose an end. S_FALSE and null before Init.
  virtual HRESULT GetPrunedNameMappings(IEnumNameMapping** mappings) noexcept = 0;
};

// Bits whose meaning belongs to the synchronization. The name mappings receive them too.
struct ISyncDataOptionsImpl : IUnknown {
  static constexpr Guid iid{"BCD9CFC7-3C96-48C5-ABE6-91029A4B94F2"};
  virtual HRESULT put_SyncDataOptions(int64_t flags) noexcept = 0;
  virtual HRESULT get_SyncDataOptions(int64_t* flags) noexcept = 0;
};

// --- Filters -----------------------------------------------------------------------------------------

// Which rows of each dataset take part. The geometry and the spatial relation apply to the whole description. The
// description only stores the filters.
struct IReplicaFilterDescription : IUnknown {
  static constexpr Guid iid{"40F7CB0D-C8A1-413E-9112-C7862DB1BEE1"};
  virtual HRESULT get_QueryGeometry(IGeometry** geometry) noexcept = 0;  // null if there is none
  virtual HRESULT get_SpatialRelation(int32_t* relation) noexcept = 0;   // a vornSpatialRelEnum
  virtual HRESULT get_DatasetUseGeometry(int32_t index, VARIANT_BOOL* use) noexcept = 0;
  virtual HRESULT get_DatasetUseSelection(int32_t index, VARIANT_BOOL* use) noexcept = 0;
  virtual HRESULT get_DatasetUseWhereClause(int32_t index, VARIANT_BOOL* use) noexcept = 0;
  // Selects the rows in the opened table on the first call. S_FALSE and null for an empty set of ids; S_OK and null
  // if there is no selection.
  virtual HRESULT get_DatasetSelectionSet(int32_t index, ISelectionSet** selection) noexcept = 0;
  virtual HRESULT get_DatasetWhereClause(int32_t index, BSTR* clause) noexcept = 0;
  virtual HRESULT get_DatasetRowFilterType(int32_t index, int32_t* type) noexcept = 0;
};
struct IReplicaFilterDescription2 : IReplicaFilterDescription {
  static constexpr Guid iid{"F0455780-BE29-46E4-A25A-459DCAFF6276"};
  virtual HRESULT get_DatasetSelectionIDs(int32_t index, IFIDSet** ids) noexcept = 0;  // null if there are none
};

struct IReplicaFilterDescriptionEdit : IUnknown {
  static constexpr Guid iid{"50BEFD5A-3978-470F-B6DB-15916162C15C"};
  virtual HRESULT putref_QueryGeometry(IGeometry* geometry) noexcept = 0;
  virtual HRESULT put_SpatialRelation(int32_t relation) noexcept = 0;
  // S_FALSE, and nothing changes, for VARIANT_TRUE on a dataset that is not a feature class.
  virtual HRESULT put_DatasetUseGeometry(int32_t index, VARIANT_BOOL use) noexcept = 0;
  virtual HRESULT put_DatasetUseSelection(int32_t index, VARIANT_BOOL use) noexcept = 0;
  virtual HRESULT put_DatasetUseWhereClause(int32_t index, VARIANT_BOOL use) noexcept = 0;
  // Copies the selection's ids. Null drops the selection, but keeps the ids.
  virtual HRESULT putref_DatasetSelectionSet(int32_t index, ISelectionSet* selection) noexcept = 0;
  virtual HRESULT put_DatasetWhereClause(int32_t index, BSTR clause) noexcept = 0;
  // 2: the filter applies. Tables and relationship classes start with 0.
  virtual HRESULT put_DatasetRowFilterType(int32_t index, int32_t type) noexcept = 0;
};

// Further values of each dataset, for the code that creates replicas.
struct IReplicaFilterDescriptionImpl : IUnknown {
  static constexpr Guid iid{"56D30DA3-F753-4B00-B6D7-21E8284C29B6"};
  virtual HRESULT get_DatasetFilterInteger(int32_t index, int32_t* value) noexcept = 0;
  virtual HRESULT get_DatasetFilterText(int32_t index, BSTR* text) noexcept = 0;
  virtual HRESULT get_DatasetFilterObject(int32_t index, IUnknown** object) noexcept = 0;
  virtual HRESULT get_DatasetFilterFlag1(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_DatasetFilterFlag2(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_DatasetFilterFlag3(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_DatasetFilterFlag4(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_DatasetObjectRef(int32_t index, IUnknown** object) noexcept = 0;  // E_INVALIDARG for null
};
struct IReplicaFilterDescriptionEditImpl : IUnknown {
  static constexpr Guid iid{"A059B172-6B7C-40BF-A060-510A10DD8581"};
  virtual HRESULT put_DatasetFilterInteger(int32_t index, int32_t value) noexcept = 0;
  virtual HRESULT put_DatasetFilterText(int32_t index, BSTR text) noexcept = 0;
  virtual HRESULT putref_DatasetFilterObject(int32_t index, IUnknown* object) noexcept = 0;
  virtual HRESULT put_DatasetFilterFlag1(int32_t index, VARIANT_BOOL value) noexcept = 0;
  // Also passes the object to the name mapping of the dataset, if it has one.
  virtual HRESULT putref_DatasetObjectRef(int32_t index, IUnknown* object) noexcept = 0;
  virtual HRESULT put_DatasetFilterFlag2(int32_t index, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_DatasetFilterFlag3(int32_t index, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_DatasetFilterFlag4(int32_t index, VARIANT_BOOL value) noexcept = 0;
};

// --- For the code that creates replicas ------------------------------------------------------------

struct IReplicaDescriptionImpl : IUnknown {
  static constexpr Guid iid{"D4B64510-8010-46F6-A577-E46199580C45"};
  virtual HRESULT put_BooleanOption1(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption1(VARIANT_BOOL* value) noexcept = 0;
  // The id of the dataset in the workspace; -1 until it is set.
  virtual HRESULT put_DatasetID(int32_t index, int32_t id) noexcept = 0;
  virtual HRESULT get_DatasetID(int32_t index, int32_t* id) noexcept = 0;
  // These two find the dataset by the parts of its name, and return E_FAIL if it is absent. For an absent relationship
  // class they return S_OK: nothing is set, and `id` is -1.
  virtual HRESULT PutDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                      int32_t id) noexcept = 0;
  virtual HRESULT GetDatasetIDByParts(BSTR tableName, BSTR database, BSTR owner, vornDatasetType type,
                                      int32_t* id) noexcept = 0;
  // S_FALSE and -1 if the dataset is absent.
  virtual HRESULT FindDatasetByIDAndType(int32_t id, vornDatasetType type, int32_t* index) noexcept = 0;
  virtual HRESULT FindDatasetByNameAndType(BSTR name, vornDatasetType type, int32_t* index) noexcept = 0;
  virtual HRESULT get_ReuseSchema(VARIANT_BOOL* reuse) noexcept = 0;
  virtual HRESULT get_TargetWorkspaceName(IName** name) noexcept = 0;
  virtual HRESULT put_BooleanOption2(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption2(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_ExtractionKind(int32_t* kind) noexcept = 0;
  // Calls InitFromRecordEx, with datasets and without the default rules.
  virtual HRESULT InitFromRecord(IUnknown* record, IUnknown* workspace) noexcept = 0;
  virtual HRESULT SetDatasetParts(int32_t index, vornDatasetType type, BSTR tableName, BSTR database,
                                  BSTR owner) noexcept = 0;
  // S_FALSE if the relationship class is absent.
  virtual HRESULT SetRelationshipClassParts(BSTR name, BSTR tableName, BSTR database, BSTR owner) noexcept = 0;
  // Changes every relationship class with this id. An empty database keeps the old one.
  virtual HRESULT SetRelationshipClassPartsByID(int32_t id, BSTR tableName, BSTR database, BSTR owner) noexcept = 0;
  virtual HRESULT put_BooleanOption4(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT RemoveDatasetByParts(BSTR tableName, BSTR database, BSTR owner,
                                       vornDatasetType type) noexcept = 0;  // S_FALSE if absent
  virtual HRESULT RemoveDataset(int32_t index) noexcept = 0;
  // Adds a relationship class, or changes the value and the id of the one with this name.
  virtual HRESULT AddRelationshipClassInfo(IName* name, int32_t value, int32_t id) noexcept = 0;
  virtual HRESULT get_HasIncludedRelationshipClass(VARIANT_BOOL* has) noexcept = 0;
  // Replaces the ids of the selected rows. The next get_DatasetSelectionSet selects them.
  virtual HRESULT putref_DatasetSelectionIDs(int32_t index, IFIDSet* ids) noexcept = 0;
  // Adds a dataset and its members. `parser` splits its name: a workspace (ISQLSyntax) or naming rules (INamingRules).
  // Returns S_FALSE with the index of a dataset that is already there, and S_FALSE with -1 for a name that cannot take
  // part. A relationship class without a table of its own gets no index; see get_RelationshipClassInfos.
  virtual HRESULT AddDataset(IName* name, int32_t* index, IUnknown* parser) noexcept = 0;
  virtual HRESULT put_BooleanOption5(VARIANT_BOOL value) noexcept = 0;
  // IReplicaDescription::Init passes VARIANT_TRUE. See IDataTransferOptions::put_AddsRelated.
  virtual HRESULT InitEx(IEnumName* names, IName* targetWorkspaceName, VARIANT_BOOL reuseSchema, int32_t extractionKind,
                         VARIANT_BOOL transferFlag) noexcept = 0;
  virtual HRESULT putref_ObjectOption1(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectOption1(IUnknown** object) noexcept = 0;
  // Fills the description from the record of a stored replica. `useDefaultRules` splits names by the default naming
  // rules and not by those of the workspace. Without `withDatasets`, only the options are read.
  virtual HRESULT InitFromRecordEx(IUnknown* record, IUnknown* workspace, VARIANT_BOOL useDefaultRules,
                                   VARIANT_BOOL withDatasets) noexcept = 0;
  virtual HRESULT put_BooleanOption7(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_BooleanOption8(VARIANT_BOOL value) noexcept = 0;
  // Whether the data registration type is 3. VARIANT_FALSE makes it unknown again.
  virtual HRESULT get_DataRegistrationFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_DataRegistrationFlag(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption9(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BooleanOption9(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT putref_ObjectOption2(IUnknown* object) noexcept = 0;
  virtual HRESULT get_ObjectOption2(IUnknown** object) noexcept = 0;
  virtual HRESULT get_DatasetFilterFlag3(int32_t index, VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_DatasetFilterFlag3(int32_t index, VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_IntegerOption1(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption1(int32_t* value) noexcept = 0;
  virtual HRESULT put_BooleanOption10(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption10(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_UseSchemaCache(VARIANT_BOOL use) noexcept = 0;  // during Init; true at first
  virtual HRESULT put_BooleanOption11(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption11(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_IntegerOption3(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption3(int32_t* value) noexcept = 0;
  virtual HRESULT get_BooleanOption12(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BooleanOption12(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_IntegerOption2(int32_t value) noexcept = 0;
  virtual HRESULT get_IntegerOption2(int32_t* value) noexcept = 0;
  virtual HRESULT get_BooleanOption13(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_BooleanOption13(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_BooleanOption14(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_BooleanOption14(VARIANT_BOOL* value) noexcept = 0;
  // 1: not versioned, 2: versioned, 3 and 4: versioned or archived, but edited in place. The first call opens the
  // datasets to find out; -1 if none of them is a table.
  virtual HRESULT put_DataRegistrationType(int32_t type) noexcept = 0;
  virtual HRESULT get_DataRegistrationType(int32_t* type) noexcept = 0;
  virtual HRESULT putref_ObjectOption3(IUnknown* object) noexcept = 0;  // saved like an extension
  virtual HRESULT get_ObjectOption3(IUnknown** object) noexcept = 0;
  virtual HRESULT put_BooleanOption3(VARIANT_BOOL value) noexcept = 0;
  // IXMLReplicaDescription::Init passes VARIANT_TRUE: the extensions of the source workspace add their mappings.
  virtual HRESULT InitFromNames(IEnumName* names, BSTR xmlSource, VARIANT_BOOL option1, VARIANT_BOOL option2,
                                int32_t extractionKind, VARIANT_BOOL useExtensions) noexcept = 0;
  virtual HRESULT get_DatasetType(int32_t index, vornDatasetType* type) noexcept = 0;
};

// An object that a host attaches to a description. It is saved with the description, so it must implement
// IPersistStream.
struct IReplicaDescriptionExtension : Unused<IUnknown, 3, 3> {
  static constexpr Guid iid{"8DCD2EE1-4297-4FD3-916D-FD7DE9EAFB2A"};
  virtual HRESULT get_ClassID(IUID** clsid) noexcept = 0;
};
// A description holds at most one extension of each class.
struct IReplicaDescriptionExtensionManager : IUnknown {
  static constexpr Guid iid{"3F980B98-EB3D-4A29-82AE-A2475701048D"};
  virtual HRESULT FindExtension(IUID* clsid, int32_t* index) noexcept = 0;  // S_FALSE and -1 if absent
  virtual HRESULT get_ExtensionCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Extension(int32_t index, IReplicaDescriptionExtension** extension) noexcept = 0;  // E_FAIL
  virtual HRESULT AddExtension(IReplicaDescriptionExtension* extension) noexcept = 0;  // S_FALSE if already there
  virtual HRESULT RemoveExtension(IUID* clsid) noexcept = 0;                           // S_FALSE if absent
};

// Marks the name of a dataset that can take part in a replica although it is not a table.
struct IReplicableDatasetName : IUnknown {
  static constexpr Guid iid{"BC25E11E-168B-11D2-8D25-0000F8780535"};
};
// Implemented by the names of datasets that consist of other datasets.
struct IMemberDatasetNames : IUnknown {
  static constexpr Guid iid{"69638425-92D5-4D7E-84E2-CEFC5716B986"};
  virtual HRESULT get_MemberNames(IEnumDatasetName** names) noexcept = 0;
};

// --- Datasets of a stored replica ---------------------------------------------------------------------

struct IReplicaDataset : IUnknown {
  static constexpr Guid iid{"4E087148-2C4F-452F-BFF0-88C67D3EFB15"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;  // without the owner and the database
  virtual HRESULT get_DatasetType(vornDatasetType* type) noexcept = 0;
  virtual HRESULT get_DatasetID(int32_t* id) noexcept = 0;  // -1 if unknown
  virtual HRESULT get_Owner(BSTR* owner) noexcept = 0;
  virtual HRESULT get_Database(BSTR* database) noexcept = 0;
  virtual HRESULT get_ReplicaID(int32_t* id) noexcept = 0;  // -1 if unknown
};
struct IReplicaDataset2 : IReplicaDataset {
  static constexpr Guid iid{"829135B2-0BD4-4422-971C-19E27B8741AB"};
  // A second name that the replica tables record for the dataset.
  virtual HRESULT get_SecondName(BSTR* name) noexcept = 0;
  virtual HRESULT put_SecondName(BSTR name) noexcept = 0;
};
struct IReplicaDatasetEdit : IUnknown {
  static constexpr Guid iid{"79DB3598-6E18-4921-B4F7-2CC03AD52C47"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT put_DatasetType(vornDatasetType type) noexcept = 0;
  virtual HRESULT put_DatasetID(int32_t id) noexcept = 0;
  virtual HRESULT put_Owner(BSTR owner) noexcept = 0;
  virtual HRESULT put_Database(BSTR database) noexcept = 0;
  virtual HRESULT put_ReplicaID(int32_t id) noexcept = 0;
};
// Values of the stored record that this library only keeps.
struct IReplicaDatasetImpl : IUnknown {
  static constexpr Guid iid{"D013C99C-22BE-4BB2-BE31-E3D3BF36EAEC"};
  virtual HRESULT put_RecordInteger(int32_t value) noexcept = 0;
  virtual HRESULT get_RecordInteger(int32_t* value) noexcept = 0;
  virtual HRESULT put_RecordFlag1(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_RecordFlag1(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_RecordFlag2(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_RecordFlag2(VARIANT_BOOL* value) noexcept = 0;
};
struct IEnumReplicaDataset : IUnknown {
  static constexpr Guid iid{"8DCC9460-2F73-42F4-BC2A-50700B50FEF4"};
  virtual HRESULT Next(IReplicaDataset** dataset) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn

// Schema caches: in-memory copies of a workspace's system tables.
//
// A workspace without a catalog returns caches from StartCaching to StopCaching (IWorkspaceSchemaCacheImpl). Query a
// cache for the interface of its table. A cache does not own its workspace, so do not keep it longer than the
// workspace. system_tables.h has the names of the tables and their fields.
//
// In the interfaces of the tables, a cursor's out pointer is required, and every other out pointer may be null if
// the value is not wanted. A string that is null in the table is returned as null. A null integer is returned as -1
// where null means "none", such as a dataset id, and otherwise as 0. Streams are returned rewound. If several rows
// have the same key, the last one is found.
#pragma once

#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IArray;
struct IPolygon;
struct IRow;
struct IWorkspace;
struct IWorkspaceName;

enum vornSchemaCacheType : int32_t {
  vornSCFeatureDatasets = 0,
  vornSCObjectClasses = 1,
  vornSCFeatureClasses = 2,
  vornSCFieldInfo = 3,
  vornSCRelationshipClasses = 4,
  vornSCValidationRules = 5,
  vornSCRelationshipRules = 6,
  vornSCTopologies = 7,
  vornSCTopologyClasses = 8,
  vornSCTopologyRules = 9,
  vornSCDefaultValues = 10,
  vornSCGeometricNetworks = 11,
  vornSCNetWeightAssociations = 12,
  vornSCRasterCatalogs = 13,
  vornSCAttributeRules = 14,
  vornSCEdgeConnRules = 15,
  vornSCJnConnRules = 16,
  vornSCSubtypes = 17,
  vornSCDomains = 18,
  vornSCRangeDomains = 19,
  vornSCCodedValueDomains = 20,
  vornSCReplicas = 22,
  vornSCReplicaDatasets = 23,
  vornSCReplicasEx = 24,
  vornSCNetworkDatasets = 25,
  vornSCNetworks = 26,
  vornSCExtensionDatasets = 27,
};

// Iterates over cached rows. A later refresh of the cache does not affect the cursor.
struct ISchemaCacheCursorImpl : IUnknown {
  static constexpr Guid iid{"FAD9A9DC-5103-4600-8808-7CA0F481A5D1"};
  // Fails with E_FAIL if the cache had not been loaded.
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;
  // Returns S_FALSE and null after the last row. The rows have values and fields, but no table and no ObjectID.
  virtual HRESULT NextRow(IRow** row) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

struct ISchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"947A0912-0B32-4F7C-AB70-865A71DE4C1F"};
  virtual HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT get_CacheType(int32_t* type) noexcept = 0;
};

// The copy of a table, with the timestamp that the table had when it was read. A cache of a local workspace
// compares the timestamp before every lookup and refreshes itself. Other caches are refreshed by their workspace.
struct ISchemaCacheTimestampImpl : IUnknown {
  static constexpr Guid iid{"AA39E83A-42A5-449E-8C3E-DA28B8F5316A"};
  // Reads the table again. After a failure the cache is empty.
  virtual HRESULT Refresh() noexcept = 0;
  // Values below -1 are stored as -1. A new cache has the timestamp -2.
  virtual HRESULT put_Timestamp(int32_t timestamp) noexcept = 0;
  virtual HRESULT get_Timestamp(int32_t* timestamp) noexcept = 0;
  // Returns the table's constant, not its SQL name.
  virtual HRESULT get_TableName(BSTR* name) noexcept = 0;
};

struct ISchemaCacheFactoryImpl : IUnknown {
  static constexpr Guid iid{"B0922FEA-0A0B-407E-AD14-13CF1566ED28"};
  // Creates an empty cache. Fails with E_FAIL for an unknown type, and with E_POINTER if the workspace lacks
  // IWorkspaceOpen, IWorkspaceTableNaming or IWorkspaceSchemaCacheImpl.
  virtual HRESULT CreateCache(IWorkspace* workspace, int32_t type, ISchemaCacheImpl** cache) noexcept = 0;
};

struct WorkspaceSchemaCacheMethods : IUnknown {
  // Returns the up-to-date cache of this type. Returns S_FALSE and null outside a caching span, if the workspace
  // has a catalog, or if the type is unknown.
  virtual HRESULT GetSchemaCache(int32_t type, ISchemaCacheImpl** cache) noexcept = 0;
  // Returns a number that is greater than before if the cache's table has changed, in this process or another.
  // Timestamps of different workspace objects cannot be compared.
  virtual HRESULT GetTimestamp(int32_t type, int32_t* timestamp) noexcept = 0;
  // Call this after writing to a cache's table, so that the cache is up to date for those who already hold it.
  virtual HRESULT NotifyChanged(int32_t type) noexcept = 0;
  // Refreshes the workspace's caches whose tables have changed.
  virtual HRESULT Refresh() noexcept = 0;
  // Start and end a caching span. Spans nest, and the caches are dropped when the outermost one ends.
  virtual HRESULT StartCaching() noexcept = 0;
  virtual HRESULT StopCaching() noexcept = 0;
};
struct IWorkspaceSchemaCacheImpl : Unused<WorkspaceSchemaCacheMethods, 9, 14> {
  static constexpr Guid iid{"37B480E9-A1DA-48BE-A2FB-0D028EF30DEA"};
  // The elements of `caches` implement ISchemaCacheTimestampImpl. One is stale if its table has changed since its
  // timestamp. RefreshStaleCaches refreshes those, and gives them the current timestamp.
  virtual HRESULT AnyCacheStale(IArray* caches, VARIANT_BOOL* isStale) noexcept = 0;
  virtual HRESULT RefreshStaleCaches(IArray* caches) noexcept = 0;
};

// --- Tables of named objects ---------------------------------------------------------------------

// Names are compared without regard to case. Lookups by name fail with E_FAIL if the cache has not been loaded.
struct NamedSchemaCacheMethods : IUnknown {
  // Both return the stored, fully qualified name, or S_FALSE and null if there is no such object.
  virtual HRESULT GetQualifiedName(BSTR name, BSTR* qualifiedName) noexcept = 0;
  virtual HRESULT GetNameByID(int32_t id, BSTR* qualifiedName) noexcept = 0;
};

// A lookup of an unknown name or id fails with E_FAIL.
struct IFeatureDatasetSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"8F79D0D1-78D9-4C2F-AFAB-3729A05580F3"};
  virtual HRESULT GetIDByName(BSTR name, int32_t* id, int32_t* srid) noexcept = 0;
  virtual HRESULT GetFeatureDatasetByID(int32_t id, BSTR* name, int32_t* srid) noexcept = 0;
};

// A lookup of an unknown name or id fails with E_FAIL.
struct IObjectClassSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"4FD94EEE-DCD9-4544-A455-D6CF2982EF1C"};
  // A negative id selects the classes outside feature datasets.
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetObjectClassByName(BSTR name, int32_t* id, BSTR* alias, BSTR* model, VARIANT* clsid,
                                       VARIANT* extensionClsid, VARIANT* extensionProperties, BSTR* subtypeField,
                                       int32_t* datasetId) noexcept = 0;
  virtual HRESULT GetObjectClassByID(int32_t id, BSTR* name, BSTR* alias, BSTR* model, VARIANT* clsid,
                                     VARIANT* extensionClsid, VARIANT* extensionProperties, BSTR* subtypeField,
                                     int32_t* datasetId) noexcept = 0;
};

struct IRelationshipClassInfoImpl : IUnknown {
  static constexpr Guid iid{"9485C7BC-766B-4861-A947-1702FD7934D6"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_OriginClassID(int32_t* id) noexcept = 0;
  virtual HRESULT get_DestClassID(int32_t* id) noexcept = 0;
};

struct IRelationshipClassInfoEnumImpl : IUnknown {
  static constexpr Guid iid{"62742D90-E435-4CAF-974E-9BFBA931C6B2"};
  // Returns S_FALSE and null at the end.
  virtual HRESULT Next(IRelationshipClassInfoImpl** info) noexcept = 0;
  virtual HRESULT Reset() noexcept = 0;
};

// A lookup by class finds the relationship classes that have the class as origin or destination.
struct IRelationshipSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"44EE02ED-09BE-4132-A368-E93FB7FCBB2B"};
  virtual HRESULT GetRelationshipClassInfos(int32_t classId, IRelationshipClassInfoEnumImpl** infos) noexcept = 0;
  // A negative id selects the relationship classes outside feature datasets.
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  // Fails with E_FAIL for an unknown name. The out value of a key field that is null is left unchanged.
  virtual HRESULT GetRelationshipClass(BSTR name, int32_t* id, int32_t* originClassId, int32_t* destClassId,
                                       BSTR* forwardLabel, BSTR* backwardLabel, int32_t* cardinality,
                                       int32_t* notification, VARIANT_BOOL* isComposite, VARIANT_BOOL* isAttributed,
                                       BSTR* originPrimaryKey, BSTR* destPrimaryKey, BSTR* originForeignKey,
                                       BSTR* destForeignKey, int32_t* datasetId) noexcept = 0;
};

// A lookup of an unknown name or id returns S_FALSE.
struct ITopologySchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"BB16F673-9952-4E6E-8BAD-373AD27FE5C2"};
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetTopologyByID(int32_t id, BSTR* name, int32_t* datasetId, IPolygon** extent) noexcept = 0;
  virtual HRESULT GetTopologyByName(BSTR name, int32_t* id, int32_t* datasetId, IPolygon** extent) noexcept = 0;
};

// A lookup of an unknown name or id fails with E_FAIL.
struct IGeometricNetworksSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"C0618B00-3152-4DD5-A482-2DE9B2331F3A"};
  virtual HRESULT GetGeometricNetworkByName(BSTR name, int32_t* id, int32_t* networkType,
                                            int32_t* datasetId) noexcept = 0;
  virtual HRESULT GetGeometricNetworkByID(int32_t id, BSTR* name, int32_t* networkType,
                                          int32_t* datasetId) noexcept = 0;
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

// The stored definition of a network dataset. The class is supplied by an extension, not by this library.
inline constexpr Guid CLSID_NetworkDatasetDefinition{"FF8808B7-E50C-45FE-84EA-1C061D7431F6"};
struct INetworkDatasetDefinition : IUnknown {
  static constexpr Guid iid{"71E4AA21-1957-4224-B505-984C189AA520"};
};

// A stored definition that is given the name of its workspace after it is loaded.
struct IDefinitionWorkspace : IUnknown {
  static constexpr Guid iid{"F511706E-DC11-49EA-B6E4-A95BE4AA8188"};
  virtual HRESULT putref_WorkspaceName(IWorkspaceName* name) noexcept = 0;
};

// A lookup of an unknown name or id returns S_FALSE. The definition is null if none is stored.
struct INetworkDatasetSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"BA798D9F-8F9F-4872-85C0-A0D1051FFCD3"};
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetNetworkDatasetByID(int32_t id, BSTR* name, int32_t* datasetId,
                                        INetworkDatasetDefinition** definition) noexcept = 0;
  virtual HRESULT GetNetworkDatasetByName(BSTR name, int32_t* id, int32_t* datasetId,
                                          INetworkDatasetDefinition** definition) noexcept = 0;
};

// A lookup of an unknown name or id fails with E_FAIL.
struct INetworksSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"325C5A34-83B6-483E-B338-257F44874C36"};
  virtual HRESULT GetNetworkByName(BSTR name, int32_t* id, int32_t* networkType, int32_t* indexType,
                                   int32_t* normalized) noexcept = 0;
  virtual HRESULT GetNetworkByID(int32_t id, BSTR* name, int32_t* networkType, int32_t* indexType,
                                 int32_t* normalized) noexcept = 0;
};

// A lookup of an unknown name or id returns S_FALSE. `definition` is the caller's object, or null. It is loaded
// through IPersistStream from the stored properties, if there are any.
struct IExtensionDatasetSchemaCacheImpl : NamedSchemaCacheMethods {
  static constexpr Guid iid{"81532009-5DA8-4853-8BA5-01CF33D8C50D"};
  virtual HRESULT GetCursorByDatasetID(int32_t datasetId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetExtensionDatasetByID(int32_t id, BSTR* name, int32_t* datasetId,
                                          IUnknown* definition) noexcept = 0;
  virtual HRESULT GetExtensionDatasetByName(BSTR name, int32_t* id, int32_t* datasetId,
                                            IUnknown* definition) noexcept = 0;
};

// --- Other tables --------------------------------------------------------------------------------
//
// A lookup of an unknown id returns S_FALSE and leaves the out values unchanged. Strings are compared exactly.

struct IFeatureClassSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"384A3931-25E7-4D92-9F21-B3FED81B69F6"};
  virtual HRESULT GetCursorByGeomNetworkID(int32_t networkId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetFeatureClass(int32_t classId, int32_t* featureType, int32_t* geometryType, BSTR* shapeField,
                                  int32_t* networkId, int32_t* graphId) noexcept = 0;
};

struct IFieldInfoSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"EEA31F1F-417A-4DCB-9A6F-8557FFEDE086"};
  virtual HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetCursorByDomainName(BSTR domainName, ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

struct IValidationRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"34AFC526-E95E-4224-B97C-FD0D59A2F414"};
  virtual HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetValidationRule(int32_t ruleId, int32_t* ruleType, int32_t* classId, int32_t* category,
                                    BSTR* helpString) noexcept = 0;
};

struct IRelationshipRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"305AEC8B-1E22-4FA6-B83A-D5FBBF2D0F52"};
  virtual HRESULT GetRelationshipRule(int32_t ruleId, int32_t* originSubtype, int32_t* originMin, int32_t* originMax,
                                      int32_t* destSubtype, int32_t* destMin, int32_t* destMax) noexcept = 0;
};

struct ITopologyClassSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"3690B750-26B9-41A2-8230-A047464EEE29"};
  virtual HRESULT GetCursorByTopologyID(int32_t topologyId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetTopologyClass(int32_t classId, int32_t* topologyId, double* weight, int32_t* xyRank,
                                   int32_t* zRank) noexcept = 0;
};

struct ITopologyRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"3E4610F4-15C2-4CE9-B9A9-B00951A8D51F"};
  // A flag is true only if its stored value is 1.
  virtual HRESULT GetTopologyRule(int32_t ruleId, int32_t* ruleType, int32_t* originClassId, int32_t* originSubtype,
                                  VARIANT_BOOL* allOriginSubtypes, int32_t* destClassId, int32_t* destSubtype,
                                  VARIANT_BOOL* allDestSubtypes, BSTR* name, BSTR* guid) noexcept = 0;
};

struct IDefaultValuesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"897B500C-6DF3-401E-A692-D7200D990882"};
  virtual HRESULT GetCursorByClassID(int32_t classId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

struct INetWeightAssociationsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"5B7ADA8A-BA53-466B-BD96-A493907DC879"};
  // An empty table name matches no row.
  virtual HRESULT GetCursorByTableName(BSTR tableName, int32_t networkId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
  virtual HRESULT GetCursorByWeightID(int32_t weightId, int32_t networkId,
                                      ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

struct IRasterCatalogsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"737458A4-57DF-4D3F-8E86-9F660F7B93A3"};
  virtual HRESULT GetRasterCatalog(int32_t classId, BSTR* rasterField, VARIANT_BOOL* isRasterDataset) noexcept = 0;
};

struct IAttributeRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"A5D54ACA-1AEF-45FC-B475-877167B27962"};
  virtual HRESULT GetAttributeRule(int32_t ruleId, int32_t* subtype, BSTR* fieldName, BSTR* domainName) noexcept = 0;
  virtual HRESULT GetCursorByDomainName(BSTR domainName, ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

struct IEdgeConnRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"1ABD8A4C-29EF-40CA-852E-6731AC2D1D6B"};
  virtual HRESULT GetEdgeConnRule(int32_t ruleId, int32_t* fromClassId, int32_t* fromSubtype, int32_t* toClassId,
                                  int32_t* toSubtype, VARIANT* junctions) noexcept = 0;
};

struct IJnConnRulesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"99E12446-9160-404C-A04F-D977211F160E"};
  // `isDefault` is false if the table lacks that column.
  virtual HRESULT GetJnConnRule(int32_t ruleId, int32_t* edgeClassId, int32_t* edgeSubtype, int32_t* edgeMin,
                                int32_t* edgeMax, int32_t* junctionClassId, int32_t* junctionSubtype,
                                int32_t* junctionMin, int32_t* junctionMax, VARIANT_BOOL* isDefault) noexcept = 0;
};

struct ISubtypesSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"00306984-2737-4655-9AEA-B947E066AE62"};
  // Returns only the class's last subtype.
  virtual HRESULT GetSubtype(int32_t classId, int32_t* id, int32_t* code, BSTR* name) noexcept = 0;
};

struct IDomainsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"4A37C934-4B76-45D6-9A1A-5BAB1E9F13C8"};
  virtual HRESULT GetDomain(int32_t domainId, BSTR* owner, BSTR* name, BSTR* description, int32_t* domainType,
                            int32_t* fieldType, int32_t* mergePolicy, int32_t* splitPolicy) noexcept = 0;
};

struct IRangeDomainsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"4E285347-28E3-4AF8-B1FB-43BB85BC2F3C"};
  virtual HRESULT GetRangeDomain(int32_t domainId, VARIANT* minValue, VARIANT* maxValue) noexcept = 0;
};

struct ICodedValueDomainsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"8B69F075-CFA6-4695-8E56-9C46B771C062"};
  virtual HRESULT GetCodedValueDomain(int32_t domainId, VARIANT* codedValues) noexcept = 0;
};

struct IReplicasSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"9E16FD10-5237-4F88-8197-B9F430F3191A"};
  virtual HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

struct IReplicaDatasetsSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"D3530FAB-D1BC-4F54-852C-61DBD866AD4E"};
  virtual HRESULT GetCursorByReplicaID(int32_t replicaId, ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

// Some workspaces lack this table, so the cache's Refresh returns S_FALSE instead of failing.
struct IReplicasExSchemaCacheImpl : IUnknown {
  static constexpr Guid iid{"F17A9CC0-7348-4F40-8973-B35BA9C8489A"};
  virtual HRESULT GetCursor(ISchemaCacheCursorImpl** cursor) noexcept = 0;
};

}  // namespace vorn

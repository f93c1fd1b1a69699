// Tables and feature classes, the cursors that walk through them, and what a table offers its rows.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/query.h>
#include <vorn/rows.h>
#include <vorn/schema.h>
#include <vorn/unknown.h>
#include <vorn/unused_slots.h>

namespace vorn {

struct IEnumDataset;
struct IEnumRelationshipClass;
struct IFeatureDataset;
struct IName;
struct IPropertySet;
struct IQueryDefinition;
struct ISelectionSet;
struct IUID;
struct IWorkspace;

// --- Cursors: S_FALSE and null at the end, again and again ---------------------------------------

struct ICursor : IUnknown {
  static constexpr Guid iid{"D4803EE7-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT NextRow(IRow** row) noexcept = 0;
  virtual HRESULT UpdateRow(IRow* row) noexcept = 0;
  virtual HRESULT DeleteRow() noexcept = 0;
  virtual HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept = 0;
  virtual HRESULT Flush() noexcept = 0;
};
struct IFeatureCursor : IUnknown {
  static constexpr Guid iid{"D4803EF8-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT NextFeature(IFeature** feature) noexcept = 0;
  virtual HRESULT UpdateFeature(IFeature* feature) noexcept = 0;
  virtual HRESULT DeleteFeature() noexcept = 0;
  virtual HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* oid) noexcept = 0;
  virtual HRESULT Flush() noexcept = 0;
};

// What a table knows of the cursors that insert, update and delete its rows.
struct ICursorImpl : IUnknown {
  static constexpr Guid iid{"1F024175-E497-11D3-A0B1-00C04F6BDF0E"};
  virtual HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept = 0;  // keeps the buffer's ObjectID and GlobalID
  virtual HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept = 0;
  virtual HRESULT StartListener() noexcept = 0;
  virtual HRESULT SetState(uint32_t state) noexcept = 0;  // 1: invalidated; S_FALSE: it had one
};

// Puts a row back as it was, with its ObjectID and GlobalID.
struct IXunRestoreRowImpl : IUnknown {
  static constexpr Guid iid{"CAAA27CF-5A03-4E28-A6A3-3043A440E311"};
  virtual HRESULT RestoreRow(IRowBuffer* buffer) noexcept = 0;
};
// Asked of cursors over stored rows before they are handed on.
struct IStoredCursorImpl : IUnknown {
  static constexpr Guid iid{"77E5F493-5AEC-4DB6-8EFC-9B513153082F"};
  virtual HRESULT PrepareToHandOn() noexcept = 0;
};

// --- Tables --------------------------------------------------------------------------------------

enum vornSelectionType : int32_t {
  vornSelectionTypeIDs = 1,
  vornSelectionTypeRows = 2,
  vornSelectionTypeRowsOrIDs = 3,  // as the selection finds best
  vornSelectionTypeGlobalIDs = 4,
};
enum vornSelectionOption : int32_t {
  vornSelectionOptionAll = 1,
  vornSelectionOptionFirst = 2,
  vornSelectionOptionNone = 3,
};

struct IClass : IUnknown {
  static constexpr Guid iid{"1AFCDB32-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;  // -1: there is none
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT get_Indexes(IIndexes** indexes) noexcept = 0;
  virtual HRESULT AddField(IField* field) noexcept = 0;
  virtual HRESULT DeleteField(IField* field) noexcept = 0;
  virtual HRESULT AddIndex(IIndex* index) noexcept = 0;
  virtual HRESULT DeleteIndex(IIndex* index) noexcept = 0;
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_CLSID(IUID** clsid) noexcept = 0;
  virtual HRESULT get_EXTCLSID(IUID** clsid) noexcept = 0;
  virtual HRESULT get_Extension(IUnknown** extension) noexcept = 0;
  virtual HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept = 0;
};

// A recycling search fills one row object again and again: fast, and nothing to keep.
struct ITable : IClass {
  static constexpr Guid iid{"FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"};
  virtual HRESULT CreateRow(IRow** row) noexcept = 0;
  virtual HRESULT GetRow(int64_t oid, IRow** row) noexcept = 0;
  virtual HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept = 0;
  virtual HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept = 0;
  virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept = 0;
  virtual HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  virtual HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                         IWorkspace* container, ISelectionSet** selection) noexcept = 0;
};

struct IObjectClass : IClass {
  static constexpr Guid iid{"1AFCDB31-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT get_ObjectClassID(int32_t* id) noexcept = 0;  // -1: not registered
  virtual HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;
};

struct IFeatureClass : IObjectClass {
  static constexpr Guid iid{"D4803EE6-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT get_ShapeType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;  // 1: simple
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_AreaField(IField** field) noexcept = 0;
  virtual HRESULT get_LengthField(IField** field) noexcept = 0;
  virtual HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT CreateFeature(IFeature** feature) noexcept = 0;
  virtual HRESULT GetFeature(int64_t oid, IFeature** feature) noexcept = 0;
  virtual HRESULT GetFeatures(VARIANT oids, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept = 0;
  virtual HRESULT get_FeatureClassID(int32_t* id) noexcept = 0;
  virtual HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) noexcept = 0;
  virtual HRESULT FeatureCount(IQueryFilter* filter, int64_t* count) noexcept = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept = 0;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) noexcept = 0;
  virtual HRESULT Insert(VARIANT_BOOL buffered, IFeatureCursor** cursor) noexcept = 0;
  virtual HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                         IWorkspace* container, ISelectionSet** selection) noexcept = 0;
};

// --- Datasets ------------------------------------------------------------------------------------

enum vornDatasetType : int32_t {
  vornDTAny = 1,
  vornDTContainer = 2,  // a workspace
  vornDTFeatureDataset = 4,
  vornDTFeatureClass = 5,
  vornDTGeometricNetwork = 7,
  vornDTTopology = 8,
  vornDTTable = 10,
  vornDTRelationshipClass = 11,
};

struct IDataset : IUnknown {
  static constexpr Guid iid{"2D04C042-7766-11D0-B77D-00805F7CED21"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_FullName(IName** name) noexcept = 0;
  virtual HRESULT get_BrowseName(BSTR* name) noexcept = 0;
  virtual HRESULT put_BrowseName(BSTR name) noexcept = 0;
  virtual HRESULT get_Type(vornDatasetType* type) noexcept = 0;
  virtual HRESULT get_Category(BSTR* category) noexcept = 0;
  virtual HRESULT get_Subsets(IEnumDataset** subsets) noexcept = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT get_PropertySet(IPropertySet** properties) noexcept = 0;
  virtual HRESULT CanCopy(VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) noexcept = 0;
  virtual HRESULT CanDelete(VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT Delete() noexcept = 0;
  virtual HRESULT CanRename(VARIANT_BOOL* can) noexcept = 0;
  virtual HRESULT Rename(BSTR name) noexcept = 0;
};
struct IEnumDataset : IUnknown {
  static constexpr Guid iid{"2D04C044-7766-11D0-B77D-00805F7CED21"};
  virtual HRESULT Next(IDataset** dataset) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

struct IGeoDataset : IUnknown {
  static constexpr Guid iid{"34C20004-4D3C-11D0-92D8-00805F7C28B0"};
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) noexcept = 0;
};

// --- What a stored table answers besides -----------------------------------------------------------

struct IClassSubtypes : IUnknown {
  static constexpr Guid iid{"AEF78514-848F-11D2-AABA-00C04FA37B82"};
  virtual HRESULT get_HasSubtype(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_DefaultSubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_DefaultSubtypeCode(int32_t code) noexcept = 0;
  virtual HRESULT get_DefaultValue(int32_t code, BSTR fieldName,
                                   VARIANT* value) noexcept = 0;  // S_OK only when defined
  virtual HRESULT put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept = 0;
  virtual HRESULT get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept = 0;  // S_FALSE: none
  virtual HRESULT putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept = 0;
  virtual HRESULT get_SubtypeFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT put_SubtypeFieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept = 0;      // -1: no subtypes
  virtual HRESULT get_SubtypeName(int32_t code, BSTR* name) noexcept = 0;  // S_FALSE: unknown code
  virtual HRESULT get_Subtypes(IUnknown** subtypes) noexcept = 0;          // an enumeration of code and name
  virtual HRESULT AddSubtype(int32_t code, BSTR name) noexcept = 0;
  virtual HRESULT DeleteSubtype(int32_t code) noexcept = 0;
};

// The subtypes of a class, each a code with its name.
struct IEnumSubtype : IUnknown {
  static constexpr Guid iid{"F6289406-8952-11D2-AABC-00C04FA37B82"};
  virtual HRESULT Next(int32_t* code, BSTR* name) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};
// For whoever fills the enumeration.
struct IEnumSubtypeImpl : IUnknown {
  static constexpr Guid iid{"3C444563-9D8F-441B-BD5C-3F75E1FF3DEF"};
  virtual HRESULT Add(int32_t code, BSTR name) noexcept = 0;
};

enum vornSchemaLock : int32_t { vornSharedSchemaLock = 1, vornExclusiveSchemaLock = 2 };
struct ISchemaLock : IUnknown {
  static constexpr Guid iid{"DCA648E5-0FBB-11D3-80A5-00C04F686238"};
  virtual HRESULT ChangeSchemaLock(vornSchemaLock lock) noexcept = 0;
  virtual HRESULT GetCurrentSchemaLocks(IUnknown** locks) noexcept = 0;
};
struct ISchemaLockInfo : IUnknown {
  static constexpr Guid iid{"A67958D8-226E-11D3-80B2-00C04F686238"};
  virtual HRESULT get_SchemaLockType(vornSchemaLock* lock) noexcept = 0;
  virtual HRESULT get_TableName(BSTR* name) noexcept = 0;
  virtual HRESULT get_UserName(BSTR* name) noexcept = 0;
};

struct IClassFieldIndexes : IUnknown {
  static constexpr Guid iid{"A88F2DD1-A371-11D1-885C-0000F877762D"};
  virtual HRESULT get_OIDFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_ShapeFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_AreaFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_LengthFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept = 0;
  virtual HRESULT get_GlobalIDFieldIndex(int32_t* index) noexcept = 0;  // -1: none
  virtual HRESULT get_HasQualifiedNames(VARIANT_BOOL* has) noexcept = 0;
};

struct IGlobalIDClass : IUnknown {
  static constexpr Guid iid{"310E1637-77D5-4847-9361-F98EEF1E5BAC"};
  virtual HRESULT get_HasGlobalID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_GlobalIDFieldName(BSTR* name) noexcept = 0;
};

// Whether searches honour a filter's set of ids, so that nobody has to write lists of them.
struct IFIDSetFilterCapability : IUnknown {
  static constexpr Guid iid{"DE727B4F-4AE2-444E-BA95-EB84DE94C4D3"};
  virtual HRESULT get_EvaluatesFIDSet(VARIANT_BOOL* evaluates) noexcept = 0;
};

struct IDatasetEdit : IUnknown {
  static constexpr Guid iid{"448C5D21-9746-11D1-89E2-006097AFF44E"};
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept = 0;
};

// Stores and deletes one row for it.
struct IClassRowWrite : IUnknown {
  static constexpr Guid iid{"415BE490-4892-4542-BE5C-964E9888C59A"};
  virtual HRESULT WriteRow(IRow* row) noexcept = 0;
  virtual HRESULT WriteRowUnnoticed(IRow* row) noexcept = 0;
  virtual HRESULT DeleteRow(IRow* row) noexcept = 0;
  virtual HRESULT Reserved6() noexcept = 0;
  virtual HRESULT Reserved7() noexcept = 0;
  virtual HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
};

// Hears of a row before it is written; a failure stops the store.
struct IClassRowNotify : IUnknown {
  static constexpr Guid iid{"41E49E87-EFEE-11D4-9FEF-00C04F6BDF0C"};
  virtual HRESULT OnStoring(IRow* row) noexcept = 0;
  virtual HRESULT OnCreating(IRow* row) noexcept = 0;
  virtual HRESULT OpenBracket(IRow* row) noexcept = 0;  // S_FALSE: one is open already
  virtual HRESULT CloseBracket(IRow* row) noexcept = 0;
};

// Rows past the table's public face: no edit session, no events.
struct IStoredClassDefinition : IUnknown {
  virtual HRESULT get_QueryDefinition(IQueryDefinition** definition) noexcept = 0;  // null: a plain table
  virtual HRESULT putref_QueryDefinition(IQueryDefinition* definition) noexcept = 0;
  virtual HRESULT CreateStoredRow(IRow** row) noexcept = 0;  // is in the table at once, without values
};
struct IStoredClassRows : Unused<IStoredClassDefinition, 6, 14> {
  virtual HRESULT CountRows(IQueryFilter* filter, int64_t* count) noexcept = 0;
  virtual HRESULT SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Both answer ICursorImpl; InsertRow of the second keeps the ids that the buffer has.
  virtual HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  virtual HRESULT CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  // Open cursors hear when their table changes under them. They aren't counted.
  virtual HRESULT AddOpenCursor(ICursorImpl* cursor) noexcept = 0;
  virtual HRESULT RemoveOpenCursor(ICursorImpl* cursor) noexcept = 0;
};
struct IStoredClassImpl : Unused<IStoredClassRows, 22, 24> {
  static constexpr Guid iid{"9A082D91-9812-11D1-8851-0000F877762D"};
  virtual HRESULT NotifyUpdateCursor() noexcept = 0;  // somebody else opened one that writes
};

// Edits sets of the table's own rows.
struct ITableWrite : IUnknown {
  static constexpr Guid iid{"D4C2BE91-C50C-11D1-8876-0000F877762D"};
  virtual HRESULT WriteSet(ISet* rows) noexcept = 0;
  virtual HRESULT DeleteSet(ISet* rows) noexcept = 0;
  virtual HRESULT MoveSet(ISet* rows, IUnknown* vector) noexcept = 0;
  virtual HRESULT RotateSet(ISet* rows, IUnknown* origin, double angle) noexcept = 0;
  virtual HRESULT HandOverSet(ISet* rows) noexcept = 0;
};
struct ITableWrite2 : Unused<ITableWrite, 8, 13> {
  static constexpr Guid iid{"02E142C4-F7E9-4D67-AB25-7F88B839EE54"};
  virtual HRESULT DeleteAllRows() noexcept = 0;
};

}  // namespace vorn

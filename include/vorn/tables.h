// Tables, feature classes and their cursors, and the interfaces that rows use to reach their table.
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

// --- Cursors -------------------------------------------------------------------------------------

// Reads or writes the rows of a table. ITable::Search opens a cursor that reads, Update one that also updates and
// deletes, and Insert one that only inserts. The methods of the other kinds return
// error::CursorOperationNotSupported.
//
// The table may be written while a cursor is open. Rows that were deleted meanwhile are skipped, and the others have
// their current values. But the cursor may have chosen its rows before, so a changed row may no longer match the filter
// or follow the order, and rows that match only now may be missing. Inside a transaction, it may return rows that a
// trigger of another program has inserted since, and repeat or leave out rows that the trigger has changed. A cursor
// fails with error::CursorInvalidated if its table is dropped or renamed or loses a field that the search uses. It
// may not notice what other clients do before the workspace is used for something else.
//
// Release a cursor that is not read to its end. Until then, everything that any process writes to the workspace stays
// in its log, the -wal file, which grows without a limit and becomes slower to read. The next write, or the start of a
// transaction, also takes longer if the cursor has a filter, because it first finds all rows that the cursor has yet to
// return. Storing the cursor's current row inside a transaction does that only for some filters, such as spatial ones.
struct ICursor : IUnknown {
  static constexpr Guid iid{"D4803EE7-79F4-11D0-97FC-0080C7F79481"};
  // Field indexes are those that the table had when the cursor was opened, even if the filter selects only some fields.
  // -1: no such field.
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  // Returns the next row, or S_FALSE and null at the end and on every later call. It can fail at any row, for
  // example on a damaged shape; do not mistake that for the end.
  virtual HRESULT NextRow(IRow** row) noexcept = 0;
  // Writes the changes of the current row. E_FAIL if `row` is not the row that NextRow returned last.
  virtual HRESULT UpdateRow(IRow* row) noexcept = 0;
  // Deletes the current row. E_FAIL if there is none.
  virtual HRESULT DeleteRow() noexcept = 0;
  // Inserts the buffer's values as a new row with a new ObjectID and GlobalID. `oid` receives the ObjectID, as
  // VT_I4 or, if it is too large, VT_I8. The buffer can be reused: it keeps its values, except that the cursors of
  // stored tables also write both new ids into it; those of back ends may. A row of any table can be inserted too, and
  // stays as it is, but putref_Shape must accept its shape. Fields but the shape are matched by name, also by
  // that of a copy (Trees_Height for Trees.Height). Fails with error::FieldNotFound if only ids have a name in common.
  virtual HRESULT InsertRow(IRowBuffer* buffer, VARIANT* oid) noexcept = 0;
  // Commits the pending rows of a buffered insert cursor; S_FALSE if there are none. Releasing the cursor flushes
  // too, but cannot report a failure, so always call Flush and check its result. If it fails, rows that were
  // accepted since the last flush are lost. This can happen earlier; then InsertRow fails until you call Flush.
  virtual HRESULT Flush() noexcept = 0;
};

// ICursor for features, with the same rules. The cursors of a feature class implement both.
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

// The internal interface of cursors that insert, update or delete rows. Rows that have a GlobalID can be copied only
// into a table whose insert cursors implement it.
struct ICursorImpl : IUnknown {
  static constexpr Guid iid{"1F024175-E497-11D3-A0B1-00C04F6BDF0E"};
  virtual HRESULT InsertRowWithIDs(IRowBuffer* buffer) noexcept = 0;  // keeps the buffer's ObjectID and GlobalID
  virtual HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* oid) noexcept = 0;
  virtual HRESULT StartListener() noexcept = 0;
  virtual HRESULT SetState(uint32_t state) noexcept = 0;  // 1: invalidated; S_FALSE if a state is already set
};

// Inserts a deleted row again, with its ObjectID and GlobalID.
struct IXunRestoreRowImpl : IUnknown {
  static constexpr Guid iid{"CAAA27CF-5A03-4E28-A6A3-3043A440E311"};
  virtual HRESULT RestoreRow(IRowBuffer* buffer) noexcept = 0;
};
// Called on a cursor over stored rows before it is passed to another object.
struct IStoredCursorImpl : IUnknown {
  static constexpr Guid iid{"77E5F493-5AEC-4DB6-8EFC-9B513153082F"};
  virtual HRESULT PrepareToHandOn() noexcept = 0;
};

// --- Tables --------------------------------------------------------------------------------------

enum vornSelectionType : int32_t {
  vornSelectionTypeIDs = 1,
  vornSelectionTypeRows = 2,
  vornSelectionTypeRowsOrIDs = 3,  // the selection chooses
  vornSelectionTypeGlobalIDs = 4,
};
enum vornSelectionOption : int32_t {
  vornSelectionOptionAll = 1,
  vornSelectionOptionFirst = 2,
  vornSelectionOptionNone = 3,
};

// The schema of a table or feature class. Field names are case-insensitive. A schema change either succeeds
// completely or changes nothing; it fails with error::LockRefused while another connection holds the exclusive
// schema lock. After adding or deleting a field, look up field indexes again. Rows, row buffers and cursors keep the
// fields that the table had when they were made, so their indexes are those of their own get_Fields.
struct IClass : IUnknown {
  static constexpr Guid iid{"1AFCDB32-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;  // S_OK and -1 if there is no such field
  // Returns the table's own collection, which the rows share that are read from now on. Do not modify it or its fields;
  // clone it first.
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  // Returns a snapshot. A feature class also lists its spatial index, named "Shape".
  virtual HRESULT get_Indexes(IIndexes** indexes) noexcept = 0;
  // Appends a field, which is null in existing rows (a GlobalID field is filled). If the field is not nullable,
  // existing rows get its default value, or else zero or an empty string; without either, as for blobs, the method
  // fails with error::FieldNotNullable. The field's domain is added to the workspace unless one of that name exists.
  // Fails with error::FieldExists, error::InvalidFieldName or error::FieldNameIsKeyword. ObjectID and geometry fields
  // cannot be added later. A table that was created with SQL keeps only the name and the type of the field, and none of
  // its other properties, such as the alias, the domain, the length or the default value.
  virtual HRESULT AddField(IField* field) noexcept = 0;
  // Deletes the field of that name, and every index that includes it. Fails with error::FieldNotFound, or with
  // error::FieldError for the ObjectID, shape or subtype field, and while a view shows the field or the query of any
  // view is invalid. The message then names the view.
  virtual HRESULT DeleteField(IField* field) noexcept = 0;
  // Creates an index. Its fields are matched by name (error::FieldNotFound). The shape field is indexed
  // automatically and returns error::NotSupported. If the name is taken, returns error::InvalidSql.
  virtual HRESULT AddIndex(IIndex* index) noexcept = 0;
  // Deletes the index of that name; E_INVALIDARG if there is none, error::NotSupported for the spatial index.
  virtual HRESULT DeleteIndex(IIndex* index) noexcept = 0;
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) noexcept = 0;         // empty if there is no ObjectID field
  virtual HRESULT get_CLSID(IUID** clsid) noexcept = 0;              // the class of the row objects
  virtual HRESULT get_EXTCLSID(IUID** clsid) noexcept = 0;           // the class of the extension; null if none
  virtual HRESULT get_Extension(IUnknown** extension) noexcept = 0;  // null if none
  virtual HRESULT get_ExtensionProperties(IPropertySet** properties) noexcept = 0;  // null if none
};

// The rows of a table. These rules hold for all methods:
// - A null filter matches every row. A bad filter fails with error::InvalidSql, error::SqlWithComments or
//   error::ColumnNotFound. The filter is read when the method is called, and may be changed afterwards.
// - A recycling cursor reuses one row object. It is faster, but the row and the objects in it, such as its shape,
//   are valid only until the next call to NextRow.
// - Outside a transaction (ITransactions), every write waits for the disk: change many rows inside one.
struct ITable : IClass {
  static constexpr Guid iid{"FCB01CB5-9F0B-11D0-BEC7-00805F7C4268"};
  // Returns a new row with an ObjectID and GlobalID but no other values, not even defaults (see IRowSubtypes). Reserves
  // the ObjectID in the table, so it can wait for other clients and fail as a write does.
  // IRow::Store puts the row into the table, and waits for the disk each time: to add many, use Insert instead.
  virtual HRESULT CreateRow(IRow** row) noexcept = 0;
  // Reads the row with this ObjectID into a new object. Fails with error::RowNotFound, or error::NoOidField.
  virtual HRESULT GetRow(int64_t oid, IRow** row) noexcept = 0;
  // Opens a read-only cursor over the rows with these ObjectIDs, in the given order; missing rows are skipped.
  // `oids` is VT_ARRAY | VT_I4 or VT_ARRAY | VT_I8 (otherwise E_INVALIDARG), and stays with the caller.
  virtual HRESULT GetRows(VARIANT oids, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Returns an empty buffer for ICursor::InsertRow or UpdateSearchedRows.
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) noexcept = 0;
  // Writes the values that were set in `buffer` to every matching row. Other fields keep their values. Here and in
  // DeleteSearchedRows, a trigger of another program may leave out rows without a failure.
  virtual HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) noexcept = 0;
  // A null filter deletes all rows. Related rows in other tables are deleted or lose their keys, as by IRow::Delete.
  virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) noexcept = 0;
  // Counts the rows that Search would return, so the filter's offset and limit apply.
  virtual HRESULT RowCount(IQueryFilter* filter, int64_t* count) noexcept = 0;
  // Opens a read-only cursor. Its rows can still be written with IRow::Store and IRow::Delete if they include the
  // ObjectID. The order of rows is unspecified unless the filter has an ORDER BY postfix clause. But if it has an
  // offset or a limit, and no where clause, the rows of a stored table come in the order of their ObjectIDs.
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Opens a cursor that can update and delete its current row. It always fetches the ObjectID, and does not
  // recycle during an edit session.
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Opens an insert cursor. Outside a transaction, a buffered cursor commits its rows together: at Flush, at the next
  // other write to the workspace, or when it is released, even by an exception. To insert all rows or none, use a
  // transaction. Until the commit, other connections cannot write. In a folder workspace's edit session, only a
  // transaction groups rows.
  virtual HRESULT Insert(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  // Creates a selection set of the matching rows. `container` may be null. Fails with error::NoOidField if the
  // table has no ObjectID. See selections.h.
  virtual HRESULT Select(IQueryFilter* filter, vornSelectionType type, vornSelectionOption option,
                         IWorkspace* container, ISelectionSet** selection) noexcept = 0;
};

struct IObjectClass : IClass {
  static constexpr Guid iid{"1AFCDB31-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT get_ObjectClassID(int32_t* id) noexcept = 0;  // -1 for a table that was created with plain SQL
  // Those in which the class has this role, a vornRelRole.
  virtual HRESULT get_RelationshipClasses(int32_t role, IEnumRelationshipClass** classes) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;  // the table's name if it has no alias
};

// The usual value of IFeatureClass::get_FeatureType.
inline constexpr int32_t kSimpleFeatureType = 1;

// A table with a shape field. The same object implements ITable. Each method that has a counterpart there follows
// its rules and returns its errors: GetFeature, for example, fails with error::RowNotFound.
//
// The area and length fields are Double fields that are named after the shape field, such as Shape_Area. They always
// hold the measures of the stored shape, whatever value a caller gives them.
struct IFeatureClass : IObjectClass {
  static constexpr Guid iid{"D4803EE6-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT get_ShapeType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) noexcept = 0;
  virtual HRESULT get_AreaField(IField** field) noexcept = 0;                  // S_OK and null if none
  virtual HRESULT get_LengthField(IField** field) noexcept = 0;                // S_OK and null if none
  virtual HRESULT get_FeatureDataset(IFeatureDataset** dataset) noexcept = 0;  // S_OK and null if none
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
  vornDTRasterDataset = 12,
  vornDTTin = 14,
  vornDTRasterCatalog = 16,
  vornDTToolbox = 17,
  vornDTNetworkDataset = 19,
  vornDTTerrain = 20,
  vornDTRepresentationClass = 21,
  vornDTParcelFabric = 22,
  vornDTCatalogDataset = 25,
  vornDTUtilityNetwork = 33,
  vornDTParcelDataset = 38,
  vornDTTraceNetwork = 43,
};

// Implemented by workspaces and all of their datasets. Unsupported methods return error::NotSupported.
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
  // Stored tables do not support this: copy them with IDataConverter (bulk_load.h).
  virtual HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) noexcept = 0;
  virtual HRESULT CanDelete(VARIANT_BOOL* can) noexcept = 0;
  // Drops a table with all its rows. Searching or writing it afterwards fails with error::TableNotFound. The classes of
  // a topology or geometric network cannot be dropped (error::NotSupported).
  virtual HRESULT Delete() noexcept = 0;
  virtual HRESULT CanRename(VARIANT_BOOL* can) noexcept = 0;
  // Fails with error::TableExists or error::InvalidName. While the query of a view is invalid, renaming a table fails
  // with error::InvalidSql, and the message names the view.
  virtual HRESULT Rename(BSTR name) noexcept = 0;
};
struct IEnumDataset : IUnknown {
  static constexpr Guid iid{"2D04C044-7766-11D0-B77D-00805F7CED21"};
  virtual HRESULT Next(IDataset** dataset) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

struct IGeoDataset : IUnknown {
  static constexpr Guid iid{"34C20004-4D3C-11D0-92D8-00805F7C28B0"};
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;  // null if none; do not modify it
  virtual HRESULT get_Extent(IEnvelope** extent) noexcept = 0;  // the bounds of the shapes; empty if none
};

// --- Other interfaces of a stored table ----------------------------------------------------------

// Subtypes: an integer code in one field selects the default values and domains of a row's other fields. Every
// setter is a schema change (see IClass) and is stored at once. It fails with error::ClassNotRegistered for a
// table that was created with plain SQL, and with error::FieldNotFound for an unknown field name.
struct IClassSubtypes : IUnknown {
  static constexpr Guid iid{"AEF78514-848F-11D2-AABA-00C04FA37B82"};
  virtual HRESULT get_HasSubtype(VARIANT_BOOL* has) noexcept = 0;  // whether a subtype field is set
  virtual HRESULT get_DefaultSubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_DefaultSubtypeCode(int32_t code) noexcept = 0;
  // Returns S_FALSE and VT_EMPTY if the subtype has no default of its own. The field's default is not consulted.
  virtual HRESULT get_DefaultValue(int32_t code, BSTR fieldName, VARIANT* value) noexcept = 0;
  // Converts the value to the field's type (error::ValueTypeMismatch). VT_NULL removes the default.
  virtual HRESULT put_DefaultValue(int32_t code, BSTR fieldName, const VARIANT* value) noexcept = 0;
  // Returns the subtype's domain for the field, or else the field's own; S_FALSE and null if there is neither.
  virtual HRESULT get_Domain(int32_t code, BSTR fieldName, IDomain** domain) noexcept = 0;
  // The workspace must already have a domain of that name (error::DatasetNotFound). Null removes the assignment.
  virtual HRESULT putref_Domain(int32_t code, BSTR fieldName, IDomain* domain) noexcept = 0;
  virtual HRESULT get_SubtypeFieldName(BSTR* name) noexcept = 0;
  // The field must be a SmallInteger or Integer field (error::SubtypeCodeNotInteger). An empty name turns subtypes
  // off, and fails with error::FieldError while any exist.
  virtual HRESULT put_SubtypeFieldName(BSTR name) noexcept = 0;
  virtual HRESULT get_SubtypeFieldIndex(int32_t* index) noexcept = 0;      // -1 if there is no subtype field
  virtual HRESULT get_SubtypeName(int32_t code, BSTR* name) noexcept = 0;  // S_FALSE for an unknown code
  // Query the result for IEnumSubtype. A table without a subtype field lists one subtype: code 0, with its name.
  virtual HRESULT get_Subtypes(IUnknown** subtypes) noexcept = 0;
  // Adds a subtype, or renames the one with this code. Set the subtype field first (error::FieldNotFound).
  virtual HRESULT AddSubtype(int32_t code, BSTR name) noexcept = 0;
  // Also removes the subtype's defaults and domain assignments, but no rows. E_INVALIDARG for an unknown code.
  virtual HRESULT DeleteSubtype(int32_t code) noexcept = 0;
};

// Enumerates the subtypes of a class as codes and names.
struct IEnumSubtype : IUnknown {
  static constexpr Guid iid{"F6289406-8952-11D2-AABC-00C04FA37B82"};
  virtual HRESULT Next(int32_t* code, BSTR* name) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};
// Fills the enumerator.
struct IEnumSubtypeImpl : IUnknown {
  static constexpr Guid iid{"3C444563-9D8F-441B-BD5C-3F75E1FF3DEF"};
  virtual HRESULT Add(int32_t code, BSTR name) noexcept = 0;
};

enum vornSchemaLock : int32_t { vornSharedSchemaLock = 1, vornExclusiveSchemaLock = 2 };
// While a client holds the exclusive lock of a table, no other client can lock or change its schema
// (error::LockRefused). The lock ends with the table object. The exclusive lock of a domain covers every table that
// uses the domain. Always change it back to shared: until then, the domain keeps these tables and the workspace open.
struct ISchemaLock : IUnknown {
  static constexpr Guid iid{"DCA648E5-0FBB-11D3-80A5-00C04F686238"};
  virtual HRESULT ChangeSchemaLock(vornSchemaLock lock) noexcept = 0;
  // Query the result for IEnumSchemaLockInfo (enumerators.h).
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

struct IDatasetEdit : IUnknown {
  static constexpr Guid iid{"448C5D21-9746-11D1-89E2-006097AFF44E"};
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept = 0;
};

// Called by a row to write itself to its table, or to delete itself.
//
// WriteRow must insert a new row and update any other. IRowImpl::get_IsNew is false for both by then. A table knows the
// new ones because it keeps the ObjectIDs that CreateRow gave them, or because OnCreating of IClassRowNotify is called
// for them just before. Which values have changed: see RowValueSlot.
struct IClassRowWrite : IUnknown {
  static constexpr Guid iid{"415BE490-4892-4542-BE5C-964E9888C59A"};
  virtual HRESULT WriteRow(IRow* row) noexcept = 0;
  virtual HRESULT WriteRowUnnoticed(IRow* row) noexcept = 0;
  virtual HRESULT DeleteRow(IRow* row) noexcept = 0;
  virtual HRESULT Reserved6() noexcept = 0;
  virtual HRESULT Reserved7() noexcept = 0;
  virtual HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
};

// Is notified before a row is written. A failure cancels the store.
struct IClassRowNotify : IUnknown {
  static constexpr Guid iid{"41E49E87-EFEE-11D4-9FEF-00C04F6BDF0C"};
  virtual HRESULT OnStoring(IRow* row) noexcept = 0;
  virtual HRESULT OnCreating(IRow* row) noexcept = 0;
  virtual HRESULT OpenBracket(IRow* row) noexcept = 0;  // S_FALSE if a bracket is already open
  virtual HRESULT CloseBracket(IRow* row) noexcept = 0;
};

// Direct access to the stored rows, which bypasses edit sessions and events.
struct IStoredClassDefinition : IUnknown {
  virtual HRESULT get_QueryDefinition(IQueryDefinition** definition) noexcept = 0;  // null for a plain table
  // The definition may only select fields of this table (error::NotSupported).
  virtual HRESULT putref_QueryDefinition(IQueryDefinition* definition) noexcept = 0;
  virtual HRESULT CreateStoredRow(
      IRow** row) noexcept = 0;  // inserts a row without values immediately, and checks no nulls
};
struct IStoredClassRows : Unused<IStoredClassDefinition, 6, 14> {
  virtual HRESULT CountRows(IQueryFilter* filter, int64_t* count) noexcept = 0;
  virtual HRESULT SearchRows(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  virtual HRESULT UpdateSearch(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) noexcept = 0;
  // Both cursors implement ICursorImpl. InsertRow of the second keeps the buffer's ObjectID and GlobalID.
  virtual HRESULT CreateInsertCursor(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  virtual HRESULT CreateInsertCursorWithIDs(VARIANT_BOOL buffered, ICursor** cursor) noexcept = 0;
  // Registered cursors, which the table does not own, are invalidated when it is dropped or renamed, or loses a field.
  virtual HRESULT AddOpenCursor(ICursorImpl* cursor) noexcept = 0;
  virtual HRESULT RemoveOpenCursor(ICursorImpl* cursor) noexcept = 0;
};
struct IStoredClassImpl : Unused<IStoredClassRows, 22, 24> {
  static constexpr Guid iid{"9A082D91-9812-11D1-8851-0000F877762D"};
  virtual HRESULT NotifyUpdateCursor() noexcept = 0;  // called when another object opens a cursor that writes
};

// Writes or deletes a set of rows, which must belong to this table. MoveSet and RotateSet write features whose shapes
// the caller has already changed, and apply the vector or the origin and angle to the parts of composite features. If
// the vector or origin has no coordinate system, each part's own is used, so give it that of the shapes. IFeatureEdit
// does all of this.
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

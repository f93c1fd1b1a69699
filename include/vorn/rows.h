// Rows and features: their values and shapes, and how they are stored and deleted.
#pragma once

#include <vorn/class_ids.h>
#include <vorn/schema.h>
#include <vorn/unknown.h>

namespace vorn {

struct IByteBufferStream;
struct IEnumRule;
struct IEnvelope;
struct IGeometry;
struct ILongArray;
struct IObjectCache;
struct IObjectClass;
struct IRelationshipClass;
struct ISet;
struct ISpatialReference;
struct ITable;
struct ITimeOffset;
struct WKSEnvelope;

// The values of a row, by the index of the field in get_Fields. That is the table's own index (IClass::FindField),
// unless a field was deleted since the row was read. IRow, IObject and IFeature extend this interface in turn. Reading
// or setting a value of a deleted row fails with error::FeatureDeleted.
//
//   Field type                         VARIANT type
//   SmallInteger, Integer, BigInteger  VT_I2, VT_I4, VT_I8
//   Single, Double                     VT_R4, VT_R8
//   String, GUID, GlobalID             VT_BSTR
//   Date, DateOnly, TimeOnly           VT_DATE
//   OID                                VT_I4 or VT_I8; IRow::get_OID returns either
//   Geometry, Blob, Raster             VT_UNKNOWN: IGeometry, IByteBufferStream, IRasterValue
//   TimestampOffset                    VT_UNKNOWN: ITimestampOffset
//   XML                                VT_ARRAY | VT_UI1: the bytes of the document
struct IRowBuffer : IUnknown {
  static constexpr Guid iid{"93684651-1A83-11D1-8802-0000F877762D"};
  // Returns VT_NULL for a null value, and VT_EMPTY for a field that was not fetched or, in a new row, not set. An
  // object is shared with the row, not copied. A bad index fails with error::FieldNotFound. For the shape field it acts
  // as IFeature::get_Shape.
  virtual HRESULT get_Value(int32_t index, VARIANT* value) noexcept = 0;
  // Sets a value in memory, converted to the field's type (error::ValueTypeMismatch, E_INVALIDARG, or error::FieldError
  // for a string that is no GUID). Integer fields round, and halves to the even number. A time within half a
  // millisecond of a whole second becomes that second, so that clauses find times that were added up in steps of 15.0 /
  // 1440. Also fails with error::FieldNotNullable, error::FieldNotEditable (as for the ObjectID), or
  // error::IndexOutOfRange if the index is bad or the field was not fetched. It checks neither the field's domain nor
  // the length of a string. For the shape field it acts as IFeature::putref_Shape. VT_EMPTY, which get_Value returns
  // for a missing value, is stored as null, but fails with E_FAIL for the shape field. The row shares a blob or a
  // timestamp with the caller until IRow::Store, and then keeps a copy.
  //
  // Strings have one form, whatever the user's language is, so that a value means the same everywhere:
  //   numbers   -1234.5 or 1e-3; INF and -INF are infinite. A string without a point may have the user's decimal
  //             separator instead: "1,5" is 1.5 on a German system, and refused on an English one.
  //   dates     2024-05-31, 13:05, 13:05:07.25, or a day and a time with a blank or a T between them. A Z at the end
  //             is ignored, because dates have no time zone. A day may also have the user's short form, with all digits
  //             of the year: "05/06/2024" is 6 May on an American system, 5 June on a British one.
  //   GUIDs     with or without braces; the field holds them with braces
  // Timestamps, like all objects, do not convert from or to strings: set an ITimestampOffset, which reads and writes
  // them. Group separators are refused. When a number or a date becomes a string, it gets the form that is the same
  // everywhere, and every such string can be read back. The library converts the values of documents, domains, rows of
  // other tables and other settings in the same way, but without the user's short form of a day. Like VARIANT_TRUE, the
  // true of a default value in JSON is -1 in a number field.
  virtual HRESULT put_Value(int32_t index, const VARIANT* value) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
};

// A row of a table. It is a snapshot: changes made through other row objects do not appear in it.
struct IRow : IRowBuffer {
  static constexpr Guid iid{"FCB01CB4-9F0B-11D0-BEC7-00805F7C4268"};
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT get_OID(int64_t* oid) noexcept = 0;  // E_FAIL if the row has no ObjectID, or it was not fetched
  virtual HRESULT get_Table(ITable** table) noexcept = 0;
  // Inserts a new row, or writes the changed values of an existing one. Outside a transaction each call commits,
  // which is slow for many rows; see ITransactions. Fails with error::RowNotFound if the row no longer exists or
  // was read without its ObjectID, and with error::RecycledRow for a recycled row during an edit session.
  //
  // What is stored can be read back unchanged. Store therefore fails with error::FieldNotNullable if a field that is
  // not nullable is null or was never set, with error::FieldError if a string is longer than its field, and with
  // error::ValueTypeMismatch for NaN. Insert cursors and load mode have the same rules. A value that another program
  // has stored is checked only when it changes. Scratch tables and record sets that own their rows hold the results of
  // any query, so they accept nulls and strings of any length. A row with such a value cannot be copied into a table
  // whose fields do not allow it.
  //
  // If a rollback or an undo has taken back what a row object had stored, Store fails with error::RowNotFound: get the
  // row from the table again. After any rollback or undo, it also fails if others have replaced these values.
  // Otherwise only the new changes are written, to the row as it is now.
  virtual HRESULT Store() noexcept = 0;
  // Deletes the row from its table at once, without Store. error::RowNotFound if it no longer exists.
  // Relationship classes follow: parts of a composite object are deleted too, and other related rows lose their key.
  virtual HRESULT Delete() noexcept = 0;
};
struct IObject : IRow {
  static constexpr Guid iid{"1AFCDB34-AC09-11D2-8A1E-006097AFF44E"};
  virtual HRESULT get_Class(IObjectClass** objectClass) noexcept = 0;
};

// A row with a shape.
struct IFeature : IObject {
  static constexpr Guid iid{"D4803EE9-79F4-11D0-97FC-0080C7F79481"};
  // Like get_Shape, but returns a copy that the caller may change, or keep while a cursor recycles the feature.
  virtual HRESULT get_ShapeCopy(IGeometry** shape) noexcept = 0;
  // Returns the feature's own geometry, or S_OK and null if it has none. Changing it changes this feature and no other,
  // because a row or buffer that is given the geometry takes a copy. Only new features and buffers that share it
  // already, see putref_Shape, follow the change until they are stored. Store writes it if putref_Shape would accept
  // it. E_FAIL if the search did not fetch the shape field.
  //
  // Moving, rotating, transforming or splitting the feature gives it another geometry, so call this again. The old one
  // keeps the shape from which that edit started, and changing it no longer changes the feature. If others had stored
  // another shape, the edit started from theirs.
  virtual HRESULT get_Shape(IGeometry** shape) noexcept = 0;
  // Sets the shape, or clears it for null. The feature keeps the caller's object and MODIFIES IT IN PLACE: it is
  // projected to the class's spatial reference, snapped to that reference's grid, and made M-aware or not to match
  // the field. A geometry without a spatial reference is assumed to be in the class's. A geometry that belongs to
  // another feature, see get_Shape, is copied instead, and stays as it is.
  //
  // New features and buffers can share one geometry, until a caller gets it from one of them: each is stored with the
  // coordinates of that moment, and a feature keeps them when the geometry is put into the next one, even if a listener
  // gets it during IRow::Store. A loader that reuses a geometry in this way must call putref_SpatialReference again for
  // each. Otherwise the next coordinates are taken to be in the class's system, and are stored in the wrong place.
  //
  // Fails with error::GeometryTypeUnsupported if the type differs from the class's. If the field has Z values, the
  // geometry must be Z-aware (error::GeometryHasNoZ) with a Z at every vertex (error::GeometryHasNullZ); if not,
  // it must not be Z-aware (error::GeometryMustNotHaveZ). A class of the type vornGeometryAny takes every geometry, and
  // leaves its Z and M values as they are.
  virtual HRESULT putref_Shape(IGeometry* shape) noexcept = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) noexcept = 0;  // a new envelope; empty if there is no shape
  virtual HRESULT get_FeatureType(int32_t* type) noexcept = 0;
};

struct IRow64 : IRowBuffer {
  static constexpr Guid iid{"48007814-923C-4BD3-ABAD-4C2D38A6D562"};
  virtual HRESULT get_OID64(int64_t* oid) noexcept = 0;
};

// The values for IFeatureCursor::InsertFeature. The methods act as those of IFeature: in particular, putref_Shape
// projects and snaps the caller's geometry in place.
struct IFeatureBuffer : IRowBuffer {
  static constexpr Guid iid{"956A4E53-2482-11D1-89D8-006097AFF44E"};
  virtual HRESULT get_Shape(IGeometry** shape) noexcept = 0;
  virtual HRESULT putref_Shape(IGeometry* shape) noexcept = 0;
};

// --- How tables create rows ----------------------------------------------------------------------

// One value of a row. A table allocates an array of slots with CoTaskMemAlloc, one for each fetched field, and
// passes it to the row in a byte buffer. The row frees it.
//
// `changed` is 1 after the value was set. A table that writes a row can go by it, by IRowStatusImpl or by
// IRowChanges::get_ValueChanged, and ends its write with ResetFieldChangeStates. IRow::Store resets the latter itself.
//
// `checksum` identifies the stored shape that the row has read or written; the table may have rounded its coordinates.
// The table sets it in the shape's slot when it reads or writes the shape. It depends on the stored bytes alone. 0 if
// it is not known: row objects then compare the shapes themselves.
struct RowValueSlot {
  VARIANT value;
  uint32_t checksum;
  uint32_t changed;
};
static_assert(sizeof(RowValueSlot) == 32);

struct IRowSetup : IUnknown {
  static constexpr Guid iid{"49643E31-2423-11D1-8805-0000F877762D"};
  // The fields must implement IFieldsInfo, which maps them to the slots in `values`. `owner` may be null. If the index
  // is -1, the ObjectID's field is looked up by the name that the owner gives.
  //
  // `values` is a CLSID_MemoryStream that was given the array of slots with PutBuffer(array, size, 0). The row owns the
  // array from then on, even if Setup fails, and frees it with its values. The stream can be used for the next row.
  // A table that refills a recycled row calls ClearValues, fills the same array, and calls Setup again.
  virtual HRESULT Setup(ITable* owner, int32_t oidFieldIndex, IByteBufferStream* values, IFields* fields) noexcept = 0;
  virtual HRESULT ClearValues() noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
  virtual HRESULT CopyValuesTo(IByteBufferStream* values) noexcept = 0;
  virtual HRESULT get_IsDeleted(VARIANT_BOOL* deleted) noexcept = 0;
  virtual HRESULT put_IsNew(VARIANT_BOOL isNew) noexcept = 0;
  virtual HRESULT put_Recycled(VARIANT_BOOL recycled) noexcept = 0;
  virtual HRESULT get_Recycled(VARIANT_BOOL* recycled) noexcept = 0;
  virtual HRESULT ClearDeleted() noexcept = 0;
};
struct IFeatureSetup : IUnknown {
  static constexpr Guid iid{"956A4E52-2482-11D1-89D8-006097AFF44E"};
  // Call it after each Setup. The shape counts as unchanged from then on, however the table has made it.
  virtual HRESULT SetShapeFieldIndex(int32_t index) noexcept = 0;
};

// Writes values without checking that the field is editable. ObjectIDs and GlobalIDs can be set only here.
struct IRowBufferImpl : IUnknown {
  static constexpr Guid iid{"A1EC2E2B-33D9-11D3-9F6A-00C04F6BDF0C"};
  virtual HRESULT WriteValue(int32_t index, const VARIANT* value) noexcept = 0;
  virtual HRESULT PutOID(int64_t oid) noexcept = 0;
  virtual HRESULT PutDesignatedGuid(BSTR text) noexcept = 0;
  virtual HRESULT PutGuidValue(int32_t index, BSTR text) noexcept = 0;
  virtual HRESULT PutOID64(int64_t oid) noexcept = 0;
};

struct IFeatureBufferImpl : IUnknown {
  static constexpr Guid iid{"B551D586-362D-11D3-9FA1-00C04F6BDD84"};
  virtual HRESULT SetShape(IGeometry* shape) noexcept = 0;
  virtual HRESULT get_ShapeFieldIndex(int32_t* index) noexcept = 0;  // -1: none
};

// Registers caches to be notified when the row is destroyed. The caches do not own the row.
struct IRowObjectPool : IUnknown {
  static constexpr Guid iid{"C36D2C59-9F18-44C0-A9D2-4150141730A8"};
  virtual HRESULT AddPool(IObjectCache* pool) noexcept = 0;
  virtual HRESULT RemovePool(IObjectCache* pool) noexcept = 0;
};

// --- Storing and deleting ------------------------------------------------------------------------

// The steps and variants of IRow::Store and IRow::Delete, for tables and editing code.
struct IRowImpl : IUnknown {
  static constexpr Guid iid{"710D797E-3C47-11D2-992B-0000F80372B4"};
  virtual HRESULT get_IsNew(VARIANT_BOOL* isNew) noexcept = 0;
  virtual HRESULT OnStored() noexcept = 0;
  virtual HRESULT StoreNew() noexcept = 0;
  virtual HRESULT StoreExisting() noexcept = 0;
  // `argument` is passed to the table's IClassObjectStore.
  virtual HRESULT StoreWithClassCallA(void* argument) noexcept = 0;
  virtual HRESULT StoreWithClassCallB(void* argument) noexcept = 0;
  virtual HRESULT DeleteRow() noexcept = 0;
  virtual HRESULT WriteToTable() noexcept = 0;
  virtual HRESULT DeleteFromTable() noexcept = 0;
  // `started` is false if a set edit is already open; the caller must then not call EndSetEdit.
  virtual HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept = 0;
  virtual HRESULT EndSetEdit() noexcept = 0;
  virtual HRESULT MarkDeleted() noexcept = 0;
  virtual HRESULT StoreRow(VARIANT_BOOL skipChangeNotices) noexcept = 0;
  virtual HRESULT Reserved16() noexcept = 0;
  virtual HRESULT ValuesEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT Reserved18() noexcept = 0;
  // `same` may be null. It is true only if the ignored fields are equal too.
  virtual HRESULT ValuesEqualExcept(IRowBuffer* other, ILongArray* ignoredFields, int32_t unused, VARIANT_BOOL* same,
                                    VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT AddPool(IObjectCache* pool) noexcept = 0;
  virtual HRESULT RemovePool(IObjectCache* pool) noexcept = 0;
  // Two flags that the row's table may use for its own purposes.
  virtual HRESULT put_OwnerFlagA(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT put_OwnerFlagB(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_OwnerFlagA(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT get_OwnerFlagB(VARIANT_BOOL* value) noexcept = 0;
  // The bits of the field "ValidationStatus".
  virtual HRESULT put_ValidationStatusFlag4(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_ValidationStatusFlag4(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_ValidationStatusFlag2(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_ValidationStatusFlag2(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_ValidationStatusFlag1(VARIANT_BOOL value) noexcept = 0;
  virtual HRESULT get_ValidationStatusFlag1(VARIANT_BOOL* value) noexcept = 0;
};

// Hooks for an object that aggregates the row. Store calls OnNew for a new row and OnChanged for any other, and a
// failure cancels it. The library never calls the other hooks.
struct IRowEvents : IUnknown {
  static constexpr Guid iid{"8C387320-12C6-11D2-AAD1-00C04FA37B81"};
  virtual HRESULT OnChanged() noexcept = 0;
  virtual HRESULT OnDelete() noexcept = 0;
  virtual HRESULT OnInitialize() noexcept = 0;
  virtual HRESULT OnNew() noexcept = 0;
  virtual HRESULT OnValidate() noexcept = 0;
};
// Likewise for a feature. A split calls OnSplit before it stores any piece.
struct IFeatureEvents : IUnknown {
  static constexpr Guid iid{"46097234-1224-11D2-AACF-00C04FA37B81"};
  virtual HRESULT OnMerge() noexcept = 0;
  virtual HRESULT OnSplit() noexcept = 0;
  virtual HRESULT OnInitShape() noexcept = 0;
};

// --- Change tracking -----------------------------------------------------------------------------

struct IRowChanges : IUnknown {
  static constexpr Guid iid{"022F7462-69FA-11D3-9FD0-00C04F6BDD84"};
  virtual HRESULT get_ValueChanged(int32_t index, VARIANT_BOOL* changed) noexcept = 0;  // since the last store
  virtual HRESULT get_OriginalValue(int32_t index, VARIANT* value) noexcept = 0;        // a copy
};
struct IRowChangesImpl : IUnknown {
  static constexpr Guid iid{"648165E0-A400-47E8-97AC-639066752904"};
  virtual HRESULT put_ValueChanged(uint32_t index, VARIANT_BOOL changed) noexcept = 0;
  virtual HRESULT put_AllChanged(VARIANT_BOOL changed) noexcept = 0;
  virtual HRESULT get_ReadOriginalValue(int32_t index, VARIANT* value) noexcept = 0;  // as the row was read
  virtual HRESULT get_OriginalShape(IGeometry** shape) noexcept = 0;                  // S_FALSE if there was none
};
struct IFeatureChanges : IUnknown {
  static constexpr Guid iid{"022F7463-69FA-11D3-9FD0-00C04F6BDD84"};
  virtual HRESULT get_HasShapeChanged(VARIANT_BOOL* changed) noexcept = 0;  // includes changes in place
  virtual HRESULT get_ShapeBeforeChange(IGeometry** shape) noexcept = 0;
};
struct IFeatureChangesImpl : IUnknown {
  static constexpr Guid iid{"1E777465-32A6-4695-9685-85673E68EC4C"};
  virtual HRESULT TrackShapeChange(VARIANT_BOOL on) noexcept = 0;
  virtual HRESULT get_CachedExtent(WKSEnvelope* extent) noexcept = 0;  // of the shape as the row was read
  virtual HRESULT put_CachedExtent(WKSEnvelope* extent) noexcept = 0;
};

// Reads and sets RowValueSlot::changed, by field index.
struct IRowStatusImpl : IUnknown {
  static constexpr Guid iid{"E5EEBC87-C462-11D3-9F6B-00C04F6BDDD9"};
  virtual HRESULT put_FieldChangeState(int32_t index, uint32_t state) noexcept = 0;
  virtual HRESULT get_FieldChangeState(int32_t index, uint32_t* state) noexcept = 0;
  virtual HRESULT ResetFieldChangeStates() noexcept = 0;
  virtual HRESULT get_AnyFieldChanged(VARIANT_BOOL* changed) noexcept = 0;
};

// A row that is marked as unchanged stays so until a field is set to a different value.
struct IRowReplicaTracking : IUnknown {
  static constexpr Guid iid{"84C9DE12-01A9-423F-B626-6C6BDF5C2E77"};
  virtual HRESULT MarkUnchanged() noexcept = 0;
  virtual HRESULT get_IsUnchanged(VARIANT_BOOL* unchanged) noexcept = 0;
  virtual HRESULT ClearUnchanged() noexcept = 0;
};
struct IRestoredRowImpl : IUnknown {
  static constexpr Guid iid{"43C5E5EA-36C6-4194-A735-04E33B8BBFE5"};
  virtual HRESULT put_IsRestored(VARIANT_BOOL restored) noexcept = 0;
  virtual HRESULT get_IsRestored(VARIANT_BOOL* restored) noexcept = 0;
};

struct IRowCompare : IUnknown {
  static constexpr Guid iid{"7D3E2831-6C5A-11D3-8A98-000000000000"};
  virtual HRESULT IsEqual(IRowBuffer* other, VARIANT_BOOL* equal) noexcept = 0;
};

// --- Subtypes and rules --------------------------------------------------------------------------

// The subtype and the default values of a row. The setters change the row in memory only.
struct IRowSubtypes : IUnknown {
  static constexpr Guid iid{"D3F18540-BF77-11D2-AAF2-00C04FA37B82"};
  // Returns S_FALSE and 0 if the table has no subtypes. Fails with error::SubtypeCodeNull if the code is null, and
  // with error::SubtypeCodeNotInteger if it was not fetched or set.
  virtual HRESULT get_SubtypeCode(int32_t* code) noexcept = 0;
  virtual HRESULT put_SubtypeCode(int32_t code) noexcept = 0;  // E_FAIL for an unknown code
  // Sets each field that has a default, preferring the subtype's default to the field's. If the table has
  // subtypes, set the code first. With a null code, this returns S_FALSE and changes nothing.
  virtual HRESULT InitDefaultValues() noexcept = 0;
};
// Checks the row, as it is in memory, against the rules of its table. A value that was never set counts as null. A row
// that was read without a field that has a domain cannot be checked (E_FAIL). The last three methods call
// GetBrokenRules, GetBrokenFieldRules and ValidateRow of the table's IValidationImpl (validation.h). All fail with
// error::ValidationNeedsSql if the table does not implement it.
struct IValidate : IUnknown {
  static constexpr Guid iid{"80E4FF2C-475D-11D2-9932-0000F80372B4"};
  // Returns the fields that IValidationImpl::ValidateField (validation.h) finds invalid. The ObjectID and the shape are
  // not checked.
  virtual HRESULT Validate(IFields** invalidFields) noexcept = 0;
  virtual HRESULT GetBrokenRules(IEnumRule** rules) noexcept = 0;
  virtual HRESULT GetBrokenRulesForField(BSTR fieldName, IEnumRule** rules) noexcept = 0;
  virtual HRESULT ValidateWithMessage(BSTR* message, VARIANT_BOOL* valid) noexcept = 0;
};

// --- Related rows ----------------------------------------------------------------------------------

// Notifies the parts of a composite object, so that they move and rotate with it.
struct IRelatedObjectEvents : IUnknown {
  static constexpr Guid iid{"22B0069A-8895-11D2-8A0D-006097AFF44E"};
  virtual HRESULT OnRelatedChanged(IRelationshipClass* relationshipClass, IObject* changed) noexcept = 0;
  virtual HRESULT OnRelatedMoved(IRelationshipClass* relationshipClass, IObject* moved, IUnknown* vector) noexcept = 0;
  virtual HRESULT OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet* moved,
                                    IUnknown* vector) noexcept = 0;
  virtual HRESULT OnRelatedRotated(IRelationshipClass* relationshipClass, IObject* rotated, IUnknown* origin,
                                   double angle) noexcept = 0;
  virtual HRESULT OnRelatedSetRotated(IRelationshipClass* relationshipClass, ISet* toChange, ISet* rotated,
                                      IUnknown* origin, double angle) noexcept = 0;
};
struct IRelatedObjectEventsExImpl : IUnknown {
  static constexpr Guid iid{"4CD64C06-02D5-4A86-9C4C-7B14DA2E8F7F"};
  virtual HRESULT OnRelatedMoved(IRelationshipClass* relationshipClass, IObject* moved, IUnknown* vector) noexcept = 0;
  virtual HRESULT OnRelatedSetMoved(IRelationshipClass* relationshipClass, ISet* toChange, ISet* moved,
                                    IUnknown* vector) noexcept = 0;
};

// --- Editing sets of rows --------------------------------------------------------------------------

// A callback for IRowEdit::DelegateQuery, which computes a result for a row.
struct IRowQueryDelegate : IUnknown {
  virtual HRESULT Reserved3() noexcept { return E_NOTIMPL; }
  virtual HRESULT Query(IRow* row, double value, IUnknown** result) noexcept = 0;
};
struct IRowEdit : IUnknown {
  static constexpr Guid iid{"192ADA11-33F1-11D3-9F6A-00C04F6BDF0C"};
  // Deletes those rows of the set that belong to this row's table, and removes them from the set.
  virtual HRESULT DeleteRowSet(ISet* rows) noexcept = 0;
  virtual HRESULT DelegateQuery(IRowQueryDelegate* delegate, double value, IUnknown** result) noexcept = 0;
};
struct IFeatureEdit : IRowEdit {
  static constexpr Guid iid{"33848E00-983B-11D1-8463-0000F875B9C6"};
  virtual HRESULT MoveRowSet(ISet* rows, IUnknown* vector) noexcept = 0;
  virtual HRESULT RotateRowSet(ISet* rows, IUnknown* origin, double angle) noexcept = 0;
  virtual HRESULT Split(IGeometry* splitter, ISet** newFeatures) noexcept = 0;
};

// The steps of the IFeatureEdit methods, for tables and other editing code.
struct IFeatureEditImpl : IUnknown {
  static constexpr Guid iid{"C87BCA81-D848-11D2-8A52-000000000000"};
  virtual HRESULT PrepareShape() noexcept = 0;
  virtual HRESULT PrepareGeometry(IGeometry* geometry) noexcept = 0;
  virtual HRESULT ProjectAndSnap(IGeometry* geometry, ISpatialReference* reference) noexcept = 0;
  virtual HRESULT PrepareRowSet(ISet* features) noexcept = 0;
  virtual HRESULT get_ShapeMatchesClass(VARIANT_BOOL* matches) noexcept = 0;
  virtual HRESULT RowSetMatchesClass(ISet* features, VARIANT_BOOL* match) noexcept = 0;
  virtual HRESULT SpatialReferenceMatches(IGeometry* geometry, VARIANT_BOOL* matches) noexcept = 0;
  virtual HRESULT BeginCheckedSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept = 0;
  virtual HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept = 0;
  virtual HRESULT UpdateAreaAndLength(IGeometry* shape) noexcept = 0;
  virtual HRESULT MoveRemainingRows(ISet* rows, IUnknown* vector, VARIANT_BOOL end) noexcept = 0;
  virtual HRESULT RotateRemainingRows(ISet* rows, IUnknown* origin, double angle, VARIANT_BOOL end) noexcept = 0;
  virtual HRESULT SplitAttributesToRow(IGeometry* piece, IRowBuffer* target) noexcept = 0;
  virtual HRESULT SplitAttributeValues(IGeometry* piece, double measureBefore, IRowBuffer* target) noexcept = 0;
  virtual HRESULT CollectRelationships(ISet** records) noexcept = 0;
  virtual HRESULT RestoreRelationships(ISet* features, ISet* records) noexcept = 0;
  virtual HRESULT TransformRemainingRows(ISet* rows, IUnknown* transformation, VARIANT_BOOL end) noexcept = 0;
};

// Projects the feature's own shape to another spatial reference, in place.
struct IFeatureProject : IUnknown {
  static constexpr Guid iid{"0AD74A92-B396-4819-AC73-BB6CCC5CA326"};
  virtual HRESULT Project(ISpatialReference* reference) noexcept = 0;
};

// --- Small services --------------------------------------------------------------------------------

// For use in the same process only: the methods return pointers into the feature.
struct IFeatureTileSupportNative : IUnknown {
  static constexpr Guid iid{"5E4FCA58-0EC1-4F91-95F9-B11F5C454434"};
  virtual WKSEnvelope* TileEnvelope() noexcept = 0;
  virtual WKSEnvelope* SetTileEnvelope(const WKSEnvelope& envelope) noexcept = 0;
};
// Converts the row's timestamps to another UTC offset, in place.
struct ITimeOffsetProject : IUnknown {
  static constexpr Guid iid{"24E728D7-806C-4F5D-AA36-1DF858538F50"};
  virtual HRESULT ProjectTimeOffsets(ITimeOffset* offset) noexcept = 0;
};

}  // namespace vorn

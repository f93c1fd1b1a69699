// The description of a table: its fields, with their domains and geometry definitions, and its indexes.
#pragma once

#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IArray;
struct IEnumIndex;
struct IFieldsInfo;
struct IName;
struct ISpatialReference;
struct ISQLSyntax;
struct IWorkspace;

enum vornFieldType : int32_t {
  vornFieldTypeSmallInteger = 0,
  vornFieldTypeInteger = 1,
  vornFieldTypeSingle = 2,
  vornFieldTypeDouble = 3,
  vornFieldTypeString = 4,
  vornFieldTypeDate = 5,
  vornFieldTypeOID = 6,
  vornFieldTypeGeometry = 7,
  vornFieldTypeBlob = 8,
  vornFieldTypeRaster = 9,
  vornFieldTypeGUID = 10,
  vornFieldTypeGlobalID = 11,
  vornFieldTypeXML = 12,
  vornFieldTypeBigInteger = 13,
  vornFieldTypeDateOnly = 14,
  vornFieldTypeTimeOnly = 15,
  vornFieldTypeTimestampOffset = 16,
};

enum vornGeometryType : int32_t {
  vornGeometryNull = 0,
  vornGeometryPoint = 1,
  vornGeometryMultipoint = 2,
  vornGeometryPolyline = 3,
  vornGeometryPolygon = 4,
  vornGeometryEnvelope = 5,
  vornGeometryPath = 6,
  vornGeometryAny = 7,  // the shape type of a class that does not know the type of its shapes
  vornGeometryMultiPatch = 9,
  vornGeometryRing = 11,
  vornGeometryLine = 13,
};

// --- Geometry column ---------------------------------------------------------------------------

// Describes a geometry field (CLSID_GeometryDef). A new definition has no spatial reference, no Z or M values, and the
// type vornGeometryNull. A class of that type takes every shape, like one of the type vornGeometryAny. The grid levels
// are stored, but no spatial index uses them. For the grid that coordinates are snapped to, see
// ISpatialReferenceResolution.
struct IGeometryDef : IUnknown {
  static constexpr Guid iid{"439A0D50-3915-11D1-9CA7-0000F8780619"};
  virtual HRESULT get_AvgNumPoints(int32_t* count) noexcept = 0;
  virtual HRESULT get_GeometryType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT get_GridSize(int32_t level, double* size) noexcept = 0;  // E_INVALIDARG for a bad level
  virtual HRESULT get_GridCount(int32_t* count) noexcept = 0;
  // Fails with error::NoSpatialReference if none is set.
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;
  virtual HRESULT get_HasZ(VARIANT_BOOL* hasZ) noexcept = 0;
  virtual HRESULT get_HasM(VARIANT_BOOL* hasM) noexcept = 0;
};

struct IGeometryDefEdit : IGeometryDef {
  static constexpr Guid iid{"439A0D51-3915-11D1-9CA7-0000F8780619"};
  virtual HRESULT put_AvgNumPoints(int32_t count) noexcept = 0;
  virtual HRESULT put_GeometryType(vornGeometryType type) noexcept = 0;
  virtual HRESULT put_GridSize(int32_t level, double size) noexcept = 0;  // call put_GridCount first
  virtual HRESULT put_GridCount(int32_t count) noexcept = 0;              // resets every size to 0
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;
  virtual HRESULT put_HasZ(VARIANT_BOOL hasZ) noexcept = 0;
  virtual HRESULT put_HasM(VARIANT_BOOL hasM) noexcept = 0;
};

// A flag for the internal use of the table that owns the field.
struct IGeometryDefImpl : IUnknown {
  static constexpr Guid iid{"B7A78CD5-79E2-46BC-9513-014C1AB2745B"};
  virtual HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_InternalFlag(VARIANT_BOOL value) noexcept = 0;
};

struct ISqlServerSpatialIndex;

// Implemented by a database's tables to supply the settings of their native spatial index.
struct ISpatialIndexFiller : IUnknown {
  static constexpr Guid iid{"A53E933C-287D-4F9F-9A7C-D09D1DFA63D3"};
  virtual HRESULT Fill(ISqlServerSpatialIndex* settings) noexcept = 0;
};

// The settings of a database's native grid index. Levels are numbered from 1 to 4.
struct ISqlServerSpatialIndex : IUnknown {
  static constexpr Guid iid{"D917AAE4-37A6-410D-AC7A-7892DE4717A8"};
  virtual HRESULT put_HasIndexSettings(VARIANT_BOOL has) noexcept = 0;
  virtual HRESULT get_HasIndexSettings(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT put_GridDensity(int32_t level, int32_t density) noexcept = 0;
  virtual HRESULT get_GridDensity(int32_t level, int32_t* density) noexcept = 0;
  virtual HRESULT put_CellsPerObject(int32_t cells) noexcept = 0;
  virtual HRESULT get_CellsPerObject(int32_t* cells) noexcept = 0;
  virtual HRESULT put_HasBoundingBox(VARIANT_BOOL has) noexcept = 0;
  virtual HRESULT get_HasBoundingBox(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT putref_BoundingBox(IUnknown* box) noexcept = 0;
  virtual HRESULT get_BoundingBox(IUnknown** box) noexcept = 0;
  // The name of an object that implements ISpatialIndexFiller. It is opened when the settings are first accessed.
  virtual HRESULT putref_SettingsSource(IName* source) noexcept = 0;
};

// The definition of a raster field. The library stores it without interpreting it.
struct IRasterDef : IUnknown {
  static constexpr Guid iid{"CDBA994F-8F18-4ABE-8A39-502BED07265E"};
};
inline constexpr Guid CLSID_RasterDef{"A8386192-3659-4525-984F-5D643A40EE8C"};

// --- Domains -----------------------------------------------------------------------------------

enum vornMergePolicy : int32_t { vornMPTSumValues = 1, vornMPTAreaWeighted = 2, vornMPTDefaultValue = 3 };
// What becomes of a field's value when a feature is split: the pieces share it by length or area, both keep it, or both
// get the field's default, which may be null. A new domain has vornSPTDefaultValue. Without a domain, both keep it.
enum vornSplitPolicy : int32_t { vornSPTGeometryRatio = 1, vornSPTDuplicate = 2, vornSPTDefaultValue = 3 };
enum vornDomainType : int32_t { vornDTRange = 1, vornDTCodedValue = 2 };

// The values that a field may hold: a range (CLSID_RangeDomain) or a list (CLSID_CodedValueDomain). Writing a row
// does not enforce its domains; check values with MemberOf or an attribute rule. The setters change only this
// object; see IWorkspaceDomains for storing it.
struct IDomain : IUnknown {
  static constexpr Guid iid{"DF18FE0A-84BA-11D2-AB61-000000000000"};
  virtual HRESULT get_DomainID(int32_t* id) noexcept = 0;  // -1 until a workspace stores the domain
  virtual HRESULT put_DomainID(int32_t id) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
  virtual HRESULT get_FieldType(vornFieldType* type) noexcept = 0;
  // Accepts numeric, date and time types, and strings for a coded value domain; otherwise E_INVALIDARG.
  virtual HRESULT put_FieldType(vornFieldType type) noexcept = 0;
  virtual HRESULT get_MergePolicy(vornMergePolicy* policy) noexcept = 0;
  virtual HRESULT put_MergePolicy(vornMergePolicy policy) noexcept = 0;
  virtual HRESULT get_SplitPolicy(vornSplitPolicy* policy) noexcept = 0;
  virtual HRESULT put_SplitPolicy(vornSplitPolicy policy) noexcept = 0;
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_Owner(BSTR* owner) noexcept = 0;
  virtual HRESULT put_Owner(BSTR owner) noexcept = 0;
  virtual HRESULT get_Type(vornDomainType* type) noexcept = 0;
  // Read the outcome from `member`, not from the result. VT_NULL is a member of every domain, and an empty string
  // of every coded value domain. A range domain returns E_FAIL for a value that is not a number or a date.
  virtual HRESULT MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept = 0;
};

struct IEnumDomain : IUnknown {
  static constexpr Guid iid{"8B1D0E62-7F4A-4C0B-9D35-6E2A51C7B390"};
  virtual HRESULT Next(IDomain** domain) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// The internal interface of a domain. Its reference to the workspace that stores it is non-owning.
struct IDomainImpl : IUnknown {
  static constexpr Guid iid{"3F16827A-04F1-11D4-A059-00C04F6BDD84"};
  virtual HRESULT putref_Workspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT CopyTo(IDomain* target) noexcept = 0;
  virtual HRESULT IsEqual(IDomain* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT ClearValues() noexcept = 0;
};

// A range that includes both bounds. An unset bound counts as 0. Set the field type first: without one, the
// getters return no value. The setters return S_FALSE and change nothing if the value cannot be converted to a
// number. If the bounds of a DateOnly or TimeOnly field are in the wrong order, reading one of them exchanges them.
struct IRangeDomain : IUnknown {
  static constexpr Guid iid{"FCB6BF32-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_MinValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_MinValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_MaxValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_MaxValue(const VARIANT* value) noexcept = 0;
};

// A list of codes, each with a display name. All codes have the VARTYPE of the first. A bad index is E_INVALIDARG.
struct ICodedValueDomain : IUnknown {
  static constexpr Guid iid{"FCB6BF33-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_CodeCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Name(int32_t index, BSTR* name) noexcept = 0;
  virtual HRESULT get_Value(int32_t index, VARIANT* code) noexcept = 0;
  // Fails with error::CodedValueExists, with error::CodeValueTypesDiffer if the VARTYPE differs from that of the
  // other codes, or with error::CodeValueTypeMismatch if the code is not a number, date or string.
  virtual HRESULT AddCode(const VARIANT* code, BSTR name) noexcept = 0;
  // Returns S_FALSE if there is no code with this value and VARTYPE.
  virtual HRESULT DeleteCode(const VARIANT* code) noexcept = 0;
};
// Reorders the list. Names are compared exactly, and string codes as the user's locale sorts them, ignoring case. The
// domain of a workspace that has no catalog cannot be sorted (error::NeedsNewerRelease).
struct ICodedValueDomain2 : ICodedValueDomain {
  static constexpr Guid iid{"057E88C6-0E61-426E-B4BB-D192C481CF1F"};
  virtual HRESULT SortByName(VARIANT_BOOL descending) noexcept = 0;
  virtual HRESULT SortByValue(VARIANT_BOOL descending) noexcept = 0;
};

// A code and its name, as they appear in XML and JSON documents.
struct ICodedValue : IUnknown {
  static constexpr Guid iid{"B33B05D8-4292-4911-806C-A1C09C29FDC2"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_Code(VARIANT* code) noexcept = 0;
  virtual HRESULT put_Code(const VARIANT* code) noexcept = 0;
};

// --- Fields ------------------------------------------------------------------------------------

// Describes one field (CLSID_Field). A new field is a nullable, editable Integer field with no name and length 0.
struct IField : IUnknown {
  static constexpr Guid iid{"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;  // the name if no alias is set
  virtual HRESULT get_Type(vornFieldType* type) noexcept = 0;
  virtual HRESULT get_Domain(IDomain** domain) noexcept = 0;      // S_FALSE and null if none
  virtual HRESULT get_DefaultValue(VARIANT* value) noexcept = 0;  // S_FALSE and VT_NULL if none
  virtual HRESULT get_Length(int32_t* length) noexcept = 0;
  virtual HRESULT get_Precision(int32_t* precision) noexcept = 0;
  virtual HRESULT get_Scale(int32_t* scale) noexcept = 0;
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) noexcept = 0;
  virtual HRESULT get_GeometryDef(IGeometryDef** definition) noexcept = 0;  // S_OK and null if none
  virtual HRESULT get_VarType(int32_t* type) noexcept = 0;                  // the VARTYPE of the field's values
  virtual HRESULT get_DomainFixed(VARIANT_BOOL* fixed) noexcept = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) noexcept = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) noexcept = 0;
  // Checks only that an integer fits the field's type and that a string fits its length; S_FALSE if not.
  virtual HRESULT CheckValue(const VARIANT* value, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT get_RasterDef(IRasterDef** definition) noexcept = 0;
};

// Sets up a field for IWorkspaceOpen::CreateTable or IClass::AddField. It cannot alter a stored field.
struct IFieldEdit : IField {
  static constexpr Guid iid{"300AA631-B207-11D0-BECA-00805F7C4268"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;  // E_INVALIDARG for null; a table validates the name
  virtual HRESULT put_AliasName(BSTR alias) noexcept = 0;
  virtual HRESULT putref_Domain(IDomain* domain) noexcept = 0;  // null removes the domain
  virtual HRESULT put_DefaultValue(const VARIANT* value) noexcept = 0;
  // Call this first, since it may reset the length and scale. The OID and GlobalID types also make the field
  // required, read-only and not nullable; making such a field nullable fails with error::FieldNotNullable.
  virtual HRESULT put_Type(vornFieldType type) noexcept = 0;
  virtual HRESULT put_Length(int32_t length) noexcept = 0;
  virtual HRESULT put_Precision(int32_t precision) noexcept = 0;
  virtual HRESULT put_Scale(int32_t scale) noexcept = 0;
  virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) noexcept = 0;
  virtual HRESULT putref_GeometryDef(IGeometryDef* definition) noexcept = 0;  // E_FAIL unless a geometry field
  virtual HRESULT put_DomainFixed(VARIANT_BOOL fixed) noexcept = 0;
  virtual HRESULT put_Required(VARIANT_BOOL required) noexcept = 0;
  // A read-only field cannot be made editable again: the call returns S_FALSE and changes nothing.
  virtual HRESULT put_Editable(VARIANT_BOOL editable) noexcept = 0;
  virtual HRESULT putref_RasterDef(IRasterDef* definition) noexcept = 0;
};

// Stored tables implement this too, but their name cannot be set (error::NotSupported).
struct IModelInfo : IUnknown {
  static constexpr Guid iid{"2D660904-1DBD-11D3-9F87-00C04F6BDD84"};
  virtual HRESULT get_ModelName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ModelName(BSTR name) noexcept = 0;
};

// The internal interface of a field.
struct IFieldImpl : IUnknown {
  static constexpr Guid iid{"76ACAEA7-2B36-11D4-A10D-00C04F6BDF0E"};
  virtual HRESULT CopyTo(IUnknown* target) noexcept = 0;
  virtual HRESULT IsEqualField(IField* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT get_AliasNameSet(VARIANT_BOOL* set) noexcept = 0;
  virtual HRESULT get_ModelNameSet(VARIANT_BOOL* set) noexcept = 0;
  virtual HRESULT get_HasDefaultValue(VARIANT_BOOL* has) noexcept = 0;
  virtual HRESULT put_IsNullableSet(VARIANT_BOOL set) noexcept = 0;
  virtual HRESULT put_EditableInternal(VARIANT_BOOL editable) noexcept = 0;
  virtual HRESULT put_QueryName(BSTR name) noexcept = 0;
  virtual HRESULT get_QueryName(BSTR* name) noexcept = 0;
  virtual HRESULT put_DBMSType(int32_t type) noexcept = 0;
  virtual HRESULT get_DBMSType(int32_t* type) noexcept = 0;
  virtual HRESULT ClearDBMSType() noexcept = 0;
  virtual HRESULT put_IsAutoIncrementing(VARIANT_BOOL incrementing) noexcept = 0;
  virtual HRESULT get_IsAutoIncrementing(VARIANT_BOOL* incrementing) noexcept = 0;
};

// Returns the name and type without allocating. The view is valid until the name changes.
struct IFieldNative : IUnknown {
  static constexpr Guid iid{"39DE6BCF-CA27-4C35-8BE1-35996DE85A60"};
  virtual std::u16string_view GetNameView() const noexcept = 0;
  virtual vornFieldType GetFieldType() const noexcept = 0;
};

// An ordered collection of fields (CLSID_Fields). The Find methods ignore case, and return S_OK and -1 if there is
// no match. A null name is E_INVALIDARG.
//
// For a web service, IJSONObjectSerialize writes only some of the fields. That needs two options:
// "serializationObjective" with the value "fsRestAPI", and "fieldNames" with an IPropertySet that has a property of any
// value for each wanted field (otherwise error::PropertyNotFound). With the first option, reading puts the geometry
// field last.
struct IFields : IUnknown {
  static constexpr Guid iid{"6B2072E3-23F7-11D1-89D8-006097AFF44E"};
  virtual HRESULT get_FieldCount(int32_t* count) noexcept = 0;
  // Returns the field itself, not a copy. E_INVALIDARG for a bad index, error::FieldNotFound for an empty slot.
  virtual HRESULT get_Field(int32_t index, IField** field) noexcept = 0;
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;
  virtual HRESULT FindFieldByAliasName(BSTR alias, int32_t* index) noexcept = 0;
  // Compares only the column part of qualified names. With a null `syntax`, it is the same as FindField.
  virtual HRESULT FindFieldWithSyntax(ISQLSyntax* syntax, BSTR name, int32_t* index) noexcept = 0;
};

// Builds a collection, which keeps references to the fields. Adding a second ObjectID field fails with
// error::SeveralOidFields. Duplicate names are not detected until a table is created.
//
// The collection that a table, a row or a cursor returns belongs to the table, and changing its list fails with
// E_ACCESSDENIED. Clone it first.
struct IFieldsEdit : IFields {
  static constexpr Guid iid{"6B2072E4-23F7-11D1-89D8-006097AFF44E"};
  // Removes all fields and leaves `count` empty slots for putref_Field. AddField appends after these slots.
  virtual HRESULT put_FieldCount(int32_t count) noexcept = 0;
  virtual HRESULT putref_Field(int32_t index, IField* field) noexcept = 0;
  virtual HRESULT AddField(IField* field) noexcept = 0;
  virtual HRESULT DeleteField(IField* field) noexcept = 0;  // by identity, not by name; E_FAIL if absent
  virtual HRESULT DeleteAllFields() noexcept = 0;
};

// The slot and the VARTYPE of each field's value in a row. The collection owns the arrays, which are valid until
// its list of fields changes.
struct IFieldsInfo : IUnknown {
  static constexpr Guid iid{"360C1B71-41E4-11D1-89DB-006097AFF44E"};
  virtual HRESULT get_FieldMap(int32_t** map) noexcept = 0;  // -1 for a field that was not fetched
  virtual HRESULT get_ValueTypes(uint32_t** types) noexcept = 0;
  virtual HRESULT ResetFieldMap() noexcept = 0;
  virtual IField* PeekField(int32_t index) const noexcept = 0;  // non-owning; null for a bad index
};

// --- Indexes -----------------------------------------------------------------------------------

// Describes an index (CLSID_Index). A new index is ascending and not unique.
struct IIndex : IUnknown {
  static constexpr Guid iid{"2063FD01-4CE0-11D1-89DB-006097AFF44E"};
  // If no name was set, returns one that is derived from the fields; E_FAIL if there are no fields either.
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_IsUnique(VARIANT_BOOL* unique) noexcept = 0;
  virtual HRESULT get_IsAscending(VARIANT_BOOL* ascending) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;  // null if not set
};

// Sets up an index for IClass::AddIndex. It cannot alter a stored index.
struct IIndexEdit : IIndex {
  static constexpr Guid iid{"2063FD02-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT put_IsUnique(VARIANT_BOOL unique) noexcept = 0;
  virtual HRESULT put_IsAscending(VARIANT_BOOL ascending) noexcept = 0;
  virtual HRESULT putref_Fields(IFields* fields) noexcept = 0;
};

// An ordered collection of indexes. Names are case-insensitive.
struct IIndexes : IUnknown {
  static constexpr Guid iid{"2063FD03-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT get_IndexCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Index(int32_t position, IIndex** index) noexcept = 0;  // E_INVALIDARG for a bad position
  virtual HRESULT FindIndex(BSTR name, int32_t* position) noexcept = 0;      // S_OK and -1 if none
  // Enumerates the indexes that include the field, in reverse order.
  virtual HRESULT FindIndexesByFieldName(BSTR fieldName, IEnumIndex** indexes) noexcept = 0;
};

// Changes the collection only. To change a table, use IClass::AddIndex and IClass::DeleteIndex.
struct IIndexesEdit : IIndexes {
  static constexpr Guid iid{"2063FD04-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT put_IndexCount(int32_t count) noexcept = 0;
  virtual HRESULT putref_Index(int32_t position, IIndex* index) noexcept = 0;
  virtual HRESULT AddIndex(IIndex* index) noexcept = 0;
  virtual HRESULT DeleteIndex(IIndex* index) noexcept = 0;
  virtual HRESULT DeleteAllIndexes() noexcept = 0;
};

struct IEnumIndex : IUnknown {
  static constexpr Guid iid{"23BD2B49-BF8B-11D2-AADD-00C04FA37849"};
  virtual HRESULT Next(IIndex** index) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

}  // namespace vorn

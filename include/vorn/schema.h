// What describes a table: its fields with their domains and geometry, its indexes.
#pragma once

#include <string_view>

#include <vorn/class_ids.h>
#include <vorn/unknown.h>

namespace vorn {

struct IArray;
struct IEnumIndex;
struct IFieldsInfo;
struct IGPMessage;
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
  vornGeometryMultiPatch = 9,
  vornGeometryRing = 11,
  vornGeometryLine = 13,
};

// --- Geometry column ---------------------------------------------------------------------------

struct IGeometryDef : IUnknown {
  static constexpr Guid iid{"439A0D50-3915-11D1-9CA7-0000F8780619"};
  virtual HRESULT get_AvgNumPoints(int32_t* count) noexcept = 0;
  virtual HRESULT get_GeometryType(vornGeometryType* type) noexcept = 0;
  virtual HRESULT get_GridSize(int32_t level, double* size) noexcept = 0;
  virtual HRESULT get_GridCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) noexcept = 0;
  virtual HRESULT get_HasZ(VARIANT_BOOL* hasZ) noexcept = 0;
  virtual HRESULT get_HasM(VARIANT_BOOL* hasM) noexcept = 0;
};

struct IGeometryDefEdit : IGeometryDef {
  static constexpr Guid iid{"439A0D51-3915-11D1-9CA7-0000F8780619"};
  virtual HRESULT put_AvgNumPoints(int32_t count) noexcept = 0;
  virtual HRESULT put_GeometryType(vornGeometryType type) noexcept = 0;
  virtual HRESULT put_GridSize(int32_t level, double size) noexcept = 0;
  virtual HRESULT put_GridCount(int32_t count) noexcept = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) noexcept = 0;
  virtual HRESULT put_HasZ(VARIANT_BOOL hasZ) noexcept = 0;
  virtual HRESULT put_HasM(VARIANT_BOOL hasM) noexcept = 0;
};

// A flag that belongs to the column's owner.
struct IGeometryDefImpl : IUnknown {
  static constexpr Guid iid{"B7A78CD5-79E2-46BC-9513-014C1AB2745B"};
  virtual HRESULT get_InternalFlag(VARIANT_BOOL* value) noexcept = 0;
  virtual HRESULT put_InternalFlag(VARIANT_BOOL value) noexcept = 0;
};

struct ISqlServerSpatialIndex;

// Where the settings of a database's own spatial index come from, when they are first asked for.
struct ISpatialIndexFiller : IUnknown {
  static constexpr Guid iid{"A53E933C-287D-4F9F-9A7C-D09D1DFA63D3"};
  virtual HRESULT Fill(ISqlServerSpatialIndex* settings) noexcept = 0;
};
struct ISpatialIndexSource : IUnknown {
  static constexpr Guid iid{"8D1B6A0C-5F0E-4C58-9E0B-3B7B1D0C2A51"};
  virtual HRESULT GetObject(IUnknown** filler) noexcept = 0;
};

// The settings of a grid index that a database builds by itself. Levels count from 1 to 4.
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
  virtual HRESULT putref_SettingsSource(ISpatialIndexSource* source) noexcept = 0;
};

// The definition of a raster column. Nothing reads its properties here.
struct IRasterDef : IUnknown {
  static constexpr Guid iid{"CDBA994F-8F18-4ABE-8A39-502BED07265E"};
};
inline constexpr Guid CLSID_RasterDef{"A8386192-3659-4525-984F-5D643A40EE8C"};

// --- Domains -----------------------------------------------------------------------------------

enum vornMergePolicy : int32_t { vornMPTSumValues = 1, vornMPTAreaWeighted = 2, vornMPTDefaultValue = 3 };
enum vornSplitPolicy : int32_t { vornSPTGeometryRatio = 1, vornSPTDuplicate = 2, vornSPTDefaultValue = 3 };
enum vornDomainType : int32_t { vornDTRange = 1, vornDTCodedValue = 2 };

struct IDomain : IUnknown {
  static constexpr Guid iid{"DF18FE0A-84BA-11D2-AB61-000000000000"};
  virtual HRESULT get_DomainID(int32_t* id) noexcept = 0;
  virtual HRESULT put_DomainID(int32_t id) noexcept = 0;
  virtual HRESULT get_Description(BSTR* description) noexcept = 0;
  virtual HRESULT put_Description(BSTR description) noexcept = 0;
  virtual HRESULT get_FieldType(vornFieldType* type) noexcept = 0;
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
  virtual HRESULT MemberOf(const VARIANT* value, VARIANT_BOOL* member) noexcept = 0;
};

struct IEnumDomain : IUnknown {
  static constexpr Guid iid{"8B1D0E62-7F4A-4C0B-9D35-6E2A51C7B390"};
  virtual HRESULT Next(IDomain** domain) noexcept = 0;  // S_FALSE at the end
  virtual HRESULT Reset() noexcept = 0;
};

// The link between a domain and the workspace that stores it, which is not counted.
struct IDomainImpl : IUnknown {
  static constexpr Guid iid{"3F16827A-04F1-11D4-A059-00C04F6BDD84"};
  virtual HRESULT putref_Workspace(IWorkspace* workspace) noexcept = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) noexcept = 0;
  virtual HRESULT CopyTo(IDomain* target) noexcept = 0;
  virtual HRESULT IsEqual(IDomain* other, VARIANT_BOOL* equal) noexcept = 0;
  virtual HRESULT ClearValues() noexcept = 0;
};

// Both bounds belong to the range.
struct IRangeDomain : IUnknown {
  static constexpr Guid iid{"FCB6BF32-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_MinValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_MinValue(const VARIANT* value) noexcept = 0;  // S_FALSE: no number, not taken
  virtual HRESULT get_MaxValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_MaxValue(const VARIANT* value) noexcept = 0;
};

// Codes, all of one VARTYPE, each with a name for people.
struct ICodedValueDomain : IUnknown {
  static constexpr Guid iid{"FCB6BF33-475D-11D2-9932-0000F80372B4"};
  virtual HRESULT get_CodeCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Name(int32_t index, BSTR* name) noexcept = 0;
  virtual HRESULT get_Value(int32_t index, VARIANT* code) noexcept = 0;
  virtual HRESULT AddCode(const VARIANT* code, BSTR name) noexcept = 0;
  virtual HRESULT DeleteCode(const VARIANT* code) noexcept = 0;  // S_FALSE: no such code
};
struct ICodedValueDomain2 : ICodedValueDomain {
  static constexpr Guid iid{"057E88C6-0E61-426E-B4BB-D192C481CF1F"};
  virtual HRESULT SortByName(VARIANT_BOOL descending) noexcept = 0;
  virtual HRESULT SortByValue(VARIANT_BOOL descending) noexcept = 0;
};

// A code with its name, as documents hold them.
struct ICodedValue : IUnknown {
  static constexpr Guid iid{"B33B05D8-4292-4911-806C-A1C09C29FDC2"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT get_Code(VARIANT* code) noexcept = 0;
  virtual HRESULT put_Code(const VARIANT* code) noexcept = 0;
};

// --- Fields ------------------------------------------------------------------------------------

struct IField : IUnknown {
  static constexpr Guid iid{"FCB01CB3-9F0B-11D0-BEC7-00805F7C4268"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_AliasName(BSTR* alias) noexcept = 0;
  virtual HRESULT get_Type(vornFieldType* type) noexcept = 0;
  virtual HRESULT get_Domain(IDomain** domain) noexcept = 0;
  virtual HRESULT get_DefaultValue(VARIANT* value) noexcept = 0;
  virtual HRESULT get_Length(int32_t* length) noexcept = 0;
  virtual HRESULT get_Precision(int32_t* precision) noexcept = 0;
  virtual HRESULT get_Scale(int32_t* scale) noexcept = 0;
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) noexcept = 0;
  virtual HRESULT get_GeometryDef(IGeometryDef** definition) noexcept = 0;
  virtual HRESULT get_VarType(int32_t* type) noexcept = 0;
  virtual HRESULT get_DomainFixed(VARIANT_BOOL* fixed) noexcept = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) noexcept = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) noexcept = 0;
  virtual HRESULT CheckValue(const VARIANT* value, VARIANT_BOOL* valid) noexcept = 0;
  virtual HRESULT get_RasterDef(IRasterDef** definition) noexcept = 0;
};

struct IFieldEdit : IField {
  static constexpr Guid iid{"300AA631-B207-11D0-BECA-00805F7C4268"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT put_AliasName(BSTR alias) noexcept = 0;
  virtual HRESULT putref_Domain(IDomain* domain) noexcept = 0;
  virtual HRESULT put_DefaultValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT put_Type(vornFieldType type) noexcept = 0;
  virtual HRESULT put_Length(int32_t length) noexcept = 0;
  virtual HRESULT put_Precision(int32_t precision) noexcept = 0;
  virtual HRESULT put_Scale(int32_t scale) noexcept = 0;
  virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) noexcept = 0;
  virtual HRESULT putref_GeometryDef(IGeometryDef* definition) noexcept = 0;
  virtual HRESULT put_DomainFixed(VARIANT_BOOL fixed) noexcept = 0;
  virtual HRESULT put_Required(VARIANT_BOOL required) noexcept = 0;
  virtual HRESULT put_Editable(VARIANT_BOOL editable) noexcept = 0;  // only ever takes editing away
  virtual HRESULT putref_RasterDef(IRasterDef* definition) noexcept = 0;
};

struct IModelInfo : IUnknown {
  static constexpr Guid iid{"2D660904-1DBD-11D3-9F87-00C04F6BDD84"};
  virtual HRESULT get_ModelName(BSTR* name) noexcept = 0;
  virtual HRESULT put_ModelName(BSTR name) noexcept = 0;
};

// For the product's own use.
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

// Name and type without a copy; the view holds until the name changes.
struct IFieldNative : IUnknown {
  static constexpr Guid iid{"39DE6BCF-CA27-4C35-8BE1-35996DE85A60"};
  virtual std::u16string_view GetNameView() const noexcept = 0;
  virtual vornFieldType GetFieldType() const noexcept = 0;
};

struct IFields : IUnknown {
  static constexpr Guid iid{"6B2072E3-23F7-11D1-89D8-006097AFF44E"};
  virtual HRESULT get_FieldCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Field(int32_t index, IField** field) noexcept = 0;
  virtual HRESULT FindField(BSTR name, int32_t* index) noexcept = 0;  // -1: none
  virtual HRESULT FindFieldByAliasName(BSTR alias, int32_t* index) noexcept = 0;
  virtual HRESULT FindFieldWithSyntax(ISQLSyntax* syntax, BSTR name, int32_t* index) noexcept = 0;
};

struct IFieldsEdit : IFields {
  static constexpr Guid iid{"6B2072E4-23F7-11D1-89D8-006097AFF44E"};
  virtual HRESULT put_FieldCount(int32_t count) noexcept = 0;
  virtual HRESULT putref_Field(int32_t index, IField* field) noexcept = 0;
  virtual HRESULT AddField(IField* field) noexcept = 0;
  virtual HRESULT DeleteField(IField* field) noexcept = 0;
  virtual HRESULT DeleteAllFields() noexcept = 0;
};

// Where a row keeps the value of each field, and as which VARTYPE. The arrays belong to the
// collection and hold until its list changes.
struct IFieldsInfo : IUnknown {
  static constexpr Guid iid{"360C1B71-41E4-11D1-89DB-006097AFF44E"};
  virtual HRESULT get_FieldMap(int32_t** map) noexcept = 0;  // -1: the row has no such value
  virtual HRESULT get_ValueTypes(uint32_t** types) noexcept = 0;
  virtual HRESULT ResetFieldMap() noexcept = 0;
  virtual IField* PeekField(int32_t index) const noexcept = 0;  // not counted; null: no such field
};

// --- Indexes -----------------------------------------------------------------------------------

struct IIndex : IUnknown {
  static constexpr Guid iid{"2063FD01-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT get_Name(BSTR* name) noexcept = 0;
  virtual HRESULT get_IsUnique(VARIANT_BOOL* unique) noexcept = 0;
  virtual HRESULT get_IsAscending(VARIANT_BOOL* ascending) noexcept = 0;
  virtual HRESULT get_Fields(IFields** fields) noexcept = 0;
};

struct IIndexEdit : IIndex {
  static constexpr Guid iid{"2063FD02-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT put_Name(BSTR name) noexcept = 0;
  virtual HRESULT put_IsUnique(VARIANT_BOOL unique) noexcept = 0;
  virtual HRESULT put_IsAscending(VARIANT_BOOL ascending) noexcept = 0;
  virtual HRESULT putref_Fields(IFields* fields) noexcept = 0;
};

struct IIndexes : IUnknown {
  static constexpr Guid iid{"2063FD03-4CE0-11D1-89DB-006097AFF44E"};
  virtual HRESULT get_IndexCount(int32_t* count) noexcept = 0;
  virtual HRESULT get_Index(int32_t position, IIndex** index) noexcept = 0;
  virtual HRESULT FindIndex(BSTR name, int32_t* position) noexcept = 0;
  virtual HRESULT FindIndexesByFieldName(BSTR fieldName, IEnumIndex** indexes) noexcept = 0;
};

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

// A workspace: the database with its tables.
#pragma once

#include <vorn/collections.h>
#include <vorn/tables.h>
#include <vorn/unknown.h>

namespace vorn {

struct IEnumDatasetName;

enum vornWorkspaceType : int32_t {
  vornFileSystemWorkspace = 0,
  vornLocalDatabaseWorkspace = 1,
  vornRemoteDatabaseWorkspace = 2
};

struct IWorkspaceFactory;

struct IWorkspace : IUnknown {
  static constexpr Guid iid{"D4803EE1-79F4-11D0-97FC-0080C7F79481"};
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept = 0;
  virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept = 0;
  virtual HRESULT get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept = 0;
  virtual HRESULT get_DatasetNames(vornDatasetType type, IEnumDatasetName** names) noexcept = 0;
  virtual HRESULT get_PathName(BSTR* path) noexcept = 0;
  virtual HRESULT get_Type(vornWorkspaceType* type) noexcept = 0;
  virtual HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept = 0;
  virtual HRESULT ExecuteSQL(BSTR statement) noexcept = 0;
};

struct IWorkspaceFactory : IUnknown {
  static constexpr Guid iid{"F173FC16-D63A-11D1-AA81-00C04FA33A15"};
  virtual HRESULT get_WorkspaceType(vornWorkspaceType* type) noexcept = 0;
  virtual HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) noexcept = 0;
  // Makes the file and answers its name object, which may be left out. `parent` is a folder; without
  // one the file is made among the temporary ones.
  virtual HRESULT Create(BSTR parent, BSTR name, IPropertySet* properties, int32_t window,
                         IName** workspaceName) noexcept = 0;
  virtual HRESULT Open(IPropertySet* properties, int32_t window, IWorkspace** workspace) noexcept = 0;
  virtual HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) noexcept = 0;
  virtual HRESULT GetClassID(IUID** clsid) noexcept = 0;
  virtual HRESULT ReadConnectionPropertiesFromFile(BSTR path, IPropertySet** properties) noexcept = 0;
};

// Kinds of workspaces. All are files of the same form; what a kind can do follows its factory.
inline constexpr Guid CLSID_LocalWorkspaceFactory{"71FE75F0-EA0C-4406-873E-B7D53748AE7E"};
inline constexpr Guid CLSID_ScratchWorkspaceFactory{"7F2BC55C-B902-43D0-A566-AA47EA9FDA2C"};
inline constexpr Guid CLSID_FolderWorkspaceFactory{"A06ADB96-D95C-11D1-AA81-00C04FA33A15"};
inline constexpr Guid CLSID_ServerWorkspaceFactory{"D9B4FA40-D6D9-11D1-AA81-00C04FA33A15"};

struct IWorkspaceOpen : IUnknown {
  static constexpr Guid iid{"D9CAB491-3F69-11D1-B095-0000F8780820"};
  virtual HRESULT OpenTable(BSTR name, ITable** table) noexcept = 0;
  virtual HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR keyword,
                              ITable** table) noexcept = 0;
  virtual HRESULT OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                                     BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept = 0;
  virtual HRESULT OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT CreateFeatureDataset(BSTR name, ISpatialReference* reference, IFeatureDataset** dataset) noexcept = 0;
  virtual HRESULT CreateQueryDefinition(IQueryDefinition** definition) noexcept = 0;
  virtual HRESULT OpenQuery(BSTR name, IQueryDefinition* definition, IUnknown** container) noexcept = 0;
  virtual HRESULT OpenRelationshipClass(BSTR name, IUnknown** relationshipClass) noexcept = 0;
};

// The domains that the workspace stores, by name. What a client changes about one counts for others
// once AlterDomain stored it.
struct IWorkspaceDomains : IUnknown {
  static constexpr Guid iid{"56A5E6D4-01C6-11D4-A057-00C04F6BDD84"};
  virtual HRESULT AddDomain(IDomain* domain, int32_t* id) noexcept = 0;
  virtual HRESULT AlterDomain(IDomain* domain) noexcept = 0;
  virtual HRESULT DeleteDomain(BSTR name) noexcept = 0;  // refused while a field uses it
  virtual HRESULT get_Domains(IEnumDomain** domains) noexcept = 0;
  virtual HRESULT get_DomainByName(BSTR name, IDomain** domain) noexcept = 0;  // S_FALSE: none
};

struct IWorkspaceCatalogSchema : IUnknown {
  static constexpr Guid iid{"F305BA60-54B0-4EAE-B813-F9F6A3F8B073"};
  virtual HRESULT get_UsesCatalog(VARIANT_BOOL* uses) noexcept = 0;
};

struct ISQLSyntax : IUnknown {
  static constexpr Guid iid{"18E2854E-EDC8-11D2-AAEF-00C04FA37849"};
  virtual HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept = 0;
  virtual HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept = 0;
  virtual HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept = 0;
  virtual HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept = 0;
  virtual HRESULT GetFunctionName(int32_t code, BSTR* name) noexcept = 0;
  virtual HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept = 0;
  virtual HRESULT GetKeywords(IEnumBSTR** keywords) noexcept = 0;
  virtual HRESULT GetInvalidCharacters(BSTR* characters) noexcept = 0;
  virtual HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept = 0;
  virtual HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) noexcept = 0;
};

// How the workspace itself would store a name, shortened for instance. Other names than the given one
// are proposals; none is a refusal.
enum vornNameKind : uint32_t { vornTableNameKind = 1, vornFieldNameKind = 3 };
struct IWorkspaceNameRules : IUnknown {
  static constexpr Guid iid{"27EAC2DF-89C1-496D-88BA-7A82C2DDBA05"};
  virtual HRESULT ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept = 0;
};
// The name by which the workspace's queries know a field.
struct IQueryNameSupport : IUnknown {
  static constexpr Guid iid{"02A26BFF-C48D-11D4-9FF2-00C04F6BDF06"};
  virtual HRESULT GetQueryName(BSTR fieldName, BSTR* queryName) noexcept = 0;
};

struct ITransactions : IUnknown {
  static constexpr Guid iid{"F05D9BC1-D03C-11D1-887F-0000F877762D"};
  virtual HRESULT get_InTransaction(VARIANT_BOOL* in) noexcept = 0;
  virtual HRESULT StartTransaction() noexcept = 0;  // S_FALSE: one was open, which the caller leaves alone
  virtual HRESULT CommitTransaction() noexcept = 0;
  virtual HRESULT AbortTransaction() noexcept = 0;
};

// Edits that are saved or given up together. The last operations can be undone until then. Who writes
// outside of an operation writes as part of the one before.
struct IWorkspaceEdit : IUnknown {
  static constexpr Guid iid{"ACECFB13-1443-439F-97C6-5CCAFD5B4A9B"};
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept = 0;
  virtual HRESULT StartEditing() noexcept = 0;
  virtual HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept = 0;
  virtual HRESULT StartEditOperation() noexcept = 0;
  virtual HRESULT StopEditOperation() noexcept = 0;
  virtual HRESULT AbortEditOperation() noexcept = 0;
  virtual HRESULT UndoEditOperation() noexcept = 0;  // S_FALSE: there is none
};

// A value that a workspace tells of itself, such as what it can do. One that isn't supported has no meaning.
struct IWorkspaceProperty : IUnknown {
  static constexpr Guid iid{"7771B899-02CD-46D1-AAE1-5392B662C8D0"};
  virtual HRESULT get_PropertyValue(VARIANT* value) noexcept = 0;
  virtual HRESULT put_PropertyValue(const VARIANT* value) noexcept = 0;
  virtual HRESULT get_IsReadOnly(VARIANT_BOOL* readOnly) noexcept = 0;
  virtual HRESULT put_IsReadOnly(VARIANT_BOOL readOnly) noexcept = 0;
  virtual HRESULT get_IsSupported(VARIANT_BOOL* supported) noexcept = 0;
  virtual HRESULT put_IsSupported(VARIANT_BOOL supported) noexcept = 0;
};
struct IWorkspaceProperties : IUnknown {
  static constexpr Guid iid{"0F1B2257-E2D8-4046-B749-7FF1B058A943"};
  virtual HRESULT GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept = 0;
};

// All that happens in between counts as one edit.
struct IWorkspaceSetEdit : IUnknown {
  static constexpr Guid iid{"C80702E2-D7FD-11D2-8A52-000000000000"};
  virtual HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept = 0;
  virtual HRESULT EndSetEdit() noexcept = 0;
};

}  // namespace vorn

// An open workspace: its file, its tables and what it says about its SQL.
//
//   workspace.cpp       opening, tables, domains
//   workspace_edit.cpp  transactions and edit sessions
//   workspace_sql.cpp   the SQL that it speaks, and runs for clients
#pragma once

#include <memory>
#include <string>
#include <vector>

#include <vorn/events.h>
#include <vorn/workspace.h>

#include "core/errors.h"
#include "framework/events/connection_points.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/component.h"
#include "storage/schema/domains.h"
#include "storage/schema/schema.h"
#include "storage/sqlite/connection.h"

namespace vorn::storage {

class Table;

// What tells one kind of workspace from another; the files are the same.
struct Persona {
  Guid factory;
  vornWorkspaceType type;
  const char16_t* category;
};

class Workspace final
    : public Implements<Workspace, IWorkspace, IDataset, IWorkspaceOpen, ISQLSyntax, IWorkspaceNameRules, ITransactions,
                        IWorkspaceEdit, IWorkspaceSetEdit, IWorkspaceProperties, IWorkspaceDomains,
                        ConnectionPointContainer<IWorkspaceEditEvents>> {
 public:
  static constexpr ClassInfo about{
      .clsid = Guid("6D0E9B7A-52C4-4E0B-9C1D-1A7F0B3C8E21"), .name = u"Workspace", .isCreatable = false};

  // Opens the workspace, or gives the one that this thread has open already: clients compare them.
  // An object serves the thread that opened it.
  static Ref<Workspace> open(const Persona& persona, const std::string& path);

  Workspace(const Persona& persona, const std::string& path)
      : persona_(persona), connection_(path), domains_(connection_, *this) {}
  void FinalRelease() noexcept override;

  Connection& connection() noexcept { return connection_; }
  const Persona& persona() const noexcept { return persona_; }
  Domains& domains() noexcept { return domains_; }

  // One object for each table while somebody holds it. Raises TableNotFound.
  Ref<Table> openTable(std::u16string_view name);
  std::shared_ptr<const TableSchema> loadSchema(std::u16string_view name);
  void forget(Table& table) noexcept;
  // Raises LockRefused while somebody else has locked the table's schema.
  void requireUnlocked(int32_t classId, std::u16string_view name) const;
  // After anything may have happened to them.
  void updateTables();

  // IWorkspace
  HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept override;
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) noexcept override;
  HRESULT get_Datasets(vornDatasetType type, IEnumDataset** datasets) noexcept override;
  HRESULT get_DatasetNames(vornDatasetType type, IEnumDatasetName** names) noexcept override;
  HRESULT get_PathName(BSTR* path) noexcept override;
  HRESULT get_Type(vornWorkspaceType* type) noexcept override { return answer(type, persona_.type); }
  HRESULT get_IsBooleanOption(VARIANT_BOOL* option) noexcept override { return answer(option, false); }
  HRESULT ExecuteSQL(BSTR statement) noexcept override;

  // IDataset
  HRESULT get_Name(BSTR* name) noexcept override;
  HRESULT get_FullName(IName** name) noexcept override;
  HRESULT get_BrowseName(BSTR* name) noexcept override { return get_Name(name); }
  HRESULT put_BrowseName(BSTR name) noexcept override;
  HRESULT get_Type(vornDatasetType* type) noexcept override { return answer(type, vornDTContainer); }
  HRESULT get_Category(BSTR* category) noexcept override { return answer(category, persona_.category); }
  HRESULT get_Subsets(IEnumDataset** subsets) noexcept override { return get_Datasets(vornDTAny, subsets); }
  HRESULT get_Workspace(IWorkspace** workspace) noexcept override { return answer(workspace, this); }
  HRESULT get_PropertySet(IPropertySet** properties) noexcept override { return get_ConnectionProperties(properties); }
  HRESULT CanCopy(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Copy(BSTR name, IWorkspace* workspace, IDataset** copy) noexcept override;
  HRESULT CanDelete(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Delete() noexcept override;
  HRESULT CanRename(VARIANT_BOOL* can) noexcept override { return answer(can, false); }
  HRESULT Rename(BSTR name) noexcept override;

  // IWorkspaceOpen
  HRESULT OpenTable(BSTR name, ITable** table) noexcept override;
  HRESULT CreateTable(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, BSTR keyword,
                      ITable** table) noexcept override;
  HRESULT OpenFeatureClass(BSTR name, IFeatureClass** featureClass) noexcept override;
  HRESULT CreateFeatureClass(BSTR name, IFields* fields, IUID* clsid, IUID* extensionClsid, int32_t featureType,
                             BSTR shapeFieldName, BSTR keyword, IFeatureClass** featureClass) noexcept override;
  HRESULT OpenFeatureDataset(BSTR name, IFeatureDataset** dataset) noexcept override;
  HRESULT CreateFeatureDataset(BSTR name, ISpatialReference* reference, IFeatureDataset** dataset) noexcept override;
  HRESULT CreateQueryDefinition(IQueryDefinition** definition) noexcept override;
  HRESULT OpenQuery(BSTR name, IQueryDefinition* definition, IUnknown** container) noexcept override;
  HRESULT OpenRelationshipClass(BSTR name, IUnknown** relationshipClass) noexcept override;

  // ISQLSyntax
  HRESULT QualifyTableName(BSTR database, BSTR owner, BSTR table, BSTR* name) noexcept override;
  HRESULT QualifyColumnName(BSTR table, BSTR column, BSTR* name) noexcept override;
  HRESULT ParseTableName(BSTR name, BSTR* database, BSTR* owner, BSTR* table) noexcept override;
  HRESULT ParseColumnName(BSTR name, BSTR* database, BSTR* owner, BSTR* table, BSTR* column) noexcept override;
  HRESULT GetFunctionName(int32_t code, BSTR* name) noexcept override;
  HRESULT GetSpecialCharacter(int32_t code, BSTR* character) noexcept override;
  HRESULT GetKeywords(IEnumBSTR** keywords) noexcept override;
  HRESULT GetInvalidCharacters(BSTR* characters) noexcept override;
  HRESULT GetInvalidStartingCharacters(BSTR* characters) noexcept override;
  HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) noexcept override { return answer(caseSensitive, true); }

  // IWorkspaceNameRules
  HRESULT ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept override;

  // ITransactions, IWorkspaceSetEdit
  HRESULT get_InTransaction(VARIANT_BOOL* in) noexcept override { return answer(in, connection_.inTransaction()); }
  HRESULT StartTransaction() noexcept override;
  HRESULT CommitTransaction() noexcept override;
  HRESULT AbortTransaction() noexcept override;
  HRESULT BeginSetEdit(ISet* rows, VARIANT_BOOL* started) noexcept override;
  HRESULT EndSetEdit() noexcept override;

  // IWorkspaceEdit
  HRESULT IsBeingEdited(VARIANT_BOOL* edited) noexcept override { return answer(edited, isBeingEdited_); }
  HRESULT StartEditing() noexcept override;
  HRESULT StopEditing(VARIANT_BOOL saveEdits) noexcept override;
  HRESULT StartEditOperation() noexcept override;
  HRESULT StopEditOperation() noexcept override;
  HRESULT AbortEditOperation() noexcept override;
  HRESULT UndoEditOperation() noexcept override;

  // IWorkspaceDomains
  HRESULT AddDomain(IDomain* domain, int32_t* id) noexcept override;
  HRESULT AlterDomain(IDomain* domain) noexcept override;
  HRESULT DeleteDomain(BSTR name) noexcept override;
  HRESULT get_Domains(IEnumDomain** domains) noexcept override;
  HRESULT get_DomainByName(BSTR name, IDomain** domain) noexcept override;

  // IWorkspaceProperties
  HRESULT GetProperty(int32_t group, int32_t id, IWorkspaceProperty** property) noexcept override;

 private:
  std::vector<Ref<Table>> heldTables() const;  // while others come and go
  Table* findOpen(int32_t classId) const noexcept;
  void addTable(const TableSchema& schema, IFields& fields);
  void requireNoSession() const;
  void requireOperation(bool open) const;
  void undoLast();

  const Persona persona_;
  Connection connection_;
  Domains domains_;
  bool isBeingEdited_ = false;
  bool inOperation_ = false;
  std::vector<std::unique_ptr<Connection::Change>> operations_;  // each stands inside the one before
  // Of the set edit that is open.
  enum class SetEdit : uint8_t { None, OfTransaction, WithTransaction } setEdit_ = SetEdit::None;
  // Uncounted: they hold the workspace.
  std::vector<Table*> tables_;
};

}  // namespace vorn::storage

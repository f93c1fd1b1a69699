#include "core/workspace/workspaces.h"

#include <vector>

#include <vorn/back_end.h>
#include <vorn/edit_sessions.h>
#include <vorn/errors.h>
#include <vorn/table_naming.h>
#include <vorn/virtual_tables.h>
#include <vorn/workspace_extensions.h>

#include "core/schema/field_lookup.h"
#include "core/sql/sql.h"
#include "framework/text/text.h"
#include "platform/answer.h"
#include "platform/or_throw.h"
#include "platform/values/text_literal.h"

namespace vorn {
namespace {

bool isNamed(IDomain* domain, std::u16string_view name) {
  BString own;
  return domain && hasValue(domain->get_Name(own.out())) && MerivalUtil::CompareFoldCase(own.view(), name) == 0;
}

std::vector<int32_t> subtypeCodes(IClassSubtypes& subtypes) {
  std::vector<int32_t> codes;
  const auto each = query<IEnumSubtype>(ask(subtypes, &IClassSubtypes::get_Subtypes));
  int32_t code = 0;
  for (BString name; each && fetched(each->Next(&code, name.out()));) codes.push_back(code);
  return codes;
}

bool usesDomain(IClass& table, std::u16string_view domain) {
  const Ref<IFields> fields = ask(table, &IClass::get_Fields);
  const auto subtypes = query<IClassSubtypes>(&table);
  const std::vector<int32_t> codes = subtypes ? subtypeCodes(*subtypes) : std::vector<int32_t>();
  for (int32_t i = 0, count = ask(*fields, &IFields::get_FieldCount); i < count; ++i) {
    const Ref<IField> field = fieldAt(*fields, i);
    if (isNamed(ask(*field, &IField::get_Domain).get(), domain)) return true;
    const BString name = ask(*field, &IField::get_Name);
    for (const int32_t code : codes) {
      Ref<IDomain> used;
      check(subtypes->get_Domain(code, name, used.out()));
      if (isNamed(used.get(), domain)) return true;
    }
  }
  return false;
}

void collectUsers(IEnumDataset* datasets, std::u16string_view domain, ISet& classes) {
  Ref<IDataset> dataset;
  while (datasets && fetched(datasets->Next(dataset.out()))) {
    const auto table = query<IObjectClass>(dataset);
    if (table && usesDomain(*table, domain)) check(classes.Add(table.get()));
    if (table) continue;
    Ref<IEnumDataset> members;
    check(dataset->get_Subsets(members.out()));
    collectUsers(members.get(), domain, classes);
  }
}

}  // namespace

Ref<ITable> openTableIn(IUnknown* workspace, BSTR name) {
  Ref<ITable> table;
  check(queryOrThrow<IWorkspaceOpen>(workspace)->OpenTable(name, table.out()));
  return table;
}

std::optional<bool> hasTable(IUnknown* workspace, BSTR name) {
  const auto naming = query<IWorkspaceTableNaming>(workspace);
  VARIANT_BOOL exists = VARIANT_FALSE;
  if (!naming) return {};
  check(naming->TableExists(name, &exists));
  return exists != VARIANT_FALSE;
}

Ref<IWorkspace> workspaceOfTable(IUnknown* table) {
  const auto dataset = query<IDataset>(table);
  return dataset ? ask(*dataset, &IDataset::get_Workspace) : nullptr;
}

bool takesSqliteClauses(ITable& table) {
  const Ref<IWorkspace> workspace = workspaceOfTable(&table);
  return !workspace || query<ISqliteWorkspace>(workspace);
}

namespace {

// Writes names for the database of a table.
class NameQuotes {
 public:
  // Joins and query tables need the qualifiers of their fields, which quotes would make a part of the name.
  explicit NameQuotes(ITable& table)
      : syntax_(takesSqliteClauses(table) || query<IVirtualTable>(&table)
                    ? nullptr
                    : query<ISQLSyntax>(workspaceOfTable(&table))) {
    const bool areKnown = syntax_ && hasValue(syntax_->GetSpecialCharacter(vornSQLOpeningQuote, opening_.out())) &&
                          hasValue(syntax_->GetSpecialCharacter(vornSQLClosingQuote, closing_.out())) &&
                          !opening_.empty() && !closing_.empty();
    if (!areKnown) syntax_ = nullptr;
  }

  ISQLSyntax* syntax() const noexcept { return syntax_.get(); }  // null if sqlName suits the database
  std::u16string quote(std::u16string_view name) const {
    std::u16string result = opening_.str();
    for (const char16_t c : name) result.append(closing_.view() == std::u16string_view(&c, 1) ? 2 : 1, c);
    return result.append(closing_.view());
  }

 private:
  Ref<ISQLSyntax> syntax_;
  BString opening_, closing_;
};

}  // namespace

std::u16string columnInClause(ITable& table, std::u16string_view name) {
  const NameQuotes quotes(table);
  if (!quotes.syntax()) return sqlName(name);
  // A database that changes the case of names may have stored another one.
  int32_t index = -1;
  check(table.FindField(BString(name), &index));
  const Ref<IField> field = index >= 0 ? fieldAt(*ask(table, &ITable::get_Fields), index) : nullptr;
  return quotes.quote(field ? ask(*field, &IField::get_Name).view() : name);
}

std::u16string tableInClause(ITable& table) {
  const BString name = ask(*queryOrThrow<IDataset>(&table), &IDataset::get_Name);
  const NameQuotes quotes(table);
  if (!quotes.syntax()) return sqlName(name.view());
  BString database, owner, bare;
  check(quotes.syntax()->ParseTableName(name, database.out(), owner.out(), bare.out()));
  std::u16string result;
  for (const BString* qualifier : {&database, &owner})
    if (!qualifier->empty()) result.append(quotes.quote(qualifier->view())) += u'.';
  return result + quotes.quote(bare.view());
}

std::u16string_view withoutIndex(ITable& table) { return takesSqliteClauses(table) ? u"+" : u""; }

Variant workspacePropertyValue(IWorkspace* workspace, int32_t group, int32_t id) {
  const auto properties = query<IWorkspaceProperties>(workspace);
  Ref<IWorkspaceProperty> property;
  if (!properties || !hasValue(properties->GetProperty(group, id, property.out())) || !property) return {};
  if (!ask(*property, &IWorkspaceProperty::get_IsSupported)) return {};
  return ask(*property, &IWorkspaceProperty::get_PropertyValue);
}

HRESULT MerivalUtil::GetUserProperty(IWorkspace* workspace, BString& user) noexcept {
  Ref<IPropertySet> properties;
  RETURN_IF_FAILED(workspace->get_ConnectionProperties(properties.out()));
  Variant value;
  if (!properties) return E_FAIL;
  RETURN_IF_FAILED(properties->GetProperty(u"USER"_bstr, value.out()));
  if (value.vt != VT_BSTR) return E_FAIL;
  user = BString::adopt(value.detach().bstrVal);
  return S_OK;
}

HRESULT MerivalUtil::GetObjectClassesUsingDomain(IWorkspace* workspace, std::u16string_view domain,
                                                 Ref<ISet>& classes) noexcept {
  RETURN_IF_FAILED(create(CLSID_Set, classes));
  return guard([&] {
    Ref<IEnumDataset> datasets;
    check(workspace->get_Datasets(vornDTAny, datasets.out()));
    collectUsers(datasets.get(), domain, *classes);
    int32_t count = 0;
    check(classes->get_Count(&count));
    return count ? S_OK : S_FALSE;
  });
}

Guid MerivalUtil::factoryClassOf(IWorkspace* workspace) {
  Ref<IWorkspaceFactory> factory;
  Ref<IUID> clsid;
  Guid id;
  int32_t subtype = 0;
  if (!workspace || !hasValue(workspace->get_WorkspaceFactory(factory.out())) || !factory ||
      !hasValue(factory->GetClassID(clsid.out())))
    return {};
  const auto guid = query<IUIDGuid>(clsid);
  return guid && succeeded(guid->GetGuid(&id, &subtype)) ? id : Guid{};
}

bool MerivalUtil::IsShapefileWorkspace(IWorkspace* workspace) {
  return factoryClassOf(workspace) == CLSID_FolderWorkspaceFactory;
}

HRESULT MerivalUtil::IsAtOrAboveRelease(IWorkspace* workspace, int32_t major, int32_t minor, int32_t bugfix,
                                        bool& is) noexcept {
  VARIANT_BOOL result = VARIANT_TRUE;
  if (const auto release = query<IWorkspaceRelease>(workspace))
    RETURN_IF_FAILED(release->IsAtOrAbove(major, minor, bugfix, &result));
  is = result;
  return S_OK;
}

bool MerivalUtil::isBeingEdited(ITable* table) noexcept {
  const auto edit = query<IDatasetEdit>(table);
  VARIANT_BOOL edited = VARIANT_FALSE;
  return edit && succeeded(edit->IsBeingEdited(&edited)) && edited;
}

HRESULT MerivalUtil::CanUseEditDataChanges(IWorkspace* workspace, int32_t type) noexcept {
  if (!workspace) return E_POINTER;
  if (type != vornEditDataChangesSession && type != vornEditDataChangesOperation)
    return refuse<IDataChangesEx>(E_INVALIDARG, u"There is no such type of edit data changes.");
  return query<IWorkspaceEdit>(workspace) ? S_OK : refuse<IDataChangesEx>(error::NotSupported, u"IWorkspaceEdit");
}

bool MerivalUtil::IsUtilityNetworkClass(IUnknown* table) noexcept {
  return query<IUtilityNetworkClass>(table) != nullptr;
}

HRESULT MerivalUtil::GetEditorTrackingFieldNames(IDataset* table, EditorTrackingFields& fields) noexcept {
  fields = {};
  const auto tracked = query<IEditorTrackedClass>(table);
  if (!tracked) return S_OK;
  RETURN_IF_FAILED(tracked->GetFieldNames(fields.creator.out(), fields.creationDate.out(), fields.editor.out(),
                                          fields.editDate.out()));
  fields.isOn = true;
  return S_OK;
}

std::vector<Ref<IWorkspaceExtension>> GDBReplicationUtil::GetWorkspaceExtensions(IUnknown* workspace) {
  std::vector<Ref<IWorkspaceExtension>> extensions;
  const auto manager = query<IWorkspaceExtensionManager>(workspace);
  int32_t count = 0;
  if (manager) check(manager->get_ExtensionCount(VARIANT_TRUE, VARIANT_TRUE, &count));
  for (int32_t i = 0; i < count; ++i)
    check(manager->get_Extension(i, VARIANT_TRUE, VARIANT_TRUE, extensions.emplace_back().out()));
  return extensions;
}

}  // namespace vorn

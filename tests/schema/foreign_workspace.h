// A host's own workspace. It acts both as a map server that qualifies its field names and as a database
// that has a connected user and limits names to ten characters.
#pragma once

#include <vorn/names.h>
#include <vorn/workspace.h>
#include <vorn/workspace_name.h>

#include "platform/answer.h"
#include "platform/component.h"

namespace vorn {

// This workspace answers the questions that naming code asks of a database: how long a name may
// be, how a field is qualified in a query, what kind of workspace it is and who is connected. It
// serves as its own name object, so the workspace and its description are one instance.
// ValidateName is the only method whose result a test can steer, through failsValidation.
// Everything outside this role answers E_NOTIMPL and leaves its output untouched, so callers must
// check the result first.
class ForeignWorkspace final : public Implements<ForeignWorkspace, IWorkspace, IWorkspaceNameRules, IQueryNameSupport,
                                                 IDataset, IName, IWorkspaceName> {
 public:
  static constexpr ClassInfo about{.name = u"ForeignWorkspace"};
  static constexpr size_t longestName = 10;

  bool failsValidation = false;  // makes every ValidateName call fail

  // A long field name is shortened. A long table name is rejected without a suggestion.
  HRESULT ValidateName(vornNameKind kind, BSTR name, BSTR* storedName) noexcept override {
    // This comes before the other checks, so a failure is reported for short names too and
    // storedName is not written.
    if (failsValidation) return E_FAIL;
    // S_FALSE is a success code, so callers have to compare with S_OK before they use storedName.
    if (kind == vornTableNameKind && view(name).size() > longestName) return S_FALSE;
    // ELEVATION_M has eleven characters and becomes ELEVATION_. A name of up to ten is returned
    // unchanged, for tables as well.
    return answer(storedName, view(name).substr(0, longestName));
  }
  HRESULT GetQueryName(BSTR fieldName, BSTR* queryName) noexcept override {
    // Joining the strings may throw, and an exception that leaves a noexcept method ends the
    // program, so the work is done inside guard. The field NAME becomes t.NAME.
    return guard([&] { return answer(queryName, u"t." + std::u16string(view(fieldName))); });
  }
  // The returned name is this same object, which also implements IWorkspaceName.
  HRESULT get_FullName(IName** name) noexcept override { return answer(name, this); }
  HRESULT get_WorkspaceFactoryProgID(BSTR* progId) noexcept override {
    return answer(progId, u"vornQVR.QVRWorkspaceFactory.1");
  }
  HRESULT get_Type(vornWorkspaceType* type) noexcept override { return answer(type, vornRemoteDatabaseWorkspace); }

  HRESULT get_ConnectionProperties(IPropertySet** properties) noexcept override {
    const Variant user(u"ann");
    // Each call fills a new set, so a caller that changes its copy does not affect the next one.
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    RETURN_IF_FAILED(set->SetProperty(BString(u"USER"), &user));
    return answer(properties, set);
  }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Datasets(vornDatasetType, IEnumDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT get_DatasetNames(vornDatasetType, IEnumDatasetName**) noexcept override { return E_NOTIMPL; }
  HRESULT get_PathName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_IsBooleanOption(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT ExecuteSQL(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_Name(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_BrowseName(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT put_BrowseName(BSTR) noexcept override { return E_NOTIMPL; }
  // This overload belongs to the dataset side and differs from the workspace type above only in
  // its parameter.
  HRESULT get_Type(vornDatasetType*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Category(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT get_Subsets(IEnumDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT get_Workspace(IWorkspace**) noexcept override { return E_NOTIMPL; }
  HRESULT get_PropertySet(IPropertySet**) noexcept override { return E_NOTIMPL; }
  HRESULT CanCopy(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Copy(BSTR, IWorkspace*, IDataset**) noexcept override { return E_NOTIMPL; }
  HRESULT CanDelete(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Delete() noexcept override { return E_NOTIMPL; }
  HRESULT CanRename(VARIANT_BOOL*) noexcept override { return E_NOTIMPL; }
  HRESULT Rename(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT put_NameString(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT get_NameString(BSTR*) noexcept override { return E_NOTIMPL; }
  HRESULT Open(IUnknown**) noexcept override { return E_NOTIMPL; }
  HRESULT put_PathName(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT put_WorkspaceFactoryProgID(BSTR) noexcept override { return E_NOTIMPL; }
  HRESULT put_ConnectionProperties(IPropertySet*) noexcept override { return E_NOTIMPL; }
  HRESULT QueryFactoryValue(IUnknown**) noexcept override { return E_NOTIMPL; }
};

}  // namespace vorn

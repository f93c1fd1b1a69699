/*
 * Decides who owns a dataset from its qualified name, and wraps the exclusive schema lock in a
 * scope. The overload for a name object opens the workspace and passes the name on to the other
 * one.
 */
#include "core/workspace/schema_access.h"

#include "core/names/dataset_name.h"
#include "core/workspace/workspaces.h"
#include "framework/text/text.h"
#include "platform/answer.h"

namespace vorn {

HRESULT FdaCoreUtil::UserIsOwner(IWorkspace* workspace, std::u16string_view datasetName) noexcept {
  if (!workspace) return E_POINTER;
  return guard([&] {
    const auto syntax = query<ISQLSyntax>(workspace);
    if (!syntax || ask(*workspace, &IWorkspace::get_Type) != vornRemoteDatabaseWorkspace) return S_OK;
    BString database, owner, table, user;
    check(syntax->ParseTableName(BString(datasetName), database.out(), owner.out(), table.out()));
    // An unqualified name is taken as the user's own.
    if (owner.empty()) return S_OK;
    // Without a user name to compare, a qualified dataset counts as somebody else's.
    const bool hasUser = hasValue(MerivalUtil::GetUserProperty(workspace, user));
    return hasUser && FoldCaseEqual()(owner.view(), user.view()) ? S_OK : S_FALSE;
  });
}

HRESULT FdaCoreUtil::UserIsOwner(IDatasetName* name) noexcept {
  if (!name) return E_POINTER;
  return guard([&] {
    const auto workspace = query<IWorkspace>(openNamed(ask(*name, &IDatasetName::get_WorkspaceName), E_FAIL));
    return UserIsOwner(workspace.get(), ask(*name, &IDatasetName::get_Name).view());
  });
}

MerivalUtil::AcquireExclusiveSchemaLock::AcquireExclusiveSchemaLock(ISchemaLock& dataset) : dataset_(&dataset) {
  // If this throws, the destructor does not run, so a lock that was refused is not changed to a
  // shared one.
  check(dataset.ChangeSchemaLock(vornExclusiveSchemaLock));
}

MerivalUtil::AcquireExclusiveSchemaLock::~AcquireExclusiveSchemaLock() {
  static_cast<void>(dataset_->ChangeSchemaLock(vornSharedSchemaLock));
}

}  // namespace vorn

/*
 * Creates one helper for the workspace on first use and returns that one on later calls.
 */
#include "storage/services/workspace_helper_link.h"

#include <vorn/class_ids.h>

#include "storage/workspace/workspace.h"

namespace vorn::storage {

Ref<IWorkspaceHelper> WorkspaceHelperLink::helper() {
  if (!helper_) {
    Ref<IWorkspaceHelperImpl> created;
    check(create(CLSID_WorkspaceHelper, created));
    standIn_.target = this;
    check(created->Init(0, &standIn_));
    helper_ = created;
  }
  return query<IWorkspaceHelper>(helper_);
}

void WorkspaceHelperLink::clearHelper() noexcept {
  if (helper_) static_cast<void>(helper_->Clear());
}

HRESULT WorkspaceHelperSource::get_Helper(IWorkspaceHelper** helper) noexcept {
  return produce<IWorkspaceHelperSource>(helper, [&] { return workspace().helper(); });
}

}  // namespace vorn::storage

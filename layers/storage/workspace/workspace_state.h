// What a workspace reports about itself: whether it is being edited, its release, and the options it was opened with.
#pragma once

#include <vorn/back_end.h>
#include <vorn/catalog_datasets.h>

#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

class WorkspaceEditState : public WorkspaceEntry<WorkspaceEditState, IWorkspaceEditState> {
 public:
  HRESULT get_IsBeingEdited(VARIANT_BOOL* edited) noexcept override;
};

// A file of the older kind counts as release 2.4.0, although its release record says 2.3.0: it can hold the shapes and
// fields of 2.4, but has no catalog.
class WorkspaceRelease : public WorkspaceEntry<WorkspaceRelease, IWorkspaceRelease> {
 public:
  HRESULT IsAtOrAbove(int32_t major, int32_t minor, int32_t bugfix, VARIANT_BOOL* is) noexcept override;
};

class WorkspaceOptions : public WorkspaceEntry<WorkspaceOptions, IWorkspaceOptions> {
 public:
  HRESULT GetOption(BSTR name, VARIANT* value) noexcept override;

  // Takes over the options among the connection properties. Clients that share the workspace share its options.
  void takeOptions(IPropertySet& properties);

 private:
  int32_t enumSystemTables_ = 0;
};

}  // namespace vorn::storage

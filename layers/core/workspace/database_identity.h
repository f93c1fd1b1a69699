// Which database a workspace has open. Two objects may represent one database: a back end can make a new workspace
// object whenever a name is opened.
#pragma once

#include <string>

#include <vorn/ref.h>
#include <vorn/workspace.h>

namespace vorn {

// Holds copies, not the workspace, so that it may be compared with those of other threads. Functions throw Failure.
class DatabaseIdentity {
 public:
  explicit DatabaseIdentity(IWorkspace& workspace);

  // Asks the workspace's factory if it compares connections (IConnectionCompare). The users may differ. Otherwise, the
  // paths and the connection properties must be equal. False for workspaces that have neither.
  bool isSameAs(const DatabaseIdentity& other) const;

 private:
  Guid factoryClass_;
  std::u16string path_;
  Ref<IPropertySet> connection_;  // null if the workspace has no connection properties
  Ref<IWorkspaceFactory> factory_;
};

}  // namespace vorn

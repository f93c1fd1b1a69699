// The workspace's file as a whole: which connections lead to it, compacting it, and deleting a temporary one.
#pragma once

#include <memory>

#include <vorn/workspace_connections.h>

#include "framework/files/private_files.h"
#include "storage/workspace/workspace_entry.h"

namespace vorn::storage {

// Whether the paths are equal or lead to the same existing file.
bool isSameFile(std::u16string_view a, std::u16string_view b);

class WorkspaceFile : public WorkspaceEntry<WorkspaceFile, IWorkspaceConnection> {
 public:
  HRESULT MatchesConnection(IPropertySet* properties, VARIANT_BOOL* matches) noexcept override;
  HRESULT SetPath(BSTR path) noexcept override;
  HRESULT ReleaseResources() noexcept override;

  // Rebuilds the file without its free space.
  void compact();
  // Stops syncing the file to disk. The directory that contains the file is deleted with the workspace.
  void makeTemporary(std::unique_ptr<TemporaryDirectory> directory);
  bool isTemporary() const noexcept { return temporaryDirectory_ != nullptr; }

 private:
  std::unique_ptr<TemporaryDirectory> temporaryDirectory_;
};

}  // namespace vorn::storage

// The record that makes a workspace one of the newer kind.
#pragma once

#include <vorn/collections.h>
#include <vorn/workspace.h>

namespace vorn::GdbCatalogUtil {

// The name of the catalog item that describes the workspace itself.
inline constexpr char16_t kWorkspaceItemName[] = u"Workspace";

// Records the release, and adds the item of the workspace to its catalog. From then on, the workspace publishes its
// schema changes there. `metadata` is the documentation of the workspace, or null.
HRESULT CreateReleaseInfo(IWorkspace* workspace, int32_t major, int32_t minor, int32_t bugfix,
                          IPropertySet* metadata) noexcept;

}  // namespace vorn::GdbCatalogUtil

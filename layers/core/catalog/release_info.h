// The record that makes a workspace one of the newer kind.
#pragma once

#include <vorn/collections.h>
#include <vorn/workspace.h>

namespace vorn::GdbCatalogUtil {

// The name of the catalog item that describes the workspace itself.
inline constexpr char16_t kWorkspaceItemName[] = u"Workspace";

// The release that a workspace with a catalog has.
struct Release {
  int32_t major, minor, bugfix;
  friend auto operator<=>(const Release&, const Release&) = default;
};
inline constexpr Release kCatalogRelease{3, 0, 0};

// Records that release, and adds the item of the workspace to its catalog. From then on, the workspace publishes its
// schema changes there. `metadata` is the documentation of the workspace, or null.
HRESULT CreateReleaseInfo(IWorkspace* workspace, IPropertySet* metadata) noexcept;

}  // namespace vorn::GdbCatalogUtil

// Tests that run on each kind of workspace file.
#pragma once

#include <vorn/catalog_upgrader.h>

#include "storage/workspaces.h"

namespace vorn::stored {

enum class Kind { Older, Newer, Upgraded };

// An empty file that has been upgraded. An upgrade takes long, so each new file is a copy of this one.
inline const std::string& upgradedFile() {
  static const Folder folder;
  static const std::string path = [] {
    const auto upgrader = create<ICatalogUpgraderImpl>(CLSID_CatalogUpgrader);
    EXPECT_EQ(upgrader->putref_Workspace(newOlderWorkspace(folder.file()).get()), S_OK);
    EXPECT_EQ(upgrader->Upgrade(), S_OK) << lastError();
    return folder.file();
  }();
  return path;
}

inline Ref<IWorkspace> newWorkspaceOf(Kind kind, const std::string& path,
                                      const Guid& factory = CLSID_LocalWorkspaceFactory) {
  if (kind == Kind::Older) return newOlderWorkspace(path, factory);
  if (kind == Kind::Newer) return newWorkspace(path, factory);
  std::filesystem::copy_file(upgradedFile(), path);
  return openWorkspace(path, factory);
}

// The base of a fixture. Its tests create their workspaces with this function, and INSTANTIATE_FOR_EACH_KIND runs them
// once for each kind.
class EachKindTest : public testing::TestWithParam<Kind> {
 protected:
  static Ref<IWorkspace> newWorkspace(const std::string& path, const Guid& factory = CLSID_LocalWorkspaceFactory) {
    return newWorkspaceOf(GetParam(), path, factory);
  }
};
#define INSTANTIATE_FOR_EACH_KIND(Fixture) \
  INSTANTIATE_TEST_SUITE_P(, Fixture, testing::Values(Kind::Older, Kind::Newer, Kind::Upgraded), stored::nameOfKind)
inline std::string nameOfKind(const testing::TestParamInfo<Kind>& info) {
  constexpr const char* kNames[] = {"Older", "Newer", "Upgraded"};
  return kNames[static_cast<size_t>(info.param)];
}

}  // namespace vorn::stored

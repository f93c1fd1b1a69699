#include <thread>

#include "storage/rows.h"
#include "support/other_process.h"
#include "workspaces/connections.h"

namespace vorn::stored {
namespace {

namespace fs = std::filesystem;

Ref<IWorkspace> defaultScratch() {
  return ask(*create<IScratchWorkspaceSource>(CLSID_ScratchWorkspaceSource),
             &IScratchWorkspaceSource::get_DefaultScratchWorkspace);
}
fs::path fileOf(const Ref<IWorkspace>& workspace) { return toUtf8(ask(*workspace, &IWorkspace::get_PathName).view()); }

TEST(ScratchWorkspaceTest, IsPrivateAndLastsUntilItsLastUserIsReleased) {
  auto workspace = defaultScratch();
  const fs::path file = fileOf(workspace);
  EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms(0700));
  EXPECT_EQ(opened(ask(*query<IDataset>(workspace), &IDataset::get_FullName)), workspace);
  auto table = newTable(workspace, u"Sorted", newFields({newField(u"ID", vornFieldTypeOID)}));
  workspace = nullptr;
  EXPECT_EQ(insert(table, {}), 1);
  EXPECT_EQ(openTable(defaultScratch(), u"Sorted"), table);

  table = nullptr;
  EXPECT_FALSE(fs::exists(file.parent_path()));
  EXPECT_EQ(query<IWorkspaceOpen>(defaultScratch())->OpenTable(BString(u"Sorted"), table.out()), error::TableNotFound);
}

TEST(ScratchWorkspaceTest, IsNotSharedWithOtherThreadsOrProcesses) {
  const auto workspace = defaultScratch();
  const fs::path file = fileOf(workspace);
  std::thread([&] { EXPECT_NE(fileOf(defaultScratch()), file); }).join();
  EXPECT_FALSE(OtherProcess([&](int) { return fileOf(defaultScratch()) == file; }).ask(0));
  EXPECT_TRUE(fs::exists(file));
}

}  // namespace
}  // namespace vorn::stored

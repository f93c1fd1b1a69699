/*
 * Tests how long the scratch workspace lives, who can see it and that its writes don't sync to
 * disk. Each test asks for the workspace again where it matters, and compares the file path or the
 * tables found to tell whether it got the same one.
 */
#include <thread>

#include "storage/rows.h"
#include "support/disk_syncs.h"
#include "support/other_process.h"
#include "workspaces/connections.h"
#include "workspaces/scratch.h"

namespace vorn::stored {
namespace {

namespace fs = std::filesystem;

fs::path fileOf(const Ref<IWorkspace>& workspace) { return toUtf8(ask(*workspace, &IWorkspace::get_PathName).view()); }

TEST(ScratchWorkspaceTest, IsPrivateAndLastsUntilItsLastUserIsReleased) {
  auto workspace = scratchWorkspace();
  const fs::path file = fileOf(workspace);
  EXPECT_EQ(fs::status(file.parent_path()).permissions(), fs::perms(0700));
  EXPECT_EQ(opened(ask(*query<IDataset>(workspace), &IDataset::get_FullName)), workspace);
  auto table = newTable(workspace, u"Sorted", newFields({newField(u"ID", vornFieldTypeOID)}));
  // From here on the table alone keeps the workspace alive, so the next request finds the same one
  // with its table.
  workspace = nullptr;
  EXPECT_EQ(insert(table, {}), 1);
  EXPECT_EQ(openTable(scratchWorkspace(), u"Sorted"), table);

  // Drops the last reference, which deletes the directory. The next request then starts an empty
  // workspace.
  table = nullptr;
  EXPECT_FALSE(fs::exists(file.parent_path()));
  EXPECT_EQ(query<IWorkspaceOpen>(scratchWorkspace())->OpenTable(BString(u"Sorted"), table.out()),
            error::TableNotFound);
}

TEST(ScratchWorkspaceTest, NeverWaitsForTheDisk) {
  const auto table = newTable(scratchWorkspace(), u"Sorted", newFields({newField(u"ID", vornFieldTypeOID)}));
  const int before = diskSyncs();
  for (int i = 0; i < 5; ++i) check(ask(*table, &ITable::CreateRow)->Store());
  EXPECT_EQ(diskSyncs(), before);
}

TEST(ScratchWorkspaceTest, IsNotSharedWithOtherThreadsOrProcesses) {
  const auto workspace = scratchWorkspace();
  const fs::path file = fileOf(workspace);
  std::thread([&] { EXPECT_NE(fileOf(scratchWorkspace()), file); }).join();
  EXPECT_FALSE(OtherProcess([&](int) { return fileOf(scratchWorkspace()) == file; }).ask(0));
  // The end of the other thread and process must not remove this thread's file.
  EXPECT_TRUE(fs::exists(file));
}

}  // namespace
}  // namespace vorn::stored

// A host's static objects may hold workspaces, and use the library from their destructors.
#include <cstdlib>

#include "folder_edits/folder_edits.h"

namespace vorn {
namespace {

using namespace stored;

// Constructed before main, and therefore destroyed after everything that is created on first use.
struct LastAction {
  std::function<void()> run;
  ~LastAction() {
    if (run) run();
  }
} lastAction;

TEST(ProcessEndTest, StaticDestructorsCanSaveEditsAndCreateDatabases) {
  const Folder folder;
  const auto exitWithOpenSession = [&] {
    auto workspace = newFolderWorkspace(folder);
    auto trees = newTrees(workspace);
    addTree(trees, 1);
    check(editOf(workspace)->StartEditing());
    setHeights(trees, nullptr, 2);
    lastAction.run = [&folder, workspace, trees]() mutable {
      check(editOf(workspace)->StopEditing(VARIANT_TRUE));
      newTrees(workspace, u"Shrubs");
      trees = nullptr;
      workspace = nullptr;
      newTrees(newWorkspace(folder.file("other.db")));
      _exit(testing::Test::HasFailure());
    };
    std::exit(2);
  };
  EXPECT_EXIT(exitWithOpenSession(), testing::ExitedWithCode(0), "");
  EXPECT_EQ(heightsOf(openTable(openWorkspace(folder.file(), CLSID_FolderWorkspaceFactory), u"Trees")),
            (Heights{{1, 2}}));
}

}  // namespace
}  // namespace vorn

// A host's static objects may hold objects of the library, and release them from their destructors.
#include <cstdlib>

#include <vorn/catalog.h>

#include "folder_edits/folder_edits.h"
#include "metadata_documents/documents.h"

namespace vorn {
namespace {

using namespace stored;

// Constructed before main, and therefore destroyed after everything that is created on first use.
std::vector<Ref<IUnknown>> heldAtExit;

Ref<INode> treeOfNodes() {
  const auto root = create<INode>(CLSID_GdbNode);
  const auto children = create<INodes>(CLSID_Nodes);
  check(children->Add(create<INode>(CLSID_GdbNode).get()));
  check(root->putref_Children(children.get()));
  return root;
}

TEST(ProcessEndTest, StaticDestructorsCanReleaseAnOpenSession) {
  const Folder folder;
  const auto exitWithOpenSession = [&] {
    {
      const auto workspace = newFolderWorkspace(folder);
      const auto trees = plantTrees(workspace, 2);
      check(editOf(workspace)->StartEditing());
      operate(editOf(workspace), [&] { setHeights(trees, nullptr, 3); });
      const auto cursor = search(trees);
      const auto place = point(9, 48);
      check(place->putref_SpatialReference(reference(kWgs84).get()));
      check(place->Project(reference(kUtm32).get()));
      heldAtExit = {workspace, trees, cursor, next(cursor), place, documents::documentOf("<a>b</a>"), treeOfNodes()};
    }
    std::exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(exitWithOpenSession(), testing::ExitedWithCode(0), "");
  // Without the last release, the log would be left, and the next session would go on with the edits.
  EXPECT_FALSE(std::filesystem::exists(folder.file() + "-wal"));
  const auto workspace = openWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  check(editOf(workspace)->StartEditing());
  EXPECT_EQ(heightsOf(openTable(workspace, u"Trees")), (Heights{{1, 1}, {2, 2}}));
}

}  // namespace
}  // namespace vorn

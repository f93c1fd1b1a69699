#include <vorn/class_ids.h>
#include <vorn/names.h>
#include <vorn/workspace_connections.h>

#include "storage/workspaces.h"

namespace vorn::stored {
namespace {

TEST(WorkspaceNameTest, OpensAfterStreamAndXmlUnderEveryFactory) {
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ScratchWorkspaceFactory, CLSID_FolderWorkspaceFactory,
                           CLSID_ServerWorkspaceFactory}) {
    const Folder folder;
    Ref<IName> name;
    ASSERT_EQ(create<IWorkspaceFactory>(kind)->Create(wide(folder.file("")), wide("test.db"), nullptr, 0, name.out()),
              S_OK);
    const auto workspace = openWorkspace(folder.file(), kind);
    for (const auto& copy : {Ref<IUnknown>(name), throughStream(name.get()), throughXml(name.get())}) {
      Ref<IUnknown> opened;
      ASSERT_TRUE(copy);
      EXPECT_EQ(query<IName>(copy)->Open(opened.out()), S_OK);
      EXPECT_TRUE(sameObject(opened.get(), workspace.get()));
    }
  }
}

}  // namespace
}  // namespace vorn::stored

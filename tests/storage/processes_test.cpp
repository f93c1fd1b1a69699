// Several processes with one workspace.
#include "storage/rows.h"
#include "support/other_process.h"

namespace vorn {
namespace {

using namespace stored;

void fill(const Ref<ITable>& notes, int32_t from, int32_t to) {
  const auto rows = openInsert(notes);
  for (int32_t i = from; i < to; ++i) EXPECT_EQ(rows->InsertRow(newBuffer(notes, {{}, i}).get(), nullptr), S_OK);
}

// The engine's locks would all be gone once the process closed any other handle to the file.
TEST(ProcessesTest, LookingAtAFileLeavesItsLocksAlone) {
  const Folder folder;
  const OtherProcess other([&](int) {
    const auto notes = openTable(openWorkspace(folder.file()), u"Notes");
    fill(notes, 0, 10);
    return count(notes);
  });
  {
    const auto workspace = newWorkspace(folder.file());
    const auto notes = newTable(workspace, u"Notes",
                                newFields({newField(u"ID", vornFieldTypeOID), newField(u"N", vornFieldTypeInteger)}));
    VARIANT_BOOL is = VARIANT_FALSE;
    EXPECT_EQ(create<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)->IsWorkspace(wide(folder.file()), &is), S_OK);
    EXPECT_TRUE(is);
    EXPECT_EQ(other.ask(0), 10);
    fill(notes, 10, 20);
    EXPECT_EQ(other.ask(0), 30);
    EXPECT_EQ(count(notes), 30);
  }
  EXPECT_EQ(count(openTable(openWorkspace(folder.file()), u"Notes")), 30);
}

}  // namespace
}  // namespace vorn

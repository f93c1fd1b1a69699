// Workspaces by class id: their files, their tables, and what a table says of itself.
#include "storage/workspaces.h"

namespace vorn {
namespace {

using namespace stored;

Ref<IFields> roadFields() {
  return newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPolyline),
                    newField(u"Name", vornFieldTypeString, 40)});
}

TEST(WorkspaceTest, TablesAreThereWhenTheFileIsOpenedAgain) {
  const Folder folder;
  const auto fields = roadFields();
  {
    const auto workspace = newWorkspace(folder.file());
    const auto roads = newFeatureClass(workspace, u"Roads", fields);
    ASSERT_TRUE(roads);
    EXPECT_TRUE(newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)})));
  }
  const auto workspace = openWorkspace(folder.file());
  const auto roads = openTable(workspace, u"ROADS");
  ASSERT_TRUE(query<IFeatureClass>(roads));
  Ref<IFields> read;
  ASSERT_EQ(roads->get_Fields(read.out()), S_OK);
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(query<IClone>(read)->IsEqual(query<IClone>(fields).get(), &equal), S_OK);
  EXPECT_FALSE(query<IFeatureClass>(openTable(workspace, u"Notes")));
}

TEST(WorkspaceTest, WhoOpensTwiceGetsOneObject) {
  const Folder folder;
  const auto workspace = newWorkspace(folder.file());
  EXPECT_EQ(openWorkspace(folder.file("./test.db")), workspace);
  EXPECT_NE(openWorkspace(folder.file(), CLSID_ScratchWorkspaceFactory), workspace);
  const auto table = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  EXPECT_EQ(openTable(workspace, u"notes"), table);
}

}  // namespace
}  // namespace vorn

// A client may read blobs to their end, and change shapes and row objects without storing them. Nobody else notices.
#include "feature_edits/edited_classes.h"
#include "platform/values/variant.h"
#include "queries/towns.h"
#include "support/stream_bytes.h"

namespace vorn::stored {
namespace {

class ReadObjectsTest : public EditedClassesTest, public testing::WithParamInterface<Guid> {
 protected:
  // One park with three trees.
  ReadObjectsTest() : EditedClassesTest(GetParam()) {
    insert(parks, {{}, Variant(1), Variant(u"park"), Variant(streamOf("lake")), Variant(pointAt(7, 7))});
    for (int i = 0; i < 3; ++i)
      insert(trees, {{}, Variant(1), Variant(u"tree"), Variant(streamOf("leaf")), Variant(pointAt(8, 8))});
  }
  Ref<ITable> newClass(const char16_t* name) {
    return query<ITable>(
        newFeatureClass(workspace, name,
                        newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Park", vornFieldTypeInteger),
                                   newField(u"Note", vornFieldTypeString, 20), newField(u"Photo", vornFieldTypeBlob),
                                   newShapeField(u"Shape", vornGeometryPoint)})));
  }

  const Ref<ITable> parks = newClass(u"Parks"), trees = newClass(u"Trees");
  const Ref<IRelationshipClass> parkTrees =
      newRelation(parks, trees, {.name = u"ParkTrees", .originPrimaryKey = u"Park", .originForeignKey = u"Park"});
};

TEST_P(ReadObjectsTest, ABlobOfARelatedRowIsReadFromItsStartForEachSource) {
  const auto visits = newManyToMany(trees, parks, u"Visits", u"Tree", u"Visited");
  for (const auto& tree : rowsOf(trees))
    check(visits->CreateRelationship(query<IObject>(tree).get(), objectAt(parks, 1).get(), nullptr));
  for (const auto& relation : {parkTrees, visits}) {
    const auto pairs = enumerate(relation, rowsOf(trees));
    Ref<IRow> tree, park;
    for (int i = 0; i < 3; ++i) {
      ASSERT_TRUE(fetched(pairs->Next(tree.out(), park.out())));
      char bytes[10];
      uint32_t read = 0;
      check(objectIn<IStream>(valueOf(park, 3))->Read(bytes, sizeof bytes, &read));
      EXPECT_EQ(std::string(bytes, read), "lake") << i;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, ReadObjectsTest, testing::Values(CLSID_LocalWorkspaceFactory, CLSID_FolderWorkspaceFactory),
                         [](const auto& each) { return each.index ? "Folder" : "Local"; });

}  // namespace
}  // namespace vorn::stored

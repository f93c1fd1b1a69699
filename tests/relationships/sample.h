// A workspace with one stored relationship class of each kind.
#pragma once

#include "relationships/relations.h"

namespace vorn::stored {

// ParkTrees   simple and composite: park 1 has the trees 1 and 2, park 2 has tree 3, and tree 4 has no park
// TreeCrews   many-to-many with the attribute Hours: tree 1 has the crews 1 and 2, tree 2 has crew 2
class ParksTest : public testing::Test {
 protected:
  static constexpr int32_t kParkField = 2;  // of Trees

  static RelationshipClassArguments parkTreesArguments() {
    return {.name = u"ParkTrees",
            .originClass = u"Parks",
            .destinationClass = u"Trees",
            .isComposite = true,
            .originPrimaryKey = u"objectid",
            .originForeignKey = u"parkid"};
  }
  static RelationshipClassArguments treeCrewsArguments() {
    const auto hours = newField(u"Hours", vornFieldTypeInteger);
    const Variant eight(8);
    EXPECT_EQ(hours->put_DefaultValue(&eight), S_OK);
    return {.name = u"TreeCrews",
            .originClass = u"Trees",
            .destinationClass = u"Crews",
            .cardinality = vornRelCardinalityManyToMany,
            .attributeFields = newFields({hours}),
            .originPrimaryKey = u"OBJECTID",
            .destinationPrimaryKey = u"Name",
            .originForeignKey = u"TreeID",
            .destinationForeignKey = u"CrewName"};
  }

  // Its fields are OBJECTID, Name and ParkID.
  Ref<ITable> newClass(const char16_t* name) {
    return newTable(workspace_, name,
                    newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Name", vornFieldTypeString, 40),
                               newField(u"ParkID", vornFieldTypeInteger)}));
  }

  void SetUp() override {
    for (const char16_t* name : {u"North", u"South", u"Empty"}) insert(parks_, {{}, name});
    for (const char16_t* name : {u"O'Neil", u"Day", u"Night"}) insert(crews_, {{}, name});
    for (const Variant& park : {Variant(1), Variant(1), Variant(2), Variant()}) insert(trees_, {{}, u"Oak", park});
    parkTrees_ = newRelation(workspace_, parkTreesArguments());
    treeCrews_ = newRelation(workspace_, treeCrewsArguments());
    ASSERT_TRUE(parkTrees_ && treeCrews_);
    links_ = query<ITable>(treeCrews_);
    for (const auto& [origin, destination] : IdPairs{{1, 1}, {1, 2}, {2, 2}})
      ASSERT_EQ(treeCrews_->CreateRelationship(tree(origin).get(), crew(destination).get(), nullptr), S_OK)
          << lastError();
  }

  Ref<IObject> park(int64_t oid) { return objectAt(parks_, oid); }
  Ref<IObject> tree(int64_t oid) { return objectAt(trees_, oid); }
  Ref<IObject> crew(int64_t oid) { return objectAt(crews_, oid); }

  Folder folder_;
  Ref<IWorkspace> workspace_ = newWorkspace(folder_.file());
  Ref<ITable> parks_ = newClass(u"Parks"), trees_ = newClass(u"Trees"), crews_ = newClass(u"Crews");
  Ref<IRelationshipClass> parkTrees_, treeCrews_;
  Ref<ITable> links_;
};

}  // namespace vorn::stored

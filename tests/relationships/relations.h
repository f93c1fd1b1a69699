// Helpers that create and follow stored relationship classes in tests, and a sample with one class of each kind.
#pragma once

#include <algorithm>

#include <vorn/relationship_descriptions.h>
#include <vorn/relationship_internals.h>

#include "core/relationships/relationship_description.h"
#include "core/relationships/relationship_ends.h"
#include "datasets/listed.h"

namespace vorn::stored {

using Ids = std::vector<int64_t>;
using IdPairs = std::vector<std::pair<int64_t, int64_t>>;

inline HRESULT createFromDescription(const Ref<IWorkspace>& workspace, const RelationshipClassArguments& arguments,
                                     Ref<IRelationshipClass>& created) {
  Ref<IDataElement> description;
  RETURN_IF_FAILED(MerivalUtil::DERelationshipClassFromArgumentList(u"\\", arguments, description.out()));
  return query<IWorkspaceDescribedDatasets>(workspace)->CreateDescribedRelationshipClass(description.get(), nullptr, -1,
                                                                                         Guid{}, created.out());
}
inline Ref<IRelationshipClass> newRelation(const Ref<IWorkspace>& workspace,
                                           const RelationshipClassArguments& arguments) {
  Ref<IRelationshipClass> created;
  EXPECT_EQ(createFromDescription(workspace, arguments, created), S_OK) << lastError();
  return created;
}
// Returns null if there is no such class.
inline Ref<IRelationshipClass> openRelation(const Ref<IWorkspace>& workspace, const char16_t* name) {
  Ref<IUnknown> opened;
  const HRESULT result = query<IWorkspaceOpen>(workspace)->OpenRelationshipClass(BString(name), opened.out());
  EXPECT_EQ(result, opened ? S_OK : error::DatasetNotFound) << lastError();
  return query<IRelationshipClass>(opened);
}

inline Ref<IObject> objectAt(const Ref<ITable>& table, int64_t oid) { return query<IObject>(getRow(table, oid)); }
inline Ref<ISet> setOfRows(const Ref<ICursor>& cursor) {
  const auto set = create<ISet>(CLSID_Set);
  while (const auto row = next(cursor)) EXPECT_EQ(set->Add(row.get()), S_OK);
  return set;
}
inline Ref<ISet> objectsAt(const Ref<ITable>& table, const Ids& oids) {
  return setOfRows(search(table, among(oids), false));
}
inline Ref<IFIDSet> idSetOf(const Ids& oids) {
  return ask(*query<IQueryFilterFIDSet>(among(oids)), &IQueryFilterFIDSet::get_FIDSet);
}

template <class T>
std::vector<T> sorted(std::vector<T> items) {
  std::ranges::sort(items);
  return items;
}
inline Ids sortedIds(const Ref<ISet>& set) {
  Ids ids;
  for (const auto& member : elementsOf(*set)) ids.push_back(oidOf(query<IRow>(member)));
  return sorted(ids);
}
inline Ids relatedIds(const Ref<IRelationshipClass>& relation, const Ref<IObject>& object) {
  Ref<ISet> related;
  EXPECT_EQ(relation->GetObjectsRelatedToObject(object.get(), related.out()), S_OK) << lastError();
  return related ? sortedIds(related) : Ids{-1};
}
// In the order of the enumeration.
inline IdPairs idPairsOf(const Ref<IRelClassEnumRowPairs>& pairs) {
  IdPairs ids;
  for (Ref<IRow> source, related; fetched(pairs->Next(source.out(), related.out()));)
    ids.emplace_back(oidOf(source), oidOf(related));
  return ids;
}
// The origin and the destination of each relationship, sorted. An end that does not exist is -1.
inline IdPairs endIdsOf(const Ref<IEnumRelationship>& relationships) {
  const auto idOf = [](const Ref<IObject>& end) { return end ? oidOf(end) : -1; };
  IdPairs ids;
  for (Ref<IRelationship> each; fetched(relationships->Next(each.out()));)
    ids.emplace_back(idOf(ask(*each, &IRelationship::get_OriginObject)),
                     idOf(ask(*each, &IRelationship::get_DestinationObject)));
  return sorted(ids);
}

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

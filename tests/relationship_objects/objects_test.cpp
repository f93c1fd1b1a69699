// Relationship objects, and the enumerators of relationships and of relationship classes.
#include <gmock/gmock.h>

#include "relationship_objects/related.h"
#include "relationships/plain_sql.h"
#include "support/failing_memory.h"

namespace vorn::stored {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Keeps the order in which the enumerator yields the classes, since the tests compare it, and
// reads the enumerator to its end. Whoever uses the same enumerator afterwards has to reset it
// first.
std::vector<std::u16string> namesOf(const Ref<IEnumRelationshipClass>& classes) {
  EXPECT_TRUE(classes);
  std::vector<std::u16string> names;
  for (const auto& each : itemsOf(classes)) names.push_back(ask(*query<IDataset>(each), &IDataset::get_Name).str());
  return names;
}

// Three parks and three trees with ids from 1 to 3, and two classes that relate them: one keeps
// its key in the tree's Parent field, the other keeps its links in a table. No relationship exists
// at the start, so each test creates those it needs.
class RelationshipObjectsTest : public RelatedTest {
 protected:
  // Field positions in the table of links, where RID comes first at 0.
  enum { kFrom = 1, kTo = 2 };
  using Factory = IRelationshipEnumFactoryImpl;

  RelationshipObjectsTest() {
    for (int i = 0; i < 3; ++i) add(parks), add(trees);
  }
  // Returns the result instead of checking it, because the refusals are what the tests look at.
  static HRESULT put(const Ref<IRow>& row, int32_t index, const Variant& value) {
    return row->put_Value(index, &value);
  }

  // The members are initialised in the order of their declaration, and each relationship class
  // needs both tables, so the tables have to stay first.
  const Ref<ITable> parks = table(u"Parks"), trees = table(u"Trees");
  const Ref<IRelationshipClass> simple = relate(u"Simple", parks, trees);
  const Ref<IRelationshipClass> linked = relate(u"Linked", parks, trees, {.destinationKey = u"OBJECTID"});
  // The same object as the class above it, seen as the table of its links.
  const Ref<ITable> links = query<ITable>(linked);
  const Ref<Factory> factory = create<Factory>(CLSID_RelationshipEnumFactoryImpl);
  const Ref<IObjectClassRelationshipEnumFactoryImpl> classFactory =
      create<IObjectClassRelationshipEnumFactoryImpl>(CLSID_ObjectClassRelationshipEnumFactoryImpl);
};

TEST_F(RelationshipObjectsTest, EnumeratorsYieldRelationshipsThatFindTheirEnds) {
  // Runs the same steps for the class without a table and the class with one. The method pointers
  // pick the matching pair of factory methods.
  const struct {
    Ref<IRelationshipClass> owner;
    decltype(&Factory::CreateSimpleEnum) ofObject;
    decltype(&Factory::CreateSimpleEnumEx) ofSet;
    Guid relationshipClass;
  } cases[] = {
      {simple, &Factory::CreateSimpleEnum, &Factory::CreateSimpleEnumEx, CLSID_SimpleRelationship},
      {linked, &Factory::CreateAttributedEnum, &Factory::CreateAttributedEnumEx, CLSID_AttributedRelationship}};
  for (const auto& [owner, ofObject, ofSet, clsid] : cases) {
    Ref<IEnumRelationship> found;
    ASSERT_EQ((*factory.*ofObject)(owner.get(), objectAt(parks, 1).get(), found.out()), S_OK) << lastError();
    // The enumerator is made while there are no relationships and is empty. It is kept so that the
    // Reset below has to find the new ones.
    EXPECT_THAT(endIdsOf(found), IsEmpty());
    for (const auto& [park, tree] : {std::pair{1, 2}, {1, 3}, {2, 1}})
      check(owner->CreateRelationship(objectAt(parks, park).get(), objectAt(trees, tree).get(), nullptr));
    check(found->Reset());
    EXPECT_EQ(endIdsOf(found), (IdPairs{{1, 2}, {1, 3}})) << "Reset searches again";

    // Starts from the destination side this time. Trees 1 and 3 have the relationships with parks
    // 2 and 1, and the pair {1, 2} is left out because tree 2 is not in the set.
    check((*factory.*ofSet)(owner.get(), setOf(std::array{objectAt(trees, 1), objectAt(trees, 3)}).get(), found.out()));
    EXPECT_EQ(endIdsOf(found), (IdPairs{{1, 3}, {2, 1}}));
    check(found->Reset());
    const auto first = ask(*found, &IEnumRelationship::Next);
    EXPECT_TRUE(sameObject(ask(*first, &IRelationship::get_RelationshipClass).get(), owner.get()));
    // Only a relationship that is stored as a row of its own can also be used as a row.
    EXPECT_EQ(query<IRow>(first) != nullptr, clsid == CLSID_AttributedRelationship);
    for (const auto get : {&IRelationship::get_OriginObject, &IRelationship::get_DestinationObject})
      EXPECT_EQ(withFailingMemory([&] { return (*first.*get)(Ref<IObject>().out()); }), S_OK);

    // A missing object and a missing class are told apart by their codes.
    EXPECT_EQ((*factory.*ofObject)(owner.get(), nullptr, found.out()), E_POINTER);
    EXPECT_EQ((*factory.*ofObject)(nullptr, objectAt(parks, 1).get(), found.out()), E_NOINTERFACE);
  }
}

TEST_F(RelationshipObjectsTest, OnlyTheSimpleEnumeratorPassesOnTheCodeOfAFailedSearch) {
  // The object is fetched before its related table goes, so the searches below fail for the
  // missing trees and not for a missing park.
  const auto park = objectAt(parks, 1);
  check(query<IDataset>(trees)->Delete());
  Ref<ICursor> cursor;
  // Runs the plain search first to learn which code it gives. That code must differ from E_FAIL,
  // or the two expectations at the end could not tell a code passed on from a code replaced.
  const HRESULT refused = query<IRelationshipClassImpl>(simple)->OpenRelationshipCursor(park.get(), cursor.out());
  ASSERT_TRUE(failed(refused) && refused != E_FAIL);
  Ref<IEnumRelationship> found;
  EXPECT_EQ(factory->CreateSimpleEnum(simple.get(), park.get(), found.out()), refused);
  EXPECT_EQ(factory->CreateAttributedEnum(linked.get(), park.get(), found.out()), E_FAIL);
  EXPECT_FALSE(found);
}

TEST_F(RelationshipObjectsTest, AForeignKeyIsFixedOnceItsRowIsStored) {
  const auto link = createRow(links);
  // Until the row is stored, a key may be null, be set and be changed. Once it has a value, null
  // is refused and the earlier value stays.
  EXPECT_EQ(put(link, kFrom, Variant::null()), S_OK);
  EXPECT_EQ(put(link, kFrom, 3), S_OK);
  EXPECT_EQ(put(link, kFrom, 1), S_OK);
  EXPECT_EQ(put(link, kFrom, Variant::null()), error::InvalidForeignKey);
  // FromKey still holds 1 after the refused null, so the missing ToKey alone stops this. Store
  // succeeds as soon as that one is set.
  EXPECT_EQ(link->Store(), error::InvalidForeignKey);
  EXPECT_EQ(count(links), 0);
  EXPECT_EQ(put(link, kTo, 2), S_OK);
  ASSERT_EQ(link->Store(), S_OK) << lastError();

  // Putting the value that the key already has is allowed, also as text that converts to it.
  // Another valid number is refused as fixed, and a value that is no key at all gets the other
  // code.
  const std::pair<Variant, HRESULT> cases[] = {{2, S_OK},
                                               {u"2", S_OK},
                                               {3, error::ForeignKeyFixed},
                                               {u"two", error::InvalidForeignKey},
                                               {{}, error::InvalidForeignKey}};
  // The rule holds for the object that was just stored and for one read from the table.
  for (const auto& row : {link, getRow(links, oidOf(link))})
    for (const auto& [value, result] : cases) {
      EXPECT_EQ(put(row, kTo, value), result) << value.vt;
      // Putting an equal value does not mark the row as changed, and neither does a refused one.
      EXPECT_FALSE(ask(*query<IRowStatusImpl>(row), &IRowStatusImpl::get_AnyFieldChanged));
    }
  EXPECT_EQ(put(link, kFrom, 2), error::ForeignKeyFixed);
  EXPECT_THAT(lastError(), testing::HasSubstr("Cannot reset foreign key values"));

  // This interface can change the key of a stored row, which put_Value refuses. It still accepts
  // only the two key fields and no null.
  const auto keys = query<IRelationshipRowImpl>(link);
  EXPECT_EQ(keys->SetForeignKey(kId, Variant(3)), error::InvalidForeignKey);
  EXPECT_EQ(keys->SetForeignKey(kTo, Variant::null()), error::InvalidForeignKey);
  EXPECT_EQ(keys->SetForeignKey(kTo, Variant(3)), S_OK);
  check(link->Store());
  // Reads the row anew, so the end is found from the stored key and not from one that the object
  // kept.
  EXPECT_EQ(oidOf(ask(*query<IRelationship>(getRow(links, oidOf(link))), &IRelationship::get_DestinationObject)), 3);
  check(link->Delete());
  EXPECT_EQ(count(links), 0);
}

TEST_F(RelationshipObjectsTest, ACursorInsertsManyFromOneBufferAndCommitsThemTogether) {
  // Reads the file by its path and not through the workspace, so it sees only what has been
  // committed.
  const auto committed = [&] { return selectPairs(folder.file(), "SELECT FromKey, ToKey FROM Linked"); };
  const auto cursor = openInsert(links);
  Ref<IRowBuffer> buffer;
  ASSERT_EQ(links->CreateRowBuffer(buffer.out()), S_OK);
  // One buffer serves all three rows. Its keys are replaced after each insert, which a stored row
  // would refuse. The second key is 4 minus the first, which gives the pairs (1, 3), (2, 2) and
  // (3, 1).
  for (const Variant from : {1, 2, 3}) {
    ASSERT_EQ(buffer->put_Value(kFrom, &from), S_OK) << lastError();
    const Variant to(4 - from.lVal);
    ASSERT_EQ(buffer->put_Value(kTo, &to), S_OK) << lastError();
    ASSERT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
  }
  EXPECT_EQ(committed(), IdPairs{});
  EXPECT_EQ(cursor->Flush(), S_OK) << lastError();
  EXPECT_EQ(committed(), (IdPairs{{1, 3}, {2, 2}, {3, 1}}));
}

TEST_F(RelationshipObjectsTest, AnAttributedRelationshipIsOneObjectWithItsRow) {
  const auto link = createRow(links);
  EXPECT_EQ(query<IRow>(query<IRowImpl>(link)), link) << "the inner row must not lead past the guard";
  // These interfaces are not offered by a relationship's row.
  EXPECT_FALSE(query<IRowSubtypes>(link) || query<IRelatedObjectEvents>(link) || query<IObject>(link));
  // The buffer has a FromKey but no ToKey, so a cursor enforces the same rule as Store. The count
  // of 1 at the end belongs to the complete row alone.
  EXPECT_EQ(openInsert(links)->InsertRow(newBuffer(links, {{}, 1}).get(), nullptr), error::InvalidForeignKey);
  insert(links, {{}, 1, 2});
  EXPECT_EQ(count(links), 1);
}

TEST_F(RelationshipObjectsTest, ObjectsThatAreNotSetUpFailInAnOrderlyWay) {
  for (const Guid& clsid : {CLSID_SimpleRelationship, CLSID_AttributedRelationship, CLSID_SimpleDirectRelationship}) {
    const auto relationship = create<IRelationship>(clsid);
    // A direct relationship merely hands out what it was given, so one without objects succeeds
    // and returns null. The other two have to consult their class and fail without it.
    const HRESULT unset = clsid == CLSID_SimpleDirectRelationship ? S_OK : E_FAIL;
    Ref<IRelationshipClass> owner;
    Ref<IObject> end;
    // A null result pointer gives E_FAIL for all three kinds, not E_POINTER.
    EXPECT_EQ(relationship->get_RelationshipClass(nullptr), E_FAIL);
    EXPECT_EQ(relationship->get_RelationshipClass(owner.out()), unset);
    for (const auto get : {&IRelationship::get_OriginObject, &IRelationship::get_DestinationObject}) {
      EXPECT_EQ((*relationship.*get)(nullptr), E_FAIL);
      EXPECT_EQ((*relationship.*get)(end.out()), unset);
      EXPECT_FALSE(end);
    }
  }
  EXPECT_EQ(create<IRow>(CLSID_AttributedRelationship)->Store(), E_FAIL);
  EXPECT_EQ(create<ISimpleRelationshipImpl>(CLSID_SimpleRelationship)->Init(nullptr, nullptr), E_FAIL);
}

TEST_F(RelationshipObjectsTest, ADirectRelationshipHoldsItsObjectsAndAValue) {
  const auto park = objectAt(parks, 1), tree = objectAt(trees, 2);
  const auto direct = create<IRelationship>(CLSID_SimpleDirectRelationship);
  // Park 1 and tree 2 have no stored relationship. The object returns the very objects it was
  // given and looks nothing up.
  check(query<IDirectRelationshipImpl>(direct)->Init(simple.get(), park.get(), tree.get()));
  check(query<ISimpleRelationshipChangesImpl>(direct)->put_ChangeValue(Variant(u"before")));
  EXPECT_EQ(ask(*direct, &IRelationship::get_RelationshipClass), simple);
  EXPECT_EQ(ask(*direct, &IRelationship::get_OriginObject), park);
  EXPECT_EQ(ask(*direct, &IRelationship::get_DestinationObject), tree);
  EXPECT_TRUE(
      view(ask(*query<ISimpleRelationshipChanges>(direct), &ISimpleRelationshipChanges::get_ChangeValue).bstrVal) ==
      u"before");
}

TEST_F(RelationshipObjectsTest, ClassesAreListedByRoleWithTheOriginRoleFirst) {
  // Relates the trees to themselves, so this class names them in both roles.
  relate(u"Offshoots", trees, trees, {.foreignKey = u"Friend"});
  const auto ofTrees = query<IObjectClass>(trees);
  Ref<IEnumRelationshipClass> classes;
  check(classFactory->CreateByRole(ofTrees.get(), vornRelRoleOrigin, classes.out()));
  // The trees are the destination in the other two classes, so the origin role leaves this one.
  EXPECT_THAT(namesOf(classes), ElementsAre(u"Offshoots"));

  check(classFactory->CreateAll(ofTrees.get(), classes.out()));
  // The classes with the trees as origin come first, then those with the trees as destination in
  // the order of their creation. The class of trees with trees therefore appears twice.
  EXPECT_THAT(namesOf(classes), ElementsAre(u"Offshoots", u"Simple", u"Linked", u"Offshoots"));
  // The same enumerator seen as datasets, with the same position. The names were read to the end,
  // so Next has nothing left and yields null.
  const auto datasets = query<IEnumDataset>(classes);
  Ref<IDataset> dataset;
  EXPECT_EQ(datasets->Next(dataset.out()), S_OK) << "also at the end";
  EXPECT_FALSE(dataset);
  check(datasets->Reset());
  for (int i = 0; i < 2; ++i) check(datasets->Next(dataset.out()));
  // The second entry after Reset is the first of the destination role.
  EXPECT_TRUE(sameObject(dataset.get(), simple.get()));
  EXPECT_EQ(classFactory->CreateAll(nullptr, classes.out()), E_POINTER);
}

TEST_F(RelationshipObjectsTest, ClassesCanBeDeletedWhileTheyAreListed) {
  relate(u"Offshoots", trees, trees, {.foreignKey = u"Friend"});
  relate(u"Neighbours", trees, trees, {.destinationKey = u"OBJECTID"});
  relate(u"ByCode", parks, trees, {u"Code", u"Ref"});
  Ref<IEnumRelationshipClass> classes;
  check(query<IObjectClass>(trees)->get_RelationshipClasses(vornRelRoleAny, classes.out()));
  std::vector<std::u16string> deleted;
  // Deletes each class as soon as it is fetched, so the enumerator has to find its next class
  // while the list behind it shrinks.
  for (Ref<IRelationshipClass> each; fetched(classes->Next(each.out()));) {
    deleted.push_back(ask(*query<IDataset>(each), &IDataset::get_Name).str());
    EXPECT_EQ(query<IDataset>(each)->Delete(), S_OK) << lastError();
  }
  // The first two are deleted in their origin role and would come up again as destinations, before
  // or between the other three.
  EXPECT_THAT(deleted, ElementsAre(u"Offshoots", u"Neighbours", u"Simple", u"Linked", u"ByCode"))
      << "a deleted class is hidden, so it does not appear in its second role";
}

TEST_F(RelationshipObjectsTest, AClassThatCannotBeOpenedIsAFailureAndNotTheEnd) {
  // Removes the table but leaves the definition of the class in the workspace.
  runAsOtherTool(folder.file(), "DROP TABLE Linked");
  Ref<IEnumRelationshipClass> classes;
  // Listing succeeds, because a class is opened only when the enumerator reaches it. The first
  // Next yields the intact class and the second meets the missing table.
  check(classFactory->CreateAll(query<IObjectClass>(parks).get(), classes.out()));
  Ref<IRelationshipClass> each;
  EXPECT_EQ(classes->Next(each.out()), S_OK);
  EXPECT_EQ(classes->Next(each.out()), error::TableNotFound);
  EXPECT_FALSE(each);
}

}  // namespace
}  // namespace vorn::stored

// Creating, following and removing the relationships of stored relationship classes.
#include "relationships/sample.h"

namespace vorn::stored {
namespace {

using NavigationTest = ParksTest;

// The origin's id comes first in each pair, whichever end the object is, so a park and its tree
// report the same pair.
IdPairs relationshipsOf(const Ref<IRelationshipClass>& relation, const Ref<IObject>& object) {
  Ref<IEnumRelationship> found;
  check(relation->GetRelationshipsForObject(object.get(), found.out()));
  return endIdsOf(found);
}

// Such a relationship has no row of its own: creating it writes the park's key into the tree's
// ParkID, and deleting it sets that field to null. Tree 1 starts in park 1, so linking it to park
// 2 moves it.
TEST_F(NavigationTest, ASimpleRelationshipIsTheForeignKeyOfItsDestination) {
  const auto south = park(2), moved = tree(1);
  Ref<IRelationship> made, found;
  EXPECT_EQ(parkTrees_->GetRelationship(south.get(), moved.get(), found.out()), S_FALSE);
  ASSERT_EQ(parkTrees_->CreateRelationship(south.get(), moved.get(), made.out()), S_OK) << lastError();
  EXPECT_EQ(ask(*made, &IRelationship::get_DestinationObject), moved);
  EXPECT_EQ(ask(*made, &IRelationship::get_RelationshipClass), parkTrees_);
  // The change value is the key that the new link replaced, here that of park 1.
  EXPECT_EQ(ask(*query<ISimpleRelationshipChanges>(made), &ISimpleRelationshipChanges::get_ChangeValue).lVal, 1);
  EXPECT_EQ(relatedIds(parkTrees_, south), (Oids{1, 3}));
  EXPECT_EQ(relatedIds(parkTrees_, tree(1)), Oids{2});
  EXPECT_EQ(relationshipsOf(parkTrees_, south), (IdPairs{{2, 1}, {2, 3}}));
  EXPECT_EQ(relationshipsOf(parkTrees_, moved), (IdPairs{{2, 1}}));
  ASSERT_EQ(parkTrees_->GetRelationship(south.get(), moved.get(), found.out()), S_OK);
  EXPECT_EQ(ask(*found, &IRelationship::get_OriginObject), south);

  // Tree 1 has left park 1 by now, so there is nothing to delete, and its link to park 2 must
  // survive the call.
  EXPECT_EQ(parkTrees_->DeleteRelationship(park(1).get(), moved.get()), S_FALSE);
  EXPECT_EQ(parkTrees_->DeleteRelationship(south.get(), moved.get()), S_OK) << lastError();
  // The caller's object is updated along with the table.
  EXPECT_TRUE(valueOf(moved, kParkField).isNull());
  EXPECT_EQ(relatedIds(parkTrees_, south), Oids{3});
  EXPECT_EQ(count(trees_), 4);
}

// The new row has no id until CreateRelationship stores it. It then becomes tree 5, after the four
// sample trees.
TEST_F(NavigationTest, ADestinationThatIsNotStoredYetIsInserted) {
  const auto planted = query<IObject>(createRow(trees_));
  EXPECT_EQ(relatedIds(parkTrees_, planted), Oids{});
  ASSERT_EQ(parkTrees_->CreateRelationship(park(3).get(), planted.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(relatedIds(parkTrees_, park(3)), Oids{5});
}

// The objects fetched first go stale when other objects for the same rows delete them. Creating a
// link must check that both rows still exist rather than rely on what the caller holds.
TEST_F(NavigationTest, AnObjectThatWasDeletedThroughAnotherCannotBeRelated) {
  const auto north = park(1), oak = tree(3), day = crew(2);
  ASSERT_EQ(park(1)->Delete(), S_OK) << lastError();
  EXPECT_EQ(parkTrees_->CreateRelationship(north.get(), oak.get(), nullptr), error::RowNotFound);
  // The refused link must not leave park 1's key in oak, or this Store would write it. Tree 3
  // stays in park 2.
  ASSERT_EQ(oak->Store(), S_OK) << lastError();
  EXPECT_EQ(relatedIds(parkTrees_, park(2)), Oids{3});

  ASSERT_EQ(crew(2)->Delete(), S_OK) << lastError();
  EXPECT_EQ(treeCrews_->CreateRelationship(oak.get(), day.get(), nullptr), error::RowNotFound);
  ASSERT_EQ(tree(3)->Delete(), S_OK) << lastError();
  EXPECT_EQ(treeCrews_->CreateRelationship(oak.get(), crew(1).get(), nullptr), error::RowNotFound);
  // The three sample links went with the deletions above, and the refused calls added none.
  EXPECT_EQ(count(links_), 0);
}

TEST_F(NavigationTest, AnAttributedRelationshipIsARowOfTheClass) {
  Ref<IRelationship> made, found;
  ASSERT_EQ(treeCrews_->CreateRelationship(tree(3).get(), crew(1).get(), made.out()), S_OK) << lastError();
  const auto link = query<IRow>(made);
  const int32_t hours = indexOf(links_, u"Hours");
  // No hours were given, so 8 is the default that a new link row receives.
  EXPECT_EQ(valueOf(link, hours).lVal, 8);
  setValue(link, hours, 3);
  ASSERT_EQ(link->Store(), S_OK) << lastError();
  const Variant otherTree(4);
  // The key fields of a link row cannot be edited through the row, though its other fields can.
  EXPECT_EQ(link->put_Value(indexOf(links_, u"TreeID"), &otherTree), error::ForeignKeyFixed);

  ASSERT_EQ(treeCrews_->GetRelationship(tree(3).get(), crew(1).get(), found.out()), S_OK);
  EXPECT_EQ(valueOf(query<IRow>(found), hours).lVal, 3);
  EXPECT_EQ(ask(*found, &IRelationship::get_RelationshipClass), treeCrews_);
  EXPECT_EQ(treeCrews_->GetRelationship(tree(3).get(), crew(2).get(), found.out()), S_FALSE);

  insert(links_, {{}, 3, u"O'Neil"});  // a second link between the same objects
  // Related objects form a set, so tree 3 appears once despite its two links, while the
  // relationships below are listed per link row and name it twice.
  EXPECT_EQ(relatedIds(treeCrews_, crew(1)), (Oids{1, 3}));
  EXPECT_EQ(relationshipsOf(treeCrews_, crew(1)), (IdPairs{{1, 1}, {3, 1}, {3, 1}}));
  // One call removes both links between the two objects, so the second call finds none and the
  // three sample links remain.
  EXPECT_EQ(treeCrews_->DeleteRelationship(tree(3).get(), crew(1).get()), S_OK) << lastError();
  EXPECT_EQ(treeCrews_->DeleteRelationship(tree(3).get(), crew(1).get()), S_FALSE);
  EXPECT_EQ(count(links_), 3);
}

TEST_F(NavigationTest, RemovingRelationshipsDeletesNoObject) {
  // Crew 2 has two of the three links, to trees 1 and 2, which leaves the link between tree 1 and
  // crew 1.
  EXPECT_EQ(treeCrews_->DeleteRelationshipsForObject(crew(2).get()), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(links_)), Oids{1});
  // Tree 4 has no link, which is no error.
  EXPECT_EQ(treeCrews_->DeleteRelationshipsForObjectSet(objectsAt(trees_, {1, 4}).get()), S_OK);
  EXPECT_EQ(count(links_), 0);

  // Called with destinations, this clears their own keys; called with a park below, it clears the
  // keys of the trees that refer to it. Tree 4 had no key to begin with.
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObjectSet(objectsAt(trees_, {2, 4}).get()), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(trees_, where(u"ParkID IS NULL"))), (Oids{2, 4}));
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObject(park(1).get()), S_OK) << lastError();
  // An empty set succeeds and changes nothing.
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObjectSet(objectsAt(parks_, {}).get()), S_OK);
  EXPECT_EQ(oidsOf(search(trees_, where(u"ParkID IS NOT NULL"))), Oids{3});
  EXPECT_EQ(std::tuple(count(parks_), count(trees_), count(crews_)), std::tuple(3, 4, 3));
}

// The key is removed in the table while oak still holds 1 in memory. Linking oak to park 1 again
// sets the value it already holds, so a write that is skipped because the object looks unchanged
// would lose the link.
TEST_F(NavigationTest, AnObjectThatStillHoldsARemovedKeyCanBeRelatedAgain) {
  const auto oak = tree(1);
  ASSERT_EQ(parkTrees_->DeleteRelationshipsForObject(park(1).get()), S_OK);
  ASSERT_EQ(parkTrees_->CreateRelationship(park(1).get(), oak.get(), nullptr), S_OK);
  EXPECT_EQ(relatedIds(parkTrees_, park(1)), Oids{1});
}

// Unlinking oak nulls its key, and another object for the same row then links it to park 3.
// Storing oak must write the pending name but not the null, which would undo the newer link.
TEST_F(NavigationTest, StoringAnUnlinkedObjectKeepsALinkThatWasMadeSince) {
  const auto oak = tree(1);
  setValue(oak, 1, u"Old oak");
  ASSERT_EQ(parkTrees_->DeleteRelationship(park(1).get(), oak.get()), S_OK);
  ASSERT_EQ(parkTrees_->CreateRelationship(park(3).get(), tree(1).get(), nullptr), S_OK);
  ASSERT_EQ(oak->Store(), S_OK) << lastError();
  EXPECT_EQ(oidsOf(search(trees_, where(u"ParkID = 3 AND Name = 'Old oak'"))), Oids{1});
}

TEST_F(NavigationTest, AFailedLinkLeavesNoKeyForALaterStoreToWrite) {
  const auto oak = tree(1);
  // Tree 3 is already in park 2, so this index makes the database reject a second tree there.
  ASSERT_EQ(runSql(workspace_, u"CREATE UNIQUE INDEX OneTree ON Trees (ParkID) WHERE ParkID = 2"), S_OK) << lastError();
  ASSERT_TRUE(failed(parkTrees_->CreateRelationship(park(2).get(), oak.get(), nullptr)));
  ASSERT_EQ(parkTrees_->CreateRelationship(park(3).get(), tree(1).get(), nullptr), S_OK);
  // Had oak kept the rejected key 2 as a pending change, this Store would try to write it over the
  // link to park 3.
  ASSERT_EQ(oak->Store(), S_OK) << lastError();
  EXPECT_EQ(relatedIds(parkTrees_, park(3)), Oids{1});
}

// Objects read earlier keep the old field layout, while ParkID moves down one place in the table.
// The key must therefore be located separately in the object and in the table, not by one shared
// index.
TEST_F(NavigationTest, AnObjectThatWasReadBeforeAFieldWasDeletedCanBeLinkedAndUnlinked) {
  const auto unlinked = tree(1), linked = tree(4);
  ASSERT_EQ(trees_->DeleteField(fieldOf(trees_, u"Name").get()), S_OK) << lastError();
  EXPECT_EQ(parkTrees_->DeleteRelationship(park(1).get(), unlinked.get()), S_OK) << lastError();
  EXPECT_TRUE(valueOf(unlinked, kParkField).isNull());
  EXPECT_EQ(parkTrees_->CreateRelationship(park(3).get(), linked.get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(relatedIds(parkTrees_, park(3)), Oids{4});
}

// The SQL update moves trees 1, 2 and 4 to park 3 behind the objects fetched before it, which
// still hold park 1, park 1 and null. Lookups and deletions must go by the stored key.
TEST_F(NavigationTest, TheStoredForeignKeyDecidesWhatAnOutdatedObjectIsLinkedTo) {
  const auto moved = tree(1), replanted = tree(2), adopted = tree(4);
  ASSERT_EQ(runSql(workspace_, u"UPDATE Trees SET ParkID = 3 WHERE OBJECTID <> 3"), S_OK);
  Ref<IRelationship> link;
  EXPECT_EQ(parkTrees_->GetRelationship(park(1).get(), moved.get(), link.out()), S_FALSE);
  EXPECT_EQ(parkTrees_->GetRelationship(park(3).get(), moved.get(), link.out()), S_OK);
  EXPECT_EQ(parkTrees_->DeleteRelationship(park(1).get(), moved.get()), S_FALSE);
  EXPECT_EQ(relatedIds(parkTrees_, park(3)), (Oids{1, 2, 4}));
  EXPECT_EQ(parkTrees_->DeleteRelationship(park(3).get(), moved.get()), S_OK);
  EXPECT_TRUE(valueOf(moved, kParkField).isNull());

  // The object holds a null key, yet its stored link to park 3 must still be removed.
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObject(adopted.get()), S_OK);
  EXPECT_EQ(relatedIds(parkTrees_, park(3)), Oids{2});

  ASSERT_EQ(parkTrees_->CreateRelationship(park(2).get(), replanted.get(), link.out()), S_OK);
  // The replaced key is the stored 3, not the 1 that the object held.
  EXPECT_EQ(ask(*query<ISimpleRelationshipChanges>(link), &ISimpleRelationshipChanges::get_ChangeValue).lVal, 3);
}

TEST_F(NavigationTest, AKeyThatWasNotFetchedIsReadFromTheTable) {
  // Just the id is fetched, so the missing ParkID has to be looked up by that id.
  const auto bare = query<IObject>(next(search(trees_, where(u"OBJECTID = 3", u"OBJECTID"), false)));
  EXPECT_EQ(relatedIds(parkTrees_, bare), Oids{2});
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObject(bare.get()), S_OK) << lastError();
  EXPECT_EQ(relatedIds(parkTrees_, bare), Oids{});

  Ref<ISet> related;
  // Without an id the row cannot be looked up, so the call fails instead of reporting that nothing
  // is related.
  const auto anonymous = query<IObject>(next(search(trees_, where(u"", u"Name"), false)));
  EXPECT_EQ(parkTrees_->GetObjectsRelatedToObject(anonymous.get(), related.out()), error::RowNotFound);
}

// Park 99 does not exist, and renaming crew 1 leaves a link row whose crew name matches no crew.
TEST_F(NavigationTest, AKeyWithoutAnObjectRelatesNothing) {
  ASSERT_EQ(runSql(workspace_, u"UPDATE Trees SET ParkID = 99 WHERE OBJECTID = 1"), S_OK);
  ASSERT_EQ(runSql(workspace_, u"UPDATE Crews SET Name = 'Gone' WHERE OBJECTID = 1"), S_OK);
  EXPECT_EQ(relationshipsOf(parkTrees_, tree(1)), IdPairs{});
  EXPECT_EQ(relatedIds(treeCrews_, tree(1)), Oids{2});
  // The link row still exists, so its relationship is listed, with -1 for the end that has no
  // object. A foreign key alone, as for tree 1 above, yields no relationship.
  EXPECT_EQ(relationshipsOf(treeCrews_, tree(1)), (IdPairs{{1, -1}, {1, 2}}));
}

// With one class at both ends an object does not show which end it is, so it is taken as the
// origin: park 1 finds park 2, but park 2 finds nothing.
TEST_F(NavigationTest, AClassThatIsRelatedToItselfIsFollowedForwards) {
  auto arguments = parkTreesArguments();
  arguments.name = u"Subparks";
  arguments.destinationClass = u"Parks";
  const auto subparks = newRelation(workspace_, arguments);
  ASSERT_EQ(subparks->CreateRelationship(park(1).get(), park(2).get(), nullptr), S_OK) << lastError();
  EXPECT_EQ(relatedIds(subparks, park(1)), Oids{2});
  EXPECT_EQ(relatedIds(subparks, park(2)), Oids{});
  Ref<ICursor> parents;
  // Going backwards needs an explicit role, which names the end that the given ids belong to, not
  // the end that is returned.
  ASSERT_EQ(query<IRelatedRowSearch>(subparks)->SearchRelated(idSetOf({2}).get(), vornRelRoleDestination, VARIANT_FALSE,
                                                              parents.out()),
            S_OK);
  EXPECT_EQ(oidsOf(parents), Oids{1});
}

TEST_F(NavigationTest, ObjectsOfTheWrongClassAreRefused) {
  const auto mixed = objectsAt(trees_, {1});
  ASSERT_EQ(mixed->Add(park(1).get()), S_OK);
  Ref<ISet> related;
  Ref<IRelClassEnumRowPairs> pairs;
  Ref<IEnumRelationship> relationships;
  EXPECT_EQ(parkTrees_->CreateRelationship(tree(1).get(), park(1).get(), nullptr), E_FAIL);
  EXPECT_EQ(treeCrews_->CreateRelationship(tree(1).get(), tree(2).get(), nullptr), E_FAIL);
  EXPECT_EQ(parkTrees_->CreateRelationship(nullptr, tree(1).get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(parkTrees_->GetObjectsRelatedToObject(crew(1).get(), related.out()), E_FAIL);
  EXPECT_EQ(parkTrees_->GetObjectsRelatedToObjectSet(mixed.get(), related.out()), E_FAIL);
  EXPECT_EQ(parkTrees_->DeleteRelationshipsForObjectSet(mixed.get()), E_FAIL);
  EXPECT_EQ(treeCrews_->GetRelationshipsForObject(nullptr, relationships.out()), E_INVALIDARG);
  // An empty set is refused here, although DeleteRelationshipsForObjectSet accepts one.
  EXPECT_EQ(treeCrews_->EnumRelatedPairs(objectsAt(trees_, {}).get(), pairs.out()), E_FAIL);
  // The mixed set held tree 1, a valid member, but the refused deletion must not have unlinked it
  // before meeting the park.
  EXPECT_EQ(relatedIds(parkTrees_, park(1)), (Oids{1, 2}));
}

// Plots are keyed by a double, while ParkID holds integers. Rounding 2.25 to 2 would relate the
// tree to the wrong plot, so the link is refused and oak keeps its key 1.
TEST_F(NavigationTest, AKeyThatCannotBeHeldExactlyRelatesNothing) {
  const auto plots =
      newTable(workspace_, u"Plots",
               newFields({newField(u"OBJECTID", vornFieldTypeOID), newField(u"Number", vornFieldTypeDouble)}));
  const auto plotTrees = newRelation(workspace_, {.name = u"PlotTrees",
                                                  .originClass = u"Plots",
                                                  .destinationClass = u"Trees",
                                                  .originPrimaryKey = u"Number",
                                                  .originForeignKey = u"ParkID"});
  const auto oak = tree(1);
  for (const Variant& number : {Variant(2.25), Variant::null()}) {
    EXPECT_EQ(plotTrees->CreateRelationship(objectAt(plots, insert(plots, {{}, number})).get(), oak.get(), nullptr),
              error::InvalidForeignKey);
    EXPECT_EQ(valueOf(oak, kParkField).lVal, 1);
  }
  // This crew was inserted without a name, so it has no key for a link row to store.
  EXPECT_EQ(treeCrews_->CreateRelationship(oak.get(), objectAt(crews_, insert(crews_, {})).get(), nullptr),
            error::InvalidForeignKey);
  EXPECT_EQ(count(links_), 3);
}

// Pairs follow the order of the given objects, and an object given twice is answered twice. Tree 4
// has no crew and adds no pair. Without the flag each object gets its first related row alone.
TEST_F(NavigationTest, PairsObeyTheFilterAndTheFlag) {
  const auto first = tree(1);
  const auto pairsOf = [&](const Ref<IQueryFilter>& filter, bool allRelated) {
    return idPairsOf(enumerate(treeCrews_, {tree(2), first, first, tree(4)}, filter, allRelated));
  };
  EXPECT_EQ(pairsOf(nullptr, true), (IdPairs{{2, 2}, {1, 1}, {1, 2}, {1, 1}, {1, 2}}));
  EXPECT_EQ(pairsOf(nullptr, false), (IdPairs{{2, 2}, {1, 1}, {1, 1}}));
  // The filter applies before the first row is chosen, so tree 1 gets crew 2 rather than nothing.
  EXPECT_EQ(pairsOf(where(u"OBJECTID > 1", u"OBJECTID"), false), (IdPairs{{2, 2}, {1, 2}, {1, 2}}));
  EXPECT_EQ(pairsOf(ordered(u"", u"ORDER BY OBJECTID DESC"), true), (IdPairs{{2, 2}, {1, 2}, {1, 1}, {1, 2}, {1, 1}}));
  // The filter's order decides which row counts as first: crew 2 precedes crew 1 here.
  EXPECT_EQ(pairsOf(ordered(u"", u"ORDER BY OBJECTID DESC"), false), (IdPairs{{2, 2}, {1, 2}, {1, 2}}));
  EXPECT_EQ(pairsOf(among({1}), true), pairsOf(nullptr, true)) << "the FID set is ignored";

  Ref<IRelClassEnumRowPairs> pairs;
  ASSERT_EQ(parkTrees_->EnumRelatedPairsEx(objectsAt(parks_, {1, 2, 3}).get(), where(u"OBJECTID > 1").get(),
                                           VARIANT_TRUE, pairs.out()),
            S_OK);
  EXPECT_EQ(idPairsOf(pairs), (IdPairs{{1, 2}, {2, 3}}));
}

TEST_F(NavigationTest, RelatedRowsAreFoundByIdsAndByKeys) {
  Ref<ICursor> found;
  const auto byIds = query<IRelationshipClassObjectIds>(treeCrews_);
  // The ids are those of trees, and 77 matches none, which is no error. Crew 2 serves both trees
  // but is returned once.
  ASSERT_EQ(byIds->QueryRelatedUsingObjectIDs(idSetOf({1, 2, 77}).get(), vornRelRoleOrigin, BString(u"OBJECTID"),
                                              VARIANT_FALSE, found.out()),
            S_OK);
  Rows crews;
  while (const auto row = next(found)) crews.push_back(row);
  EXPECT_EQ(sortedIds(setOf(crews)), (Oids{1, 2}));
  // Only OBJECTID was requested, so the name was never filled in.
  EXPECT_EQ(valueOf(crews.at(0), 1).vt, VT_EMPTY);
  EXPECT_EQ(byIds->QueryRelatedUsingObjectIDs(idSetOf({1}).get(), vornRelRoleAny, nullptr, VARIANT_FALSE, found.out()),
            E_INVALIDARG);

  const auto simple = query<IRelatedRowSearch>(parkTrees_);
  ASSERT_EQ(simple->SearchRelatedToIdSet(idSetOf({2, 3}).get(), vornRelRoleOrigin, VARIANT_FALSE, found.out()), S_OK);
  EXPECT_EQ(oidsOf(found), Oids{3});
  EXPECT_EQ(simple->SearchRelatedToIdSet(parks_.get(), vornRelRoleOrigin, VARIANT_FALSE, found.out()), E_INVALIDARG);

  const auto keys = create<IVariantArray>(CLSID_VariantArray);
  // The second key would match every row if it were pasted into the SQL unquoted, and the null key
  // must match nothing.
  for (const Variant& key : {Variant(u"Day"), Variant(u"x') OR ('a' = 'a"), Variant::null()})
    ASSERT_EQ(keys->Add(&key), S_OK);
  ASSERT_EQ(query<IRelatedRowSearch>(treeCrews_)
                ->SearchRelatedToKeys(keys.get(), vornRelRoleDestination, where(u"OBJECTID <> 1").get(), VARIANT_TRUE,
                                      found.out()),
            S_OK);
  // Day's crew works on trees 1 and 2, and the filter drops tree 1.
  EXPECT_EQ(oidsOf(found), Oids{2});
  // Text keys match no numeric park key, which gives an empty result rather than an error.
  ASSERT_EQ(simple->SearchRelatedToKeys(keys.get(), vornRelRoleOrigin, nullptr, VARIANT_TRUE, found.out()), S_OK);
  EXPECT_EQ(oidsOf(found), Oids{});

  Ref<IObject> origin;
  EXPECT_EQ(query<IRelationshipClassImpl>(parkTrees_)->GetOriginObject(nullptr, BString(u"1 OR 1"), origin.out()),
            E_INVALIDARG);
}

// A list of 1000 keys may need several searches, with related trees at both ends of it: parks 1
// and 2, and park 1000. If DISTINCT or the limit of one row applied to each search separately,
// both filters would return more than one row. The DISTINCT case relies on the related trees
// sharing one name.
TEST_F(NavigationTest, AFilterLimitsTheRowsOfAllKeysTogether) {
  constexpr int32_t kFar = 1000;
  insert(trees_, {{}, u"Oak", kFar});
  const auto keys = create<IVariantArray>(CLSID_VariantArray);
  for (int32_t park = 1; park <= kFar; ++park) {
    const Variant key(park);
    ASSERT_EQ(keys->Add(&key), S_OK);
  }
  const auto distinct = where(u"", u"Name"), first = where(u"");
  check(query<IQueryFilterDefinition2>(distinct)->put_PrefixClause(BString(u"DISTINCT")));
  check(query<IQueryFilterDefinition3>(first)->SetOffsetAndLimit(0, 1));
  for (const auto& filter : {distinct, first}) {
    Ref<ICursor> found;
    ASSERT_EQ(query<IRelatedRowSearch>(parkTrees_)
                  ->SearchRelatedToKeys(keys.get(), vornRelRoleOrigin, filter.get(), VARIANT_TRUE, found.out()),
              S_OK);
    EXPECT_TRUE(next(found));
    EXPECT_FALSE(next(found));
  }
}

}  // namespace
}  // namespace vorn::stored

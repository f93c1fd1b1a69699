/*
 * Tests the enumerators that pair source rows with the rows related to them by key. A test builds
 * a relationship and some source rows, gets an enumerator and reads it to its end as a list of
 * ids, the source first and the related row second. Reading moves the position, so a second pass
 * needs Reset. Some tests wrap the table of trees to count its searches or to make one of its
 * calls fail, and others use the implementation interfaces directly to replace the sources,
 * deliver events or add pairs.
 */
#include <vorn/events.h>

#include "memory_relationships/parks.h"

namespace vorn::stored {
namespace {

// The expected ids rest on these keys: parks 1 and 5 and trees 1 and 3 share the key 'a', park 2
// and tree 2 share 'b', park 3 has no key and park 4 matches no tree. So park 1 pairs with trees 1
// and 3, and tree 3 with parks 1 and 5.
class RowPairs : public Parks {
 protected:
  HRESULT createFrom(const Ref<IArray>& sources, int32_t destinationKey = kCode) {
    Ref<IRelClassEnumRowPairs> pairs;
    const HRESULT result =
        create<ISimpleRelationshipClassEnumRowPairsFactoryImpl>(CLSID_SimpleRelationshipClassEnumRowPairsFactoryImpl)
            ->CreateFromArray(relationship.get(), sources.get(), kCode, -1, destinationKey, -1, VARIANT_TRUE, nullptr,
                              pairs.out());
    // An enumerator must come back exactly when the call succeeds, so the callers need to compare
    // only the result.
    EXPECT_EQ(pairs == nullptr, failed(result));
    return result;
  }
  // Adds parks with keys of their own, and a tree for each, until there are `total` parks.
  Rows manyParks(int total) {
    std::vector<Variant> codes;
    // Counting on from the present number of rows keeps the new keys unique, and lets a test call
    // this again with a larger total to add just the missing rows.
    for (auto n = count(parks); n < total; ++n) codes.emplace_back(toUtf16(std::to_string(n)));
    addRows(parks, codes);
    addRows(trees, codes);
    return rowsOf(parks);
  }
};

TEST_F(RowPairs, FollowTheOrderOfTheSources) {
  const Rows sources{getRow(parks, 2), getRow(parks, 3), getRow(parks, 1), getRow(parks, 4), getRow(parks, 2)};
  const auto pairs = enumerate(relationship, sources);
  // Park 2 is given twice and yields its pair twice, while parks 3 and 4 yield nothing and do not
  // end the enumeration.
  const IdPairs expected{{2, 2}, {1, 1}, {1, 3}, {2, 2}};
  EXPECT_EQ(idPairsOf(pairs), expected);
  EXPECT_EQ(idPairsOf(pairs), IdPairs());
  EXPECT_EQ(pairs->Reset(), S_OK);
  EXPECT_EQ(idPairsOf(pairs), expected);
  // With false each source gives at most one pair, so park 1 loses its pair with tree 3.
  EXPECT_EQ(idPairsOf(enumerate(relationship, sources, nullptr, false)), (IdPairs{{2, 2}, {1, 1}, {2, 2}}));
}

TEST_F(RowPairs, FilterRestrictsTheRelatedRowsAndOnlyGainsTheKeyField) {
  // Park 1 is related to trees 1 and 3, and the clause leaves tree 3. The FID set holds just 1, so
  // it would exclude tree 3 if the enumeration applied it.
  const auto filter = among({1}, u"OBJECTID = 3 OR OBJECTID = 5 OR OBJECTID = 2");
  check(filter->put_SubFields(BString(u"OBJECTID")));
  EXPECT_EQ(idPairsOf(enumerate(relationship, {getRow(parks, 1)}, filter)), (IdPairs{{1, 3}}));
  // The key field is needed to match trees to parks, so it is appended to the caller's own filter
  // and stays there.
  EXPECT_TRUE(ask(*filter, &IQueryFilter::get_SubFields).view().ends_with(u"Code"));
  EXPECT_EQ(oidsOf(search(trees, filter)), Oids()) << "it keeps its FID set";

  Ref<IRelClassEnumRowPairs> pairs;
  // This clause is valid only inside added parentheses, as (1) OR (1), so it must be refused and
  // not merely wrapped.
  EXPECT_TRUE(failed(relationship->EnumRelatedPairsEx(setOf(rowsOf(parks)).get(), where(u"1) OR (1").get(),
                                                      VARIANT_TRUE, pairs.out())));
}

TEST_F(RowPairs, OrderAndLimitDoNotDependOnTheBatches) {
  const Rows sources = manyParks(250);
  const auto stored = relateInWorkspace(parks, u"Code", trees);
  const auto linked = newManyToMany(parks, trees, u"Links", u"Park", u"Tree");
  check(runSql(workspace,
               u"INSERT INTO Links (Park, Tree) SELECT Parks.rowid, Trees.rowid FROM Parks JOIN Trees USING (Code)"));
  // Order and limit apply to the whole result, and the pairs are then given in the order of the
  // sources. In the second case the descending ids are 250, 249, 248; skipping one and taking two
  // leaves 249 and 248, which come out as 248, 249. A limit applied to each batch would return
  // more pairs.
  const std::pair<Ref<IQueryFilter>, IdPairs> cases[] = {
      {ordered(u"Code = 'a'", u"ORDER BY OBJECTID DESC"), {{1, 3}, {1, 1}, {5, 3}, {5, 1}}},
      {ordered(u"", u"ORDER BY OBJECTID DESC", 1, 2), {{248, 248}, {249, 249}}},
      {ordered(u"", u"ORDER BY OBJECTID DESC limit 1"), {{250, 250}}},
  };
  for (const auto& [filter, expected] : cases)
    for (const auto& each : {relationship, stored, linked})
      EXPECT_EQ(idPairsOf(enumerate(each, sources, filter)), expected);

  // One source has too many links for the key list of a normal search.
  check(runSql(workspace, u"INSERT INTO Links (Park, Tree) SELECT 4, OBJECTID FROM Trees"));
  // The source is park 4, which had no links before. The descending order decides which of its 250
  // trees is the single one returned.
  EXPECT_EQ(idPairsOf(enumerate(linked, {sources[3]}, ordered(u"", u"ORDER BY OBJECTID DESC"), false)),
            (IdPairs{{4, 250}}));
}

TEST_F(RowPairs, SourcesMustBeRowsOfOneOfTheEnds) {
  EXPECT_EQ(createFrom(arrayOf({})), E_FAIL);
  // The key field passed for the destination must be that of the relationship, even if the rows
  // themselves are fine.
  EXPECT_EQ(createFrom(arrayOf(rowsOf(parks)), 3), E_FAIL);
  const auto withStranger = arrayOf(rowsOf(parks));
  check(withStranger->Add(workspace.get()));
  EXPECT_EQ(createFrom(withStranger), E_FAIL);

  // The second table has the name and the class id of the origin.
  const auto other = newWorkspace(folder.file("other.db"));
  // Both tables hold a row with the key 'a', which would find trees if only the keys were
  // compared.
  for (const auto& table : {newKeyedTable(workspace, u"Ponds"), newKeyedTable(other, u"Parks")}) {
    addRows(table, {u"a"});
    EXPECT_EQ(createFrom(arrayOf(rowsOf(table))), E_FAIL);
  }
}

TEST_F(RowPairs, DirectionIsFoundForOtherObjectsOfTheSameTable) {
  const auto sameFile = openWorkspace(folder.file(), CLSID_FolderWorkspaceFactory);
  const auto byName = relate(observe(openTable(sameFile, u"Parks"))->objectClass(),
                             observe(openTable(sameFile, u"Trees"))->objectClass());
  // A tree as the source turns the direction round: the first id is the tree's and the second the
  // park's.
  EXPECT_EQ(idPairsOf(enumerate(byName, {getRow(openTable(sameFile, u"Trees"), 3)})), (IdPairs{{3, 1}, {3, 5}}));
  const auto byId = relate(observe(parks)->objectClass(), observe(trees)->objectClass());
  EXPECT_EQ(idPairsOf(enumerate(byId, {getRow(trees, 3)})), (IdPairs{{3, 1}, {3, 5}}));
}

TEST_F(RowPairs, SourcesNeedNotBeObjects) {
  check(workspace->ExecuteSQL(BString(u"CREATE TABLE Plain (Code TEXT)")));
  check(workspace->ExecuteSQL(BString(u"INSERT INTO Plain VALUES ('b')")));
  const auto plain = openTable(workspace, u"Plain");
  const Rows sources = rowsOf(plain);
  // The table has no object ids, so its rows must be matched by key alone.
  ASSERT_FALSE(query<IObject>(sources.at(0)));
  Ref<IRow> source, related;
  ASSERT_EQ(enumerate(relate(plain, trees), sources)->Next(source.out(), related.out()), S_OK);
  // The caller gets back the very row object it passed in, not another one for the same record.
  EXPECT_EQ(source, sources[0]);
  EXPECT_EQ(oidOf(related), 2);
}

TEST_F(RowPairs, OtherSourcesAreMatchedAgainstTheRowsAlreadyFetched) {
  const auto pairs = enumerate(relationship, {getRow(parks, 1)});
  const auto impl = query<ISimpleRelClassEnumRowPairsImpl>(pairs);
  // New sources cause no fetch of other keys. Park 5 shares the key of park 1 and finds its trees,
  // but tree 2 was not fetched, so park 2 finds none.
  EXPECT_EQ(impl->SetSourceObjects(arrayOf({getRow(parks, 2), getRow(parks, 5)}).get()), S_OK);
  // An empty array is declined, and the sources set before stay in force, as the next line shows.
  EXPECT_EQ(impl->SetSourceObjects(arrayOf({}).get()), S_FALSE);
  EXPECT_EQ(idPairsOf(pairs), (IdPairs{{5, 1}, {5, 3}}));

  Ref<ISet> related;
  EXPECT_EQ(impl->GetRelatedRows(getRow(parks, 5).get(), related.out()), S_OK);
  EXPECT_EQ(sortedIds(related), (Oids{1, 3}));
  EXPECT_EQ(impl->GetRelatedRows(getRow(parks, 2).get(), related.out()), S_FALSE);
}

TEST_F(RowPairs, EventsAddAndRemoveRelatedRowsEvenDuringTheEnumeration) {
  const auto tree = [&](int64_t id) { return query<IObject>(getRow(trees, id)); };
  const auto all = enumerate(relationship, {getRow(parks, 1)});
  const auto firstOnly = enumerate(relationship, {getRow(parks, 1)}, nullptr, false);
  Ref<IRow> source, related;
  ASSERT_EQ(all->Next(source.out(), related.out()), S_OK);
  addRows(trees, {u"a"});
  // The test delivers the events itself. Tree 1 has already been returned, so taking it out must
  // not shift the position past tree 3.
  EXPECT_EQ(query<IObjectClassEvents>(all)->OnCreate(tree(6).get()), S_OK);
  EXPECT_EQ(query<IObjectClassEvents>(all)->OnDelete(tree(1).get()), S_OK);
  EXPECT_EQ(idPairsOf(all), (IdPairs{{1, 3}, {1, 6}}));

  // This enumerator keeps one related row for the key, tree 1, so the deletion of tree 3 does not
  // concern it.
  EXPECT_EQ(query<IObjectClassEvents>(firstOnly)->OnDelete(tree(3).get()), S_FALSE) << "it is not the row that is held";
  ASSERT_EQ(firstOnly->Next(source.out(), related.out()), S_OK);
  EXPECT_EQ(oidOf(related), 1);
  EXPECT_EQ(query<IObjectClassEvents>(firstOnly)->OnDelete(tree(1).get()), S_OK);
  EXPECT_EQ(idPairsOf(firstOnly), IdPairs());
}

TEST_F(RowPairs, NumberOfSearches) {
  const auto observed = observe(trees);
  const auto counted = relate(parks, observed->objectClass());
  // Takes the list of searches and leaves an empty one, so each call counts from the previous call
  // on.
  const auto searches = [&] { return std::exchange(observed->table().searches, {}).size(); };
  for (const auto& [sources, batches] : {std::pair{100, 1u}, {101, 2u}, {250, 3u}}) {
    const auto pairs = enumerateInBatches(counted, manyParks(sources));
    // Creating the enumerator does not search. A batch of 100 sources is fetched when reading gets
    // there, which makes 101 sources cost two searches.
    EXPECT_EQ(searches(), 0u);
    // The first five parks give 2 + 1 + 0 + 0 + 2 = 5 pairs and each later park gives one, so the
    // pairs are as many as the sources.
    EXPECT_EQ(std::ssize(idPairsOf(pairs)), sources);
    EXPECT_EQ(searches(), batches) << sources;
  }
  const Rows sources = manyParks(450);
  // Trees 1, 2 and 3 and the 445 trees added later make 448 distinct rows. The pairs number 450,
  // because parks 1 and 5 share two trees.
  EXPECT_EQ(relatedIds(counted, sources).size(), 448u);
  EXPECT_EQ(searches(), 3u);
  EXPECT_EQ(idPairsOf(enumerate(counted, sources)).size(), 450u);
  EXPECT_EQ(searches(), 1u);

  const Rows withoutKey{getRow(parks, 3)};
  EXPECT_EQ(relatedIds(counted, withoutKey[0]), Oids());
  EXPECT_EQ(idPairsOf(enumerate(counted, withoutKey)), IdPairs());
  // A source without a key cannot match, so no search is spent on it.
  EXPECT_EQ(searches(), 0u);
}

TEST_F(RowPairs, FailedBatchIsReportedAndNotSkipped) {
  const auto observed = observe(trees);
  const auto pairs = enumerateInBatches(relate(parks, observed->objectClass()), manyParks(120));
  const IdPairs expected = idPairsOf(pairs);
  for (const int failingCall : {1, 2, 50, 101, 102, 110}) {
    check(pairs->Reset());
    observed->table().failCall(failingCall);
    IdPairs found;
    Ref<IRow> source, related;
    HRESULT result;
    // A failure must differ from the S_FALSE at the end, or a caller would take the shortened list
    // for complete.
    while ((result = pairs->Next(source.out(), related.out())) == S_OK)
      found.emplace_back(oidOf(source), oidOf(related));
    EXPECT_EQ(result, WrappedTable::kFailure) << failingCall;
    // Reading simply goes on after the failure, without Reset. Equality with the undisturbed run
    // shows that no pair was lost or returned twice.
    std::ranges::copy(idPairsOf(pairs), std::back_inserter(found));
    EXPECT_EQ(found, expected) << failingCall;
  }
}

TEST_F(RowPairs, LaterBatchesFindTheKeysAfterAFieldIsDeleted) {
  const auto pairs = enumerateInBatches(relationship, manyParks(120));
  const IdPairs expected = idPairsOf(pairs);
  for (const auto& table : {parks, trees}) {
    check(table->AddField(newField(u"Other", vornFieldTypeString, 9).get()));
    // One field was added and one is deleted, so the number of fields stays the same and cannot
    // reveal that positions may have changed. Treating parks and then trees covers the key on both
    // sides.
    check(table->DeleteField(fieldOf(table, u"Note").get()));
    check(pairs->Reset());
    EXPECT_EQ(idPairsOf(pairs), expected);
  }
}

TEST_F(RowPairs, LaterBatchesKeepTheFilterOfTheCall) {
  const Rows sources = manyParks(250);
  const auto filter = where(u"OBJECTID > 248");
  check(filter->put_SubFields(BString(u"OBJECTID")));
  const auto pairs = enumerate(relateInWorkspace(parks, u"Code", trees), sources, filter);
  EXPECT_TRUE(ask(*filter, &IQueryFilter::get_SubFields).view().ends_with(u"Code"));
  // The enumerator must go on with the clause it was created with. If it read the caller's filter
  // again, trees 1 and 2 would turn up in place of 249 and 250.
  check(filter->put_WhereClause(BString(u"OBJECTID < 3")));
  EXPECT_EQ(idPairsOf(pairs), (IdPairs{{249, 249}, {250, 250}}));
}

TEST_F(RowPairs, BatchedEnumeratorStartsOverWithNewSources) {
  const auto pairs = enumerateInBatches(relationship, rowsOf(parks));
  Ref<IRow> source, related;
  ASSERT_EQ(pairs->Next(source.out(), related.out()), S_OK);
  const auto init = [&](const Rows& sources) {
    return query<IBatchedSimpleRelClassEnumRowPairsImpl>(pairs)->InitFromArray(
        relationship.get(), arrayOf(sources).get(), kCode, -1, kCode, -1, VARIANT_FALSE, nullptr);
  };
  EXPECT_EQ(init({}), E_INVALIDARG);
  EXPECT_EQ(init({getRow(trees, 3)}), S_OK);
  // The position and the sources of the first use are gone. Tree 3 also belongs to park 5, but
  // VARIANT_FALSE asks for one related row.
  EXPECT_EQ(idPairsOf(pairs), (IdPairs{{3, 1}}));
}

TEST_F(RowPairs, ListsAcceptPairsAfterTheEnd) {
  const Ref<IRow> park = getRow(parks, 1), tree = getRow(trees, 3);
  const auto list = create<IEnumRowPairsImpl>(CLSID_EnumRowPairsImpl);
  // A refused pair leaves the list empty, as the next line checks.
  EXPECT_EQ(list->AddPair(park.get(), nullptr), E_POINTER);
  EXPECT_EQ(idPairsOf(list), IdPairs());
  EXPECT_EQ(list->AddPair(park.get(), tree.get()), S_OK);
  // The list had already been read to its end, and a pair added then is still returned without
  // Reset.
  EXPECT_EQ(idPairsOf(list), (IdPairs{{1, 3}}));
  EXPECT_EQ(list->AddPair(tree.get(), park.get()), S_OK);
  EXPECT_EQ(list->Reset(), S_OK);
  EXPECT_EQ(idPairsOf(list), (IdPairs{{1, 3}, {3, 1}}));

  const auto attributed = create<IAttributedRelClassEnumRowPairsImpl>(CLSID_AttributedRelClassEnumRowPairsImpl);
  // Unlike the plain list, this one accepts a pair without a related row, and Next returns it with
  // S_OK and a null row.
  EXPECT_EQ(attributed->AddPair(park.get(), nullptr), S_OK);
  Ref<IRow> source, related;
  EXPECT_EQ(query<IRelClassEnumRowPairs>(attributed)->Next(source.out(), related.out()), S_OK);
  EXPECT_TRUE(source == park && !related);
}

}  // namespace
}  // namespace vorn::stored

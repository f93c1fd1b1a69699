// Selections of joined tables.
#include <numeric>

#include <vorn/table_sort.h>

#include "joined_tables/joins.h"
#include "joins/table/selection_setup.h"

namespace vorn::stored {
namespace {

// Runs each test with the join made in the database and with pairs kept in memory; both must
// behave alike.
struct JoinSelection : OneFile, testing::WithParamInterface<JoinPath> {
  // Asks the selection for its ids, without the join. They are sorted, so the tests do not depend
  // on their order.
  static Oids idsOf(const Ref<ISelectionSet>& selection) {
    return sorted(itemsOf(ask(*selection, &ISelectionSet::get_IDs)));
  }
  // Searches through the join, so the result can be shorter than `idsOf` gives: ids without a row
  // in the inner join drop out.
  static Oids found(const Ref<ISelectionSet>& selection, const Ref<IQueryFilter>& filter = {}) {
    return oidsOf(searchWithin(selection, filter));
  }
  // Tells whether the selection of the source table beneath holds rows or just ids.
  static bool holdsRows(const Ref<ISelectionSet>& selection) {
    const auto source =
        ask(*query<IRelQueryTableSelectionSet>(selection), &IRelQueryTableSelectionSet::get_SourceSelectionSet);
    return ask(*query<ISelectionSetImpl2>(source), &ISelectionSetImpl2::get_InMemory) != VARIANT_FALSE;
  }

  // An inner join: of the five trees it returns 1, 2 and 4, which the expected ids below rely on.
  const Ref<ITable> joined = openJoin(relationship, {.staysInMemory = GetParam() != JoinPath::Database});
};
INSTANTIATE_TEST_SUITE_P(, JoinSelection, testing::Values(JoinPath::Database, JoinPath::Pairs), [](const auto& tested) {
  return std::string(tested.param == JoinPath::Database ? "InDatabase" : "InMemory");
});

TEST_P(JoinSelection, HoldsTheSourceRowsOfTheMatches) {
  const auto beeches = select(joined, where(u"Species.Family = 'Beech'"));
  EXPECT_EQ(idsOf(beeches), (Oids{1, 4}));
  EXPECT_EQ(ask(*beeches, &ISelectionSet::get_Target), joined);
  EXPECT_EQ(found(beeches), (Oids{1, 4}));
  // The filter applies on top of the selection: tree 1 drops out with a height of 10.
  EXPECT_EQ(found(beeches, where(u"Trees.Height > 15 AND Species.Note = 'x'")), (Oids{4}));
  EXPECT_EQ(found(beeches, lying(vornSpatialRelIntersects, square(0, 2))), (Oids{1}));

  EXPECT_EQ(idsOf(select(joined, {}, vornSelectionOptionFirst)).size(), 1u);
  const auto none = select(joined, {}, vornSelectionOptionNone);
  EXPECT_EQ(idsOf(none), Oids{});
  EXPECT_EQ(found(none), Oids{});

  // An inner join lacks the rows without a species, although they can be selected by id.
  const int64_t ids[] = {2, 3};
  check(none->AddList(2, ids));
  EXPECT_EQ(ask(*none, &ISelectionSet::get_Count), 2);
  EXPECT_EQ(found(none), (Oids{2}));
  // The count of 1 limits the removal to the first id, so 2 goes and 3 stays.
  check(none->RemoveList(1, ids));
  EXPECT_EQ(idsOf(none), (Oids{3}));
}

TEST_P(JoinSelection, NarrowsAndCombines) {
  const auto beeches = select(joined, where(u"Species.Family = 'Beech'")), tall = select(joined, where(u"Height > 15"));
  EXPECT_EQ(idsOf(tall), (Oids{2, 4}));
  Ref<ISelectionSet> narrowed;
  // Selecting from a selection narrows it: of trees 1 and 4, one is higher than 15.
  check(beeches->Select(where(u"Height > 15").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                        narrowed.out()));
  EXPECT_EQ(idsOf(narrowed), (Oids{4}));
  EXPECT_EQ(ask(*narrowed, &ISelectionSet::get_Target), joined);

  const auto combine = [&](const Ref<ISelectionSet>& other) {
    Ref<ISelectionSet> both;
    EXPECT_EQ(beeches->Combine(other.get(), vornSetUnion, both.out()), S_OK) << lastError();
    return both;
  };
  // The union of {1, 4} and {2, 4} has tree 4 once.
  EXPECT_EQ(found(combine(tall)), (Oids{1, 2, 4}));
  EXPECT_EQ(ask(*combine(tall), &ISelectionSet::get_Target), joined);
  // A selection of the source table can be combined too, but the result then belongs to that table
  // and no longer to the join.
  EXPECT_EQ(ask(*combine(select(trees, where(u"Height = 30"))), &ISelectionSet::get_Target), trees);
}

TEST_P(JoinSelection, SortedRowsSkipThoseDeletedMeanwhile) {
  const auto sort = create<ITableSort>(CLSID_TableSort);
  check(sort->putref_Table(joined.get()));
  check(sort->put_Fields(BString(u"Trees.Height")));
  // Without the database the sort holds ids and fetches the rows later, so a row can vanish in
  // between.
  check(query<ITableSortImpl>(sort)->put_AllowDatabaseSort(VARIANT_FALSE));
  check(sort->Sort(nullptr));
  int64_t second = 0, third = 0;
  // Indexes start at 0. By height the trees come as 1, 2 and 4, so `second` is 2 and `third` is 4.
  check(sort->get_IDByIndex(1, &second));
  check(sort->get_IDByIndex(2, &third));
  const auto rows = ask(*sort, &ITableSort::get_Rows);
  EXPECT_TRUE(next(rows));
  check(getRow(trees, second)->Delete());
  // Goes on with the cursor after its first row. The deleted row must be passed over, neither
  // failing nor ending the cursor early.
  EXPECT_EQ(oidsOf(rows), Oids{third});
}

TEST_P(JoinSelection, OfAMillionRowsIsSortedAndPaged) {
  Oids ids(1'000'001);
  // The ids run from 1 to 1,000,001, but three of them have a row in the join. AddList takes the
  // others as well, and searching has to leave them out.
  std::iota(ids.begin(), ids.end(), 1);
  const auto all = select(joined, {}, vornSelectionOptionNone);
  check(all->AddList(std::ssize(ids), ids.data()));
  EXPECT_EQ(found(all, ordered(u"", u"ORDER BY Trees.Height DESC")), (Oids{4, 2, 1}));
  // Skips one row and returns one: the second of 1, 2 and 4.
  EXPECT_EQ(found(all, ordered(u"", u"", 1, 1)), Oids{2});
}

TEST_P(JoinSelection, KeepsOnlyIdsOfManyRows) {
  for (int i = 0; i < 96; ++i) insert(trees, {{}, 60.0, u"q"});  // with the three trees from before, 99 rows
  const auto all = [&] { return select(joined, {}, vornSelectionOptionAll, vornSelectionTypeRows); };
  EXPECT_TRUE(holdsRows(all()));
  // Makes exactly 100 rows, which are still held. The next insert makes 101, and then the
  // selection keeps ids although rows were asked for.
  insert(trees, {{}, 60.0, u"q"});
  EXPECT_TRUE(holdsRows(all()));
  insert(trees, {{}, 60.0, u"q"});
  EXPECT_FALSE(holdsRows(all()));
  // The change to ids must not lose a row.
  EXPECT_EQ(found(all()).size(), 101u);
}

TEST_P(JoinSelection, OfANestedJoinHoldsTheInnermostSourceRows) {
  const auto owners = newKeyedTable(treeFile, u"Owners");
  addRows(owners, {u"old", u"b"});
  // The first join is itself the source of this one. Tree 2 has no note and so no owner, which
  // leaves 1 and 4.
  const auto nested = openJoin(relate(owners, joined, u"Code", u"Trees.Note"), {.isLeftOuter = true});
  const auto owned = select(nested, where(u"Owners.Code IS NOT NULL"));
  EXPECT_EQ(found(owned), (Oids{1, 4}));
  const auto ofTrees =
      ask(*query<IRelQueryTableSelectionSet>(owned), &IRelQueryTableSelectionSet::get_SourceSelectionSet);
  // The selection beneath belongs to Trees and not to the inner joined table, although that is the
  // direct source.
  EXPECT_EQ(ask(*ofTrees, &ISelectionSet::get_Target), trees);
}

TEST_P(JoinSelection, BelongsToTheSourceOfItsTable) {
  const auto selection = create<IRelQueryTableSelectionSetImpl>(CLSID_RelQueryTableSelectionSet);
  const auto set = query<ISelectionSet>(selection);
  int64_t count = 0;
  // A selection set that was created but not initialised fails instead of seeming empty.
  EXPECT_EQ(set->get_Count(&count), E_FAIL);
  Ref<ICursor> cursor;
  EXPECT_EQ(set->Search(nullptr, VARIANT_TRUE, cursor.out()), E_FAIL);
  const auto table = query<IRelQueryTable>(joined);
  EXPECT_EQ(selection->Init(table.get(), nullptr), E_POINTER);
  // Species is the destination of the join, and its ids would mean other rows, so Init refuses
  // them. The call after this shows that the refused Init left the set uninitialised.
  EXPECT_EQ(selection->Init(table.get(), select(species).get()), E_FAIL);
  EXPECT_EQ(set->get_Count(&count), E_FAIL);
  EXPECT_EQ(selection->Init(table.get(), select(trees).get()), S_OK);
  // The set now holds all the trees, and searching returns those that the inner join has.
  EXPECT_EQ(found(set), (Oids{1, 2, 4}));
  EXPECT_EQ(query<ISelectionSet2>(set)->Update(nullptr, VARIANT_TRUE, cursor.out()), E_NOTIMPL);
}

}  // namespace
}  // namespace vorn::stored

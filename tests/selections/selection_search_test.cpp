// Searching a selection, on every path by which its rows are fetched.
#include <fmt/format.h>

#include <vorn/collection_classes.h>

#include "core/sql/sql.h"
#include "selections/selections.h"

namespace vorn {
namespace {

using namespace stored;
using SelectionSearchTest = TreesTest;

// Changes the filter that it is given and returns the same one, so it can wrap an expression in a
// list.
Ref<IQueryFilter> projected(Ref<IQueryFilter> filter) {
  EXPECT_EQ(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()), S_OK);
  return filter;
}

// Returns filters that each use another member or combination of members. Failures name a filter
// by its position in the returned list, starting at 0.
std::vector<Ref<IQueryFilter>> filtersOfEveryKind() {
  const auto withNote = where(u""), shifted = where(u""), distinct = where(u"", u"Kind");
  const auto hasNote = create<IXMLFilterDef>(CLSID_XMLFilterDef);
  check(hasNote->put_FieldName(BString(u"Note")));
  check(hasNote->put_Expression(BString(u"/note")));
  // Adds to the collection that the filter itself hands out, so nothing has to be set back.
  check(ask(*query<IQueryFilterDefinition>(withNote), &IQueryFilterDefinition::get_FilterDefs)
            ->Add(query<IFilterDef>(hasNote).get()));
  const auto offset = create<ITimeOffset>(CLSID_TimeOffset);
  check(offset->put_OffsetMinutes(90));
  check(query<IQueryFilter3>(shifted)->putref_OutputTimeOffset(offset.get()));
  check(query<IQueryFilterDefinition2>(distinct)->put_PrefixClause(BString(u"DISTINCT")));
  return {where(u""),
          where(u"Kind = 2 OR Kind = 5"),
          among({1, 2, 50, 1002, 1003}),
          lying(vornSpatialRelIntersects, envelope(0.035, 0, 10.015, 60)),
          projected(where(u"")),
          withNote,
          shifted,
          distinct,
          ordered(u"", u"ORDER BY Kind DESC, Height"),
          ordered(u"Kind > 1", u"ORDER BY Height DESC", 3, 40)};
}

// Describes each row by the values that the filters above affect.
std::vector<std::string> describe(const Ref<ICursor>& cursor, bool keepsOrder) {
  std::vector<std::string> rows;
  // A null cursor counts as one without rows.
  while (const auto row = cursor ? next(cursor) : nullptr) {
    // The positions are those of the planted table: 1 is the shape, 3 the kind and 6 the time. The
    // DISTINCT filter fetches just the kind, so its rows have a null shape and are described by
    // the kind alone.
    const Variant kind = valueOf(row, 3), shape = valueOf(row, 1), seen = valueOf(row, 6);
    rows.push_back(
        shape.isNull()
            ? fmt::format("kind {}", kind.lVal)
            : fmt::format("{} at {:.3f}, offset {}", oidOf(row), pointsOf(query<IGeometry>(shape.punkVal))[0].X,
                          ask(*query<ITimestampOffset>(seen.punkVal), &ITimestampOffset::get_OffsetMinutes)));
  }
  // Without a sort clause the order may differ between paths, so both sides are sorted before they
  // are compared.
  if (!keepsOrder) std::ranges::sort(rows);
  return rows;
}

TEST_F(SelectionSearchTest, EqualsTheTableSearchCutByTheSelectedIds) {
  plant(1005);
  // Each path pairs a selection class and type with a table. No wrapping means the table itself;
  // otherwise the wrapper's settings decide how rows can be fetched from it.
  const struct {
    const char* name;
    Guid kind;
    vornSelectionType type;
    std::optional<Wrapping> wrapping;
  } paths[] = {
      {"FID set", CLSID_FIDSetSelection, vornSelectionTypeIDs},
      {"IN lists", CLSID_FIDSetSelection, vornSelectionTypeIDs, Wrapping{}},
      {"id arrays", CLSID_FIDSetSelection, vornSelectionTypeIDs, Wrapping{.idListLimit = 300}},
      {"GlobalIDs", CLSID_FIDSetSelection, vornSelectionTypeGlobalIDs, Wrapping{}},
      {"record numbers", CLSID_FileSelection, vornSelectionTypeIDs},
      {"join", CLSID_Selection, vornSelectionTypeIDs},
      {"join without FID sets", CLSID_Selection, vornSelectionTypeIDs, Wrapping{}},
      {"across", CLSID_Selection, vornSelectionTypeIDs, Wrapping{.isVirtual = true}},
      {"across by arrays", CLSID_Selection, vornSelectionTypeIDs, Wrapping{.idListLimit = 300}},
      {"memory", CLSID_Selection, vornSelectionTypeRows},
  };
  const auto filters = filtersOfEveryKind();
  // The sizes include none, one, and both sides of 1000. The selected ids start at 2: size 60
  // gives 2 to 61, and size 0 gives BETWEEN 2 AND 1, which matches nothing.
  for (const int64_t size : {0, 1, 60, 1000, 1001}) {
    const auto isSelected = toUtf16(fmt::format("OBJECTID BETWEEN 2 AND {}", size + 1));
    for (const auto& filter : filters) {
      const auto cut = cloneOf(filter);
      // Adds the selected ids to the filter's own clause, so a plain table search gives the
      // expected rows, with order and limits applied after the cut.
      check(cut->put_WhereClause(BString(bothClauses(ask(*cut, &IQueryFilter::get_WhereClause).view(), isSelected))));
      const bool isOrdered =
          !ask(*query<IQueryFilterDefinition>(filter), &IQueryFilterDefinition::get_PostfixClause).empty();
      // Comes from the unwrapped table and is worked out once for all paths.
      const auto expected = describe(search(trees, cut), isOrdered);
      for (const auto& path : paths) {
        const auto table = path.wrapping ? wrap(trees, *path.wrapping)->table() : trees;
        const auto selection = select(path.kind, where(isSelected), path.type, table);
        // Compares inside EXPECT_TRUE, so a failure prints the path, size and filter instead of up
        // to a thousand rows.
        EXPECT_TRUE(describe(searchIn(selection, filter), isOrdered) == expected)
            << path.name << ", size " << size << ", filter " << &filter - filters.data();
      }
    }
  }
}

TEST_F(SelectionSearchTest, NarrowingAppliesEveryMemberOfTheFilter) {
  plant(60);
  const auto filters = filtersOfEveryKind();
  for (const auto& filter : filters) {
    const auto cut = cloneOf(filter);
    // Fetches the ObjectID alone, so DISTINCT compares ids here and drops no row. Narrowing has to
    // choose ids in the same way.
    check(cut->put_SubFields(BString(u"OBJECTID")));
    // Repeats the clause by which the selections below are made, so both sides start from the same
    // rows.
    check(cut->put_WhereClause(BString(bothClauses(ask(*cut, &IQueryFilter::get_WhereClause).view(), u"Height > 1"))));
    // Sorted on both sides: an order in the filter matters here just for which rows its limits let
    // through.
    const Oids expected = sorted(oidsOf(search(trees, cut)));
    for (const Guid& kind : {CLSID_FIDSetSelection, CLSID_FileSelection, CLSID_Selection}) {
      Ref<ISelectionSet> narrowed;
      ASSERT_EQ(select(kind, where(u"Height > 1"))
                    ->Select(filter.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, narrowed.out()),
                S_OK);
      EXPECT_EQ(sorted(idsOf(narrowed)), expected) << "filter " << &filter - filters.data();
    }
  }
}

TEST_F(SelectionSearchTest, TheTableDecidesHowRowsAreFetched) {
  plant(3);
  // The expected numbers of searches and array fetches are for 2500 ids. Three fetches fit batches
  // of 1000, and 63 fit batches of 40. A selection that can be joined to its table needs one
  // search, and a where clause turns the array fetches into a search.
  const struct {
    Guid kind;
    Wrapping wrapping;
    const char16_t* clause;
    size_t searches;
    int arrayFetches;
  } cases[] = {
      {CLSID_FIDSetSelection, {}, u"", 3, 0},
      {CLSID_FIDSetSelection, {.idListLimit = 300}, u"", 0, 3},
      {CLSID_FIDSetSelection, {.idListLimit = 300}, u"Height > 0", 1, 0},
      {CLSID_Selection, {}, u"", 1, 0},
      {CLSID_Selection, {.isVirtual = true}, u"", 63, 0},
      {CLSID_Selection, {.idListLimit = 300}, u"", 0, 63},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const auto table = wrap(trees, each.wrapping);
    const auto selection = select(each.kind, nullptr, vornSelectionTypeIDs, table->table(), vornSelectionOptionNone);
    // range() includes both ends, so this adds 2500 ids, of which 1, 2 and 3 have rows.
    ASSERT_EQ(addList(selection, range(-2496, 3)), S_OK) << "only the last batch finds rows";
    EXPECT_EQ(oidsOf(searchIn(selection, where(each.clause))), range(1, 3));
    EXPECT_EQ(table->searches.size(), each.searches);
    EXPECT_EQ(table->arrayFetches, each.arrayFetches);
    Ref<ICursor> cursor;
    // Follows the checks of the counters, which its own fetches could change. Where the rows came
    // as arrays, there is no cursor for updates and the call fails.
    EXPECT_EQ(query<ISelectionSet2>(selection)->Update(where(each.clause).get(), VARIANT_FALSE, cursor.out()),
              each.arrayFetches ? E_FAIL : S_OK);
  }
}

TEST_F(SelectionSearchTest, TheIdsAreComparedWithTheTableOnceAfterARollback) {
  plant(3);
  // The wrapper records the searches that reach the table, which shows when the selection compares
  // its ids.
  const auto table = wrap(trees);
  const auto selection = select(CLSID_FIDSetSelection, nullptr, vornSelectionTypeIDs, table->table());
  const auto transactions = query<ITransactions>(workspace);
  // The second round shows that a later rollback makes the selection compare its ids again.
  for (int i = 0; i < 2; ++i) {
    check(transactions->StartTransaction());
    const auto tree = createRow(trees, {});
    check(tree->Store());
    EXPECT_EQ(addList(selection, {oidOf(tree)}), S_OK);
    // The new row is gone, but its id was added to the selection, so the count must leave it out
    // and stay at 3.
    check(transactions->AbortTransaction());
    // Cleared after the rollback, so that just the searches made by the counts are left.
    table->searches.clear();
    for (int use = 0; use < 3; ++use) EXPECT_EQ(countOf(selection), 3);
    // The first count compares the ids with the table, and the other two use what it found.
    EXPECT_EQ(table->searches.size(), 1u);
  }
}

TEST_F(SelectionSearchTest, TheAreaOfASearchMayHaveAnotherSystemThanItsResults) {
  plant(5);
  // In degrees, this takes in trees 2 and 3. Read as metres of the output system, it would be two
  // centimetres wide and miss them.
  const auto area = envelope(0.015, 0, 0.035, 60);
  ASSERT_EQ(area->putref_SpatialReference(reference(kWgs84).get()), S_OK);
  const auto selection = select(CLSID_Selection, nullptr, vornSelectionTypeRows);
  EXPECT_EQ(oidsOf(searchIn(selection, projected(lying(vornSpatialRelIntersects, area)))), (Oids{2, 3}));
}

TEST_F(SelectionSearchTest, HostileTextCannotWidenTheSearch) {
  plant(5);
  const auto globalIds = select(CLSID_FIDSetSelection, among({2}), vornSelectionTypeGlobalIDs);
  // The quotes belong to the text of the id. Adding such a text succeeds, but it equals no
  // GlobalID, so the search still finds tree 2 alone.
  for (const char16_t* text : {u"x') OR 1=1 --", u"x') OR ('1'='1"})
    ASSERT_EQ(query<ISelectionSet3>(globalIds)->AddGlobalID(BString(text)), S_OK);
  EXPECT_EQ(oidsOf(searchIn(globalIds)), Oids{2});

  Ref<ICursor> cursor;
  // Put between brackets, this clause would read (1=1) OR (1=1) and end the bracket early, which
  // would undo the restriction to the selected ids. Both kinds of selection must refuse it with a
  // failing result.
  for (const auto& selection : {globalIds, select(CLSID_Selection, among({2}))})
    EXPECT_LT(selection->Search(where(u"1=1) OR (1=1").get(), VARIANT_TRUE, cursor.out()), 0);
}

TEST_F(SelectionSearchTest, GlobalIdsCanBeAddedCountedAndNarrowed) {
  plant(5);
  // No planted tree is that high, so the selection starts without ids. Reading the list then gives
  // E_FAIL, while a search succeeds and finds nothing.
  const auto selection = select(CLSID_FIDSetSelection, where(u"Height > 9"), vornSelectionTypeGlobalIDs);
  const auto texts = query<ISelectionSet3>(selection);
  const auto globalIdOf = [&](int64_t oid) { return BString(view(valueOf(getRow(trees, oid), kGlobalId).bstrVal)); };
  Variant array = makeArray(VT_BSTR, 1);
  SAFEARRAY* listed = nullptr;
  EXPECT_EQ(texts->get_GlobalIDs(&listed), E_FAIL);
  EXPECT_EQ(oidsOf(searchIn(selection)), Oids());

  // detach() hands the string over to the array, which then owns it.
  elementsOf<BSTR>(array)[0] = globalIdOf(1).detach();
  // The count may not exceed the length of the array, which is 1.
  EXPECT_EQ(texts->AddGlobalIDs(2, array.parray), E_INVALIDARG);
  ASSERT_EQ(texts->AddGlobalIDs(1, array.parray), S_OK);
  const auto native = query<ISelectionSetNative>(selection);
  // Ids are taken with or without braces: substr(1, 36) cuts them off the first text, and the
  // second keeps them.
  ASSERT_EQ(native->AddGlobalIDStrings({globalIdOf(1).str().substr(1, 36), globalIdOf(3).str()}), S_OK);
  Guid fourth;
  ASSERT_EQ(VORN_CLSIDFromString(globalIdOf(4).view(), fourth), S_OK);
  ASSERT_EQ(native->AddGlobalIDGuids({fourth}), S_OK);
  EXPECT_EQ(countOf(selection), 3);
  EXPECT_EQ(sorted(idsOf(selection)), (Oids{1, 3, 4}));
  ASSERT_EQ(texts->get_GlobalIDs(&listed), S_OK);
  EXPECT_EQ(listed->count, 3u);
  // The list belongs to the caller, who has to destroy it.
  EXPECT_EQ(SafeArrayDestroy(listed), S_OK);

  Ref<ISelectionSet> result;
  // Narrows {1, 3, 4} to {3, 4}. The result is a selection by ObjectIDs, so the two kinds can be
  // tried against each other below.
  ASSERT_EQ(selection->Select(where(u"Height > 1").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                              result.out()),
            S_OK);
  EXPECT_EQ(idsOf(result), (Oids{3, 4}));
  // A selection keeps to one kind of id: this one takes no GlobalIDs, the other takes no
  // ObjectIDs, and the two cannot be combined.
  EXPECT_EQ(query<ISelectionSet3>(result)->AddGlobalID(globalIdOf(1)), error::NotSupported);
  EXPECT_EQ(selection->Add(2), error::NotSupported);
  Ref<ISelectionSet> combined;
  EXPECT_EQ(result->Combine(selection.get(), vornSetUnion, combined.out()), error::NotSupported);

  ASSERT_EQ(getRow(trees, 1)->Delete(), S_OK);
  // The GlobalID of the deleted tree no longer counts, which leaves 3 and 4.
  EXPECT_EQ(countOf(selection), 2);
}

}  // namespace
}  // namespace vorn

// The behaviour that the three selection classes share.
#include <random>
#include <set>

#include <vorn/query_definitions.h>

#include "platform/component.h"
#include "relationships/relations.h"
#include "selections/selections.h"

namespace vorn {
namespace {

using namespace stored;

// Runs every TEST_P below once for each of three selection classes, so that one expectation holds
// for all of them unless a test branches on the class id. A test plants numbered trees, makes
// selections of the class in GetParam(), changes or combines them, and compares what they report
// through their IDs, their count and a search. The limit between holding rows and holding only IDs
// runs through many cases. The TableSelectTest cases at the end start from ITable::Select instead
// and check which class the table picks.
class EverySelectionTest : public TreesTest, public testing::WithParamInterface<Guid> {
 protected:
  // Starts from an empty selection in row mode and adds the list, so the selection keeps the order
  // of `oids`, with a repeated ID held once.
  Ref<ISelectionSet> rowsOf(const Oids& oids, const Ref<ITable>& table = {}) {
    auto selection = select(GetParam(), nullptr, vornSelectionTypeRows, table, vornSelectionOptionNone);
    EXPECT_EQ(addList(selection, oids), S_OK) << lastError();
    return selection;
  }
  bool isStored() const { return GetParam() == CLSID_Selection; }
};
// These names are looked up by parameter index, so they must stay in the order of the class ids in
// testing::Values.
constexpr const char* kClassNames[] = {"FIDSet", "File", "Stored"};
INSTANTIATE_TEST_SUITE_P(Classes, EverySelectionTest,
                         testing::Values(CLSID_FIDSetSelection, CLSID_FileSelection, CLSID_Selection),
                         [](const auto& info) { return kClassNames[info.index]; });

// With vornSelectionOptionAll, 100 matches are still held as rows and 101 are not. With
// vornSelectionOptionFirst only the one selected row counts, so 101 matches leave the selection in
// row mode. The unknown type 9 is accepted but selects nothing.
TEST_P(EverySelectionTest, InitHoldsRowsOnlyUpToTheLimit) {
  plant(120);
  const struct {
    vornSelectionType type;
    vornSelectionOption option;
    int64_t matches, selected;
    bool holdsRows;
  } cases[] = {
      {vornSelectionTypeIDs, vornSelectionOptionAll, 5, 5, false},
      {vornSelectionTypeIDs, vornSelectionOptionFirst, 5, 1, false},
      {vornSelectionTypeIDs, vornSelectionOptionNone, 5, 0, false},
      {vornSelectionTypeRows, vornSelectionOptionAll, 100, 100, true},
      {vornSelectionTypeRows, vornSelectionOptionAll, 101, 101, false},
      {vornSelectionTypeRows, vornSelectionOptionFirst, 101, 1, true},
      {vornSelectionTypeRows, vornSelectionOptionNone, 5, 0, true},
      {vornSelectionTypeRowsOrIDs, vornSelectionOptionAll, 100, 100, isStored()},
      {vornSelectionTypeRowsOrIDs, vornSelectionOptionAll, 101, 101, false},
      {vornSelectionType{9}, vornSelectionOptionAll, 5, 0, false},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    // A new wrapper for each case starts with an empty list of searches, so the count below
    // belongs to this case alone.
    const auto table = wrap(trees);
    // Tree n has height n, so "Height <= 5" matches the IDs 1 to 5. The filter asks for Kind only,
    // which the checks below rely on.
    const auto filter = where(toUtf16("Height <= " + std::to_string(each.matches)), u"Kind");
    const auto selection = select(GetParam(), filter, each.type, table->table(), each.option);
    EXPECT_EQ(idsOf(selection), range(1, each.selected));
    EXPECT_EQ(holdsRows(selection), each.holdsRows);
    // Checked after the IDs were read, so this also shows that reading them does not search the
    // table again. A selection that starts empty must not search at all.
    EXPECT_EQ(table->searches.size(), each.selected ? 1u : 0u);
    // Init needs more fields than the filter names, but must leave the caller's filter as it was.
    EXPECT_EQ(ask(*filter, &IQueryFilter::get_SubFields).view(), u"Kind");
    if (each.holdsRows && each.selected) {
      EXPECT_EQ(valueOf(next(searchIn(selection)), kHeight).lVal, 1) << "held rows have all their fields";
    }
  }
}

// Applies the same random steps to a selection and to a std::set, and compares the two after each
// step. The fixed seed lets a failing step be reached again.
TEST_P(EverySelectionTest, RandomOperationsMatchASet) {
  constexpr int kTrees = 300;
  plant(kTrees);
  using Model = std::set<int64_t>;
  // A set is iterated in ascending order, which is why the reads below are sorted before they are
  // compared.
  const auto listed = [](const Model& model) { return Oids(model.begin(), model.end()); };
  const Oids all = range(1, kTrees);
  // `living` holds the IDs still in the table and `model` those that should be selected. A
  // deletion must leave both, or later samples would name rows that are gone.
  Model living(all.begin(), all.end()), model;
  std::mt19937 random(12);
  // Gives between 0 and most - 1 distinct living IDs. Sampling a set keeps its order, so the
  // shuffle is what makes the order random.
  const auto sample = [&](size_t most) {
    Oids oids;
    std::ranges::sample(living, std::back_inserter(oids), random() % most, random);
    std::ranges::shuffle(oids, random);
    return oids;
  };
  const auto selectSome = [&](const Oids& oids) {
    return select(GetParam(), among(oids), static_cast<vornSelectionType>(1 + random() % 3));
  };
  // The step that creates a row and undoes it needs an edit session, so one is open for the whole
  // run.
  const auto edit = query<IWorkspaceEdit>(workspace);
  ASSERT_EQ(edit->StartEditing(), S_OK);
  auto selection = rowsOf({});
  // Index 0 counts the steps that ended with IDs only, index 1 those that ended with held rows.
  int stepsInMode[2] = {};

  for (int step = 0; step < 400; ++step) {
    const int action = random() % 9;
    SCOPED_TRACE(testing::Message() << "step " << step << ", action " << action);
    // Up to 129 IDs, so that a single step can land on either side of the 100 row limit.
    Oids oids = sample(130);
    if (action == 0) {
      // Updates the model and, in the same pass, drops the IDs it already had, so the list has
      // only new ones.
      std::erase_if(oids, [&](int64_t oid) { return !model.insert(oid).second; });
      ASSERT_EQ(addList(selection, oids), S_OK) << lastError();
    } else if (action == 1) {
      // The list may name rows that are not selected; removing those must succeed and change
      // nothing.
      for (const int64_t oid : oids) model.erase(oid);
      ASSERT_EQ(removeList(selection, oids), S_OK) << lastError();
    } else if (action == 2 && !model.empty()) {
      const int64_t oid = *std::next(model.begin(), random() % model.size());
      // Odd steps delete through the row and even steps through the table, as the selection has to
      // notice both.
      ASSERT_EQ(step % 2 ? getRow(trees, oid)->Delete() : trees->DeleteSearchedRows(among({oid}).get()), S_OK);
      living.erase(oid);
      model.erase(oid);
    } else if (action == 3) {
      // Yields 1 to 4, which the table of conditions below reads as union, intersection,
      // difference and symmetric difference, at index operation - 1.
      const auto operation = static_cast<vornSetOperation>(1 + random() % 4);
      const Model other(oids.begin(), oids.end());
      Model result;
      for (const int64_t oid : living) {
        const bool a = model.contains(oid), b = other.contains(oid);
        if (std::array{a || b, a && b, a && !b, a != b}[operation - 1]) result.insert(oid);
      }
      // The second operand gets a random type, so operands that hold rows meet operands that hold
      // only IDs.
      selection = combine(selection, operation, selectSome(oids));
      model = result;
    } else if (action == 4) {
      const bool keepsAll = random() % 2;
      Ref<ISelectionSet> narrowed;
      // A null filter keeps the whole selection. The other one keeps the sampled IDs whose Kind is
      // not 3.
      ASSERT_EQ(selection->Select(keepsAll ? nullptr : among(oids, u"Kind <> 3").get(), vornSelectionTypeIDs,
                                  vornSelectionOptionAll, nullptr, narrowed.out()),
                S_OK);
      // Empties the source to prove that the narrowed selection shares no state with it. The list
      // also names unselected and deleted IDs.
      ASSERT_EQ(removeList(selection, all), S_OK) << "must not affect the result";
      selection = narrowed;
      // Kind is n % 10, so the filter drops trees 3, 13, 23 and so on, along with those that were
      // not sampled.
      if (!keepsAll) std::erase_if(model, [&](int64_t oid) { return oid % 10 == 3 || !std::ranges::count(oids, oid); });
    } else if (action == 5) {
      ASSERT_EQ(selection->Refresh(), S_OK);
    } else if (action == 6) {
      // The insert is an edit operation of its own, so the undo takes back just this row. The
      // selection must then drop it, which is why the model is left alone.
      ASSERT_EQ(edit->StartEditOperation(), S_OK);
      const int64_t created = insert(trees, {});
      ASSERT_EQ(edit->StopEditOperation(), S_OK);
      ASSERT_EQ(selection->Add(created), S_OK);
      ASSERT_EQ(countOf(selection), std::ssize(model) + 1);
      ASSERT_EQ(edit->UndoEditOperation(), S_OK);
    } else if (action >= 7) {
      selection = selectSome(oids);
      model = Model(oids.begin(), oids.end());
    }
    // Each kind of read comes first in turn, so each must notice a deletion by itself.
    for (int read = step; read < step + 3; ++read) {
      // Step 4, for example, makes reads 4, 5 and 6: first the IDs, then a search, then the count.
      if (read % 3 == 0)
        ASSERT_EQ(countOf(selection), std::ssize(model));
      else
        ASSERT_EQ(sorted(read % 3 == 1 ? idsOf(selection) : oidsOf(searchIn(selection))), listed(model));
    }
    ++stepsInMode[holdsRows(selection)];
  }
  // The run would prove little if nearly all steps stayed in one mode, so both must occur more
  // than 20 times.
  EXPECT_GT(std::min(stepsInMode[0], stepsInMode[1]), 20);
  // Releasing the last reference must also remove whatever the selection had stored in the
  // workspace.
  selection = nullptr;
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

TEST_P(EverySelectionTest, FewRowsAreCombinedInMemoryAndInOrder) {
  plant(100);
  // The operands are 3, 1, 2 (the second 1 is dropped) and 2, 4, 3. A union keeps the first
  // operand's order and appends the new 4, while an intersection follows the second operand and
  // gives 2, 3.
  const Oids expected[] = {{3, 1, 2, 4}, {2, 3}, {1}, {1, 4}};
  for (const auto operation : {vornSetUnion, vornSetIntersection, vornSetDifference, vornSetSymmetricDifference})
    EXPECT_EQ(idsOf(combine(rowsOf({3, 1, 2, 1}), operation, rowsOf({2, 4, 3}))), expected[operation - 1]);

  // 60 + 39 rows stay in memory, but 60 + 40 reach the limit, and then both operands as well as
  // the result hold only IDs.
  for (const int64_t last : {99, 100}) {
    const auto first = rowsOf(range(1, 60)), second = rowsOf(range(61, last));
    const auto both = combine(first, vornSetUnion, second);
    EXPECT_EQ(idsOf(both), range(1, last));
    for (const auto& each : {first, second, both}) EXPECT_EQ(holdsRows(each), last < 100);
  }
}

TEST_P(EverySelectionTest, ASearchOfAFewRowsKeepsTheirOrderUnlessTheFilterHasItsOwn) {
  plant(20);
  // With this index the database may return rows by Kind, so a correct order cannot come about by
  // chance.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"CREATE INDEX Kinds ON Trees (Kind)")), S_OK);
  // Results follow the order of `added`, not that of the table, except where the filter has an
  // ORDER BY. In the spatial case tree 1 stands at longitude 0.01, outside the envelope that
  // begins at 0.025, while tree 3 at 0.03 is inside.
  const struct {
    Oids added;
    Ref<IQueryFilter> filter;
    Oids found;
  } cases[] = {
      {{12, 3, 7, 1}, nullptr, {12, 3, 7, 1}},
      {{12, 3, 7, 1}, where(u"Height <> 3"), {12, 7, 1}},
      {{3, 7, 12, 11}, where(u"Kind > 0"), {3, 7, 12, 11}},
      {{3, 7, 12}, where(u"Kind IN (7, 3, 2)"), {3, 7, 12}},  // the index has them in another order
      {{12, 3, 7, 1}, among({1, 2, 3}), {3, 1}},
      {{12, 3, 7, 1}, lying(vornSpatialRelIntersects, envelope(0.025, 0, 1, 60)), {12, 3, 7}},
      {{12, 3, 7, 1}, ordered(u"", u"ORDER BY Height"), {1, 3, 7, 12}},
      {{}, nullptr, {}},
  };
  for (const auto& table : {trees, wrap(trees)->table(), wrap(trees, {.idListLimit = 300})->table(),
                            wrap(trees, {.isVirtual = true})->table()})
    for (const auto& each : cases) {
      const auto selection = rowsOf(each.added, table);
      EXPECT_EQ(oidsOf(searchIn(selection, each.filter)), each.found) << "case " << &each - cases;
      // The search, even an ordered one, must leave the selection's own order alone.
      EXPECT_EQ(idsOf(selection), each.added);
      // Update cursors are compared on the plain table only.
      if (table != trees) continue;
      Ref<ICursor> cursor;
      EXPECT_EQ(query<ISelectionSet2>(selection)->Update(each.filter.get(), VARIANT_FALSE, cursor.out()), S_OK);
      EXPECT_EQ(oidsOf(cursor), each.found) << "case " << &each - cases;
    }
  // The rows of a query table are put in order by an ObjectID that the filter need not ask for.
  const auto inQueryTable = rowsOf({12, 3, 7, 1}, wrap(trees, {.isVirtual = true})->table());
  EXPECT_EQ(oidsOf(searchIn(inQueryTable, where(u"", u"Height"))), (Oids{12, 3, 7, 1}));
}

TEST_P(EverySelectionTest, CombineLeavesOutRowsDeletedFromEitherOperand) {
  plant(8);
  // The first round uses trees 1 to 4 and the second 5 to 8, so neither depends on rows the other
  // deleted. Deleting 1 and 4 takes one row from each operand and leaves 2 and 3.
  for (const auto& [type, first] : {std::pair{vornSelectionTypeRows, 1}, {vornSelectionTypeIDs, 5}}) {
    const auto a = select(GetParam(), among({first, first + 1}), type);
    const auto b = select(GetParam(), among({first + 2, first + 3}), type);
    ASSERT_EQ(trees->DeleteSearchedRows(among({first, first + 3}).get()), S_OK);
    EXPECT_EQ(idsOf(combine(a, vornSetUnion, b)), range(first + 1, first + 2));
  }
}

// A selection that lost row 2 must not regain it just because a new row has the same ID; only an
// explicit Add selects it again.
TEST_P(EverySelectionTest, ADeletedRowThatReturnsWithItsIdCanBeSelectedAgain) {
  plant(4);
  for (const auto type : {vornSelectionTypeRows, vornSelectionTypeIDs}) {
    const auto selection = select(GetParam(), among({1, 2}), type);
    // Both passes share one selection. The first ends with row 2 back in the table and selected
    // again, which is what the second starts from.
    for (const bool removes : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", removes " << removes);
      const auto buffer = newBuffer(trees, {});
      // Gives the buffer the ID of the row about to be deleted, so that InsertRowWithIDs can bring
      // the same ID back.
      ASSERT_EQ(query<IRowBufferImpl>(buffer)->PutOID64(2), S_OK);
      ASSERT_EQ(getRow(trees, 2)->Delete(), S_OK);
      EXPECT_EQ(idsOf(selection), Oids{1});
      // Removing an ID whose row is already gone must succeed, and must not change how the
      // returning row is treated.
      ASSERT_EQ(removes ? removeList(selection, {2}) : S_OK, S_OK);
      ASSERT_EQ(query<ICursorImpl>(openInsert(trees))->InsertRowWithIDs(buffer.get()), S_OK) << lastError();
      // Made after the row's return, so here ID 2 does count as selected. The three combinations
      // that follow tell the new row from the one the older selection lost.
      const auto newer = select(GetParam(), among({2, 4}), type);
      EXPECT_EQ(sorted(idsOf(combine(selection, vornSetUnion, newer))), (Oids{1, 2, 4}));
      // Comparing IDs alone would wrongly give 2 here.
      EXPECT_EQ(idsOf(combine(selection, vornSetIntersection, newer)), Oids());
      EXPECT_EQ(sorted(idsOf(combine(newer, vornSetDifference, selection))), (Oids{2, 4}));
      // Adding the row again must not leave two entries for ID 2, so the count is checked as well
      // as the list.
      ASSERT_EQ(selection->Add(2), S_OK);
      EXPECT_EQ(idsOf(selection), (Oids{1, 2}));
      EXPECT_EQ(countOf(selection), 2);
      EXPECT_EQ(sorted(idsOf(combine(selection, vornSetUnion, select(GetParam(), among({4}), type)))), (Oids{1, 2, 4}));
    }
    // The conversion must also succeed on a selection that already holds only IDs.
    ASSERT_EQ(query<ISelectionSetImpl>(selection)->ConvertToIDs(), S_OK);
    EXPECT_EQ(idsOf(selection), (Oids{1, 2}));
  }
}

TEST_P(EverySelectionTest, SelectionsOfDifferentTablesCannotBeCombined) {
  plant(3);
  const auto shrubs = newTable(workspace, u"Shrubs", newFields({newField(u"OBJECTID", vornFieldTypeOID)}));
  insert(shrubs, {});
  Ref<ISelectionSet> result;
  for (const auto type : {vornSelectionTypeRows, vornSelectionTypeIDs}) {
    const auto ofTrees = select(GetParam(), nullptr, type), ofShrubs = select(GetParam(), nullptr, type, shrubs);
    EXPECT_EQ(ofTrees->Combine(ofShrubs.get(), vornSetIntersection, result.out()), E_FAIL);
    EXPECT_NE(lastError().find("different tables"), std::string::npos);
  }
  // Opening the file a second time gives other workspace and table objects, yet the selections
  // still combine: 1, 2, 3 without 2 leaves 1, 3. What matters is the table, not the object.
  const auto sameFile = openWorkspace(folder.file());
  const auto sameTrees = select(GetParam(), among({2}), vornSelectionTypeRows, openTable(sameFile, u"Trees"));
  EXPECT_EQ(idsOf(combine(select(GetParam(), nullptr, vornSelectionTypeRows), vornSetDifference, sameTrees)),
            (Oids{1, 3}));
}

// The classes refuse the same misuse with different codes, so the expected codes are spelled out
// per class. In row mode an added ID must exist; in ID mode that is not checked.
TEST_P(EverySelectionTest, InvalidCallsAreRefused) {
  plant(3);
  const auto rows = rowsOf({1}), ids = select(GetParam(), nullptr);
  const bool isFidSet = GetParam() == CLSID_FIDSetSelection;
  Ref<ISelectionSet> result;
  // The valid operations are 1 to 4, so 5 and 0 are the nearest values outside them.
  EXPECT_EQ(rows->Combine(rows.get(), vornSetOperation{5}, result.out()), E_FAIL);
  EXPECT_EQ(ids->Combine(ids.get(), vornSetOperation{0}, result.out()), E_FAIL);
  EXPECT_EQ(ids->Combine(nullptr, vornSetUnion, result.out()), isFidSet ? E_INVALIDARG : E_POINTER);
  // A selection of another class: the file class for FIDSet, and FIDSet for the other two.
  const auto foreign = select(isFidSet ? CLSID_FileSelection : CLSID_FIDSetSelection, nullptr);
  EXPECT_EQ(ids->Combine(foreign.get(), vornSetUnion, result.out()), isStored() ? E_FAIL : E_NOINTERFACE);
  EXPECT_EQ(rows->Add(77), isFidSet ? error::RowNotFound : E_FAIL);

  // Tree 7 does not exist, but ID mode accepts it. 2^31 is one more than a signed 32-bit ID can
  // hold, and only FIDSet takes it.
  EXPECT_EQ(addList(ids, {7, int64_t{1} << 31}), isFidSet ? S_OK : error::ValueTooWide);
  // FIDSet goes from 3 to 5. In the others the list fails as a whole, so 7 is not added either.
  EXPECT_EQ(countOf(ids), isFidSet ? 5 : 3);
  EXPECT_EQ(removeList(ids, {int64_t{1} << 31}), isStored() ? error::ValueTooWide : S_OK);
  EXPECT_EQ(ids->AddList(1, nullptr), E_POINTER);

  Ref<IRow> row;
  // No rows are held in ID mode, so even index 0 fails. The selection of one row fails at index 1.
  EXPECT_EQ(query<ISelectionSetImpl>(ids)->GetRow(0, row.out()), E_FAIL);
  EXPECT_EQ(query<ISelectionSetImpl>(rows)->GetRow(1, row.out()), E_FAIL);
  EXPECT_EQ(query<ISelectionSetImpl>(ids)->AddRow(getRow(trees, 1).get()), E_FAIL);
  // Created but never given to Init, so there is no table to add from.
  EXPECT_EQ(create<ISelectionSet>(GetParam())->Add(1), E_UNEXPECTED);
  EXPECT_EQ(query<ISelectionSet3>(ids) != nullptr, isFidSet);
}

TEST_P(EverySelectionTest, AnIdBeyond32BitsIsHeldAsARowButNeverTruncated) {
  // Cut to 32 bits this ID would become 1, which is the ID of the other tree, so truncation would
  // show as a duplicate. The SQL below repeats the value as a literal.
  constexpr int64_t kWide = (int64_t{1} << 32) + 1;
  plant(2);
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Trees SET OBJECTID = 4294967297 WHERE OBJECTID = 2")), S_OK);
  const auto selection = select(GetParam(), nullptr, vornSelectionTypeRows);
  ASSERT_EQ(selection->Refresh(), S_OK);
  // Two classes cannot store so wide an ID. Their failed conversion must leave the held rows in
  // place and nothing behind in the workspace, as the next two checks show.
  EXPECT_EQ(query<ISelectionSetImpl>(selection)->ConvertToIDs(),
            GetParam() == CLSID_FIDSetSelection ? S_OK : error::ValueTooWide);
  EXPECT_EQ(idsOf(selection), (Oids{1, kWide}));
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

TEST_P(EverySelectionTest, RowModeShowsWhatSqlHasChanged) {
  plant(3);
  const auto selection = rowsOf({1, 2, 3});
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Trees SET Height = 70")), S_OK);
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"DELETE FROM Trees WHERE OBJECTID = 2")), S_OK);
  // A search in row mode reads the current values, so it shows the new height and skips the row
  // that SQL deleted.
  const auto cursor = searchIn(selection);
  EXPECT_EQ(valueOf(next(cursor), kHeight).lVal, 70);
  // The first row was taken by the line above, so just tree 3 is left.
  EXPECT_EQ(oidsOf(cursor), Oids{3});
  EXPECT_EQ(countOf(selection), 3) << "no event reports such a deletion";
  // Only Refresh brings the count and the IDs into line with a deletion made by SQL.
  ASSERT_EQ(selection->Refresh(), S_OK);
  EXPECT_EQ(idsOf(selection), (Oids{1, 3}));
}

// Odd trees are deleted and even ones updated through the cursor. In the second case tree 9
// matches the filter but is not selected, and trees 7 and 8 are selected but do not match, so all
// three must stay untouched.
TEST_P(EverySelectionTest, AnUpdateCursorWritesOnlySelectedRowsThatMatch) {
  plant(20);
  const struct {
    vornSelectionType type;
    Ref<IQueryFilter> filter;
    Oids selected, deleted, updated;
  } cases[] = {
      {vornSelectionTypeRows, nullptr, range(1, 4), {1, 3}, {2, 4}},
      {vornSelectionTypeRows, among({5, 6, 9}), range(5, 8), {5}, {6}},
      {vornSelectionTypeIDs, where(u"Height > 12"), range(11, 14), {13}, {14}},
  };
  for (const auto& each : cases) {
    const auto selection = select(GetParam(), among(each.selected), each.type);
    Ref<ICursor> cursor;
    ASSERT_EQ(query<ISelectionSet2>(selection)->Update(each.filter.get(), VARIANT_FALSE, cursor.out()), S_OK);
    while (const auto row = next(cursor)) {
      // Kind is otherwise 0 to 9, so -1 marks exactly the rows this cursor wrote.
      setValue(row, kKind, -1);
      ASSERT_EQ(oidOf(row) % 2 ? cursor->DeleteRow() : cursor->UpdateRow(row.get()), S_OK) << lastError();
      countOf(selection);  // drops the deleted row, which must not disturb the cursor
    }
    // Past the last row there is no current row to delete.
    EXPECT_EQ(cursor->DeleteRow(), E_FAIL);
    EXPECT_EQ(countOf(selection), std::ssize(each.selected) - std::ssize(each.deleted));
    EXPECT_EQ(count(trees, among(each.deleted)), 0);
    EXPECT_EQ(oidsOf(search(trees, among(each.selected, u"Kind = -1"))), each.updated);

    cursor = searchIn(selection);
    // The cursor of a plain search is for reading only, so it refuses an update.
    EXPECT_EQ(cursor->UpdateRow(next(cursor).get()), error::CursorOperationNotSupported);
    EXPECT_TRUE(query<IFeatureCursor>(cursor));
  }
  // Trees 2, 4, 6 and 14. Looking at the whole table catches writes outside the selections.
  EXPECT_EQ(count(trees, where(u"Kind = -1")), 4);
}

// Makes the first table call of an action fail, then the second, and so on, until the action runs
// through without reaching the failing call. After each failure the selection must be as it was
// before.
TEST_P(EverySelectionTest, AFailingTableChangesNothing) {
  plant(6);
  const auto table = wrap(trees);
  using Selection = const Ref<ISelectionSet>&;
  // Init runs here on a selection already in use, so a failure must bring back or keep its old
  // rows.
  const auto init = [&](vornSelectionType type) {
    return [&, type](Selection s) {
      return query<ISelectionSetImpl>(s)->Init(table.get(), among({4, 5}).get(), type, vornSelectionOptionAll, nullptr);
    };
  };
  const auto readAll = [](Selection s) {
    Ref<ICursor> cursor;
    HRESULT result = s->Search(where(u"Height > 0").get(), VARIANT_TRUE, cursor.out());
    // Stops at the first result other than S_OK. The normal end of the rows also stops it, so the
    // caller tests with failed() rather than comparing to S_OK.
    for (Ref<IRow> row; result == S_OK;) result = cursor->NextRow(row.out());
    return result;
  };
  const std::function<HRESULT(Selection)> actions[] = {
      init(vornSelectionTypeIDs),
      init(vornSelectionTypeRows),
      readAll,
      [](Selection s) { return s->Add(4); },
      [](Selection s) {
        // If the table fails on either row, neither may be added.
        return addList(s, {4, 5});
      },
      [](Selection s) { return s->Refresh(); },
      [](Selection s) {
        Ref<ISelectionSet> result;
        return s->Select(where(u"Height > 1").get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr,
                         result.out());
      },
  };
  for (const auto& action : actions) {
    for (int call = 1;; ++call) {
      SCOPED_TRACE(testing::Message() << "action " << &action - actions << ", call " << call);
      // Built before failCall, so that its own table calls are not counted.
      auto selection = rowsOf({1, 2, 3}, table->table());
      table->failCall(call);
      const HRESULT result = action(selection);
      const bool hasFailed = table->hasFailed();
      // Switched off before the checks, which may call the table themselves.
      table->failCall(0);
      ASSERT_EQ(failed(result), hasFailed);
      if (!hasFailed) {
        // An action that never called the table would pass without testing a failure.
        EXPECT_GT(call, 1);
        break;
      }
      if (GetParam() == CLSID_FIDSetSelection) {
        // This class hands on the table's own error code; for the others some failure code is
        // enough.
        EXPECT_EQ(result, WrappedTable::kFailure);
      }
      EXPECT_EQ(idsOf(selection), range(1, 3));
      selection = nullptr;
      EXPECT_EQ(storedRows(), std::pair(0L, 0L));
    }
  }
}

TEST_P(EverySelectionTest, CursorsAndEnumeratorsOutliveTheirSelection) {
  plant(3);
  for (const auto type : {vornSelectionTypeRows, vornSelectionTypeIDs}) {
    // The selection is a temporary that is released at the end of this statement, so the cursor
    // has to keep what it needs alive. The enumerator below is obtained the same way.
    const auto cursor = searchIn(select(GetParam(), nullptr, type));
    Ref<IEnumIDs64> ids;
    ASSERT_EQ(query<ISelectionSet64>(select(GetParam(), among({2}), type))->get_IDs64(ids.out()), S_OK);
    EXPECT_EQ(oidsOf(cursor), range(1, 3));
    // The second pass shows that Reset works after the end was reached, where Next gives S_FALSE
    // and sets the ID to -1.
    for (int pass = 0; pass < 2; ++pass) {
      int64_t oid = 0;
      EXPECT_EQ(ids->Next(&oid), S_OK);
      EXPECT_EQ(oid, 2);
      EXPECT_EQ(ids->Next(&oid), S_FALSE);
      EXPECT_EQ(oid, -1);
      EXPECT_EQ(ids->Reset(), S_OK);
    }
  }
  // Checked after the loop, when the cursors and enumerators are released too, as they may hold
  // stored rows until then.
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

using TableSelectTest = TreesTest;

TEST_F(TableSelectTest, AFolderWorkspaceGivesFileSelectionsAndStoresNothing) {
  // Must come before plant(), which creates the table in the current workspace.
  workspace = newWorkspace(folder.file("folder.db"), CLSID_FolderWorkspaceFactory);
  plant(150);
  Ref<ISelectionSet> selection;
  ASSERT_EQ(trees->Select(nullptr, vornSelectionTypeRowsOrIDs, vornSelectionOptionAll, nullptr, selection.out()), S_OK);
  EXPECT_TRUE(query<IFileSelectionSetImpl>(selection));
  EXPECT_EQ(oidsOf(searchIn(selection)), range(1, 150));
  EXPECT_EQ(storedRows(), std::pair(0L, 0L));
}

// The tables of every kind that have ObjectIDs. Query tables and joined tables have tests of their own.
TEST_F(TableSelectTest, EveryKindOfTableSelectsItsRows) {
  // Selects from `table` in three ways and checks the class that answers. The table needs at least
  // two rows, because all[1] is used as the single match. IDs are compared sorted, as not every
  // kind of table promises an order.
  const auto expectSelects = [&](const Ref<ITable>& table, const Guid& kind) {
    const Oids all = oidsOf(search(table));
    for (const auto type : {vornSelectionTypeIDs, vornSelectionTypeRows, vornSelectionTypeRowsOrIDs}) {
      Ref<ISelectionSet> selection;
      ASSERT_EQ(table->Select(nullptr, type, vornSelectionOptionAll, nullptr, selection.out()), S_OK) << lastError();
      EXPECT_TRUE(implementationOf<Unknown>(selection.get(), kind));
      EXPECT_EQ(ask(*selection, &ISelectionSet::get_Target), table);
      EXPECT_EQ(sorted(idsOf(selection)), sorted(all));
      EXPECT_EQ(sorted(oidsOf(searchIn(selection))), sorted(all));
      ASSERT_EQ(table->Select(among({all[1]}).get(), type, vornSelectionOptionFirst, nullptr, selection.out()), S_OK);
      EXPECT_EQ(oidsOf(searchIn(selection)), Oids{all[1]});
    }
  };
  const struct {
    const char* file;
    Guid factory, kind;
  } workspaces[] = {{"local", CLSID_LocalWorkspaceFactory, CLSID_Selection},
                    {"server", CLSID_ServerWorkspaceFactory, CLSID_Selection},
                    {"personal", CLSID_PersonalWorkspaceFactory, CLSID_Selection},
                    {"sql", CLSID_SqlWorkspaceFactory, CLSID_Selection},
                    {"scratch", CLSID_ScratchWorkspaceFactory, CLSID_Selection},
                    {"folder", CLSID_FolderWorkspaceFactory, CLSID_FileSelection}};
  for (const auto& [file, factory, kind] : workspaces) {
    SCOPED_TRACE(file);
    workspace = newWorkspace(folder.file(file), factory);
    // One row above the limit, so even a selection asked for as rows goes past what Init holds in
    // memory.
    plant(101);
    EXPECT_TRUE(get(trees, &IVirtualTableImpl::get_EvaluatesFIDSet));
    expectSelects(trees, kind);
  }

  workspace = newWorkspace(folder.file("related.db"));
  plant(3);
  const auto crews = newTable(workspace, u"Crews", newFields({newField(u"OBJECTID", vornFieldTypeOID)}));
  insert(crews, {});
  const auto visits = newManyToMany(trees, crews, u"Visits", u"Tree", u"Crew");
  // Two relationships give the relationship table the two rows that expectSelects needs.
  for (const int64_t tree : {1, 3})
    ASSERT_EQ(visits->CreateRelationship(objectAt(trees, tree).get(), objectAt(crews, 1).get(), nullptr), S_OK);
  expectSelects(query<ITable>(visits), CLSID_Selection);

  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  ASSERT_EQ(definition->put_Tables(BString(u"Trees")), S_OK);
  ASSERT_EQ(definition->put_SubFields(BString(u"OBJECTID, Height")), S_OK);
  Ref<ITable> found;
  ASSERT_EQ(query<IWorkspaceQueryTable>(workspace)->OpenQueryTable(BString(u"Found"), definition.get(), found.out()),
            S_OK);
  expectSelects(found, CLSID_FIDSetSelection);

  // One ID beyond 32 bits is enough for an ordinary table to switch to FIDSet, the class that can
  // hold it as an ID.
  ASSERT_EQ(workspace->ExecuteSQL(BString(u"UPDATE Trees SET OBJECTID = 4294967297 WHERE OBJECTID = 2")), S_OK);
  expectSelects(trees, CLSID_FIDSetSelection);
}

TEST_F(TableSelectTest, ASelectionThatCannotBeMadeIsRefused) {
  plant(1);
  Ref<ISelectionSet> selection;
  for (const auto type : {vornSelectionTypeIDs, vornSelectionTypeGlobalIDs}) {
    ASSERT_EQ(trees->Select(nullptr, type, vornSelectionOptionAll, nullptr, selection.out()), S_OK);
    // Global IDs are answered by FIDSet, recognised by ISelectionSet3, which the other classes
    // lack.
    EXPECT_EQ(query<ISelectionSet3>(selection) != nullptr, type == vornSelectionTypeGlobalIDs);
    // `selection` still refers to the successful result above, so the check below shows that a
    // failure leaves null rather than the old selection.
    EXPECT_EQ(trees->Select(where(u"Missing = 1").get(), type, vornSelectionOptionAll, nullptr, selection.out()),
              error::ColumnNotFound);
    EXPECT_NE(lastError().find("Missing"), std::string::npos);
    EXPECT_FALSE(selection);
  }
  // Without an ObjectID field there is nothing to identify the rows by.
  const auto notes = newTable(workspace, u"Notes", newFields({newField(u"Text", vornFieldTypeString)}));
  EXPECT_EQ(notes->Select(nullptr, vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()),
            error::NoOidField);
}

}  // namespace
}  // namespace vorn

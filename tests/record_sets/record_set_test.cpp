/*
 * Tests how a record set holds rows that it owns or reads from a table, query or cursor, and how
 * its own rows move from memory to a scratch table. The move comes when a row exceeds the
 * in-memory limit, or when a caller asks for the table through `IRecordSet2::get_Table` or
 * `MaterializeTable`. Many tests therefore run the same steps with a low and a high limit and
 * expect equal results. The others cover transformers that change values on the way in or out, and
 * the transfer calls that rename, select or match fields. The rows mostly come from `visitSet` and
 * `Visits`, whose ids and values of N count up together, so a wrong row shows in `oidsOf` or in a
 * query such as N = ID.
 */
#include <functional>

#include <vorn/collection_classes.h>
#include <vorn/rasters.h>
#include <vorn/records.h>
#include <vorn/value_transformers.h>

#include "core/tables/cursors.h"
#include "core/tables/row_pump.h"
#include "record_sets/record_set_fixture.h"
#include "support/failing_memory.h"
#include "support/full_disk.h"

namespace vorn::stored {
namespace {

using RecordSetTest = RecordSetFixture;

// Keeps the text of each call in order, so a test can tell both how often the cleanup ran and
// which registration it ran for.
class Cleanup final : public Implements<Cleanup, ICleanupTarget> {
 public:
  static constexpr ClassInfo about{.name = u"Cleanup"};
  HRESULT CleanUp(BSTR text) noexcept override {
    calls.emplace_back(view(text));
    return S_OK;
  }
  Names calls;
};

// A cursor without rows whose source claims to have more.
class Counted final : public Implements<Counted, ReadingCursor, ICursorTotals> {
 public:
  static constexpr ClassInfo about{.name = u"Counted"};
  IFields* fields() const noexcept { return fields_.get(); }
  Ref<IRow> nextRow() { return nullptr; }
  // The total is 5 whatever is asked, although `nextRow` gives nothing. A limit check that relied
  // on the rows read could not find this source too long.
  HRESULT get_Total(int32_t, VARIANT* total) noexcept override { return answer(total, Variant(5.0)); }

 private:
  const Ref<IFields> fields_ = visitFields();
};

// An enumerator that is at its end from the first call: it returns S_FALSE and writes neither out
// parameter.
class NoIds final : public Implements<NoIds, IEnumIdsAndRows> {
 public:
  static constexpr ClassInfo about{.name = u"NoIds"};
  HRESULT Next(int64_t*, IRow**) noexcept override { return S_FALSE; }
};

// The query result is dereferenced at once, so the cursor has to be one that offers the record
// set's own cursor interface. The tests read the flag after they have read the cursor to its end.
bool isLimitExceeded(const Ref<ICursor>& cursor) {
  return ask(*query<IRecordSetCursorImpl>(cursor), &IRecordSetCursorImpl::get_LimitExceeded);
}

TEST_F(RecordSetTest, WithoutOwnRowsOrASourceItRefuses) {
  const auto set = emptyRecordSet();
  Ref<IFields> fields;
  Ref<ICursor> cursor;
  Ref<IRowBuffer> buffer;
  // Missing fields are reported with S_FALSE, which is not a failure code, while a search without
  // rows does fail.
  EXPECT_EQ(set->get_Fields(fields.out()), S_FALSE);
  EXPECT_EQ(set->Search(VARIANT_TRUE, cursor.out()), E_FAIL);
  // The set accepts an enumerator of ids as its source, but a search still fails afterwards.
  ASSERT_EQ(settings(set)->SetSourceIdEnumerator(make<NoIds, NoIds>().get(), visitFields().get()), S_OK);
  EXPECT_EQ(set->Search(VARIANT_TRUE, cursor.out()), E_FAIL);

  // The order matters: the set first gets rows of its own and then a source table in their place.
  // Insert and CreateRowBuffer must fail because of that source, although they would have worked
  // one step earlier.
  ASSERT_EQ(init(set)->CreateTable(visitFields().get()), S_OK);
  ASSERT_EQ(init(set)->SetSourceTable(seededTable(workspace, u"Things").get(), nullptr), S_OK);
  EXPECT_EQ(init(set)->Insert(cursor.out()), E_FAIL);
  EXPECT_EQ(init(set)->CreateRowBuffer(buffer.out()), E_FAIL);
  // A limit of 0 is refused, so 1 is the lowest that the tests below use to force rows into a
  // table.
  EXPECT_EQ(settings(set)->put_MaxInMemoryRows(0), E_INVALIDARG);
  EXPECT_EQ(settings(set)->put_ScratchTableName(BString(u"")), E_INVALIDARG);
}

TEST_F(RecordSetTest, ReadsATableAQueryOrACursor) {
  const auto table = seededTable(workspace, u"Things", {.rows = 4});
  // Four seeded rows have the ObjectIDs 3, 5, 7 and 9, and the filter drops the 3.
  const auto set = recordSetOf(table, where(u"OBJECTID > 4"));
  EXPECT_EQ(oidsOf(search(set)), (Oids{5, 7, 9}));
  EXPECT_TRUE(ask(*set, &IRecordSet2::get_HasShape));
  EXPECT_TRUE(query<IFeatureCursor>(search(set)));
  EXPECT_EQ(ask(*set, &IRecordSet2::get_Table), table);

  const auto definition = ask(*query<IWorkspaceOpen>(workspace), &IWorkspaceOpen::CreateQueryDefinition);
  check(definition->put_Tables(BString(u"Missing")));
  check(definition->put_SubFields(BString(u"Name")));
  // SetCursorSource reports the missing table straight away. SetCursorSourceEx with VARIANT_TRUE
  // accepts the same definition, and the failure comes only when the fields are asked for.
  EXPECT_EQ(init(set)->SetCursorSource(definition.get()), error::TableNotFound);
  ASSERT_EQ(settings(set)->SetCursorSourceEx(definition.get(), VARIANT_TRUE), S_OK);
  Ref<IFields> fields;
  EXPECT_EQ(set->get_Fields(fields.out()), E_FAIL);
  // The set works with the definition object itself, so correcting the table name here is enough
  // and the source is not set again.
  check(definition->put_Tables(BString(u"Things")));
  EXPECT_EQ(namesOf(ask(*set, &IRecordSet::get_Fields)), Names{u"Name"});
  // A query definition can be run again, so both searches find the four rows. The source cursor
  // below differs: the first search uses it up and the second finds nothing.
  for (int again = 0; again < 2; ++again) EXPECT_EQ(snapshotOf(set).size(), 4u);
  EXPECT_FALSE(ask(*set, &IRecordSet2::get_HasShape));
  EXPECT_EQ(ask(*set, &IRecordSet2::get_Table), nullptr);

  ASSERT_EQ(settings(set)->SetSourceCursor(search(table).get(), fieldsOf(table).get()), S_OK);
  EXPECT_EQ(oidsOf(search(set)), (Oids{3, 5, 7, 9}));
  EXPECT_EQ(oidsOf(search(set)), Oids{});
}

// An insert cursor belongs to the rows that existed when it was opened. Once the set has other
// rows, adding through it must fail with CursorInvalidated and not write to the new rows or to a
// dropped table.
TEST_F(RecordSetTest, AnInsertCursorEndsWithTheRowsThatItFills) {
  const auto table = seededTable(workspace, u"Things");
  const std::function<HRESULT(const Ref<IRecordSet2>&)> replacements[] = {
      [](auto& set) { return set->Detach(); },
      [](auto& set) { return init(set)->CreateTable(visitFields().get()); },
      [](auto& set) { return assign(set, visitSet(2)); },
      [&](auto& set) { return init(set)->SetSourceTable(table.get(), nullptr); },
      [&](auto& set) { return settings(set)->SetSourceCursor(search(table).get(), fieldsOf(table).get()); },
  };
  // With limit 1 the three rows are already in a scratch table when they are replaced, and with
  // 100 they are still in memory.
  for (const int limit : {1, 100})
    for (const auto& replace : replacements) {
      // The trace is the index of the replacement, since a lambda has no name to print.
      SCOPED_TRACE(&replace - replacements);
      const auto set = visitSet(3, limit);
      Visits visits(set);
      // This first add shows that the cursor worked before the replacement, so the later error can
      // only come from the replacement.
      ASSERT_EQ(visits.add(4), S_OK);
      ASSERT_EQ(replace(set), S_OK) << lastError();
      EXPECT_EQ(visits.add(5), error::CursorInvalidated);
    }
}

// Setting a source cursor needs no Detach first: the row that the set held is gone, and the search
// returns just the cursor's rows.
TEST_F(RecordSetTest, ACursorReplacesRowsInMemory) {
  const auto table = seededTable(workspace, u"Things", {.rows = 4});
  const auto set = visitSet(1);
  ASSERT_EQ(settings(set)->SetSourceCursor(search(table).get(), fieldsOf(table).get()), S_OK);
  EXPECT_EQ(oidsOf(search(set)), (Oids{3, 5, 7, 9}));
}

TEST_F(RecordSetTest, ARowInMemoryThatRefusesToBeStoredKeepsItsValues) {
  const auto set = visitSet(1);
  const auto row = next(search(set));
  // The change is made in the held row only. Store fails, and a new search still finds the 1 in
  // the set and not the 7.
  setValue(row, 1, 7);
  EXPECT_EQ(row->Store(), E_FAIL);
  EXPECT_EQ(valueOf(next(search(set)), 1).lVal, 1);
}

// A held row must find its record by identity, not by position or by id alone, because the rows
// may have moved to a table or share an id.
TEST_F(RecordSetTest, AHeldRowIsDeletedWhereverItsRecordSetKeepsItNow) {
  for (const bool keepsIds : {true, false}) {
    const auto set = visitSet(0);
    Visits visits(set);
    // The ids are 7, 8, 9 in the first pass and 7, 7, 9 in the second, where deleting by id could
    // hit the wrong one of two rows.
    for (const int64_t id : {7, keepsIds ? 8 : 7, 9}) ASSERT_EQ(visits.addWithId(id), S_OK) << lastError();
    const auto rows = search(set);
    // `again` is a second object for the same record as `first`, taken from a separate search.
    const auto first = next(rows), second = next(rows), third = next(rows), again = next(search(set));
    ASSERT_EQ(first->Delete(), S_OK) << lastError();
    // With the ids 7, 7, 9 this must not delete the other row with id 7, which `second` still
    // holds.
    EXPECT_EQ(again->Delete(), error::RowNotFound);
    // Asking for the table moves the two remaining rows out of memory. The rows held from before
    // must then act on the table: `again` still finds nothing, and `second` deletes its own record
    // there.
    const auto table = ask(*set, &IRecordSet2::get_Table);
    EXPECT_EQ(again->Delete(), error::RowNotFound);
    ASSERT_EQ(second->Delete(), S_OK) << lastError();
    EXPECT_EQ(oidsOf(search(set)), Oids{9});
    // The record disappears through the table, without the set's help, and the held row still has
    // to notice.
    check(getRow(table, 9)->Delete());
    EXPECT_EQ(third->Delete(), error::RowNotFound);
  }
}

TEST_F(RecordSetTest, AHeldRowThatItsRecordSetHasReplacedCannotBeChanged) {
  const std::function<HRESULT(const Ref<IRecordSet2>&)> replacements[] = {
      [](auto& set) { return set->Detach(); },
      [](auto& set) { return init(set)->CreateTable(visitFields().get()); },
      [](auto& set) { return assign(set, visitSet(2)); },
      [](auto& set) {
        // Here the set gets its own table as a filtered source and is then detached. N > 1 leaves
        // the records 2 and 3 of three, so the row that is deleted below has no counterpart, but
        // the changed one has.
        const auto own = ask(*set, &IRecordSet2::get_Table);
        check(init(set)->SetSourceTable(own.get(), where(u"N > 1").get()));
        return set->Detach();
      },
  };
  // The replacement is tried with no cursor open, with a search cursor open and with an insert
  // cursor open, since an open cursor may keep the old rows alive.
  const std::function<Ref<ICursor>(const Ref<IRecordSet2>&)> openCursors[] = {
      [](auto&) { return Ref<ICursor>(); },
      [](auto& set) { return search(set); },
      [](auto& set) { return ask(*init(set), &IRecordSetInit::Insert); },
  };
  for (const bool isStored : {false, true})
    for (const auto& replace : replacements)
      for (const auto& open : openCursors) {
        // A message writes a bool as a word, so the trace reads for example true31: stored rows,
        // fourth replacement, second way to open a cursor.
        SCOPED_TRACE(testing::Message() << isStored << (&replace - replacements) << (&open - openCursors));
        const auto set = visitSet(3, isStored ? 1 : 100);
        const auto rows = search(set);
        const auto deleted = next(rows), changed = next(rows);
        const auto cursor = open(set);
        ASSERT_EQ(replace(set), S_OK) << lastError();
        // Taken after the replacement, so it holds the new rows. These can have the same ids as
        // the old ones, and neither Delete nor Store on a held row may reach them.
        const Snapshot before = snapshotOf(set);
        EXPECT_EQ(deleted->Delete(), error::RowNotFound);
        setValue(changed, 1, 7);
        // The error depends on where the row was read: a row from the table is no longer found,
        // while a row from memory cannot be stored in any case.
        EXPECT_EQ(changed->Store(), isStored ? error::RowNotFound : E_FAIL);
        EXPECT_TRUE(sameRows(snapshotOf(set), before));
      }
}

TEST_F(RecordSetTest, AHeldRowInMemoryCannotBeDeletedOnceTheSetHasAnotherSource) {
  const auto table = newTable(workspace, u"Visits", visitFields());
  for (const bool readsCursor : {false, true}) {
    const auto set = visitSet(2);
    const auto row = next(search(set));
    // The new source table is empty, but the row must be refused because the set no longer keeps
    // it, whichever kind of source took over.
    check(readsCursor ? settings(set)->SetSourceCursor(search(table).get(), fieldsOf(table).get())
                      : init(set)->SetSourceTable(table.get(), nullptr));
    EXPECT_EQ(row->Delete(), error::RowNotFound) << readsCursor;
  }
}

// An id that was given once stays used, even if its row was deleted before the rows reached the
// table.
TEST_F(RecordSetTest, TheIdOfADeletedRowIsNotGivenAgainAfterTheMove) {
  for (const size_t deleted : {1, 3}) {
    const auto set = visitSet(3);
    std::vector<Ref<IRow>> rows;
    for (const auto cursor = search(set); const auto row = next(cursor);) rows.push_back(row);
    // Deletes from the end: for 1 the loop starts at index 2 and removes only row 3, for 3 it
    // starts at index 0 and removes them all.
    for (size_t i = 3 - deleted; i < 3; ++i) check(rows[i]->Delete());
    const auto table = ask(*set, &IRecordSet2::get_Table);
    EXPECT_EQ(count(table), 3 - deleted);
    // The next id is 4 in both cases. A table that counted on from the rows it received would give
    // 3 in the first case and 1 in the second.
    EXPECT_EQ(oidOf(createRow(table)), 4);
  }
}

TEST_F(RecordSetTest, TheRecordLimitCutsASearchShortAndSaysSo) {
  // The set has three rows. A negative limit means none and reads back as -1, so -5 returns all
  // three. A limit of 0 returns no row but reports the excess, and a limit of exactly 3 is not
  // exceeded.
  const struct {
    int32_t limit;
    size_t rows;
    bool isExceeded;
  } cases[] = {{-5, 3, false}, {0, 0, true}, {2, 2, true}, {3, 3, false}};
  const auto set = visitSet(3);
  for (const auto& each : cases) {
    check(init(set)->put_MaxRecordCount(each.limit));
    EXPECT_EQ(ask(*init(set), &IRecordSetInit::get_MaxRecordCount), std::max(each.limit, -1));
    const auto cursor = search(set);
    EXPECT_EQ(oidsOf(cursor).size(), each.rows) << each.limit;
    EXPECT_EQ(isLimitExceeded(cursor), each.isExceeded) << each.limit;
    // Flushing a cursor that only reads is allowed and does nothing that could fail.
    EXPECT_EQ(cursor->Flush(), S_OK);
  }

  const auto counted = emptyRecordSet();
  check(settings(counted)->SetSourceCursor(make<Counted, ICursor>().get(), visitFields().get()));
  // The source reports a total of 5 but has no rows. Only the limit 4 lies below that total, so
  // the flag has to come from the total here and not from the number of rows returned.
  for (const int32_t limit : {-1, 4, 5}) {
    check(init(counted)->put_MaxRecordCount(limit));
    const auto cursor = search(counted);
    EXPECT_EQ(next(cursor), nullptr);
    EXPECT_EQ(isLimitExceeded(cursor), limit == 4);
  }
}

// The cleanup belongs to one registration: it runs when a cursor reaches its end, or with the
// set's release if that never happened.
TEST_F(RecordSetTest, TheCleanupRunsOnceAfterTheLastRowOrAtDestruction) {
  const auto cleanup = make<Cleanup, Cleanup>();
  {
    const auto set = visitSet(1);
    check(settings(set)->SetCleanupTarget(cleanup.get(), BString(u"read")));
    const auto cursor = search(set);
    EXPECT_TRUE(next(cursor));
    EXPECT_EQ(cleanup->calls, Names{});
    // The first call finds the end and runs the cleanup, the second finds the end again and must
    // not repeat it.
    for (int again = 0; again < 2; ++again) EXPECT_FALSE(next(cursor));
    EXPECT_EQ(cleanup->calls, Names{u"read"});
    // A new registration after the first has run is due again. Nothing reads the set any more, so
    // this one runs when the block releases the set, which is why the last check stands outside
    // the block.
    check(settings(set)->SetCleanupTarget(cleanup.get(), BString(u"unread")));
  }
  EXPECT_EQ(cleanup->calls, (Names{u"read", u"unread"}));
}

// --- Spilling ------------------------------------------------------------------------------------

TEST_F(RecordSetTest, TheRowAfterTheTwoThousandthMovesAllToAScratchTable) {
  // Created without the helper, which would set a limit, so this tests the default of 2000.
  const auto set = query<IRecordSet2>(create<IRecordSet>(CLSID_RecordSet));
  check(init(set)->CreateTable(visitFields().get()));
  // Both cursors are opened while the rows are still in memory, and `other` adds nothing until
  // after the move.
  Visits visits(set), other(set);
  for (int n = 1; n <= 2000; ++n) ASSERT_EQ(visits.add(n), S_OK);
  // Row 2000 still fits. The limit is the highest number of rows that stay in memory, and the move
  // comes with row 2001.
  EXPECT_TRUE(equalValues(visits.oid, Variant(2000)));
  EXPECT_TRUE(isInMemory(set));

  ASSERT_EQ(visits.add(2001), S_OK) << lastError();
  EXPECT_TRUE(equalValues(visits.oid, Variant(2001)));
  EXPECT_EQ(tablesOf(scratch), Names{u"ScratchRecordSet"});
  // The cursor has to follow the rows into the table, even though another cursor caused the move.
  ASSERT_EQ(other.add(2002), S_OK) << "a cursor that was opened before the move";
  ASSERT_EQ(Visits(set).add(2003), S_OK);
  ASSERT_EQ(visits.cursor->Flush(), S_OK);
  // Counts the rows whose N equals their id. The result 2003 shows that no row was lost, doubled
  // or renumbered, whichever of the three cursors added it.
  EXPECT_EQ(count(ask(*set, &IRecordSet2::get_Table), where(u"N = ID")), 2003);
}

TEST_F(RecordSetTest, TheOwnTableGetsAFreeNameAndOutlivesTheSetOnlyOutsideScratch) {
  // The set of each round is released at the end of the round, but its table stays, because it
  // lies in an ordinary workspace. The next round therefore finds the name taken.
  for (int i = 0; i < 3; ++i) {
    const auto set = visitSet(1);
    check(settings(set)->putref_ScratchWorkspace(workspace.get()));
    check(settings(set)->put_ScratchTableName(BString(u"2019")));
    ASSERT_EQ(settings(set)->MaterializeTable(), S_OK) << lastError();
  }
  // A table name may not start with a digit, so 2019 becomes a2019, and further tables get 1 and 2
  // appended.
  EXPECT_EQ(tablesOf(workspace), (Names{u"a2019", u"a20191", u"a20192"}));
}

TEST_F(RecordSetTest, AReplacedScratchTableIsDeletedOnceNothingReadsIt) {
  const auto set = visitSet(3, 1);
  // The set now reads its own scratch table through a filter. The table must not be dropped as
  // replaced, since it is also the new source.
  check(init(set)->SetSourceTable(ask(*set, &IRecordSet2::get_Table).get(), where(u"N > 1").get()));
  EXPECT_EQ(oidsOf(search(set)), (Oids{2, 3}));
  check(assign(set, visitSet(2)));
  // The ending 1 shows that the new table was made while the first still held its name. The first
  // is gone by now, as nothing reads it.
  EXPECT_EQ(tablesOf(scratch), Names{u"ScratchRecordSet1"});

  // The open cursor keeps the replaced table alive: it can still read both rows, and the table is
  // deleted only when the cursor is released.
  auto cursor = search(set);
  check(init(set)->CreateTable(visitFields().get()));
  EXPECT_EQ(oidsOf(cursor), (Oids{1, 2}));
  cursor = nullptr;
  EXPECT_EQ(tablesOf(scratch), Names{});
}

TEST_F(RecordSetTest, WithoutMemoryAReleasedSetLeavesItsScratchTable) {
  // The temporary in the next statement lives until the end of the full expression, so the set is
  // released while allocations fail. The release must get through this, at the price of a table
  // left behind.
  auto set = visitSet(3, 1);
  (FailingMemory(0), set = nullptr);
  EXPECT_EQ(tablesOf(scratch), Names{u"ScratchRecordSet"});
  // No set owns the table any more, so the test deletes it itself.
  check(query<IDataset>(openTable(scratch, u"ScratchRecordSet"))->Delete());
}

TEST_F(RecordSetTest, IdsAreKeptAcrossTheMoveUnlessTheyAreMissingOrTaken) {
  // The limit is 2, so the third row causes the move. If the first row has 0 or -1, the whole set
  // is renumbered from 1. Otherwise given ids stay, a repeated 7 gets a substitute id, and -1
  // becomes the next free id: after 7 and 9 it is 10.
  const struct {
    Oids given, expected;
  } cases[] = {{{7, 9, 20, 30}, {7, 9, 20, 30}},
               {{0, 9, 20, 30}, {1, 2, 3, 4}},
               {{-1, -1, -1, 30}, {1, 2, 3, 4}},
               {{7, 7, 7, 8}, {7, RowPump::kFirstSubstituteId, RowPump::kFirstSubstituteId + 1, 8}},
               {{7, 9, -1, 1LL << 40}, {7, 9, 10, 1LL << 40}},
               // 0 is an id unless the first row has it; further rows with 0 get new ids.
               {{7, 0, 0, -1}, {7, 0, 8, 9}}};
  for (const auto& each : cases) {
    const auto set = visitSet(0, 2);
    Visits visits(set);
    for (const int64_t id : each.given) ASSERT_EQ(visits.addWithId(id), S_OK) << lastError();
    // The flush brings out an error of a pending row here, before the ids are compared.
    check(visits.cursor->Flush());
    EXPECT_EQ(oidsOf(search(set)), each.expected);
  }
}

TEST_F(RecordSetTest, RowsKeepTheirOrderOnBothSidesOfTheLimit) {
  // The ids are out of order on purpose, because a table read by id would return 2 first. With
  // limit 1 the move comes at the second row, with 4 at the fifth, and with 6 only when the table
  // is asked for.
  const Oids given = {4, 9, 2, 20, 30, 5};
  for (const int32_t limit : {1, 4, 6}) {
    const auto set = visitSet(0, limit);
    for (const int64_t id : given) check(Visits(set).addWithId(id));
    EXPECT_EQ(oidsOf(search(set)), given) << limit;

    // Rows that a client writes through the table are neither missed nor returned twice.
    const auto table = ask(*set, &IRecordSet2::get_Table);
    // From the six rows, 2 and 20 are removed, 20 is added again with its id, and a new row gets
    // 31, one above the highest id. Six rows remain, and their order no longer counts.
    check(getRow(table, 2)->Delete());
    check(getRow(table, 20)->Delete());
    check(Visits(set).addWithId(20));
    check(createRow(table)->Store());
    EXPECT_THAT(oidsOf(search(set)), testing::UnorderedElementsAre(4, 9, 20, 30, 5, 31)) << limit;
  }
}

TEST_F(RecordSetTest, AnOrderedQueryKeepsItsOrderWhenItIsClonedOrDetached) {
  // One row more than the default limit, so the detached rows have to go into a table and their
  // order must survive there too. The query returns 4003 first and 3 last, the reverse of the
  // order by id.
  const auto table = seededTable(workspace, u"Things", {.rows = 2001});
  const auto set = recordSetOf(table, ordered(u"", u"ORDER BY OBJECTID DESC"));
  const Oids expected = oidsOf(search(set));
  ASSERT_GT(expected.front(), expected.back());
  check(set->Detach());
  EXPECT_TRUE(query<IFeatureCursor>(search(set)));
  EXPECT_EQ(oidsOf(search(set)), expected);
  EXPECT_EQ(oidsOf(search(cloneOf(set))), expected);
}

// The move is all or nothing: if a row cannot be copied, the set must stay as it was, with no
// partial table left in the workspace.
TEST_F(RecordSetTest, AFailedMoveLeavesTheRowsInMemoryAndNoTable) {
  // The set is exactly full, so each further add starts a move.
  const auto set = visitSet(1500, 1500);
  check(settings(set)->putref_ScratchWorkspace(workspace.get()));
  const Snapshot before = snapshotOf(set);
  // A value that the table refuses, in the first, a middle and the last row.
  const auto memory = query<IMemTableImpl>(ask(*settings(set), &IRecordSetInitImpl::get_Table));
  // A failure at index 0 comes before anything is copied, one at 1499 after nearly everything is,
  // so the undoing is tested at both extremes.
  for (const int64_t index : {0, 700, 1499}) {
    Ref<IRow> row;
    check(memory->GetRow(index, row.out()));
    // A row marked as deleted makes the copy fail. The add that set off the move returns that
    // error, and its own row must not stay in the set either.
    check(query<IRowImpl>(row)->MarkDeleted());
    EXPECT_EQ(Visits(set).add(0), error::FeatureDeleted);
    // The mark has to go before the comparison, since the snapshot reads this row as well.
    check(query<IRowSetup>(row)->ClearDeleted());
    EXPECT_TRUE(sameRows(snapshotOf(set), before));
    EXPECT_EQ(tablesOf(workspace), Names{});
  }
  {
    // The full disk ends with this block, so the same call can succeed below.
    const FullDisk full(1);
    EXPECT_TRUE(failed(settings(set)->MaterializeTable()));
  }
  EXPECT_TRUE(isInMemory(set));
  ASSERT_EQ(settings(set)->MaterializeTable(), S_OK) << lastError();
  EXPECT_TRUE(sameRows(snapshotOf(set), before));
  // The table has the plain name without a number, so none of the failed moves left one behind
  // that occupied it.
  EXPECT_EQ(tablesOf(workspace), Names{u"ScratchRecordSet"});
}

TEST_F(RecordSetTest, ACallerThatNeverFlushesSeesItsRowsOrAFailure) {
  const auto set = visitSet(2, 1);
  // An optional lets the test destroy the writer at a chosen moment, while the disk is full.
  std::optional<Visits> visits(set);
  Ref<ICursor> cursor;
  check(visits->add(3));
  // Row 3 was not flushed by the caller. The search has to write out what open insert cursors hold
  // before it reads.
  EXPECT_EQ(oidsOf(search(set)), (Oids{1, 2, 3}));

  check(visits->add(4));
  {
    const FullDisk full(0);
    // Row 4 was accepted by the add but cannot be written, so the search must fail and not return
    // a result that lacks it.
    EXPECT_EQ(set->Search(VARIANT_TRUE, cursor.out()), error::DatabaseError);
  }
  // The cursor that added the row learns of the loss too, although the search has already reported
  // it.
  EXPECT_EQ(visits->cursor->Flush(), error::DatabaseError);

  check(visits->add(5));
  {
    const FullDisk full(0);
    // A destructor cannot return an error, so the loss of row 5 is kept by the set and reported by
    // the next search. That happens once: the search after it succeeds with the three rows that
    // were written.
    visits.reset();
  }
  EXPECT_EQ(set->Search(VARIANT_TRUE, cursor.out()), error::DatabaseError);
  EXPECT_EQ(oidsOf(search(set)), (Oids{1, 2, 3}));
}

TEST_F(RecordSetTest, OtherSetsComeAndGoInTheScratchWorkspaceDuringALoad) {
  const auto set = visitSet(2, 1);
  // The table of this set is held in load mode while other sets create and drop their tables in
  // the same workspace.
  LoadMode loading(ask(*set, &IRecordSet2::get_Table).get());
  Visits visits(set);
  for (int n = 3; n <= 5; ++n) {
    ASSERT_EQ(visits.add(n), S_OK) << lastError();
    // The temporary set has three rows and a limit of 1, so it makes a scratch table of its own,
    // which goes again with the set in this same statement.
    EXPECT_EQ(oidsOf(search(visitSet(3, 1))), (Oids{1, 2, 3}));
  }
  loading.finish();
  // Two rows from the start and three from the loop make five, each with its own number as id.
  EXPECT_EQ(count(ask(*set, &IRecordSet2::get_Table), where(u"N = ID")), 5);
}

TEST_F(RecordSetTest, UnnamedRepeatedAndRasterFieldsSurviveTheMoveAndAClone) {
  const auto picture = newField(u"Field1", vornFieldTypeRaster);
  check(picture->putref_RasterDef(create<IRasterDef>(CLSID_RasterDef).get()));
  const auto raster = create<IRasterValue>(CLSID_RasterValue);
  check(raster->SetBytes("pixels", 6));
  // N and n differ only in case, which a table cannot hold side by side, so the stored names must
  // differ from those that the set reports.
  const auto fields = newFields({newField(u"", vornFieldTypeInteger), newField(u"N", vornFieldTypeInteger),
                                 newField(u"n", vornFieldTypeInteger), picture});
  // Each field has a different value, so two fields that were mixed up by name would show.
  const std::vector<Variant> values{1, 2, 3, raster};
  // Two rows are inserted: with limit 1 the second one causes the move, with 2 both stay in
  // memory.
  for (const int32_t limit : {1, 2}) {
    const auto set = emptyRecordSet(limit);
    check(init(set)->CreateTable(fields.get()));
    const auto buffer = ask(*init(set), &IRecordSetInit::CreateRowBuffer);
    for (int32_t i = 0; i < 4; ++i) setValue(buffer, i, values[i]);
    for (int row = 0; row < 2; ++row)
      ASSERT_EQ(ask(*init(set), &IRecordSetInit::Insert)->InsertRow(buffer.get(), nullptr), S_OK) << lastError();
    for (const auto& each : {set, cloneOf(set)}) {
      const auto cursor = search(each);
      // The cursor must report the names as given, also when the table behind it uses others.
      EXPECT_EQ(namesOf(ask(*cursor, &ICursor::get_Fields)), namesOf(fields));
      int rows = 0;
      for (; const auto row = next(cursor); ++rows)
        for (int32_t i = 0; i < 4; ++i) EXPECT_TRUE(equalValues(valueOf(row, i), values[i])) << limit << ", " << i;
      EXPECT_EQ(rows, 2);
    }
  }
}

TEST_F(RecordSetTest, SetsKeepTheirOwnDomainsOfTheSameNameAcrossTheMove) {
  // The order of the cases matters, because domains stored by one case are still there for the
  // next. The second Kinds equals the first and shares it. The third has another range, so it is
  // stored under a new name, as is the text domain after it.
  const struct {
    vornFieldType type;
    Ref<IDomain> domain;
    bool keepsName;  // in the stored table
  } cases[] = {{vornFieldTypeInteger, newRange(u"Kinds", 1, 5), true},
               {vornFieldTypeInteger, newRange(u"Kinds", 1, 5), true},
               {vornFieldTypeInteger, newRange(u"Kinds", 7, 9), false},
               {vornFieldTypeString, newCodes(u"Kinds", {u"a"}, vornFieldTypeString), false},
               {vornFieldTypeString, newCodes(u"Letters", {u"a"}), true},
               {vornFieldTypeString, newCodes(u"Letters", {u"b"}), false}};
  for (const auto& each : cases) {
    const auto field = newField(u"Kind", each.type);
    check(field->putref_Domain(each.domain.get()));
    const auto set = emptyRecordSet();
    check(init(set)->CreateTable(newFields({field}).get()));
    ASSERT_EQ(settings(set)->MaterializeTable(), S_OK) << lastError();
    // The set and its cursors report the domain as it was given. Only the stored table may show
    // another name.
    for (const auto& fields : {ask(*set, &IRecordSet::get_Fields), ask(*search(set), &ICursor::get_Fields)})
      EXPECT_TRUE(equalObjects(ask(*fieldIn(fields, 0), &IField::get_Domain).get(), each.domain.get()));
    const auto stored = ask(*fieldOf(ask(*set, &IRecordSet2::get_Table), u"Kind"), &IField::get_Domain);
    EXPECT_EQ(ask(*stored, &IDomain::get_Name).view() == ask(*each.domain, &IDomain::get_Name).view(), each.keepsName);
  }
}

TEST_F(RecordSetTest, AStoredShapeFieldGetsAHighPrecisionReferenceWithTheSameGrid) {
  const auto low = reference(kUtm32);
  check(query<ISpatialReferencePrecision>(low)->put_IsHighPrecision(VARIANT_FALSE));
  // A resolution of 0.25 is set on the low precision reference, so the test can tell whether the
  // conversion keeps the grid or picks a default one.
  check(query<ISpatialReferenceResolution>(low)->put_XYResolution(0.25));
  const auto shape = newShapeField(u"Shape", vornGeometryPoint, low);
  const auto set = emptyRecordSet();
  check(init(set)->CreateTable(newFields({newField(u"ID", vornFieldTypeOID), shape}).get()));

  const auto stored = ask(*query<IGeoDataset>(ask(*set, &IRecordSet2::get_Table)), &IGeoDataset::get_SpatialReference);
  EXPECT_TRUE(get(stored, &ISpatialReferencePrecision::get_IsHighPrecision));
  EXPECT_EQ(get(stored, &ISpatialReferenceResolution::get_XYResolution), 0.25);
  // The caller's reference stays as it was, so the conversion has to work on a copy.
  EXPECT_FALSE(get(low, &ISpatialReferencePrecision::get_IsHighPrecision));

  // A geometry field without a definition is accepted in memory, and the error comes only when a
  // table must be made from it.
  check(init(set)->CreateTable(newFields({newField(u"Shape", vornFieldTypeGeometry)}).get()));
  EXPECT_EQ(settings(set)->MaterializeTable(), error::NoGeometryDef);
}

// --- Transformers --------------------------------------------------------------------------------

class TransformedSetTest : public RecordSetFixture {
 protected:
  // Moves the field Seen nine hours ahead.
  static Ref<IUnknown> toTokyo() {
    // The first reference stays as it was created and serves as UTC, and the second gets the zone,
    // so each pass through the transformer adds nine hours.
    const auto utc = create<ITimeReference>(CLSID_TimeReference), tokyo = create<ITimeReference>(CLSID_TimeReference);
    check(tokyo->put_TimeZoneName(BString(u"Asia/Tokyo")));
    const auto transformer = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
    check(transformer->SetTimeFields(BString(u"Seen"), nullptr, utc.get(), tokyo.get(), nullptr));
    return transformer;
  }
  static std::vector<double> hoursOf(const Ref<IRecordSet2>& set) {
    std::vector<double> hours;
    // Dates count in days, so the distance from midnight times 24 gives hours: 0.375 days are 9.
    // One pass through the transformer shows as 9, two as 18.
    for (const auto& row : snapshotOf(set)) hours.push_back((row.at(u"Seen").date - Visits::kMidnight) * 24);
    return hours;
  }
};

TEST_F(TransformedSetTest, OwnRowsAreTransformedOnceOnEitherSideOfTheLimit) {
  for (const int rows : {2, 3, 4, 6}) {
    const auto set = emptyRecordSet(3);
    // Two transformers are attached, so a row that passes both exactly once is 18 hours ahead.
    check(settings(set)->AttachListeners(toTokyo().get(), toTokyo().get()));
    check(init(set)->CreateTable(visitFields().get()));
    Visits visits(set);
    // The last row comes through a second cursor. With four rows it is that cursor which causes
    // the move, while with six the first cursor does so at its fourth row.
    for (int n = 1; n < rows; ++n) check(visits.add(n));
    check(Visits(set).add(rows));
    EXPECT_EQ(isInMemory(set), rows <= 3);
    const std::vector<double> expected(rows, 18);
    // Reading again must still give 18. More would mean that the values are transformed on reading
    // as well as on adding.
    for (int again = 0; again < 2; ++again) EXPECT_EQ(hoursOf(set), expected);
    EXPECT_EQ(hoursOf(cloneOf(set)), expected);
    // The caller's buffer keeps midnight, so the transformer may change only a copy of it.
    // Otherwise the next add from the same buffer would start from a shifted time.
    EXPECT_EQ(valueOf(visits.buffer, 2).date, Visits::kMidnight);
  }
}

TEST_F(TransformedSetTest, ADetachAppliesATransformerThatWasAttachedAfterTheRows) {
  for (const int32_t limit : {1, 2}) {
    const auto set = visitSet(2, limit);
    check(settings(set)->AttachListener(toTokyo().get()));
    // The rows were added before the transformer was attached, so the first Detach moves them to
    // 9. The second must leave them there and not reach 18.
    for (int again = 0; again < 2; ++again) {
      ASSERT_EQ(set->Detach(), S_OK) << lastError();
      EXPECT_EQ(hoursOf(set), (std::vector<double>{9, 9}));
    }
  }
}

TEST_F(TransformedSetTest, ASourceTableIsTransformedAsItIsRead) {
  const auto source = visitSet(2);
  const auto set = recordSetOf(ask(*source, &IRecordSet2::get_Table));
  check(settings(set)->AttachListener(toTokyo().get()));
  // The source keeps its values, so each search transforms them afresh and gets 9, and the source
  // itself still reads 0.
  for (int again = 0; again < 2; ++again) EXPECT_EQ(hoursOf(set), (std::vector<double>{9, 9}));
  EXPECT_EQ(hoursOf(source), (std::vector<double>{0, 0}));
}

TEST_F(TransformedSetTest, ARowThatATransformerRefusesIsNotAdded) {
  const auto broken = create<ITimeValueTransformer>(CLSID_TimeValueTransformer);
  // The refused call leaves the transformer without settings, and it then fails for each row that
  // it is given.
  EXPECT_EQ(broken->SetTimeFields(BString(u"Seen"), nullptr, nullptr, nullptr, nullptr), E_INVALIDARG);
  const auto set = emptyRecordSet();
  check(settings(set)->AttachListener(broken.get()));
  check(init(set)->CreateTable(visitFields().get()));
  EXPECT_EQ(Visits(set).add(1), E_INVALIDARG);
  // The same refusal is tested for a table, where the row must be turned down before it is
  // written.
  check(settings(set)->MaterializeTable());
  EXPECT_EQ(Visits(set).add(1), E_INVALIDARG);
  EXPECT_EQ(oidsOf(search(set)), Oids{});
}

// --- Fields --------------------------------------------------------------------------------------

TEST_F(RecordSetTest, InitFromFieldsMakesNamesValidAndMapsThemBack) {
  // Kept apart from the collection so that the test can see later whether this very object was
  // renamed.
  const auto id = newField(u"T.ID", vornFieldTypeOID);
  const auto fields = newFields({id, newField(u"select", vornFieldTypeString), newField(u"2nd", vornFieldTypeDouble),
                                 newField(u"Fine", vornFieldTypeInteger), newField(u"max(\"N\")", vornFieldTypeDouble),
                                 newField(u"\"N\"", vornFieldTypeDouble)});
  // Read before the call, because InitFromFields changes the names in the collection that it is
  // given.
  const Names given = namesOf(fields);
  const auto fine = fieldIn(fields, 3);
  const auto set = emptyRecordSet();
  Ref<IPropertySet> map;
  ASSERT_EQ(transfer(set)->InitFromFields(fields.get(), map.out()), S_OK) << lastError();

  const Names valid = namesOf(fields);
  EXPECT_EQ(namesOf(ask(*set, &IRecordSet::get_Fields)), valid);
  for (size_t i = 0; i < valid.size(); ++i) {
    Variant original;
    // The map leads from the valid name to the original one, so a caller can look up what a field
    // of the set was called.
    ASSERT_EQ(map->GetProperty(BString(valid[i]), original.out()), S_OK);
    EXPECT_EQ(view(original.bstrVal), given[i]);
  }
  EXPECT_EQ(ask(*fieldIn(fields, 0), &IField::get_Type), vornFieldTypeOID);
  EXPECT_EQ(ask(*id, &IField::get_Name).view(), u"T.ID") << "a table may share the field";
  // A field whose name was already valid stays the same object, while a renamed one is replaced in
  // the collection by a copy.
  EXPECT_EQ(fieldIn(fields, 3), fine);
  Ref<ITable> saved;
  // Saving to a real workspace proves the names valid by the rules of the store and not just by
  // those of the set.
  EXPECT_EQ(set->SaveAsTable(workspace.get(), BString(u"Valid"), saved.out()), S_OK) << lastError();
}

struct Output {
  explicit Output(const Ref<IRecordSet2>& set) {
    Variant array;
    // The call fills in the bare array pointer, so the variant gets its type only afterwards, when
    // the call has succeeded.
    check(transfer(set)->GetOutputFields(0, cursor.out(), fields.out(), &array.parray, &isChanged));
    array.vt = VT_ARRAY | VT_I4;
    std::ranges::copy(elementsOf<int32_t>(array), std::back_inserter(indexes));
  }
  Ref<ICursor> cursor;
  Ref<IFields> fields;
  // The position of each output field among the cursor's fields, so 0, 2, 1 means ID, Seen, N for
  // the table of visits.
  std::vector<int32_t> indexes;
  // Set if the call had to rewrite the filter's list of subfields.
  VARIANT_BOOL isChanged = VARIANT_FALSE;
};

TEST_F(RecordSetTest, TheOutputFieldsFollowTheSubfieldsAndIncludeTheObjectId) {
  const auto table = newTable(workspace, u"Visits", visitFields());
  insert(table, {{}, 5, Variant::ofDate(1)});
  // ID is put in front when the list lacks it, as in Seen, N, where the positions become 0, 2, 1.
  // Case and quotes do not hide it, but the qualified Visits.ID does, so ID is added there and the
  // repeat dropped from the output. A distinct query gets no ID, since that would make each row
  // different.
  const struct {
    const char16_t *subfields, *after;
    std::vector<int32_t> indexes;
    const char16_t* prefix = u"";
  } cases[] = {{u"*", u"*", {0, 1, 2}},
               {u"Visits.*", u"Visits.*", {0, 1, 2}},
               {u"Seen, N", u"ID,Seen, N", {0, 2, 1}},
               {u"N,id", u"N,id", {1, 0}},
               {u"ID,N,ID", u"ID,N", {0, 1}},
               {u"N,\"ID\"", u"N,\"ID\"", {1, 0}},
               {u"Visits.N,Visits.ID", u"ID,Visits.N,Visits.ID", {0, 1}},
               {u"N", u"N", {1}, u" distinct "}};
  for (const auto& each : cases) {
    SCOPED_TRACE(toUtf8(each.subfields));
    const auto filter = where(u"", each.subfields);
    check(query<IQueryFilterDefinition2>(filter)->put_PrefixClause(BString(each.prefix)));
    const Output output(recordSetOf(table, filter));
    // The call changes the caller's own filter, and the flag below is set exactly when the text
    // differs from before.
    EXPECT_EQ(ask(*filter, &IQueryFilter::get_SubFields).view(), each.after);
    EXPECT_EQ(output.isChanged != VARIANT_FALSE, std::u16string_view(each.after) != each.subfields);
    ASSERT_EQ(output.indexes, each.indexes);
    const auto row = next(output.cursor);
    for (size_t i = 0; i < each.indexes.size(); ++i) {
      EXPECT_EQ(namesOf(output.fields)[i], namesOf(visitFields())[each.indexes[i]]);
      // An empty value would mean that the position points to a field that the query did not
      // fetch.
      EXPECT_NE(valueOf(row, each.indexes[i]).vt, VT_EMPTY);
    }
  }

  const auto set = emptyRecordSet();
  check(settings(set)->SetSourceCursor(search(table, where(u"", u"Seen")).get(), fieldsOf(table).get()));
  EXPECT_EQ(namesOf(Output(set).fields), Names{u"Seen"}) << "fields that were not fetched";
  // This cursor has fetched everything, so the filter alone decides which fields come out and in
  // what order.
  check(settings(set)->SetSourceCursorWithFilter(search(table).get(), fieldsOf(table).get(),
                                                 where(u"", u"ID,Visits.N").get()));
  EXPECT_EQ(namesOf(Output(set).fields), (Names{u"ID", u"N"}));
  check(settings(set)->SetSourceCursorWithFilter(search(table).get(), fieldsOf(table).get(),
                                                 where(u"", u"ID,Missing,N").get()));
  SAFEARRAY* indexes = nullptr;
  VARIANT_BOOL isChanged = VARIANT_FALSE;
  // No cursor is asked for here, and the unknown name must still be found out.
  EXPECT_EQ(transfer(set)->GetOutputFields(0, nullptr, Ref<IFields>().out(), &indexes, &isChanged),
            error::ColumnNotFound);
}

TEST_F(RecordSetTest, TheOutputShapeFieldHasACopyOfTheOutputReference) {
  const auto table = seededTable(workspace, u"Things");
  const auto filter = where(u"", u"OBJECTID,Shape");
  const auto wanted = reference(kWgs84);
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), wanted.get()));
  const auto referenceOf = [](const Ref<IField>& field) {
    return ask(*ask(*field, &IField::get_GeometryDef), &IGeometryDef::get_SpatialReference);
  };
  const auto written = referenceOf(fieldIn(Output(recordSetOf(table, filter)).fields, 1));
  // A different object with the same code: the output field must not share the caller's reference,
  // as a later change to one would reach the other.
  EXPECT_NE(written, wanted);
  EXPECT_EQ(get(written, &ISpatialReference::get_FactoryCode), 4326u);
  // The table's own field still has its UTM reference, so the output field cannot be the one from
  // the table.
  EXPECT_EQ(get(referenceOf(fieldOf(table, u"Shape")), &ISpatialReference::get_FactoryCode), 32632u);
}

TEST_F(RecordSetTest, RecordsAreAddedByFieldNameWithTheirIds) {
  // The fields come in another order than in the set, Other does not exist there, and Seen is
  // missing. Copying by position would put N into ID.
  const auto reordered = newFields({newField(u"N", vornFieldTypeInteger), newField(u"Other", vornFieldTypeString),
                                    newField(u"ID", vornFieldTypeOID)});
  const auto records = create<IRecordArray>(CLSID_RecordArray);
  for (const int32_t id : {10, 20, 30}) {
    const auto record = create<IRecord>(CLSID_Record);
    // Each N is one above its id, such as 11 for 10, so swapped fields are noticed by the query at
    // the end.
    for (const Variant& value : {Variant(id + 1), Variant(u"x"), Variant(id)}) check(record->AddValue(&value));
    check(records->Add(record.get()));
  }
  // With limit 2 the third record causes the move in the middle of the call, with 3 the records
  // stay in memory until the table is asked for.
  for (const int32_t limit : {2, 3}) {
    const auto set = visitSet(0, limit);
    ASSERT_EQ(transfer(set)->AddRecords(reordered.get(), 0, records.get()), S_OK) << lastError();
    EXPECT_EQ(oidsOf(search(set)), (Oids{10, 20, 30}));
    EXPECT_EQ(count(ask(*set, &IRecordSet2::get_Table), where(u"N = ID + 1 AND Seen IS NULL")), 3);
  }
}

}  // namespace
}  // namespace vorn::stored

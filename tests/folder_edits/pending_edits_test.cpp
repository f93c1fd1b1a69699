// What pending edits survive, and what they keep others from changing.
#include <numeric>
#include <thread>

#include "datasets/listed.h"
#include "folder_edits/folder_edits.h"
#include "support/disk_syncs.h"
#include "support/failing_memory.h"

namespace vorn {
namespace {

using namespace stored;

// Checks edits made between StartEditing and StopEditing of a folder workspace, which stay pending
// until StopEditing(VARIANT_TRUE) saves them or StopEditing(VARIANT_FALSE) drops them. The tests
// plant trees with known heights, edit them directly or inside an edit operation, and compare what
// the session reads with what is stored or what a second client may see and do. Pending edits of
// Trees are kept as records in the table Trees_DELTA, so that a later session can pick them up.
// The last tests read search results in pages or row by row while the same rows are being edited.
TEST(PendingEditsTest, OnlySavingThemWaitsForTheDisk) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = plantTrees(workspace, 20);
  const auto syncsOf = [](const std::function<void()>& action) {
    const int before = diskSyncs();
    action();
    return diskSyncs() - before;
  };
  const auto edit = editOf(workspace);
  check(edit->StartEditing());
  // Goes through bulk updates, single updates, an insert and both ways of deleting, and then
  // undoes and redoes them as one operation. Rows 1 to 3 are updated before they are deleted, so
  // records that already exist are changed too.
  const auto editTrees = [&] {
    operate(edit, [&] {
      setHeights(trees, {}, 5);
      for (int32_t i = 1; i < 5; ++i) setValue(getRow(trees, i), kHeight, 7);
      addTree(trees, 1);
      check(getRow(trees, 1)->Delete());
      check(trees->DeleteSearchedRows(among({2, 3}).get()));
    });
    check(edit->UndoEditOperation());
    check(edit->RedoEditOperation());
  };
  EXPECT_EQ(syncsOf(editTrees), 0);
  const auto addDomain = [&] { stored::addDomain(workspace, newRange(u"Heights", 0, 9)); };
  EXPECT_GE(syncsOf(addDomain), 1) << "a change that is not a pending edit";
  // The domain was synced at once, but that must not turn the edits that follow it in the same
  // session into synced ones.
  EXPECT_EQ(syncsOf([&] { addTree(trees, 1); }), 0);
  EXPECT_GE(syncsOf([&] { check(edit->StopEditing(VARIANT_TRUE)); }), 1);
  EXPECT_GE(syncsOf([&] { addTree(trees, 1); }), 1);
}

TEST(PendingEditsTest, EditingATableCostsTheSameOnceOthersWereEdited) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto edit = editOf(workspace);
  std::vector<Ref<ITable>> tables;
  for (const char16_t* name : {u"Oaks", u"Elms", u"Limes", u"Pines", u"Firs", u"Yews", u"Figs", u"Planes"}) {
    tables.push_back(newTrees(workspace, name));
    addTree(tables.back(), 1);
  }
  // The undo brings the heights back, so that repeated calls start from the same rows and their
  // counts can be compared.
  const auto editOaks = [&] {
    operate(edit, [&] { setHeights(tables[0], {}, 5); });
    check(edit->UndoEditOperation());
  };
  // Opens and closes a session of its own, so it must not be called while one is open. That is why
  // the session below is stopped before the last count.
  const auto editAndSave = [&] {
    check(edit->StartEditing());
    editOaks();
    check(edit->StopEditing(VARIANT_TRUE));
  };
  // Counts by means of the failure injection: with INT32_MAX calls allowed none is expected to
  // fail, and made() tells how many there were. The action runs twice, so it must be repeatable.
  const auto allocationsOf = [](const std::function<void()>& action) {
    action();  // the first time fills caches
    const FailingCalls counted(Resource::ProcessMemory, INT32_MAX);
    action();
    return counted.made();
  };
  const int32_t ofSession = allocationsOf(editAndSave);
  check(edit->StartEditing());
  const int32_t ofOperation = allocationsOf(editOaks);
  operate(edit, [&] {
    for (const auto& table : tables) setHeights(table, {}, 7);
  });
  // The limit is one and a half times the first count: 200 allocations before would allow up to
  // 299 now. A cost that grew with each of the eight edited tables would go beyond it, while small
  // differences do not matter.
  EXPECT_LT(allocationsOf(editOaks), ofOperation * 3 / 2) << "with edits of the other tables in the same session";
  check(edit->StopEditing(VARIANT_TRUE));
  EXPECT_LT(allocationsOf(editAndSave), ofSession * 3 / 2) << "with edits of the other tables in an earlier session";
}

TEST(PendingEditsTest, NoClientCanChangeWhatTheyNeed) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto dataset = newFeatureDataset(workspace, u"Park");
  Ref<IFeatureClass> created;
  const auto fields = newFields({newField(u"OBJECTID", vornFieldTypeOID), newShapeField(u"Shape", vornGeometryPoint),
                                 newField(u"GlobalID", vornFieldTypeGlobalID),
                                 newField(u"Height", vornFieldTypeInteger), newField(u"Species", vornFieldTypeString)});
  check(dataset->CreateFeatureClass(BString(u"Trees"), fields.get(), nullptr, nullptr, kSimpleFeatureType, nullptr,
                                    nullptr, created.out()));
  const auto trees = query<ITable>(created);
  const int64_t a = addTree(trees, 1);
  check(editOf(workspace)->StartEditing());
  setHeights(trees, {}, 2);

  // Each kind of workspace opens the same file as another client, on a thread of its own. Changes
  // of the fields, deletion through the interface or by SQL, and deletion of the dataset around
  // the table are all refused while an edit of Trees is pending.
  for (const Guid& kind : {CLSID_LocalWorkspaceFactory, CLSID_ServerWorkspaceFactory, CLSID_FolderWorkspaceFactory}) {
    Ref<IWorkspace> other;
    std::thread([&] {
      other = openWorkspace(folder.file(), kind);
      const auto theirs = openTable(other, u"Trees");
      EXPECT_EQ(theirs->AddField(newField(u"More", vornFieldTypeInteger).get()), error::LockRefused);
      EXPECT_EQ(theirs->DeleteField(fieldOf(theirs, u"Species").get()), error::LockRefused);
      EXPECT_EQ(query<IDataset>(theirs)->Delete(), error::LockRefused);
      EXPECT_EQ(runSql(other, u"DROP TABLE Trees"), error::LockRefused);
      Ref<IFeatureDataset> park;
      check(query<IWorkspaceOpen>(other)->OpenFeatureDataset(BString(u"Park"), park.out()));
      EXPECT_EQ(park->Delete(), error::LockRefused);
      // The variable outlives the thread, so it is cleared here to release the workspace on the
      // thread that opened it. The other references are local to the lambda and go when it
      // returns.
      other = nullptr;
    }).join();
  }
  EXPECT_EQ(editOf(workspace)->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 2}}));
  // Once the edits are saved nothing needs the table any more, and the deletion that was refused
  // above succeeds.
  const auto other = openWorkspace(folder.file());
  EXPECT_EQ(query<IDataset>(openTable(other, u"Trees"))->Delete(), S_OK) << lastError();
}

TEST(PendingEditsTest, UndoneOnesStandInNobodysWay) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder), other = openWorkspace(folder.file(), CLSID_LocalWorkspaceFactory);
  const auto trees = newTrees(workspace);
  const int64_t a = addTree(trees, 1), b = addTree(trees, 2);
  const auto edit = editOf(workspace);
  check(edit->StartEditing());
  operate(edit, [&] {
    setHeights(trees, among({a}), 10);
    check(getRow(trees, b)->Delete());
  });
  check(edit->UndoEditOperation());
  const auto theirs = openTable(other, u"Trees");
  // The other client writes to both rows that the undone operation had touched. The session must
  // then read 99 for each: neither the undone height 10 nor the undone deletion of b may hide what
  // is stored.
  setHeights(theirs, {}, 99);
  EXPECT_EQ(heightsOf(trees), (Heights{{a, 99}, {b, 99}}));
  EXPECT_EQ(theirs->AddField(newField(u"More", vornFieldTypeInteger).get()), S_OK) << lastError();
  // An empty transaction that is aborted in the open session must not bring the undone edits back.
  // Saving afterwards has to succeed and leave the 99 of the other client in place.
  const auto transactions = query<ITransactions>(workspace);
  check(transactions->StartTransaction());
  check(transactions->AbortTransaction());
  EXPECT_EQ(edit->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 99}, {b, 99}}));
}

TEST(PendingEditsTest, OnlyTheirSessionCanChangeOrDropTheRecords) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder), other = openWorkspace(folder.file(), CLSID_LocalWorkspaceFactory);
  const auto trees = newTrees(workspace);
  const int64_t a = addTree(trees, 1);
  // Holds for the session's own workspace as well as for another client: the records can be read
  // and counted, but their table cannot be deleted, renamed or altered, nor its rows changed by
  // SQL. One edited tree makes one record.
  const auto attack = [&](const Ref<IWorkspace>& client) {
    const auto records = openTable(client, u"Trees_DELTA");
    EXPECT_EQ(count(records), 1) << "they can be read";
    EXPECT_EQ(query<IDataset>(records)->Delete(), error::LockRefused);
    EXPECT_EQ(query<IDataset>(records)->Rename(BString(u"Mine")), error::LockRefused);
    EXPECT_EQ(records->DeleteField(fieldOf(records, u"Height").get()), error::LockRefused);
    // The statements cover a drop, a delete, an update and an insert that replaces rows. One of
    // them spells the table in lower case, because the refusal must not depend on how the name is
    // written.
    for (const char16_t* sql :
         {u"DROP TABLE Trees_DELTA", u"DELETE FROM Trees_DELTA", u"UPDATE trees_delta SET Height = 7",
          u"REPLACE INTO Trees_DELTA SELECT * FROM Trees_DELTA"})
      EXPECT_EQ(runSql(client, sql), error::LockRefused) << toUtf8(sql);
  };
  // Tries the row interfaces instead of SQL, and is called for the other client only. The record
  // is fetched with the id of the tree it belongs to, and has Height at the same position as
  // Trees.
  const auto write = [&](const Ref<IWorkspace>& client) {
    const auto records = openTable(client, u"Trees_DELTA");
    EXPECT_EQ(records->DeleteSearchedRows(nullptr), error::LockRefused);
    EXPECT_EQ(records->Insert(VARIANT_FALSE, Ref<ICursor>().out()), error::LockRefused);
    const auto record = getRow(records, a);
    setValue(record, kHeight, 7);
    EXPECT_EQ(record->Store(), error::LockRefused);
    EXPECT_EQ(record->Delete(), error::LockRefused);
  };
  check(editOf(workspace)->StartEditing());
  setHeights(trees, {}, 10);
  attack(workspace);
  attack(other);
  write(other);
  EXPECT_EQ(editOf(workspace)->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 10}}));

  // The session is a temporary that goes without StopEditing, so its record stays behind in the
  // file. It must be as well protected as those of a live session, although no session is open
  // now.
  setHeights(tableOf(newSession(trees)), {}, 20);  // as a process that ends early
  attack(other);
  write(other);
  // The new session takes over the edit that was left behind, and saving it stores the height 20.
  // Only after that may the other client delete the table of records.
  const auto next = newSession(trees);
  EXPECT_EQ(next->StopEditing(VARIANT_TRUE), S_OK) << lastError();
  EXPECT_EQ(storedHeightsOf(trees), (Heights{{a, 20}}));
  EXPECT_EQ(query<IDataset>(openTable(other, u"Trees_DELTA"))->Delete(), S_OK) << lastError();
}

TEST(PendingEditsTest, AFailedEditLeavesNothing) {
  // An update, an insert and a deletion of all rows. They return their error instead of checking
  // it, since running out of memory is the expected result here.
  const std::function<HRESULT(const Ref<ITable>&)> edits[] = {
      [](const Ref<ITable>& trees) {
        Ref<IRow> row;
        const Variant value(20);
        RETURN_IF_FAILED(trees->GetRow(1, row.out()));
        RETURN_IF_FAILED(row->put_Value(kHeight, &value));
        return row->Store();
      },
      [](const Ref<ITable>& trees) {
        Ref<IRow> row;
        RETURN_IF_FAILED(trees->CreateRow(row.out()));
        return row->Store();
      },
      [](const Ref<ITable>& trees) { return trees->DeleteSearchedRows(nullptr); },
  };
  for (const auto& edit : edits) {
    SCOPED_TRACE(&edit - edits);
    const Folder folder;
    const auto workspace = newFolderWorkspace(folder);
    const auto trees = plantTrees(workspace, 3);
    check(editOf(workspace)->StartEditing());
    const Heights before = heightsOf(trees);
    // Allows more and more allocations until the edit succeeds, so that the failure moves through
    // its steps. The stride is 1 up to 20 and then grows by about a twentieth: 20 is followed by
    // 22, and 100 by 106.
    for (int32_t allowed = 0;; allowed += 1 + allowed / 20) {
      SCOPED_TRACE(allowed);
      HRESULT results[2];
      {
        // The limit ends with this block, because the comparisons below need memory themselves.
        const FailingProcessMemory memory(allowed);
        // The second try runs with what the first one left of the allowance. It shows whether a
        // failure spoils anything that the next call relies on, such as the knowledge that the
        // table exists.
        for (HRESULT& result : results) result = edit(trees);
      }
      if (results[0] == S_OK) break;
      EXPECT_NE(results[1], error::TableNotFound) << "while memory is still short";
      ASSERT_EQ(heightsOf(trees), before);
      // Ends the loop if the edit never succeeds, however much memory it gets.
      ASSERT_LT(allowed, 100'000);
    }
    EXPECT_NE(heightsOf(trees), before);
  }
}

// Each page is edited, and loses a row, before the next one is read. The first one is read before the first edit.
TEST(PendingEditsTest, PagesFitTogetherWhileTheirRowsAreEdited) {
  constexpr int32_t kTrees = 2000, kPage = 500;
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = newTrees(workspace);
  check(editOf(workspace)->StartEditing());
  constexpr const char16_t* kSpecies[] = {u"oak", u"Oak", u"elm", u"\u00E9rable", u"\u00C9rable"};
  // 7919 and 2000 have no common factor, so every height from 0 to 1999 occurs once, in mixed
  // order: 0, 1919, 1838 and so on. Each species occurs 400 times, so the orders by species have
  // many ties, which must fall the same way on every page.
  for (int32_t i = 0; i < kTrees; ++i) addTree(trees, i * 7919 % kTrees, kSpecies[i % 5]);
  check(editOf(workspace)->StopEditing(VARIANT_TRUE));
  check(workspace->ExecuteSQL(BString(u"CREATE INDEX ByHeight ON Trees (Height)")));
  check(workspace->ExecuteSQL(BString(u"CREATE INDEX BySpecies ON Trees (Species)")));
  std::vector<int64_t> all(kTrees);
  std::iota(all.begin(), all.end(), 1);
  const auto area = envelope(-1, -1, kTrees, kTrees);
  // Each filter has to match all trees, before and after the edits, and none sorts by Height,
  // which is the field being edited. Otherwise the edits themselves would move rows between pages.
  const std::pair<const char*, Ref<IQueryFilter>> cases[] = {
      {"all", where(u"")},
      {"indexed clause", where(u"Height >= 0")},
      {"window", lying(vornSpatialRelIntersects, area)},
      {"window and clause", lying(vornSpatialRelIntersects, area, u"Height >= 0")},
      {"ids", among(all)},
      {"ids and clause", among(all, u"Height >= 0")},
      {"descending ids", ordered(u"", u"ORDER BY OBJECTID DESC")},
      {"species", ordered(u"", u"ORDER BY Species")},
      {"descending species", ordered(u"", u"ORDER BY Species DESC")},
      {"species in any case", ordered(u"", u"ORDER BY Species COLLATE NOCASE DESC")},
  };
  for (const auto& [name, filter] : cases) {
    SCOPED_TRACE(name);
    const auto setPage = [&](int32_t offset, int32_t limit) {
      check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(offset, limit));
    };
    check(editOf(workspace)->StartEditing());
    setPage(0, kTrees);
    const std::vector<int64_t> before = oidsOf(search(trees, filter));
    std::vector<int64_t> paged;
    for (int32_t offset = 0, deleted = 0; offset < kTrees; offset += kPage, ++deleted) {
      // Every earlier page has lost its first row, so fewer rows precede the next one. The offsets
      // are 0, 499, 998 and 1497 instead of 0, 500, 1000 and 1500.
      setPage(offset - deleted, kPage);
      const auto page = oidsOf(search(trees, filter));
      paged.insert(paged.end(), page.begin(), page.end());
      // Ids divisible by 3 are left alone, so that edited and stored rows are mixed. The new
      // heights, 2000 down to 500, still satisfy the clause Height >= 0.
      std::vector<int64_t> edited;
      for (const int64_t id : page)
        if (id % 3) edited.push_back(id);
      setHeights(trees, among(edited), kTrees - offset);
      check(getRow(trees, page.front())->Delete());
    }
    EXPECT_EQ(before.size(), all.size());
    EXPECT_EQ(paged, before);
    // Dropping the edits gives the next filter all 2000 trees again.
    check(editOf(workspace)->StopEditing(VARIANT_FALSE));
  }
}

// How the rows before a page are skipped depends on the number of edited rows.
TEST(PendingEditsTest, PagesFitTogetherIfRowsWereDeletedOrMatchNoMore) {
  constexpr int32_t kTrees = 600, kPage = 7;
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto trees = newTrees(workspace);
  for (int32_t i = 0; i < kTrees; ++i) addTree(trees, i * 7 % kTrees);
  check(editOf(workspace)->StartEditing());
  const std::pair<const char*, Ref<IQueryFilter>> cases[] = {
      {"all", where(u"")},
      {"clause", where(u"Height < 400")},
      {"order", ordered(u"", u"ORDER BY Height DESC")},
      {"clause and order", ordered(u"Height < 400", u"ORDER BY Height")},
      {"window", lying(vornSpatialRelIntersects, envelope(-1, -1, 400, 400))},
  };
  // The session stays open, so the edits add up: 6 ids are visited with step 97, 14 with step 41
  // and 199 with step 3.
  for (const int32_t step : {97, 41, 3}) {  // few edits, and then many
    for (int32_t id = step; id < kTrees; id += step) {
      // An id may have been deleted in an earlier round. 291 is 3 times 97, so it is deleted with
      // step 97 and met again with step 3.
      if (!succeeded(trees->GetRow(id, Ref<IRow>().out()))) continue;
      // Odd ids are deleted and even ones get a new height, which can move them across the limit
      // of the clause. Tree 164 goes from 541 to 220 and now matches, while tree 90 goes from 23
      // to 450 and matches no more.
      id % 2 ? check(getRow(trees, id)->Delete()) : setHeights(trees, among({id}), id * 5 % kTrees);
    }
    for (const auto& [name, filter] : cases) {
      SCOPED_TRACE(name);
      SCOPED_TRACE(step);
      const auto readPage = [&](int32_t offset, int32_t limit) {
        check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(offset, limit));
        return oidsOf(search(trees, filter));
      };
      const std::vector<int64_t> whole = readPage(0, 2 * kTrees);
      std::vector<int64_t> paged, page;
      // The next offset is the number of rows read so far. The loop ends with an empty page, or
      // when there are more rows than expected, so pages that repeat themselves cannot keep it
      // running.
      do {
        page = readPage(static_cast<int32_t>(paged.size()), kPage);
        paged.insert(paged.end(), page.begin(), page.end());
        EXPECT_TRUE(page.size() == kPage || paged.size() == whole.size()) << "a short page after " << paged.size();
      } while (!page.empty() && paged.size() <= whole.size());
      EXPECT_EQ(paged, whole);
      check(query<IQueryFilterDefinition3>(filter)->SetOffsetAndLimit(-1, -1));
      EXPECT_EQ(whole.size(), oidsOf(search(trees, filter)).size());
    }
  }
}

// The page has edited rows ahead when the event comes.
TEST(PendingEditsTest, APageKeepsItsRowsWhileOthersAreEdited) {
  struct Case {
    const char* name;
    void (*event)(const Ref<ITable>& trees);
    std::vector<std::pair<int64_t, int32_t>> rest;  // what follows the first two rows of the page: ids and heights
  };
  const Case cases[] = {
      {"nothing", [](const auto&) {}, {{8, 50}, {7, 50}, {6, 6}}},
      {"further edits",
       [](const auto& trees) {
         setHeights(trees, among({7, 6}), 60);
         check(getRow(trees, 8)->Delete());
       },
       {{7, 60}, {6, 60}}},
      {"new rows, which come first",
       [](const auto& trees) { addTree(trees, 1), addTree(trees, 1); },
       {{8, 50}, {7, 50}, {6, 6}}},
  };
  for (const auto& [name, event, rest] : cases)
    for (const char16_t* clause : {u"", u"Height > 0"})
      for (const int32_t limit : {5, 20}) {  // a page between others, and the last one
        SCOPED_TRACE(name);
        SCOPED_TRACE(limit);
        const Folder folder;
        const auto workspace = newFolderWorkspace(folder);
        const auto trees = plantTrees(workspace, 12);
        check(editOf(workspace)->StartEditing());
        // In descending order the offset 2 skips 12 and 11, so the page begins with 10 and 9,
        // which are not edited. Rows 8 and 7 are edited and still ahead when the event comes.
        setHeights(trees, among({3, 7, 8, 11}), 50);
        const auto rows = search(trees, ordered(clause, u"ORDER BY OBJECTID DESC", 2, limit));
        EXPECT_EQ(oidOf(next(rows)), 10);
        EXPECT_EQ(oidOf(next(rows)), 9);
        event(trees);
        std::vector<std::pair<int64_t, int32_t>> read;
        while (const auto row = next(rows)) read.emplace_back(oidOf(row), valueOf(row, kHeight).lVal);
        // With limit 5 the page is 10 to 6. If row 8 is deleted meanwhile, the page just gets
        // shorter, and row 5 does not move up. New rows do not shift it either, though they would
        // sort first.
        if (limit == 5) {
          EXPECT_EQ(read, rest);
          continue;
        }
        // With limit 20 the page runs to the end of the table, so the rows 5 to 1 follow in every
        // case.
        ASSERT_EQ(read.size(), rest.size() + 5);
        EXPECT_TRUE(std::equal(rest.begin(), rest.end(), read.begin()));
        for (size_t i = 0; i < 5; ++i) EXPECT_EQ(read[rest.size() + i].first, 5 - static_cast<int64_t>(i));
      }
}

TEST(PendingEditsTest, ASearchProjectsRowsThatAreEditedMeanwhile) {
  const Folder folder;
  const auto workspace = newFolderWorkspace(folder);
  const auto shape = newShapeField(u"Shape", vornGeometryPoint, reference(kWgs84));
  const auto lamps = query<ITable>(newFeatureClass(
      workspace, u"Lamps",
      newFields({newField(u"OBJECTID", vornFieldTypeOID), shape, newField(u"Watts", vornFieldTypeInteger)})));
  for (int i = 0; i < 3; ++i) insert(lamps, {{}, point(9, 0), 60});
  check(editOf(workspace)->StartEditing());
  const auto filter = where(u"");
  check(filter->putref_OutputSpatialReference(BString(u"Shape"), reference(kWebMercator).get()));
  const auto rows = search(lamps, filter);
  // Nine degrees of longitude are about 1,001,875 metres in Web Mercator. Row 2 is edited after
  // row 1 was read, so its shape then comes from a pending edit and must be projected like those
  // of rows 1 and 3.
  for (int i = 0; i < 3; ++i) {
    const auto row = next(rows);
    double x = 0;
    check(query<IPoint>(valueOf(row, kShape).punkVal)->get_X(&x));
    EXPECT_NEAR(x, 1'001'875, 1) << oidOf(row);
    if (i > 0) continue;
    // This row is fetched without the filter, so it is stored back with its shape in the reference
    // of the table. Only Watts, the field after OBJECTID and Shape, changes.
    const auto edited = getRow(lamps, 2);
    setValue(edited, 2, 40);
    check(edited->Store());
  }
}

}  // namespace
}  // namespace vorn
